// How the surfaces of a patchwork hang together: which parts of their edges run along each other, which are open, and how far it is from
// place to place across them.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "base/linear/shapes.h"
#include "nurbs/fwd.h"
#include "shapes/joints/joints.h"

qxLinear::Range3d boxOf(const zq_surface& surface);

/// A part of an edge, by the parameters of its surface.
struct EdgePart {
    int surface;
    SurfaceEdge edge;
    double from, to;
};
std::array<double, 2> placeOn(const zq_surface& surface, const EdgePart& part, double share);

struct PatchworkEdges {
    std::vector<std::array<EdgePart, 2>> joined;  ///< both in the same direction
    std::vector<EdgePart> open;
};
PatchworkEdges edgesOf(std::span<zq_surface* const> surfaces, double gap);

struct PatchworkPlace {
    int surface;
    qxLinear::Point at;
};

/// Ways from place to place across the surfaces.
class PatchworkWays {
 public:
    PatchworkWays(std::span<zq_surface* const> surfaces, const PatchworkEdges& edges);

    /// Which surfaces lie behind all places, as on the other side of a thin wall: within `reach` through the air, but far away across the
    /// patchwork.
    std::vector<char> surfacesBehind(std::span<const PatchworkPlace> places, double reach) const;

 private:
    void link(int a, int b) { m_next[a].push_back(b), m_next[b].push_back(a); }

    std::vector<qxLinear::Point> m_nodes;  ///< so many on each surface
    std::vector<std::vector<int>> m_next;
};
