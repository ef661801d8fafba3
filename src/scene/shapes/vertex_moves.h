// Single control vertices that get another place. It costs the same on a curve or surface of any size, for those who follow as well.
#pragma once

struct Dag_node;
struct Spline_surface;

/// Puts a vertex of a record's spline somewhere else, with those that repeat it. x, y and z are multiplied by the weight, which comes last.
/// While a node shows the curve, it is undoable and told by "dag_modified_geometry".
void DAG_move_curve_cv(Spline_surface* ss, int i, const double position[4]);
/// The same for the surface of a node.
void DAG_move_surface_cv(Dag_node* node, int i, int j, const double position[4]);
