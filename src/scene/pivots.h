// Moving the pivots of nodes to points of the world.
#pragma once
#include "base/linear/points.h"

struct Dag_node;

enum class Pivot { Rotate, Scale };

/// The node stays where it is. Undoable. A construction plane keeps its pivots: the user is told, and the answer is false.
bool pivot_set_position(Dag_node* node, Pivot pivot, const qxLinear::Point& place);
