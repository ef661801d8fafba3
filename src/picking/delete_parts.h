// Deleting edit points and control vertices, undoably. What made the shape ends, and who reads it hears of the change. All answer
// false where there is no such part, and where nothing is left of the shape: the node has lost it then.
#pragma once
#include <span>

struct Dag_node;
struct MO_Curve_on_Surface;

/// By their parameters, of the node's n-th curve, counted from 1. The other edit points stay.
bool DU_delete_edit_points(Dag_node* node, int n, std::span<const double> places);
bool DU_delete_edit_points(MO_Curve_on_Surface* curve, std::span<const double> places);
/// The others stay.
bool DU_delete_curve_cv(Dag_node* node, int n, int vertex);
/// All with one number in u (or v).
bool DU_delete_cv_row(Dag_node* node, bool inV, int row);
