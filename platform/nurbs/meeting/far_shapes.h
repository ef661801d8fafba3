// Shapes that stand far from the origin, where few digits are left for what lies between them: copies are looked at that stand next to it.
#pragma once
#include "nurbs/meeting/arcs.h"
#include "nurbs/records.h"

namespace nurbs {

/// The way to two shapes that are more than a hundred times as far away as they are large, from their boxes; else 0. It is a multiple of a
/// power of two, so that coordinates lose nothing when it is taken away.
Vector3 wayToFarShapes(const zq_mmbox& a, const zq_mmbox& b);

}  // namespace nurbs
