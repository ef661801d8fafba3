// Where the edges of one surface meet the other: the ends of all branches that have any, and whole branches that lie on an edge.
#pragma once
#include "nurbs/closest/closest.h"
#include "nurbs/meeting/surface_seeds.h"

namespace nurbs {

/// The surface with the edges, and the one that they are met with.
struct EdgedPair {
    const SurfacePair& pair;
    const zq_surface &edged, &other;
    const SurfaceSearch& onOther;
    bool isSwapped;  ///< the edged one is the pair's second
};

void addEdgeSeeds(const EdgedPair& surfaces, Seeds& seeds);

}  // namespace nurbs
