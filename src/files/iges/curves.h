// Curves as entities. They lie where the file has them; on the way there they may change, so that they have to be copies.
#pragma once
#include "files/iges/entity_list.h"
#include "files/iges/options.h"

struct Attributes;

namespace iges {

/// As a point, a line, a polyline or a spline: whatever the curve is. None for one without points.
Ref addCurve(EntityList& list, zq_spline& curve, const Options& options, Role role);
/// A part of a trim, in space or in the parameters of its surface.
Ref addTrimPiece(EntityList& list, zq_spline& piece, const Options& options, Role role);
Ref addComposite(EntityList& list, const std::vector<Ref>& pieces, Role role);

}  // namespace iges
