// What a leaf is and holds, changed for all its instances at once.
#pragma once
#include <cstdint>

struct Dag_node;

/// The node takes over the contents, undoably. Those it had are kept for that, and go as the table of contents says.
void DAG_swap_contents(Dag_node* node, uint32_t type, void* contents);

// For commands, which are undone themselves
void DAG_put_contents(Dag_node* node, uint32_t type, void* contents);
void DAG_put_type(Dag_node* node, uint32_t type);
