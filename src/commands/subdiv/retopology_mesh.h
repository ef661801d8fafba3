// The net that users draw over bodies and surfaces to get a body with fewer, better faces. Its command keeps it; what the settings mean
// is up to the tool that draws it.
#pragma once
#include <array>

#include "commands/own_shape.h"
#include "meshes/half_edge_mesh.h"

struct Dag_node;

/// Half an edge.
struct RetopologyEdge {
    int32_t kind = 0;
    std::array<int32_t, 2> counts{4, 4};
    double value = 0;
    bool flag = true;
    std::vector<qxLinear::Point> points;  ///< that it is drawn through
    OwnShape<zq_spline> curve;            ///< both halves have the same one
    bool operator==(const RetopologyEdge&) const = default;
};
template <class Io>
void fields(Io& io, RetopologyEdge& e) {
    io(e.kind, e.counts, e.value, e.flag, e.points, e.curve);
}

struct RetopologyFace {
    Dag_node* body = nullptr;        ///< the one below it
    std::vector<int32_t> cageFaces;  ///< those of the body's cage that it covers
    qxLinear::Point point{0., 0., 0.};
    bool operator==(const RetopologyFace&) const = default;
};
template <class Io>
void fields(Io& io, RetopologyFace& f) {
    io(f.body, f.cageFaces, f.point);
}

struct RetopologyMesh : qxGeom::HalfEdgeMesh<qxLinear::Point, RetopologyEdge, RetopologyFace> {
    /// The numbers of what is there, without gaps.
    void fields(ioWriteContext& io);
    void fields(ioReadContext& io);
};
