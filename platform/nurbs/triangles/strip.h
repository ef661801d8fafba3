// The ground between a face's boundary and the cells inside it, triangulated in the parameters (numbers/triangulation.h). Edges
// that lie too far from the surface are halved. Points lie on a lattice of whole numbers, so that neighbours agree to the last bit.
#pragma once
#include <utility>
#include <vector>

#include "nurbs/triangles/growing_mesh.h"

namespace nurbs {

/// `cellEdges` are the cells' outermost ones, as pairs of vertices. For `evenly` and `finer` see meshFace.
MeshStatus fillStrip(GrowingMesh& mesh, const std::vector<BoundaryLoop>& loops,
                     const std::vector<std::pair<int, int>>& cellEdges, const Bending& bending, bool evenly,
                     std::vector<std::pair<int, int>>* finer);

}  // namespace nurbs
