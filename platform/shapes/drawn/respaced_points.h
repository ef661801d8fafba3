// Several edit points of a curve moved at once, as when users pick them together.
#pragma once
#include <span>

#include "nurbs/fwd.h"

struct MC_MovedEditPoint {
    int number;  ///< 0 is the start; a corner counts once
    const double* to;
};

/// The spans beside them become as long as their chords are, at the curve's own pace: a point that goes far leaves no bulge. Other edit
/// points stay, and so do corners, and the directions there and at the ends. For curves of degree 1, and cubics without double knots, both
/// without weights. False, with nothing changed, for others and for points that there aren't.
bool MC_move_and_respace_edit_points(zq_spline* spline, std::span<const MC_MovedEditPoint> moved);
