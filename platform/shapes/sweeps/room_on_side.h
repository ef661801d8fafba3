// Where a profile stands on a side of a frame.
#pragma once
#include <span>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

namespace sweeping {

/// A rail, and where the profile meets it.
struct MetRail {
    const zq_spline& rail;
    double at;
};
/// Along straight sides that run side by side it makes no difference where a profile stands across them. Close to a corner, sections would
/// have no room to lean into that: this leads from there to the middle of what both sides have in common. Nothing for all others.
qxLinear::Vector wayToRoom(const zq_spline& profile, const MetRail& first, const MetRail& second);
/// All along.
bool liesOn(const zq_spline& profile, const zq_surface& surface, double reach);

}  // namespace sweeping
