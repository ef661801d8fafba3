// A curve in space from two drawings of it.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "shapes/curves/construction_messages.h"

struct CurveDrawing {
    const zq_spline& curve;
    int axis;  ///< 0, 1 or 2: it is seen along x, y or z
};

struct CombinedCurves {
    std::vector<ZqOwned<zq_curve>> curves;  ///< one for each branch, with a piece from corner to corner
    ConstructionMessage message;            ///< why there is none
};

/// All curves that look like one drawing along its axis and like part of the other one along its own. The axes have to differ. Where
/// both drawings have a step at the same height, a line joins its ends.
CombinedCurves MO_combine_curves_scaled(const CurveDrawing& a, const CurveDrawing& b, double tolerance);
