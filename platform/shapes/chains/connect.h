// Curves that don't meet any more, joined: the end of one to the start of the next.
#pragma once
#include "nurbs/fwd.h"

enum MO_Connection : int {
    CONNECT_DIRECTLY = 0,  ///< the second one's first point moves
    CONNECT_STRAIGHT = 1,  ///< both run on to where they meet
    CONNECT_ROUND = 2,     ///< by an arc; curves of degree 1 can have none, and run on to a corner
};

/// What goes between them. `reach` is how far the ends may run on; where they meet further off, or turn back, the corner is
/// cut off. Null where they meet to the last digits, or have no direction.
zq_spline* MO_connect_piece(MO_Connection how, const zq_spline* first, const zq_spline* second, double reach);

/// Joins the second one to the first, which takes it over. False, and both stay as they are, when they can't be joined.
bool MO_connect_curves(MO_Connection how, zq_spline* first, zq_spline** second, double reach);
