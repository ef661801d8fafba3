// Reshaping a curve through what it was built as. Each edit changes a record of the curve's list and builds the spline anew;
// undoable, and false when the shape can't be had, with nothing changed.
//
// In a list of several pieces a line next to the end that moves follows it. Other neighbours can't, and the edit fails.
#pragma once
#include "scene/described/curve_attributes.h"

struct Spline_surface;

enum MO_PieceEnd { MO_PIECE_END = 1, MO_PIECE_START = 2 };

/// The ends stay, and the arc keeps to its side of them. A full circle keeps its centre. The radius counts in the world.
bool MO_arc_set_radius(Spline_surface* ss, ArcAttributes* arc, double radius);
/// Moves one end along the circle. `degrees` up to 360.
bool MO_arc_set_sweep(Spline_surface* ss, ArcAttributes* arc, double degrees, MO_PieceEnd moved);
/// An arc alone goes on passing its present middle; one among others keeps its direction at the end that stays.
bool MO_arc_move_end_point(Spline_surface* ss, ArcAttributes* arc, const double* point, MO_PieceEnd moved);
bool MO_line_move_end_in_chain(Spline_surface* ss, LineAttributes* line, const double* point,
                               MO_PieceEnd moved);

/// Turns a curve round. What it was built as turns with it; of conics nothing stays but the curve.
bool MO_reverse_curve(Spline_surface* ss);

/// Appends the second node's curve to the first one's, whose end has to lie at its start. The second node stays as it is.
bool MO_join_node_attributes(Dag_node* first, Dag_node* second);
