// Surfaces that leave another one along a curve on it, and bend away from it more and more: as it does at first, and with a curvature
// that grows evenly by length.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

struct AcceleratedOptions {
    double length = 10;  ///< of a section
    /// In radians: by so much more than the ground it turns; positive towards the surface's normal.
    double turn = 0.35;
    bool isLeft = true;  ///< it leaves towards the left of the curve, seen against the surface's normal
    double gap = kCloseJoint.gap, angle = kCloseJoint.angle, curvature = kCloseJoint.curvature;
};

/// Null where the curve doesn't lie on the surface, or one of its places has no normal.
ZqOwned<zq_surface> MO_accelerated_surface(const zq_surface& ground, const zq_spline& uvCurve,
                                           const AcceleratedOptions& options);

/// One of several that leave lines which follow each other.
struct AcceleratedStart {
    const zq_surface* ground;
    const zq_spline* uvCurve;
    double turn;
    bool isLeft;
};
struct AcceleratedRow {
    std::vector<ZqOwned<zq_surface>> surfaces;  ///< one for each start; null as above
    bool isOpen = false;  ///< two don't meet in their corner, as where one is longer than it has room for
};
/// Where lines meet at an angle, the surfaces do so as well: they are cut off there, or go on. `apart`: ends no farther from each other
/// are together.
AcceleratedRow MO_accelerated_row(std::span<const AcceleratedStart> starts, AcceleratedOptions options,
                                  double apart);
