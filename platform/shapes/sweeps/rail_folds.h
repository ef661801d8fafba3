// Where sections between two rails lie on each other, whatever profile they have. For this folder.
#pragma once
#include "nurbs/fwd.h"

class RailPairs;

namespace sweeping {

/// The first rail may be a part of the one that the pairs know. `areLed`: sections stand upright to something.
bool foldsBetween(const zq_spline& first, const zq_spline& second, const RailPairs& partners, bool areLed);

}  // namespace sweeping
