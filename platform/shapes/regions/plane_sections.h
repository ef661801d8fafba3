// What surfaces have in common with a plane.
#pragma once
#include <vector>

#include "base/linear/fwd.h"
#include "nurbs/build.h"

/// False where all control points lie on one side of the plane: so does the surface then. The matrix leads to where it stands.
bool MS_can_meet_plane(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                       const qxLinear::Plane& plane, double tolerance);

/// Adds the curves along which the plane cuts a surface, or only what of them lies in one of its faces. False where one of them
/// couldn't be followed to its end. What lies in the plane has none but where the surface goes on out of it.
bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<ZqOwned<zq_spline>>& curves);

/// Faces that meet in the plane both have their common edge: it stays once. Edges count as one where they lie as near as when faces are
/// stitched.
void MS_keep_edges_once(std::vector<ZqOwned<zq_spline>>& curves, double tolerance);
