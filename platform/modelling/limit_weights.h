// How far each vertex of a cage has a say in a place of its limit surface. That doesn't depend on where the vertices are, so whoever
// looks for a cage that fulfils something has a linear system.
#pragma once
#include <span>
#include <vector>

#include "modelling/cage.h"

namespace qxDGA {

/// On a face with four corners, from its first one along its first side.
struct LimitPlace {
    int32_t face;
    double u, v;
};
struct VertexWeight {
    int32_t vertex;
    double weight;
};
/// For each place. None where the cage is no surface.
std::vector<std::vector<VertexWeight>> limitWeights(const qxDGD::SubdivControlCage& cage,
                                                    std::span<const LimitPlace> places);

}  // namespace qxDGA
