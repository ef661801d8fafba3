// Curves in a surface's parameters, divided where they meet and joined to faces. uv_regions.h is what others call.
#pragma once
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/regions/uv_regions.h"

namespace uvnet {

using Point = std::array<double, 2>;

inline Point pointAt(const zq_spline& curve, double t) {
    double uv[4] = {};
    zq_eval_bs_0(t, &curve, uv);
    return {uv[0], uv[1]};
}
inline double distance(const Point& a, const Point& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1]);
}

}  // namespace uvnet

/// A curve in the plane, and the parameters at which others meet it.
struct UvCutter {
    ZqOwned<zq_spline> curve;
    bool isBoundary;  ///< of the face: the other side of it is outside
    std::vector<double> meetings;
    int number = 0;                  ///< the mark of edges along it; negative where they run against it
    double tolerance = ZQ_tol_knot;  ///< so near it is to the curve that was drawn
    /// Meetings that lie a hair beside it: it is led there.
    std::vector<std::pair<double, uvnet::Point>> ledTo = {};
};

/// The faces that the curves cut one into, its own boundaries being among them. They are the caller's, each alone in its ring; edges
/// on both sides of a cut are twins. What leads nowhere doesn't cut. None when the boundaries don't close. Places within the
/// tolerance are one.
std::vector<zq_face*> MO_uv_net_faces(const zq_face& face, std::vector<UvCutter>& cutters, double tolerance,
                                      std::vector<UvOverlap>& overlaps);
