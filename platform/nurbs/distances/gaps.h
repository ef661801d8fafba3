// The gap between two shapes along a chain, as doors have it: at each place the least distance within the plane across the chain.
#pragma once
#include <span>
#include <vector>

#include "nurbs/distances/distances.h"

namespace nurbs {

struct GapRules {
    /// No place counts that is farther from the chain: planes through a door cut its other side as well.
    double reach = HUGE_VAL;
    double precision = 1e-6;
};
/// At these parameters of the chain. None where its plane misses one of the shapes.
std::vector<std::optional<Extreme>> gapsAlong(const Measured& a, const Measured& b, const zq_spline& chain,
                                              std::span<const double> parameters, const GapRules& rules = {});

}  // namespace nurbs
