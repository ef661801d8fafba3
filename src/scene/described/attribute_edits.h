// Reshaping a curve through what it was built as. Each edit changes a record of the curve's list and builds the spline anew;
// undoable, and false when the shape can't be had, with nothing changed.
//
// The other pieces of the curve follow (scene/described/chain.h): it stays joined, and smooth where it was. So does the node:
// pivots in the centre of the arc, or on the start of the line, go with it.
#pragma once
#include "scene/described/curve_attributes.h"

struct Spline_surface;

enum MO_PieceEnd { MO_PIECE_END = 1, MO_PIECE_START = 2 };
constexpr MO_PieceEnd MO_opposite(MO_PieceEnd end) {
    return end == MO_PIECE_END ? MO_PIECE_START : MO_PIECE_END;
}

/// The ends stay, and the arc keeps to its side of them. An end that goes on into a line slides along it; between two lines the
/// arc grows no further than they reach, and 0 makes a corner of it until it gets another radius. A full circle keeps its
/// centre. The radius counts in the world.
bool MO_arc_set_radius(Spline_surface* ss, ArcAttributes* arc, double radius);
/// One of its key points stays instead, and the sweep.
bool MO_arc_set_radius_keep_point(Spline_surface* ss, ArcAttributes* arc, double radius, KeypointId stays);
/// Moves one end along the circle. `degrees` up to 360.
bool MO_arc_set_sweep(Spline_surface* ss, ArcAttributes* arc, double degrees, MO_PieceEnd moved);
/// An arc alone goes on passing `through`, or else its present middle; one among others keeps its direction at the end that
/// stays, unless it follows a line that turns with the other end.
bool MO_arc_move_end_point(Spline_surface* ss, ArcAttributes* arc, const double* point, MO_PieceEnd moved,
                           const double* through = nullptr);

bool MO_line_move_end_in_chain(Spline_surface* ss, LineAttributes* line, const double* point,
                               MO_PieceEnd moved);
/// In the space of the node. One end moves along the line.
bool MO_line_set_length(Spline_surface* ss, LineAttributes* line, double length, MO_PieceEnd moved);
/// The other end stays, with its direction.
bool MO_curve_piece_move_end_in_chain(Spline_surface* ss, CurveAttributes* piece, const double* point,
                                      MO_PieceEnd moved);

/// Turns a curve round. What it was built as turns with it; of conics nothing stays but the curve.
bool MO_reverse_curve(Spline_surface* ss);

/// The first node's curve ends where the second one's starts.
bool MO_curve_nodes_meet(const Dag_node* first, const Dag_node* second);
/// Appends the second node's curve to the first one's, whose end has to lie at its start. The second node stays as it is.
bool MO_join_node_attributes(Dag_node* first, Dag_node* second);

/// Cuts a node's curve at a key point of its description. The rest becomes a new node beside it, which is the answer; null, and no
/// change, at the ends of the curve and at key points that don't lie on it.
Dag_node* MO_split_attributes_at_key_point(Dag_node* node, const Keypoint* keyPoint);
