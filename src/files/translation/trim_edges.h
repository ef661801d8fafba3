// The edges of trimmed faces, as files of other programs want them.
#pragma once
#include <memory>

#include "nurbs/build.h"

enum EdgeFlags : int {
    DT_POLE_EDGES = 1,  ///< an edge that is one point in space has a curve nevertheless
    DT_SEAM_EDGES = 2,  ///< edges along the seam of a closed surface stay
};

/// The edge lies on a side of its surface's domain that meets the opposite one. The surface has to know its forms.
bool DT_isSeamEdge(const zq_tedge* edge);

/// The edge's curve in space.
struct DT_EdgeCurve {
    const zq_curve* curve = nullptr;  ///< null where there is none, or where the flags leave it out
    bool reversed = false;            ///< it runs against the edge
    ZqOwned<zq_curve> made;           ///< holds one that is nobody else's
};
DT_EdgeCurve DT_edgeModelCurve(const zq_tedge* edge, int flags);
