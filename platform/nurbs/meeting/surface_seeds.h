// One place at least on every branch that two surfaces have in common, the smallest loops and single points too.
//
// Patches that can't reach each other are dropped. Where no normal of one can be parallel to one of the other, what remains
// is a stretch of a plain crossing, and one walk finds it (Sederberg and Meyers 1988). Elsewhere the gap between the patches
// is sampled: as soon as a quadratic tells it to an eighth of the tolerance, or tells that it rises all over, the quadratic
// tells what is there: nothing, a ridge, a loop, two branches. Everything else is halved. Branches that end are found at
// their ends: the edges of each surface are met with the other one.
#pragma once
#include <functional>

#include "nurbs/meeting/surface_pair.h"

namespace nurbs {

struct Seeds {
    std::vector<zq_xseg> edges;  ///< whole branches along an edge of one surface that lies on the other
    std::vector<PairPlace> places;
    bool coincident = false;  ///< they lie on each other over an area
    bool complete = true;     ///< false when the search had to be given up
};

/// `isLost` tells whether the branch from a place can't be followed. A long search asks now and then, and is given up where it is so.
Seeds findSeeds(const zq_surface& a, const zq_surface& b, const SurfacePair& pair,
                const std::function<bool(const PairPlace&)>& isLost);

}  // namespace nurbs
