// Looks for faults in the pairs of groups that show reflected leaves.
#pragma once

struct Dag_node;

/// Reports what is wrong with a group of a pair, and answers how many faults that are. Other nodes have none.
int MO_symm_check_node(const Dag_node* group);
