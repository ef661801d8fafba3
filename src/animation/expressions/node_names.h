// Nodes by their names, as expressions write them. The first question of a scene looks through all of it; after that, only what
// changes is looked at again.
#pragma once
#include <string>

struct Dag_node;

/// Names are unique but for what expressions can't spell; there, the one that is spelt so itself goes first.
Dag_node* AN_find_node(const std::string& name);

/// Connects to the events that change names.
void AN_listen_for_names();
