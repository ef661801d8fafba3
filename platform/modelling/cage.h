// The control cage of a subdivision body: the net of faces whose limit is the body's smooth surface.
#pragma once
#include "base/linear/points.h"
#include "meshes/half_edge_mesh.h"

namespace qxDGD {

struct CageFace {
    bool operator==(const CageFace&) const = default;
};

/// What a crease is drawn as, in place of what the cage makes of it, where the half-edge starts. With V on the crease and U and W beside
/// it, on the left and on the right, each side sees the other one's vertex moved by second * (2V - U - W) + first * (U - W). 1 and 0 are
/// the sharp crease, 0 and 0 none at all.
struct CreaseShape {
    bool isGiven = false;
    float second = 0, first = 0;
    bool operator==(const CreaseShape&) const = default;
};

/// Both sides of an edge have the same sharpness. 0 is smooth, and from `kSharp` on the edge stays as it is. In between, each 1 halves
/// the width over which it is rounded off.
struct CageEdge {
    float sharpness = 0;
    CreaseShape shape = {};

    operator float() const { return sharpness; }
    /// Another crease than before has no shape yet.
    CageEdge& operator=(float s) {
        if (s != sharpness) shape = {};
        return sharpness = s, *this;
    }
    bool operator==(const CageEdge&) const = default;
};
constexpr float kSharp = 10;

using SubdivControlCage = qxGeom::HalfEdgeMesh<qxLinear::Point, CageEdge, CageFace>;

}  // namespace qxDGD
