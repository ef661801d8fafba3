// Round corners of two rails that belong together.
#pragma once
#include <vector>

#include "shapes/sweeps/facing_corners.h"

/// From where both begin to where both end.
struct FacingRounds {
    RailPair from, to;
    /// A rail that has a sharp corner where the other one is round, or two of any kind, as a rectangle has them round the end of a slot. As
    /// much of its sides belongs to them as the round one takes.
    int uneven = -1;
    std::vector<RailPair> corners = {};  ///< its sharp ones
};
/// Those that turn alike and lie nearest to each other, in the order of the first rail. However wide a frame is for its radii, all that lies
/// between two of them turns with both, and all that lies beside a side stays straight.
std::vector<FacingRounds> facingRounds(const zq_spline& first, const zq_spline& second);

/// Both have some corners, and each of them faces one of the other rail, or two.
bool haveSameRounds(const zq_spline& first, const zq_spline& second);
