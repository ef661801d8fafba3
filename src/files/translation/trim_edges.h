// The edges of trimmed faces, as files of other programs want them.
#pragma once
#include <memory>

#include "nurbs/build.h"

/// The edge's curve in space.
struct DT_EdgeCurve {
    const zq_curve* curve = nullptr;  ///< null where there is none
    bool reversed = false;            ///< it runs against the edge
    ZqOwned<zq_curve> made;           ///< holds one that is nobody else's
};
/// `withPoles`: an edge that is one point in space has a curve nevertheless.
DT_EdgeCurve DT_edgeModelCurve(const zq_tedge* edge, bool withPoles);
