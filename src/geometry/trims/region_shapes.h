// The shapes of the regions that a trim cuts a surface into.
#pragma once
#include <utility>
#include <vector>

#include "nurbs/boxes.h"
#include "shapes/regions/uv_regions.h"

namespace region_shapes {

int boundariesOf(const UvRegion& region);
zq_mmbox boxOf(const UvRegion& region);
/// A place well within the face.
bool findInside(const zq_face* face, double& u, double& v);
/// Wherever that is. The middle does for most regions, and needn't be looked for.
bool findAnyInside(const zq_face* face, double& u, double& v);
/// Further ones, on the straight ways from a place inside to its edges, and near these.
std::vector<std::pair<double, double>> placesTowardsEdges(const UvRegion& region, double u, double v);
/// Where lines meet at a corner of a body, each as near as it was fitted, they may leave a crumb. It is no longer round than that, in
/// space.
bool isCrumb(const UvRegion& region, double most);
/// Where a curve runs back over itself there may be slivers, which nobody means, no wider than `near` in space. What has many holes is
/// none.
bool isSliver(const UvRegion& region, double near);
/// In space, for a long one.
double widthOf(const UvRegion& region);
/// In the parameters.
double areaOf(const zq_face* faces);

}  // namespace region_shapes
