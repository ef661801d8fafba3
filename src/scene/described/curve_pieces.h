// Free-form pieces: their ends can be moved and turned, and the rest of the piece bends.
#pragma once
#include "scene/described/arc_shapes.h"
#include "scene/described/attribute_edits.h"

/// Nowhere for a piece that has no spline of its own.
MO_Passage MO_curve_piece_end(const CurveAttributes& piece, MO_PieceEnd end);

/// Moves one end to a place, and turns it into a direction where there is one. The other end stays with its direction, and what
/// lies between moves the less the nearer it is to that end. False for a piece without a spline of its own.
bool MO_curve_piece_move_end(CurveAttributes& piece, MO_PieceEnd end, const MO_Passage& passage);
/// Of one that nothing joins: all of it follows evenly, and a straight one stays straight.
bool MO_curve_piece_drag_end(CurveAttributes& piece, MO_PieceEnd end, const qxLinear::Point& place);
