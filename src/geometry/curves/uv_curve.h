// A curve in a surface's parameters, as whoever draws it there makes it.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "scene/shapes/surface_curves.h"

struct UvCurve {
    ZqOwned<zq_spline> spline;
    CosInside inside = CosInside::Unknown;
};
using UvCurves = std::vector<UvCurve>;
