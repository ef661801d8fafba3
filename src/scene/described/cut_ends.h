// Curves that lose an end and stay known as what they were built as.
#pragma once
#include "scene/described/attribute_edits.h"

struct Dag_node;

/// Takes off what lies before a parameter, or behind it. The rest keeps its parameters, and the piece that was cut is a shorter arc, line or
/// the like. With parabolas and hyperbolas in it, nothing is known of the rest. Undoable. False, with nothing changed, where one of both
/// parts would be empty.
bool MO_cut_curve_end(Dag_node* node, double t, MO_PieceEnd gone);
