// Sharp corners of two rails that belong together.
#pragma once
#include <vector>

#include "nurbs/fwd.h"
#include "shapes/curves/rail_ways.h"

/// Where a section meets both rails.
struct RailPair {
    double first = 0, second = 0;
    bool isCorner = false;
};

/// Between pairs that are known already. Corners that turn alike belong together: sections from a corner to a place beside the other one
/// would lie in folds. `takesUnlike`: so do others and a place of a rail that has fewer, or none.
void addFacingCorners(const zq_spline& first, const zq_spline& second, const RailWays (&ways)[2],
                      std::vector<RailPair>& pairs, bool takesUnlike);

/// Both have some, and turn alike there, wherever each begins and whichever way it runs.
bool haveSameCorners(const zq_spline& first, const zq_spline& second);
