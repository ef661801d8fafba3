// Polygons in space fall into triangles.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "meshes/compact_mesh.h"

namespace qxGeom {

/// Adds triangles that fill the polygon and run as it does. They name its corners by their places. A polygon that crosses itself
/// is taken as convex.
void appendTriangles(std::span<const std::array<double, 3>> polygon, std::vector<Triangle>& triangles);

/// Normal to the polygon, which runs counter-clockwise around it, and as long as twice its area.
std::array<double, 3> areaVector(std::span<const std::array<double, 3>> polygon);

}  // namespace qxGeom
