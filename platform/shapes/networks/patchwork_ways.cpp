/*
 * Finds surfaces that are near some places through the air but far from them along the patchwork.
 * edgesOf sorts edges into joined and open stretches, PatchworkWays lays a grid of nodes on each
 * surface and links the grids across the joined ones, and surfacesBehind measures ways over these
 * links. Surfaces go by their index in the span, so both steps need the same ones in the same
 * order.
 */
#include "shapes/networks/patchwork_ways.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <queue>
#include <unordered_map>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"

using qxLinear::Point;

qxLinear::Range3d boxOf(const zq_surface& surface) {
    const zq_mmbox* box = zq_box(&surface);
    return {Point(box->min), Point(box->max)};
}

std::array<double, 2> placeOn(const zq_surface& s, const EdgePart& part, double share) {
    const zq_surface::Direction& across = part.edge.constantV ? s.v : s.u;
    const double along = std::lerp(part.from, part.to, share),
                 fixed = part.edge.atEnd ? across.end() : across.start();
    return part.edge.constantV ? std::array{along, fixed} : std::array{fixed, along};
}

PatchworkEdges edgesOf(std::span<zq_surface* const> surfaces, double gap) {
    // Keeps the faces alive while the joints and maps below refer to them by pointer.
    std::vector<ZqOwnedFaces> owned;
    std::vector<zq_face*> faces;
    std::unordered_map<const zq_face*, int> numbers;
    for (const zq_surface* surface : surfaces) {
        faces.push_back(owned.emplace_back(zq_face_srf(surface)).get());
        numbers[faces.back()] = static_cast<int>(faces.size()) - 1;
    }
    const auto partOf = [&](const zq_tedge* edge, double from, double to) {
        // Sides 0 and 2 have v fixed at its start and end, sides 1 and 3 have u fixed at its end
        // and start. a[!constantV] picks the coordinate that runs.
        const int side = zq_te_on_srf_e(edge);
        const bool constantV = side % 2 == 0;
        double a[3] = {}, b[3] = {};
        zq_eval1_0(from, edge->pedge, a), zq_eval1_0(to, edge->pedge, b);
        return EdgePart{numbers.at(edge->boundary->face),
                        {constantV, side == 1 || side == 2},
                        a[!constantV],
                        b[!constantV]};
    };
    PatchworkEdges edges;
    std::unordered_map<const zq_tedge*, std::vector<std::pair<double, double>>> joined;
    for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(faces, gap)) {
        // Ordered by minmax for the search of gaps, whereas edges.joined keeps the direction, as
        // equal shares of both parts have to meet.
        for (const int i : {0, 1}) joined[joint.edges[i]].push_back(std::minmax(joint.from[i], joint.to[i]));
        edges.joined.push_back({partOf(joint.edges[0], joint.from[0], joint.to[0]),
                                partOf(joint.edges[1], joint.from[1], joint.to[1])});
    }
    for (const zq_face* face : faces)
        zq_for_face_edges(face, [&](const zq_tedge* edge) {
            double domain[2];
            if (zq_q_te_sing(edge) || zq_domain(edge->pedge, domain) != 0) return;
            auto& parts = joined[edge];
            std::ranges::sort(parts);
            // An empty stretch at the end closes the last gap. If 0.2 to 0.5 and 0.4 to 0.7 are
            // joined on 0 to 1, then 0 to 0.2 and 0.7 to 1 are open. An edge without joints is
            // open as a whole.
            parts.emplace_back(domain[1], domain[1]);
            double from = domain[0];
            for (const auto& [start, end] : parts) {
                constexpr double kLeast = 1e-6;
                if (start - from > kLeast * (domain[1] - domain[0]))
                    edges.open.push_back(partOf(edge, from, start));
                from = std::max(from, end);
            }
        });
    return edges;
}

