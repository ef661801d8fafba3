// Where branches cross, both surfaces touch, and each goes over to the other side of its partner there.
#pragma once
#include <vector>

#include "nurbs/meeting/surface_pair.h"

namespace nurbs {

/// A branch from crossing to crossing. All that come to one end in the same place, to the last digits, and each part keeps both surfaces on
/// the same sides: it runs by the product of their normals.
std::vector<zq_xseg> partedAtCrossings(const SurfacePair& pair, const Ridge& ridge, zq_xseg branch);

}  // namespace nurbs
