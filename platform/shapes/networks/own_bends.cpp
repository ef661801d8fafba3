// Where faces bend otherwise on both sides of an edge, as beside the round edge of a box.
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

std::array<Vector, 4> curveAt(const Graph& graph, const Side& side, double share) {
    const Part& part = side.partAt(share);
    const double t = part.parameterAt(share);
    return derivativesAt(*graph.edges[part.edge].curve, t,
                         t >= part.to ? nurbs::Side::Left : nurbs::Side::Right);
}

/// How the face bends across a side at its end, towards the normal there, as the next side tells. Nothing where that hardly leaves it.
std::optional<double> toldByNext(const Graph& graph, const Side& side, double share, const Side& next,
                                 double nextShare) {
    constexpr double kAcross = 0.2;
    if (next.parts.empty()) return std::nullopt;
    const JointGround ground = graph.groundAt(side, share, JointOrder::Curvature);
    Vector x = curveAt(graph, side, share)[1];
    x.normalize();
    const Vector y = cross(ground.normal, x), xx = ground.height.second(x);
    const auto its = curveAt(graph, next, nextShare);
    const double along = dot(its[1], x), across = dot(its[1], y);
    if (std::abs(across) < kAcross * its[1].length()) return std::nullopt;
    return (dot(ground.normal, its[2]) - along * along * dot(xx, x) - 2 * along * across * dot(xx, y)) /
           (across * across);
}

/// The normals of edges that go on into each other may lie on different sides.
bool isTurnedOver(const Graph& graph, const Part& part, const Part& next) {
    const auto normalAt = [&](const Part& its, bool atEnd) {
        return graph.edges[its.edge]
            .groundAt(its.parameterAt(atEnd ? its.end : its.start), JointOrder::Tangent)
            .normal;
    };
    return dot(normalAt(part, true), normalAt(next, false)) < 0;
}

}  // namespace

void findOwnBends(Graph& graph) {
    for (Face& face : graph.faces)
        for (size_t i = 0, count = face.sides.size(); i < count; ++i) {
            Side& side = face.sides[i];
            const auto leaps = [&](const Part& part) {
                const Edge& edge = graph.edges[part.edge];
                return edge.isTangent && !edge.isRim() && !edge.neighbour && !edge.sheet;
            };
            if (std::ranges::none_of(side.parts, leaps)) continue;
            const auto start = toldByNext(graph, side, 0, face.sides[(i + count - 1) % count], 1),
                       end = toldByNext(graph, side, 1, face.sides[(i + 1) % count], 0);
            if (!start || !end) continue;
            std::vector<double> signs{1};  // of the parts' normals
            for (size_t k = 1; k < side.parts.size(); ++k)
                signs.push_back(isTurnedOver(graph, side.parts[k - 1], side.parts[k]) ? -signs.back()
                                                                                      : signs.back());
            for (size_t k = 0; k < side.parts.size(); ++k) {
                Part& part = side.parts[k];
                if (!leaps(part)) continue;
                const auto acrossAt = [&](double share) {
                    return signs[k] * std::lerp(*start, signs.back() * *end, share);
                };
                part.across = {acrossAt(part.isReversed ? part.end : part.start),
                               acrossAt(part.isReversed ? part.start : part.end)};
            }
        }
}

}  // namespace curvenet
