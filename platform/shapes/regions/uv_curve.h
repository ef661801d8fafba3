// A curve in a surface's parameters, as whoever draws it there makes it.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// The side of the curve that is enclosed by what it was drawn of: it is the same place whichever way both run.
enum class CosInside { Unknown, Left, Right };
inline CosInside MO_other_side(CosInside side) {
    return side == CosInside::Unknown ? side : side == CosInside::Left ? CosInside::Right : CosInside::Left;
}

/// What is thrown through a closed surface meets two walls. The normals of one lead against its way, those of the other along it,
/// whichever way the curve runs.
enum class CosWall { Unknown, Against, Along };
inline CosWall MO_other_wall(CosWall wall) {
    return wall == CosWall::Unknown ? wall : wall == CosWall::Against ? CosWall::Along : CosWall::Against;
}

struct CosSides {
    CosSides(CosInside its = CosInside::Unknown, CosWall itsWall = CosWall::Unknown)
        : inside(its), wall(itsWall) {}
    bool operator==(const CosSides&) const = default;
    /// For curves that the same thing has drawn, now or before. Without walls the insides tell them apart.
    bool areOnWallOf(const CosSides& other) const {
        return wall == CosWall::Unknown || other.wall == CosWall::Unknown ? inside == other.inside
                                                                          : wall == other.wall;
    }

    CosInside inside;
    CosWall wall;
};

struct UvCurve {
    ZqOwned<zq_spline> spline;
    CosSides sides{};
    /// What leaves the surface along this line, as a fillet, or meets it there. A seam may part the line. Only ever compared.
    const zq_surface* met = nullptr;
};
using UvCurves = std::vector<UvCurve>;
