// One place at least on every branch that two surfaces have in common, the smallest loops and single points too.
//
// Patches that can't reach each other are dropped. Where no normal of one can be parallel to one of the other, what
// remains is a stretch of a plain crossing, and one walk finds it. Everything else is halved, until it lies within the
// tolerance all over: there the surfaces touch.
#pragma once
#include "nurbs/meeting/surface_pair.h"

namespace nurbs {

struct Seeds {
    std::vector<zq_xseg> edges;  ///< whole branches along an edge of one surface that lies on the other
    std::vector<PairPlace> crossings, touches;
    bool coincident = false;  ///< they lie on each other over an area
    bool complete = true;     ///< false when the search had to be given up
};

Seeds findSeeds(const zq_surface& a, const zq_surface& b, const SurfacePair& pair);

}  // namespace nurbs
