// How near two shapes come to each other, and how far one of them leaves the other: of all places, not of samples.
#pragma once
#include <functional>
#include <optional>

#include "nurbs/distances/measured.h"

namespace nurbs {

/// A place on each of both shapes.
struct Extreme {
    double distance = 0;
    double bound = 0;      ///< the true one lies between both
    double at[2][2] = {};  ///< parameters; of a curve, the first one counts
    double places[2][3] = {};
};

/// None where one of the shapes is empty.
std::optional<Extreme> leastDistance(const Measured& a, const Measured& b, double precision = 1e-6);

struct DeviationRules {
    double precision = 1e-6;
    /// Places count for which the other shape has nothing beside it, past its end or edge.
    bool withBeyond = false;
    /// Of places on the first shape, and the nearest ones on the other: those that don't count. May be called from several threads.
    std::function<bool(const double* place, const double* foot)> isLeftOut = {};
};
/// The place of the first shape that is farthest from the other one. None where nothing counts.
std::optional<Extreme> largestDeviation(const Measured& from, const Measured& to,
                                        const DeviationRules& rules = {});

}  // namespace nurbs