namespace {

/// Of the nodes on a surface.
constexpr int kSteps = 6, kRow = kSteps + 1, kNodes = kRow * kRow;

// Counts within one surface, in the order in which the constructor lays the nodes: u halfway and v
// at its end give 6 * 7 + 3 = 45. uv must lie within the domain.
int nodeNear(const zq_surface& s, const std::array<double, 2>& uv) {
    const auto step = [](const zq_surface::Direction& d, double t) {
        return static_cast<int>(std::lround((t - d.start()) / (d.end() - d.start()) * kSteps));
    };
    return step(s.v, uv[1]) * kRow + step(s.u, uv[0]);
}

}  // namespace

PatchworkWays::PatchworkWays(std::span<zq_surface* const> surfaces, const PatchworkEdges& edges)
    : m_next(surfaces.size() * kNodes) {
    for (const zq_surface* s : surfaces) {
        const int first = static_cast<int>(m_nodes.size());
        for (int j = 0; j < kRow; ++j)
            for (int i = 0; i < kRow; ++i) {
                const int node = first + j * kRow + i;
                zq_eval_srf_0(std::lerp(s->u.start(), s->u.end(), double(i) / kSteps),
                              std::lerp(s->v.start(), s->v.end(), double(j) / kSteps), s,
                              m_nodes.emplace_back().data());
                // Links lead to nodes ahead, so that no pair in a grid is linked twice. Those
                // nodes have no position yet.
                if (i < kSteps) link(node, node + 1);
                if (j < kSteps) link(node, node + kRow);
                if (i < kSteps && j < kSteps) link(node, node + kRow + 1), link(node + 1, node + kRow);
            }
    }
    for (const auto& joint : edges.joined)
        for (int i = 0; i <= kSteps; ++i) {
            int ends[2];
            for (const int side : {0, 1}) {
                const zq_surface& s = *surfaces[joint[side].surface];
                ends[side] =
                    joint[side].surface * kNodes + nodeNear(s, placeOn(s, joint[side], double(i) / kSteps));
            }
            link(ends[0], ends[1]);
        }
}

// Shortest ways from all places at once, with one flag for each surface. Without places none is
// set.
std::vector<char> PatchworkWays::surfacesBehind(std::span<const PatchworkPlace> places, double reach) const {
    // Half round a tube it is not yet twice as far across the surfaces as through the air; steps make a way longer.
    constexpr double kFurther = 2, kLonger = 0.15;
    const double farthest = (kFurther + kLonger) * reach;
    std::vector<double> far(m_nodes.size(), HUGE_VAL);
    std::priority_queue<std::pair<double, int>, std::vector<std::pair<double, int>>, std::greater<>> waiting;
    const auto reached = [&](int node, double distance) {
        // Ways of `farthest` or more are dropped and stay infinite. The test at the end still
        // holds, as it never asks for more than that.
        if (distance < std::min(far[node], farthest)) waiting.emplace(far[node] = distance, node);
    };
    qxLinear::Range3d around;
    for (const PatchworkPlace& place : places) {
        around.include(place.at);
        for (int node = place.surface * kNodes; node < (place.surface + 1) * kNodes; ++node)
            reached(node, distance(m_nodes[node], place.at));
    }
    while (!waiting.empty()) {
        const auto [way, node] = waiting.top();
        waiting.pop();
        // A shorter way to this node turned up after this entry was queued.
        if (way > far[node]) continue;
        for (const int other : m_next[node]) reached(other, way + distance(m_nodes[node], m_nodes[other]));
    }
    std::vector<char> behind(m_nodes.size() / kNodes, false);
    for (size_t node = 0; node < m_nodes.size(); ++node) {
        // No place is nearer than the box around them all, so this spares far nodes the loop over
        // places.
        if (behind[node / kNodes] || distance2(around, m_nodes[node]) >= reach * reach) continue;
        double near = reach;
        for (const PatchworkPlace& place : places) near = std::min(near, distance(m_nodes[node], place.at));
        // With reach 10 and a node 4 away, ways above 9.5 count as behind. Half round a tube 4
        // across is about 6.3 and doesn't.
        behind[node / kNodes] = near < reach && far[node] > kFurther * near + kLonger * reach;
    }
    // A surface that holds a place is not behind, even if it bends round so far that one of its
    // own nodes passed the test.
    for (const PatchworkPlace& place : places) behind[place.surface] = false;
    return behind;
}
