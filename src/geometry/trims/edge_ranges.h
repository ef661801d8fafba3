// Stretches of a curve along which a region lies, and on which of its sides.
#pragma once
#include <vector>

#include "geometry/trims/trim_records.h"

namespace edge_ranges {

using Ranges = std::vector<TrimEdgeRange>;

/// All stretches have the region on the same side of the curve.
bool areOnOneSide(const Ranges& a, const Ranges& b = {});
Ranges joined(Ranges ranges, const Ranges& more);
/// The whole curve without the stretches that have others on that side.
Ranges rest(bool increasing, Ranges others);
/// The length that they have in common.
double common(const TrimEdgeRange& a, const TrimEdgeRange& b);
double lengthOf(const Ranges& ranges);

}  // namespace edge_ranges
