// Surfaces with edges inside meet part by part: no branch can be followed over an edge, where its direction leaps. The same holds
// where they shrink to a point inside, as rings do that pass through themselves.
#pragma once
#include <memory>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/meeting/sections.h"

namespace nurbs {

/// The parts of a surface between its edges, each with the parameters that it has there. `atJoints`: also between lines where it was joined
/// smoothly, and may bend in another way on both sides.
struct SmoothParts {
    explicit SmoothParts(const zq_surface& surface, bool atJoints = false);

    bool isWhole() const { return parts.empty(); }  ///< there are no edges, and the surface is its only part
    std::vector<ZqOwned<zq_surface>> parts;
    /// Their borders in u and v, from the surface's first parameter to its last.
    std::vector<double> cuts[2];
};

/// Puts together what the parts of two surfaces have in common: branches that run on over an edge become one, with a piece of their
/// curves for each part. What lies along an edge or a seam was found on both sides, and stays once.
void joinOverEdges(zq_Hsegs& header, const SmoothParts& first, const SmoothParts& second);

/// A branch that was drawn, the other way round.
void reverse(zq_xseg& segment);

}  // namespace nurbs
