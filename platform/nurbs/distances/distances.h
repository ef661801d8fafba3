// How near two shapes come to each other, and how far one of them leaves the other: of all places, not of samples.
#pragma once
#include <cmath>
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

/// Which places of the first shape count.
struct DeviationRules {
    double precision = 1e-6;
    /// Also those for which the other shape has nothing beside it, past its end or edge.
    bool withBeyond = false;
    /// Only those to which the other shape is near, and not to another part of the first one: of a hairpin beside a line, the near leg.
    bool onlyMutual = false;
    /// Of places farther away than this, any will do. Saves time where it only matters whether there are some.
    double limit = HUGE_VAL;
};

/// The place of the first shape that is farthest from the other one. None where nothing counts.
std::optional<Extreme> largestDeviation(const Measured& from, const Measured& to,
                                        const DeviationRules& rules = {});

}  // namespace nurbs
