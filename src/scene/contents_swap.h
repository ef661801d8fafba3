// What a leaf is and holds, changed for all its instances at once.
#pragma once
#include <cstdint>

struct Dag_node;
struct Spline_surface;

/// The node takes over the contents, undoably. Those it had are kept for that, and go as the table of contents says.
void DAG_swap_contents(Dag_node* node, uint32_t type, void* contents);

/// The node shows one more record, which belonged to no node, and becomes of the type. An undo gives the record back to whoever
/// had it: a program may go on with it, show it elsewhere or free it.
void DAG_show_record(Dag_node* node, Spline_surface* ss, uint32_t type);
/// It is being freed.
void DAG_forget_record(const Spline_surface* ss);

// For commands, which are undone themselves
void DAG_put_contents(Dag_node* node, uint32_t type, void* contents);
void DAG_put_type(Dag_node* node, uint32_t type);
