// Which vertices of a cage are which of another one that is built like it.
#pragma once
#include <cmath>
#include <span>
#include <vector>

#include "modelling/cage.h"

namespace qxDGA {

struct CageMatch {
    std::vector<int32_t>
        vertices;  ///< of the other cage, by the numbers of this one; kNone for those without faces
    double away2 = HUGE_VAL;  ///< the squares of the ways between them, all together

    explicit operator bool() const { return !vertices.empty(); }
};
/// The cage may lack faces that the other one has. `places` are where its vertices are taken to be: of several ways to lay one onto the
/// other it is the one that leaves them nearest.
CageMatch matchCages(const qxDGD::SubdivControlCage& cage, std::span<const qxLinear::Point> places,
                     const qxDGD::SubdivControlCage& other);

}  // namespace qxDGA
