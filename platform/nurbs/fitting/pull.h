// Surfaces laid onto something: a scan, a mesh, other surfaces. Whoever calls says where places of the surface should lie, and
// asks again from the places that they have come to.
#pragma once
#include <span>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

namespace nurbs {

/// Where a place of the surface should lie. Distances along the normal count in full, those aside times `aside`, so their
/// squares times its square. With 1 the normal doesn't matter. Beyond its edges the surface goes on as it does inside.
struct Pull {
    double u, v;
    qxLinear::Point to;
    qxLinear::Normal normal;
    double weight = 1, aside = 0.01;
};

/// Where noise pulls, too: the surface's third derivatives change no more than its places are sure of.
struct Fairness {
    std::span<const double> from;  ///< control points before all rounds, on the same knots
    double noise;                  ///< the deviation of a pull whose weight is 1
};

/// One round: moves the control points that aren't held (none are where `held` is empty) to where the squares add up to least.
/// `calm` keeps the bending of the move low where it contradicts the pulls: 1e-7 under noise, else next to nothing. What
/// nothing pulls at goes along with what lies around. Each round with fairness goes by what the last one has left. False, and no change,
/// without pulls and for numbers that make no surface.
bool pullOnto(zq_surface& surface, std::span<const Pull> pulls, std::span<const char> held = {},
              double calm = 1e-12, const Fairness* fairness = nullptr);

}  // namespace nurbs
