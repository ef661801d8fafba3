// Edges inside a surface are shaded as edges: corners that lie on one are there once for each of its sides.
#pragma once
#include "nurbs/triangles/mesh_face.h"

namespace nurbs {

/// Gives each triangle the normals of its own side. Corners whose normals agree stay one, and all copies of a corner have its place.
void separateSides(const zq_surface& surface, FaceMesh& mesh);

}  // namespace nurbs
