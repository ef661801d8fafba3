// Triangle meshes cut along lines that lie on them.
#pragma once
#include "meshes/places.h"

namespace qxGeom {

/// Places of a mesh, each on a triangle that the next one touches, too. Closed where the last place is the first one again.
using MeshLine = std::vector<MeshCoordinate>;

struct MeshCut {
    CompactMesh mesh;             ///< each piece has vertices of its own
    std::vector<int32_t> pieces;  ///< for each triangle which piece it belongs to
    int32_t pieceCount = 0;
    int32_t gaps = 0;  ///< places where a line left the mesh
};

/// Places within the tolerance of a corner or a side, or the rounding of floats, move there. Pieces narrower than it, or than the
/// least width, go with a neighbour. What is stored several times in one place hangs together. The first triangles are those of the
/// mesh, as far as they are left.
MeshCut meshCut(const CompactMesh& mesh, const MeshPlaces& places, std::span<const MeshLine> lines,
                double tolerance, double leastWidth = 0);

/// The piece that hangs together with a triangle, over seams too, joins a selection of triangles; if it is in there, it leaves.
void meshTogglePiece(const CompactMesh& mesh, const MeshPlaces& places, int32_t triangle,
                     std::vector<char>& isSelected);

/// What is left of a mesh when triangles and what only they use are taken away.
CompactMesh meshWithout(const CompactMesh& mesh, const std::vector<char>& isRemoved);

}  // namespace qxGeom
