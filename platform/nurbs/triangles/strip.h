// The ground between a face's boundary and the cells inside it, triangulated in the parameters (numbers/triangulation.h). Edges
// that lie too far from the surface are halved. Points lie on a lattice of whole numbers, so that neighbours agree to the last bit.
#pragma once
#include <array>
#include <utility>
#include <vector>

#include "nurbs/triangles/cells.h"
#include "nurbs/triangles/growing_mesh.h"

namespace nurbs {

/// What the strip has to keep to.
struct Lattice {
    std::vector<std::pair<int, int>> cellEdges;  ///< the outermost ones, as pairs of vertices
    const StepLines& steps;
    const std::vector<std::array<double, 2>>& crossings;  ///< see Cells
};

/// For `finer` see meshFace.
MeshStatus fillStrip(GrowingMesh& mesh, const std::vector<BoundaryLoop>& loops, const Lattice& lattice,
                     const Bending& bending, std::vector<std::pair<int, int>>* finer);

}  // namespace nurbs
