// Whether two branches are made alike, so that each node of one stands for one of the other.
#pragma once

struct Dag_node;

/// Nodes of the same types, in the same order, all the way down. With VOREL_WANT_DAG_MATCHING_DUMP in the environment each pair is printed,
/// and what is wrong with it: into the file that VOREL_WANT_DAG_MATCHING_DUMP_LOG names, if it does.
bool DU_dag_matching(Dag_node* first, Dag_node* second);
