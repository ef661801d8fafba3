// Solids drawn by their edges alone. Where a smaller box stands on one as wide as that, edges leave a corner to all sides, and no view tells
// their order. But of all loops only some can be faces: each edge has two.
#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <set>

#include "base/groups.h"
#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

constexpr double kInLine = 0.1;  ///< the sine of an angle: below it two ways tell no plane

class Solid {
 public:
    /// Where loops have left edges with less than two faces, these may bend more.
    Solid(const Graph& graph, const std::vector<int>& edges)
        : m_graph(graph),
          m_isOpen(std::ranges::any_of(edges, [&](int edge) { return graph.edges[edge].faces[1] < 0; })) {
        for (const int edge : edges) {
            m_beside[edge];
            for (const bool isReversed : {false, true})
                for (const Part& next : behind({edge, isReversed})) findLoop({edge, isReversed}, next);
        }
    }

    /// None unless each edge has two, and no other loops could be these.
    std::vector<Face> faces() {
        while (decide()) continue;
        std::vector<Face> faces;
        for (const auto& [edge, loops] : m_beside)
            if (loops.size() != 2) return {};
        for (Loop& loop : m_loops)
            if (loop.isFace) faces.push_back(std::move(loop.face));
        return faces;
    }

 private:
    struct Loop {
        Face face;
        bool isFace = false;
    };
    /// On from the end of a side, as seen from above its face.
    struct Way {
        Part part;
        double turn;  ///< there, and along the side
        double corner;
        double lean;
        Vector up;
    };

    std::vector<Part> behind(const Part& part) const {
        std::vector<Part> all;
        for (const auto& [edge, isEnd] :
             m_graph.vertices[m_graph.edges[part.edge].vertices[!part.isReversed]].ends)
            if (edge != part.edge) all.push_back({edge, isEnd});
        return all;
    }

    /// Of the edges that go on in the face's plane, the one most to the left.
    Way leftmost(const Part& before, const Part& part, const Vector& up) const {
        constexpr double kSamePlane = 0.01;
        std::vector<Way> ways;
        const Vector in = wayAt(m_graph, part, true);
        for (const Part& next : behind(part)) {
            const EndOfSide its = carriedAlong(m_graph, before, part, next, up);
            const Vector out = wayAt(m_graph, next, false), across = cross(in, out);
            const double corner = std::atan2(dot(its.normal, across), dot(in, out));
            Vector plane = dot(its.normal, across) < 0 ? -across : across;
            if (!(plane.length() > kInLine && plane.normalize())) plane = its.normal;
            ways.push_back({next, its.turn + corner, corner, std::abs(dot(its.normal, out)), plane});
        }
        if (ways.empty()) return {part, 0, 0, 1, up};
        const double least = std::ranges::min_element(ways, {}, &Way::lean)->lean;
        std::erase_if(ways, [&](const Way& way) { return way.lean > least + kSamePlane; });
        return *std::ranges::max_element(ways, {}, &Way::corner);
    }

    /// From a corner round what lies to the left: nothing is drawn in there.
    void findLoop(const Part& last, const Part& first) {
        const double mostLean = m_isOpen ? 0.9 : 0.3;
        Vector up = cross(wayAt(m_graph, last, true), wayAt(m_graph, first, false));
        if (!(up.length() > kInLine && up.normalize())) return;
        const Vector corner = up;
        Face face;
        std::set<int> edges;
        double turn = 0;
        for (Part before = last, part = first; edges.insert(part.edge).second;) {
            const Way next = leftmost(before, part, up);
            if (next.lean > mostLean) return;
            turn += next.turn;
            face.sides.push_back({{part}}), face.turns.push_back(next.corner);
            before = part, part = next.part, up = next.up;
            if (part.edge != first.edge) continue;
            const bool isClosed =
                before.edge == last.edge && part.isReversed == first.isReversed && dot(up, corner) > 0;
            if (isClosed && turn > 0 && m_known.insert(edges).second) {
                for (const int edge : edges) m_beside[edge].insert(static_cast<int>(m_loops.size()));
                m_loops.push_back({std::move(face)});
            }
            return;
        }
    }

    /// What an edge needs is a face, and what lies between faces, as below the smaller box, is none.
    bool decide() {
        bool isNew = false;
        for (const auto& [edge, loops] : m_beside) {
            if (loops.size() == 2)
                for (const int loop : loops) isNew |= !std::exchange(m_loops[loop].isFace, true);
            const auto isFace = [&](int loop) { return m_loops[loop].isFace; };
            if (loops.size() <= 2 || std::ranges::count_if(loops, isFace) != 2) continue;
            for (const int loop : std::set(loops))
                if (!isFace(loop)) drop(loop), isNew = true;
        }
        return isNew;
    }
    void drop(int loop) {
        for (const Side& side : m_loops[loop].face.sides) m_beside[side.parts[0].edge].erase(loop);
    }

    const Graph& m_graph;
    const bool m_isOpen;
    std::vector<Loop> m_loops;
    std::set<std::set<int>> m_known;        ///< by their edges
    std::map<int, std::set<int>> m_beside;  ///< of each edge, the loops that may be its faces
};

