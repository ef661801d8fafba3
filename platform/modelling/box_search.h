// Whether shapes reach into a box along the axes, or come as near to it as ZQ_tol_dist.
#pragma once
#include "modelling/placed_mesh.h"
#include "nurbs/records.h"

namespace qxDGA {

bool boxMeets(const zq_mmbox& box, const zq_spline& curve);
/// Of a trimmed surface only the faces count: null for one without trims. Where an edge of theirs passes the box by less than a
/// four thousandth of the surface's size, what reaches into it no further than that may be overlooked.
bool boxMeets(const zq_mmbox& box, const zq_surface& surface, const zq_face* faces);
bool boxMeets(const zq_mmbox& box, const PlacedTriangle& triangle);

}  // namespace qxDGA
