// A curve in a surface's parameters, as whoever draws it there makes it.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// The side of the curve that is enclosed by what it was drawn of: it is the same place whichever way both run.
enum class CosInside { Unknown, Left, Right };
inline CosInside MO_other_side(CosInside side) {
    return side == CosInside::Unknown ? side : side == CosInside::Left ? CosInside::Right : CosInside::Left;
}

struct UvCurve {
    ZqOwned<zq_spline> spline;
    CosInside inside = CosInside::Unknown;
};
using UvCurves = std::vector<UvCurve>;
