// The way from places of one shape to another one, as combs show it. What is largest or smallest lies between its teeth:
// distances.h finds that.
#pragma once
#include <vector>

#include "nurbs/distances/distances.h"

namespace nurbs {

struct Tooth {
    double place[3] = {};
    double way[3] = {};  ///< to the nearest place of the other shape
    bool counts = false;
};

struct Comb {
    std::vector<Tooth> teeth;
    int count = 0;    ///< along a curve; of a surface, in the direction that has fewer
    double mean = 0;  ///< of the distances that count
};

/// Evenly along curves and over surfaces, as far apart as `spacing` says: at least 5 along each, at most 10000 on a curve and 500 by 500
/// on a surface. 0 asks for the fewest. Trimmed parts have none.
Comb combBetween(const Measured& from, const Measured& to, double spacing, const DeviationRules& rules = {});
/// As many as `combBetween` would put along this length.
int teethAlong(double length, double spacing, int most);

}  // namespace nurbs
