// A curve that turns about an axis.
#pragma once
#include <array>
#include <numbers>

#include "base/linear/points.h"
#include "nurbs/build.h"

struct RevolveAxis {
    qxLinear::Point point;
    qxLinear::Vector direction{0, 0, 1};
};

struct RevolveSweep {
    double from = 0;  ///< radians, counter-clockwise about the axis
    double to = 2 * std::numbers::pi;
    double pitch = 0;    ///< how far the curve climbs along the axis in a whole turn
    int32_t degree = 2;  ///< about the axis; exact turns have at least 2
    /// So many even pieces about the axis, which come near the circle and need no weights for it; of degree 1 they make a
    /// prism. 0: an exact turn.
    int32_t sections = 0;
    bool hasSeam =
        false;  ///< a whole turn in sections begins and ends at `from`, for programs that can't read periodic surfaces
};

/// u runs along the curve, v about the axis, by the angle. Whole turns in enough sections have no seam, unless one is asked for. Null for an axis without
/// direction, for no turn at all, and for a curve on the axis or round it.
ZqOwned<zq_surface> MO_revolve_surface(const zq_spline& profile, const RevolveAxis& axis,
                                       const RevolveSweep& sweep, double tolerance);

/// More than half a turn covers a part of the surface twice: the curve has one on each side of the axis, and half a turn takes one to the
/// other, as with the whole section of a bowl.
bool MO_covers_itself(const zq_spline& profile, const RevolveAxis& axis, const RevolveSweep& sweep);

/// A profile for bodies that bulge both ways. The first three points say how the body is round about the axis, the other two how it is
/// along that: the arc's circle passes them, moved over one another, and between them the circle that the others make. From there
/// its angles count. Null where there is no such arc.
ZqOwned<zq_spline> MO_revolve_profile_arc(const std::array<qxLinear::Point, 5>& points,
                                          const RevolveAxis& axis, double from, double to);
