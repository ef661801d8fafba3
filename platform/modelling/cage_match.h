// Which vertices of a cage are which of another one that is built like it.
#pragma once
#include <cmath>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "modelling/cage.h"

namespace qxDGA {

struct CageMatch {
    std::vector<int32_t>
        vertices;  ///< of the other cage, by the numbers of this one; kNone for those without faces
    int32_t otherCreases =
        std::numeric_limits<int32_t>::max();  ///< half-edges that are sharp in one of them alone
    double away2 = HUGE_VAL;                  ///< the squares of the ways between them, all together

    explicit operator bool() const { return !vertices.empty(); }
    bool isBetterThan(const CageMatch& other) const {
        return std::pair(otherCreases, away2) < std::pair(other.otherCreases, other.away2);
    }
};
/// The cage may lack faces that the other one has. `places` are where its vertices are taken to be. Of several ways to lay one onto the
/// other it is the one that lays most creases onto creases, as panels may turn by any angle, and then the one that leaves them nearest.
CageMatch matchCages(const qxDGD::SubdivControlCage& cage, std::span<const qxLinear::Point> places,
                     const qxDGD::SubdivControlCage& other);

}  // namespace qxDGA
