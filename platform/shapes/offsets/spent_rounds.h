// Rounds that are smaller than the distance: turned inside out, their offset has nothing left.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

struct SpentRound {
    bool across[2] = {};  ///< from one end of u (of v) to the other

    explicit operator bool() const { return across[0] || across[1]; }
};
/// Everywhere, not only at a place that bends more sharply than the rest. What is left may be as wide as the tolerance.
SpentRound MS_spent_round(const zq_surface& surface, double distance, double tolerance);
/// Lines that part those rounds from the rest of a surface which go from one side of it to the other.
std::vector<double> MS_cuts_beside_spent(const zq_surface& surface, bool inV, double distance,
                                         double tolerance);
