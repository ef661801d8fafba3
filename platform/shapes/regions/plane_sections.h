// What surfaces have in common with a plane.
#pragma once
#include <vector>

#include "base/linear/fwd.h"
#include "nurbs/build.h"

/// False where all control points lie on one side of the plane: so does the surface then. The matrix leads to where it stands.
bool MS_can_meet_plane(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                       const qxLinear::Plane& plane, double tolerance);

/// Adds the curves along which the plane cuts a surface, or only what of them lies in one of its faces. False where one of them
/// couldn't be followed to its end. A surface that lies in the plane has none.
bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<ZqOwned<zq_spline>>& curves);
