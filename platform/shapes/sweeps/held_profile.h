// Where a profile stands on its rail.
#pragma once
#include "shapes/curves/nearest_pair.h"

namespace sweeping {

/// Where both come nearest, the profile's place first. One that is drawn at a corner of the rail, across one of its sides, may touch the
/// other side in many places: then the corner is meant. What comes as near as `reach` touches.
NearestPair heldPlace(const zq_spline& profile, const zq_spline& rail, double reach);

/// The middle of the profile in place of a point on it, and where the rail comes nearest to that.
NearestPair heldByMiddle(const zq_spline& profile, const zq_spline& rail);

/// The rail runs through it, or other places of the profile are as near, as where it is the axis of a pipe: then neither moves to the
/// other.
bool surrounds(const zq_spline& profile, const NearestPair& pair, double reach);

/// A closed rail begins where the profile stands, and sets out across it.
void beginAtProfile(zq_spline& ring, const zq_spline& profile, double reach);
/// Where a closed rail begins at a corner, the profile stands across one side, and lies along the other, which comes last.
void setOutAcross(zq_spline& ring, const zq_spline& profile, double reach);

}  // namespace sweeping
