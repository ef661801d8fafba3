// Lines that end on a neighbour, but bend otherwise there, as those of a collar that leaves a flat panel.
#include <cmath>
#include <optional>

#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// The only face that has to run on into the edge's neighbour: on the other side there is none, or a woven one, which is that neighbour.
/// -1 without one.
int faceOnRim(const Graph& graph, const Edge& edge) {
    if (!edge.neighbour || edge.sheet || edge.faces[0] < 0) return -1;
    if (edge.faces[1] < 0) return edge.faces[0];
    for (const int k : {0, 1})
        if (graph.faces[edge.faces[k]].woven.get() == edge.neighbour) return edge.faces[!k];
    return -1;
}

/// A free line from the neighbour's rim through the face beside that.
bool leavesFor(const Graph& graph, const Edge& line, const Edge& rim) {
    const int face = faceOnRim(graph, rim);
    return !line.neighbour && (line.faces[0] == face || line.faces[1] == face);
}

/// How the edge's face has to bend across it there, on the side of the edge's normals. Nothing where no line tells. Tangent planes alone
/// settle how it bends along the edge.
std::optional<Edge::OwnBend> askedByLines(const Graph& graph, const Edge& edge, int end) {
    const JointGround ground = edge.groundAt(end, JointOrder::Curvature);
    Vector along = derivativesAt(*edge.curve, end)[1];
    along.normalize();
    Edge::OwnBend sum;
    double count = 0;
    for (const auto& [number, isEnd] : graph.vertices[edge.vertices[end]].ends) {
        const Edge& line = graph.edges[number];
        if (!leavesFor(graph, line, edge)) continue;
        const auto d = derivativesAt(*line.curve, isEnd);
        Vector way = d[1];
        way.normalize();
        const double cosine = dot(way, along), across = 1 - cosine * cosine;
        constexpr double kAcross = 0.25;
        if (across < kAcross) continue;
        const double own = dot(ground.normal, d[2]) / d[1].length2(),
                     its = dot(ground.height.second(way), way),
                     strongest = std::max(std::abs(own), ground.height.strongest());
        // What is drawn to run on does so but for a little.
        constexpr double kAlike = 0.1, kOther = 0.3;
        const double off = strongest > 0 ? std::abs(own - its) / strongest : 0,
                     x = std::clamp((off - kAlike) / (kOther - kAlike), 0., 1.);
        sum.across += (own - its) / across, sum.share += x * x * (3 - 2 * x), ++count;
    }
    if (count == 0) return std::nullopt;
    const Vector aside = cross(ground.normal, along);
    return Edge::OwnBend{dot(ground.height.second(aside), aside) + sum.across / count, sum.share / count};
}

/// The other edge on a neighbour, if the rim only passes the crossing.
const std::pair<int, bool>* nextOnRim(const Graph& graph, int edge, bool atEnd) {
    constexpr double kStraight = -0.99;
    const std::pair<int, bool>* next = nullptr;
    const Vector way = graph.wayFrom({edge, atEnd});
    for (const auto& its : graph.vertices[graph.edges[edge].vertices[atEnd]].ends)
        if (its != std::pair(edge, atEnd) && graph.edges[its.first].neighbour &&
            dot(way, graph.wayFrom(its)) < kStraight)
            next = &its;
    return next;
}

}  // namespace

Flat Edge::bendAcross(double t, const JointGround& ground) const {
    const auto d = derivativesAt(*curve, t);
    const Vector x = unit(d[1]), y = cross(ground.normal, x);
    const SurfaceHeight& its = ground.height;
    return {dot(its.second(y), y),
            dot(its.third(y), x) - 2 * dot(d[2], y) / d[1].length2() * dot(its.second(x), y)};
}

void Graph::findBendsOnRims() {
    std::vector<std::array<std::optional<Edge::OwnBend>, 2>> asked(edges.size());
    const auto isRim = [&](const Edge& edge) { return faceOnRim(*this, edge) >= 0; };
    for (size_t i = 0; i < edges.size(); ++i)
        for (const int end : {0, 1})
            if (isRim(edges[i])) asked[i][end] = askedByLines(*this, edges[i], end);
    // Normals of edges that meet may lie on different sides.
    const auto sideAt = [&](const std::pair<int, bool>& end) {
        return end.second ? edges[end.first].sign : 1;
    };
    /// What the next line beyond that end asks, and how far away it is: rims may be drawn in pieces that end elsewhere.
    const auto nextAsked = [&](std::pair<int, bool> end) {
        double sign = 1, length = 0;
        for (size_t steps = 0; steps < edges.size() && !asked[end.first][end.second]; ++steps) {
            const auto* next = nextOnRim(*this, end.first, end.second);
            if (!next || !isRim(edges[next->first])) break;
            sign *= sideAt(end) * sideAt(*next), end = *next;
            if (asked[end.first][end.second]) break;
            length += edges[end.first].length, end.second = !end.second;
        }
        Edge::OwnBend its = asked[end.first][end.second].value_or(Edge::OwnBend());
        its.across *= sign;
        return std::pair(its, length);
    };
    for (Edge& edge : edges) edge.ownBends = {}, edge.rims = {};
    for (int i = 0; i < static_cast<int>(edges.size()); ++i) {
        Edge& edge = edges[i];
        if (!isRim(edge)) continue;
        const auto [from, before] = nextAsked({i, false});
        const auto [to, behind] = nextAsked({i, true});
        const double whole = before + edge.length + behind;
        const auto between = [&, &from = from, &to = to](double way) {
            return Edge::OwnBend{std::lerp(from.across, to.across, way / whole),
                                 std::lerp(from.share, to.share, way / whole)};
        };
        edge.ownBends = {between(before), between(before + edge.length)};
        for (const bool atEnd : {false, true}) {
            const Vertex& vertex = vertices[edge.vertices[atEnd]];
            const auto d = derivativesAt(*edge.curve, atEnd);
            const Edge::OwnBend& own = edge.ownBends[atEnd];
            for (const auto& [line, isEnd] : vertex.ends)
                if (own.share > 0 && leavesFor(*this, edges[line], edge))
                    edges[line].rims[isEnd] = {
                        d[1], dot(d[2], cross(vertex.normal, d[1])) / std::pow(d[1].length(), 3),
                        sideAt({i, atEnd}) * own.across, own.share};
        }
    }
}

}  // namespace curvenet
