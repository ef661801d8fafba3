// What a reader of another program's file has put into the scene.
#pragma once

struct Dag_node;

/// Gathers the marked nodes at the head of the top level in a new group, cameras left out, and takes all marks off. Null when
/// there are none to gather.
Dag_node* DT_groupImportedNodes(const char* name);
