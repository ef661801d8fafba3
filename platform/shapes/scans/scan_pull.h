// Points of a scan while a surface goes to them.
#pragma once
#include <algorithm>

#include "shapes/joints/joints.h"
#include "shapes/scans/scan_fit.h"

/// Where a point of an outline may go.
enum class ScanRim : char { Inside, ConstantU, ConstantV, Corner };

struct ScanPoint {
    qxLinear::Point at;
    double u = 0, v = 0;
    ScanRim rim = ScanRim::Inside;
    bool isBeyond = false;  ///< the surface ends before it
    /// So near beyond an edge that it lies where the surface would go on: the first or last u, v. Else -1.
    int neighbourAt = -1;
    double height = 0;
    double aside = 0;  ///< of an outline, across its side
    qxLinear::Normal normal;
    double weight = 1;
};
inline bool haveOutline(std::span<const ScanPoint> points) {
    return std::ranges::any_of(points, [](const ScanPoint& point) { return point.rim != ScanRim::Inside; });
}

/// The surface goes to the points from the parameters that they have; where these are rough it first lies down on them as they are.
/// A part of the points finds the form, all of them the place. Joints that it has already stay as they are. Nothing, and no change, where
/// there is too little to lie on. A stiff surface hardly moves along itself: it needs more knots, and stays where it is over sharp edges.
std::optional<ScanFit> MS_settle_on_scan(zq_surface& surface, std::vector<ScanPoint> points, bool isRough,
                                         const ScanFitTask& task, std::span<const JointTask> joints = {},
                                         bool isStiff = false);
