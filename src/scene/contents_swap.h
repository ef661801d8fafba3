// What a leaf is and holds, changed for all its instances at once.
#pragma once
#include <cstdint>

struct Dag_node;
struct Spline_surface;

/// The node takes over the contents, undoably. Those it had are kept for that, and go as the table of contents says.
void DAG_swap_contents(Dag_node* node, uint32_t type, void* contents);

/// A curve or face gets one more spline, with a record that belonged to no node, undoably.
void DAG_add_spline_record(Dag_node* node, Spline_surface* ss);

// For commands, which are undone themselves
void DAG_put_contents(Dag_node* node, uint32_t type, void* contents);
void DAG_put_type(Dag_node* node, uint32_t type);
