// Where the curves of a network meet.
#pragma once
#include <memory>
#include <vector>

#include "shapes/networks/drawn_curve.h"

namespace curvenet {

struct Break {
    double t;
    int vertex;
    double onDrawn = 0;  ///< where the drawn curve is cut, though its quintic is at a knot beside that
};

/// Of each curve, where it passes a crossing. The graph gets these as its vertices.
std::vector<std::vector<Break>> findMeetings(const std::vector<std::unique_ptr<DrawnCurve>>& drawn,
                                             Graph& graph, double gap);

}  // namespace curvenet
