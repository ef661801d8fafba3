// Triangles laid into the plane: to fill an outline, or to keep their shape.
#pragma once
#include <array>
#include <span>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "meshes/compact_mesh.h"

namespace qxGeom {

using FlatPoint = std::array<double, 2>;

struct FlatTask {
    std::span<const qxLinear::Point> points;
    std::span<const Triangle> triangles;
};

/// Where the points lie when those of the outline are led to the border of a convex shape, and each other one to a mean of its
/// neighbours. No triangle folds, whatever shape it has in space; one with all corners on the same side of the border is pressed
/// flat. Holes get smaller or larger as it suits the rest. None for a net that can't be spread.
std::vector<FlatPoint> meshSpread(const FlatTask& net, std::span<const std::pair<int, FlatPoint>> border);

/// As a sheet that bends but hardly stretches: lengths stay as nearly as they all can. With normals of the shape under the net edges
/// count as arcs. None for a net that doesn't hang together.
std::vector<FlatPoint> meshFlatten(const FlatTask& net, std::span<const qxLinear::Normal> normals = {});

}  // namespace qxGeom
