// How nodes get their names in the name space of the scene. None of this is recorded.
#pragma once
#include <string>

struct Dag_node;

/// Names a node for the first time. Null and empty names give "node".
void DAG_name_new_node(Dag_node* node, const char* name);

/// Takes a free name like the given one for a node without a name.
void DAG_enter_name(Dag_node* node, std::string name);

/// The name as a scene writes it: letters, digits and '#' stay, everything else becomes '_' or 'A'.
std::string DAG_usable_name(const char* name);
