// Nodes of the current scene by their names. The first question of a scene looks through all of it; after that, only what
// changes is looked at again.
#pragma once
#include <string>

struct Dag_node;

/// The node of that name that a DagEachNodeOnceWalker meets on its way from a node on, past its siblings too. Null when there is
/// none.
Dag_node* DAG_find_named(Dag_node* first, const std::string& name);

/// By the name as expressions write it. Names are unique but for what expressions can't spell; there, the one that is spelt so
/// itself goes first.
Dag_node* DAG_find_spelt(const std::string& name);

/// Connects to the events that change names.
void DAG_listen_for_names();
