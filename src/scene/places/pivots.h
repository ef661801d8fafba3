// Moving the pivots of nodes to points of the world.
#pragma once
#include "base/linear/points.h"

struct Dag_node;

enum class Pivot { Rotate, Scale };
enum class CurvePlace { Origin = 0, Middle = 1, Start = 2, End = 3, BoxCentre = 4 };

/// The node stays where it is. Undoable. A construction plane keeps its pivots: the user is told, and the answer is false.
bool pivot_set_position(Dag_node* node, Pivot pivot, const qxLinear::Point& place);

/// Both pivots to a point of the node's curve, by pivot_set_position or, when `local`, by MO_set_local_pivots: a turned or
/// scaled node moves then. Undoable. False for nodes without a curve. A null node is the one that was given last.
bool MO_pivot_to_curve_point(Dag_node* node, CurvePlace place, bool local);
void MO_forget_pivot_node();
