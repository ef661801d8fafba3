// The shapes of the regions that a trim cuts a surface into.
#pragma once
#include "nurbs/boxes.h"
#include "shapes/regions/uv_regions.h"

namespace region_shapes {

int boundariesOf(const UvRegion& region);
zq_mmbox boxOf(const UvRegion& region);
/// A place well within the face.
bool findInside(const zq_face* face, double& u, double& v);
/// Wherever that is. The middle does for most regions, and needn't be looked for.
bool findAnyInside(const zq_face* face, double& u, double& v);
/// Where a curve runs back over itself there may be slivers, which nobody means, and crumbs where three meet at a corner of a body. `near`: in
/// space, so narrow they are.
bool isSliver(const UvRegion& region, double near);

}  // namespace region_shapes
