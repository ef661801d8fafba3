#include "shapes/patchworks/edges_that_met.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/surfaces.h"

using qxLinear::Point;

namespace {

constexpr SurfaceEdge kEdges[] = {{false, false}, {false, true}, {true, false}, {true, true}};

Point onEdge(const zq_surface& surface, SurfaceEdge edge, double share) {
    const double end = edge.atEnd;
    Point at;
    zq_eval_srf_0(std::lerp(surface.u.start(), surface.u.end(), edge.constantV ? share : end),
                  std::lerp(surface.v.start(), surface.v.end(), edge.constantV ? end : share), &surface,
                  at.data());
    return at;
}

struct Edge {
    size_t surface;
    SurfaceEdge edge;
    Point start, end;
    double size;  ///< of the surface
};

std::vector<Edge> edgesOf(std::span<zq_surface* const> surfaces) {
    std::vector<Edge> edges;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const double size = MS_hull_size(*surfaces[i]);
        for (const SurfaceEdge edge : kEdges)
            edges.push_back({i, edge, onEdge(*surfaces[i], edge, 0), onEdge(*surfaces[i], edge, 1), size});
    }
    return edges;
}

}  // namespace

EdgesThatMet::EdgesThatMet(std::span<zq_surface* const> surfaces, double within) {
    const std::vector<Edge> edges = edgesOf(surfaces);
    for (const Edge& b : edges)
        for (const Edge& a : edges) {
            if (a.surface >= b.surface) break;
            const double near = within > 0 ? within : 1e-4 * std::min(a.size, b.size);
            if (distance(b.start, b.end) < near) continue;  // a pole, or a ring
            for (const bool isReversed : {false, true}) {
                if (distance(isReversed ? a.end : a.start, b.start) >= near ||
                    distance(isReversed ? a.start : a.end, b.end) >= near)
                    continue;
                const zq_surface &one = *surfaces[a.surface], &other = *surfaces[b.surface];
                // Their parameters may run differently inside.
                double apart = 0;
                for (const double share : {0.3, 0.5})
                    apart = std::max(apart, distance(onEdge(one, a.edge, isReversed ? 1 - share : share),
                                                     onEdge(other, b.edge, share)));
                if (apart >= 0.1 * b.size) continue;
                const Joint joint = jointOnEdge(one, a.edge);
                const JointDeviation now =
                    measureJoint(other, b.edge, isReversed ? reversedJoint(joint) : joint);
                if (now.gap > near) continue;
                constexpr double kSmooth = 0.01;
                m_meetings.push_back({a.surface, b.surface, a.edge, b.edge, isReversed, apart < near,
                                      now.angle < kSmooth ? JointOrder::Tangent : JointOrder::Position});
            }
        }
}

/// With them an edge can be the other one, instead of nearly that with many more.
static void takeKnots(zq_surface& surface, SurfaceEdge edge, const zq_surface& from, SurfaceEdge other,
                      bool isReversed) {
    const auto along = [](const zq_surface& s, SurfaceEdge its) -> const zq_surface::Direction& {
        return its.constantV ? s.u : s.v;
    };
    const zq_surface::Direction& its = along(from, other);
    for (int i = its.degree; i < its.degree + its.spans - 1; ++i) {
        const double share = (its.knots[i] - its.start()) / (its.end() - its.start());
        const zq_surface::Direction& own = along(surface, edge);
        const double knot = std::lerp(own.start(), own.end(), isReversed ? 1 - share : share),
                     near = 1e-6 * (own.end() - own.start());
        if (std::ranges::none_of(own.knots, [=](double each) { return std::abs(each - knot) < near; }))
            zq_srf_add_kn(knot, 1, edge.constantV ? 0 : 1, &surface, 0);
    }
}

void EdgesThatMet::close(std::span<zq_surface* const> surfaces, const JointDeviation& tolerances,
                         int mostSpans, const double* direction, const Settle& settle) const {
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (!surfaces[i]) continue;
        std::vector<JointTask> tasks;
        for (const Meeting& meeting : m_meetings) {
            if (meeting.second != i || !surfaces[meeting.first]) continue;
            const Joint joint = jointOnEdge(*surfaces[meeting.first], meeting.firstEdge);
            if (meeting.isEven)
                takeKnots(*surfaces[i], meeting.secondEdge, *surfaces[meeting.first], meeting.firstEdge,
                          meeting.isReversed);
            tasks.push_back({meeting.secondEdge,
                             meeting.isReversed ? reversedJoint(joint) : joint,
                             meeting.order,
                             {.direction = direction}});
        }
        if (tasks.empty()) continue;
        // Neighbours on both sides of a pole needn't end in one point.
        std::vector<SurfaceEdge> poles;
        for (const SurfaceEdge edge : kEdges)
            if (MS_has_pole(*surfaces[i], edge.constantV, edge.atEnd, ZQ_tol_dist)) poles.push_back(edge);
        alignEdges(*surfaces[i], tasks, tolerances, mostSpans);
        for (const SurfaceEdge& pole : poles) MS_close_pole(*surfaces[i], pole.constantV, pole.atEnd);
        if (settle) settle(i, tasks);
    }
}
