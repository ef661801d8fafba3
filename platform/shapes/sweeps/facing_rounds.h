// Round corners of two rails that belong together.
#pragma once
#include <optional>
#include <vector>

#include "nurbs/fwd.h"

/// Where a section meets both rails.
struct RailPair {
    double first = 0, second = 0;
    bool isCorner = false;
};

/// From where both begin to where both end.
struct FacingRounds {
    RailPair from, to;
    /// One rail has a sharp corner there, and the other one its middle. As much of that rail belongs to it as the round one would take of it.
    std::optional<RailPair> corner;
    int sharp = -1;  ///< which one, then
};
/// Those that turn alike and lie nearest to each other, in the order of the first rail. However wide a frame is for its radii, all that lies
/// between two of them turns with both, and all that lies beside a side stays straight.
std::vector<FacingRounds> facingRounds(const zq_spline& first, const zq_spline& second);
