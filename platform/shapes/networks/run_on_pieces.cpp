/*
 * Splits a network of curves at its crossings and bends the pieces so that they run on smoothly.
 * The graph supplies edges and vertices, and its faces are found before vertices are judged,
 * because these tell a border from the inside. Each edge gives one piece under the same number, by
 * which the ends at a vertex find their curves. Only when all pieces exist are the vertices
 * passed, and each is either bent or listed as irregular.
 */
#include "shapes/networks/run_on_pieces.h"

#include <algorithm>
#include <cmath>

#include "shapes/blends/align.h"
#include "shapes/chains/continuity.h"
#include "shapes/networks/drawn_sources.h"

using namespace curvenet;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kNearly = 0.1;  // radians
using End = std::pair<int, bool>;

// A vertex lies inside if all its edges have a second face. There exactly four ends are regular,
// so three that meet inside are not, while at a border up to four will do.
bool isRegular(const Graph& graph, const Vertex& vertex) {
    constexpr size_t kCrossing = 4;
    const bool isInside = std::ranges::all_of(
        vertex.ends, [&](const End& end) { return graph.edges[end.first].faces[1] >= 0; });
    return isInside ? vertex.ends.size() == kCrossing : vertex.ends.size() <= kCrossing;
}

class Bending {
 public:
    Bending(const Graph& graph, RunOnPieces& made) : m_graph(graph), m_made(made) {}

    void bendAt(const Vertex& vertex) {
        const auto isCrease = [&](const End& end) { return edgeOf(end).isCrease; };
        for (const End& end : vertex.ends) {
            if (isHeld(end) || isCrease(end)) continue;
            const Vector way = m_graph.wayFrom(end);
            const auto next = std::ranges::find_if(vertex.ends, [&](const End& other) {
                const Vector its = m_graph.wayFrom(other);
                return other != end && !isCrease(other) && cross(way, its).length() < kNearly &&
                       dot(way, its) < 0;
            });
            // A free pair is found from both of its ends, so only the smaller one acts: (2, true)
            // bends with (5, false), and not again the other way round. A held end is skipped by
            // the loop, so its free partner has to act whatever the order.
            if (next == vertex.ends.end())
                bendOntoNeighbour(vertex, end);
            else if (isHeld(*next) || end < *next)
                bendTogether(end, *next);
        }
    }

 private:
    const Edge& edgeOf(const End& end) const { return m_graph.edges[end.first]; }
    bool isHeld(const End& end) const { return edgeOf(end).neighbour != nullptr; }
    zq_spline* pieceOf(const End& end) const { return m_made.pieces[end.first].curve.get(); }

    void bendTogether(const End& one, const End& other) {
        const bool isAlone = isHeld(other);
        MO_align_crv_G1(pieceOf(one), one.second, pieceOf(other), other.second,
                        isAlone ? ALIGN_FIRST : ALIGN_NEIGHBOURS, 1, 1);
        // Comes second, because a common curvature presupposes the common direction.
        if (!edgeOf(one).isTangent && !edgeOf(other).isTangent)
            MO_align_crv_G2(pieceOf(one), one.second, pieceOf(other), other.second,
                            isAlone ? ALIGN_FIRST : ALIGN_BOTH, 0, 0);
    }
    void bendOntoNeighbour(const Vertex& vertex, const End& end) {
        const auto border =
            std::ranges::find_if(vertex.ends, [&](const End& other) { return isHeld(other); });
        if (border == vertex.ends.end()) return;
        const Foot& foot = border->second ? edgeOf(*border).feet.back() : edgeOf(*border).feet.front();
        const auto ground = groundOn(*foot.on, foot.uv.data(), JointOrder::Curvature);
        if (!ground) return;
        const auto d = derivativesAt(*pieceOf(end), end.second);
        const double leaves = dot(d[1], ground->normal);
        if (std::abs(leaves) > kNearly * d[1].length()) return;
        // Takes out what leaves the tangent plane, then gives the second derivative the
        // neighbour's own bend in that direction. If its part along the normal is 5 and the ground
        // asks for 2, -3 is added. What lies in the plane stays.
        const Vector first = d[1] - leaves * ground->normal;
        const double bend = dot(ground->height.second(first), first);
        const Vector second = d[2] + (bend - dot(d[2], ground->normal)) * ground->normal;
        MO_match_crv_end_derivs(pieceOf(end), end.second, {{first, second}, {}},
                                edgeOf(end).isTangent ? 1 : 3);
    }

    const Graph& m_graph;
    RunOnPieces& m_made;
};

}  // namespace

RunOnPieces MS_run_on_pieces(std::span<const NetworkCurve> curves, double gap) {
    const auto [sources, numbers] = DrawnSources(curves);
    Graph graph = graphOf(sources, gap);
    findFaces(graph);
    RunOnPieces made;
    for (const Edge& edge : graph.edges) {
        // Three control points belong to each end.
        constexpr int kDegree = 5;
        // Edges on neighbours get a piece, too: leaving one out would shift the numbers that
        // pieceOf() relies on.
        auto& piece = made.pieces.emplace_back(
            RunOnPieces::Piece{ZqOwned<zq_spline>(zq_bs_copy(edge.curve.get())), numbers[edge.source]});
        if (piece.curve->degree < kDegree) zq_set_deg_bs(piece.curve.get(), kDegree);
    }
    Bending bending(graph, made);
    for (const Vertex& vertex : graph.vertices) {
        if (vertex.ends.empty()) continue;
        if (isRegular(graph, vertex))
            bending.bendAt(vertex);
        else
            made.irregular.push_back(vertex.at);
    }
    return made;
}
