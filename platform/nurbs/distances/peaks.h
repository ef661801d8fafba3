// The place of a shape where it is farthest from another one, or nearest to it, by looking at the distances on its pieces.
#pragma once
#include "nurbs/distances/distances.h"

namespace nurbs {

/// For shapes that keep about the same distance all over. `known` is the best place so far.
std::optional<Extreme> nearestPlace(const Measured& a, const Measured& b, double precision,
                                    const Extreme& known);

}  // namespace nurbs
