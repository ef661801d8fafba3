// What a leaf is and holds, changed for all its instances at once.
#pragma once
#include <cstdint>

struct Dag_node;
struct Spline_surface;
struct zq_ob;

/// The node takes over the contents, undoably. Those it had are kept for that, and go as the table of contents says.
void DAG_swap_contents(Dag_node* node, uint32_t type, void* contents);

/// A record for a node, which gets it with its contents.
Spline_surface* DAG_new_record(Dag_node* node, zq_ob* geometry);
/// A record that belongs to no node yet, with its geometry.
Spline_surface* DAG_new_free_record(zq_ob* geometry);
/// The node shows one more of these records, and becomes of the type. An undo gives one that was there before the step back to
/// whoever had it: a program may go on with it, show it elsewhere or free it. One that was made in the step goes.
void DAG_show_record(Dag_node* node, Spline_surface* ss, uint32_t type);
/// It is being freed.
void DAG_forget_record(const Spline_surface* ss);

// For commands, which are undone themselves
void DAG_put_contents(Dag_node* node, uint32_t type, void* contents);
void DAG_put_type(Dag_node* node, uint32_t type);
/// What it shows is another shape.
void DAG_show_geometry_anew(Dag_node* node);
/// The same shapes have moved, or got other knots, and nothing that pointed into them has gone.
void DAG_announce_new_numbers(Dag_node* node);
