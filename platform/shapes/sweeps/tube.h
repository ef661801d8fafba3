// How the sections of a tube stand along its path.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"

/// Where it takes the axes of the first section.
struct TubeSection {
    qxLinear::Vector x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};

    qxLinear::Vector operator()(const qxLinear::Vector& v) const { return x * v.x() + y * v.y() + z * v.z(); }
};

struct TubeSections {
    ZqOwned<zq_spline> path;            ///< the same curve, with more knots where it needs them
    std::vector<TubeSection> sections;  ///< one for each of its control points
};

/// For a tube that reaches no further than the radius from its path, and stays within the tolerance. Where a path is bent up to a corner,
/// it is off by a little more: the square of what the corner cuts away, times half the curvature.
TubeSections MO_tube_sections(const zq_spline& path, double radius, double tolerance);
