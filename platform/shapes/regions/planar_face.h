// Faces from curves in one plane, which bound them.
#pragma once
#include <memory>
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"

/// Each curve continues the one before, up to where that closes. Empty when a loop stays open by more than the gap.
std::vector<std::unique_ptr<zq_spline>> MO_closed_loops(const std::vector<const zq_spline*>& curves,
                                                        double gap);

/// Each curve continues the one before, up to where that closes. A loop inside another one is a hole, and one inside a hole an
/// island; they may cross (`flat_regions.h`). There is a face for every outline and every island, on one plane that they share. Null for
/// curves that leave the plane, or a loop open, by more than the gap. Where u and v lead goes by the axes of a space, which are 1 long. There normals point
/// upwards, or to the side of `facing`, which notes them.
ZqOwnedFaces MO_new_planar_faces(const std::vector<const zq_spline*>& curves, double gap = ZQ_tol_dist,
                                 const qxLinear::AffineMatrix& space = {},
                                 qxLinear::Vector* facing = nullptr);

/// For faces that become surfaces. Normals point where the first outline's does, or to the other side for what is mirrored. Coordinates
/// with few digits don't quite keep to a plane: what leaves it by no more than a hundredth of the largest outline's size is laid onto it.
ZqOwnedFaces MO_new_flattened_faces(const std::vector<const zq_spline*>& curves, double gap = ZQ_tol_dist,
                                    bool isMirrored = false);

/// For pictures of faces, also of those that aren't quite flat: the plane runs through the first point, square to the first
/// outline's normal, and what leaves it is laid onto it. Holes have to be parallel to it. The surface runs along x and y, x and z or y and
/// z where the plane does, a steep one's v upwards, and the faces' normals point where the outline's does.
ZqOwnedFaces MO_new_shown_faces(const std::vector<const zq_spline*>& curves, double gap);

/// Of length 1, on the side from which a closed outline runs round counter-clockwise. False for one that encloses nothing.
bool MO_outline_normal(const zq_spline& outline, double* normal);
