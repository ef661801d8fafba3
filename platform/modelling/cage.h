// The control cage of a subdivision body: the net of faces whose limit is the body's smooth surface.
#pragma once
#include "base/linear/points.h"
#include "meshes/half_edge_mesh.h"

namespace qxDGD {

struct CageFace {
    bool operator==(const CageFace&) const = default;
};

/// Half-edges carry the sharpness of their edge, both sides the same. 0 is smooth, and from `kSharp` on the edge stays as it is. In
/// between, each 1 halves the width over which it is rounded off.
using SubdivControlCage = qxGeom::HalfEdgeMesh<qxLinear::Point, float, CageFace>;
constexpr float kSharp = 10;

}  // namespace qxDGD
