// The regions that curves in a surface's parameters cut it into.
#pragma once
#include <span>
#include <vector>

#include "nurbs/faces/faces.h"

/// A region is a ring of faces on the surface: one, or those that meet at the seam of a closed surface where the region runs on
/// across it. Edges on both sides of a cut are twins.
using UvRegion = ZqOwnedFaces;

/// What curves cut a face into. Those that stop short of a neighbour by no more than the gap, in space, run on to it; what leads
/// nowhere doesn't cut. One region, the face itself, where nothing does. None for a face without a surface, or with boundaries that
/// make no sense.
std::vector<UvRegion> MO_uv_regions(const zq_face* face, std::span<const zq_spline* const> uvCurves,
                                    double gap);

/// Sides count as inside.
bool MO_uv_region_holds(const UvRegion& region, double u, double v);

/// All of them as one ring: cuts between them close again.
ZqOwnedFaces MO_join_uv_regions(std::vector<UvRegion> regions);