/// The faces of each solid that is drawn by its edges alone.
std::vector<std::vector<Face>> solidsOf(const Graph& graph) {
    qx::Groups<int> groups(graph.vertices.size());
    for (const Edge& edge : graph.edges) groups.join(edge.vertices[0], edge.vertices[1]);
    constexpr double kNoPlane = 0.25, kPointed = 0.2;
    std::set<int> unsure;
    for (int v = 0; v < std::ssize(graph.vertices); ++v) {
        const Vertex& vertex = graph.vertices[v];
        if (vertex.misfit > kNoPlane && vertex.ends.size() >= kAnyOrder &&
            !haveOneOrder(graph, vertex, kPointed))
            unsure.insert(groups.of(v));
    }
    std::map<int, std::vector<int>> edgesOf;
    for (int e = 0; e < std::ssize(graph.edges); ++e)
        edgesOf[groups.of(graph.edges[e].vertices[0])].push_back(e);
    // Where loops enclose it already, as round a frame on a bent panel, they know better than a choice of others.
    const auto hasBothFaces = [&](int edge) { return graph.edges[edge].faces[1] >= 0; };
    std::vector<std::vector<Face>> solids;
    for (const auto& [group, edges] : edgesOf) {
        std::vector<Face> faces = linkedSolid(graph, edges);
        if (faces.empty() && unsure.contains(group) && !std::ranges::all_of(edges, hasBothFaces))
            faces = Solid(graph, edges).faces();
        if (!faces.empty()) solids.push_back(std::move(faces));
    }
    return solids;
}

/// The crossings at which it has corners.
std::vector<int> cornersOf(const Graph& graph, const Face& loop) {
    constexpr double kSmooth = 0.95;
    std::vector<int> corners;
    for (size_t i = 0; i < loop.sides.size(); ++i) {
        const Part &side = loop.sides[i].parts[0], &next = loop.sides[(i + 1) % loop.sides.size()].parts[0];
        if (dot(wayAt(graph, side, true), wayAt(graph, next, false)) < kSmooth)
            corners.push_back(graph.edges[next.edge].vertices[next.isReversed]);
    }
    return corners;
}

/// It would be two faces if the edge between two of its corners were drawn. That doesn't run along the outline between them.
bool lacksEdge(const Graph& graph, const Face& loop) {
    std::vector<int> corners = cornersOf(graph, loop);
    const auto isBare = [&](int corner) { return graph.vertices[corner].ends.size() == 2; };
    std::ranges::rotate(corners, std::ranges::find_if_not(corners, isBare));
    const auto first = std::ranges::find_if(corners, isBare),
               others = std::find_if_not(first, corners.end(), isBare);
    const bool areApart = std::any_of(others, corners.end(), isBare),
               areAll = first == corners.begin() && corners.size() > 1;
    return (areApart || areAll) && !(planeOf(graph, loop).length() > 0);
}

/// A flat outline, a smooth one, or one that turns outwards: then it is the rim of what lies beside it, however that bends.
bool mayStayOpen(const Graph& graph, const Face& loop) {
    return std::accumulate(loop.turns.begin(), loop.turns.end(), 0.) < 0 || cornersOf(graph, loop).empty() ||
           lacksEdge(graph, loop) || planeOf(graph, loop).length() > 0;
}

}  // namespace

void mendSolids(Graph& graph, std::vector<Face>& rims, std::vector<Face>& lone) {
    std::set<std::set<int>> closed, found, openEnds;
    for (const Face& face : graph.faces) closed.insert(edgesRound(face));
    for (const auto* loops : {&graph.faces, &graph.leftOpen, &graph.tangles, &lone})
        for (const Face& loop : *loops) found.insert(edgesRound(loop));
    for (const Face& loop : graph.leftOpen)
        if (mayStayOpen(graph, loop))
            openEnds.insert(edgesRound(loop));
        else
            found.erase(edgesRound(loop));
    for (std::vector<Face>& solid : solidsOf(graph)) {
        if (std::ranges::all_of(solid, [&](const Face& face) { return found.contains(edgesRound(face)); }))
            continue;
        std::set<int> edges;
        for (const Face& face : solid) edges.merge(edgesRound(face));
        const auto isOpenEnd = [&](const Face& loop) { return openEnds.contains(edgesRound(loop)); };
        const auto isOfSolid = [&](const Face& loop) {
            return edges.contains(loop.sides[0].parts[0].edge) && !isOpenEnd(loop);
        };
        std::erase_if(solid, isOpenEnd);
        for (std::vector<Face>* loops : {&rims, &lone}) std::erase_if(*loops, isOfSolid);
        const auto isClosed = [&](const Face& face) {
            return closed.contains(edgesRound(face)) || !lacksEdge(graph, face);
        };
        const auto open = std::ranges::partition(solid, isClosed);
        std::vector<Face> others(std::make_move_iterator(open.begin()), std::make_move_iterator(open.end()));
        solid.erase(open.begin(), open.end());
        replaceLoops(graph, isOfSolid, std::move(solid));
        std::ranges::move(others, std::back_inserter(graph.leftOpen));
    }
}

}  // namespace curvenet
