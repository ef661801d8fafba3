// Solids of flat faces, drawn by their edges alone. Where a smaller box stands on one as wide as that, edges leave a corner to all sides and
// no view tells their order. But of all flat loops only some can be faces: each edge has two.
#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <set>

#include "base/groups.h"
#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

constexpr double kInPlane = 1e-4;  ///< the sine of an angle

class FlatSolid {
 public:
    FlatSolid(const Graph& graph, const std::vector<int>& edges) : m_graph(graph) {
        for (const int edge : edges)
            for (const bool isReversed : {false, true}) findLoopsAlong({edge, isReversed});
    }

    /// None unless each edge has two, and no other loops could be these.
    std::vector<Face> faces() {
        while (decide()) {
        }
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

    std::vector<Part> leaving(const Part& part) const {
        std::vector<Part> all;
        for (const auto& [edge, isEnd] :
             m_graph.vertices[m_graph.edges[part.edge].vertices[!part.isReversed]].ends)
            if (edge != part.edge) all.push_back({edge, isEnd});
        return all;
    }

    void findLoopsAlong(const Part& first) {
        m_beside[first.edge];
        for (const Part& next : leaving(first))
            if (Vector up = cross(wayAt(m_graph, first, true), wayAt(m_graph, next, false));
                up.length() > kInPlane && up.normalize())
                findLoop(first, up);
    }

    /// Always the next edge to the left in that plane: nothing is drawn in what such a loop encloses.
    void findLoop(const Part& first, const Vector& up) {
        Face face;
        std::set<int> edges;
        double turn = 0;
        for (Part part = first; edges.insert(part.edge).second;) {
            face.sides.push_back({{part}});
            const Vector in = wayAt(m_graph, part, true);
            double most = -std::numbers::pi;
            for (const Part& next : leaving(part)) {
                const Vector out = wayAt(m_graph, next, false);
                const double its = std::atan2(dot(up, cross(in, out)), dot(in, out));
                if (std::abs(dot(up, out)) < kInPlane && its > most) most = its, part = next;
            }
            turn += most;
            if (part.edge != first.edge) continue;
            if (part.isReversed == first.isReversed && turn > 0 && m_known.insert(edges).second) {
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
            for (const int loop : std::set(loops)) {
                if (isFace(loop)) continue;
                for (const Side& side : m_loops[loop].face.sides) m_beside[side.parts[0].edge].erase(loop);
                isNew = true;
            }
        }
        return isNew;
    }

    const Graph& m_graph;
    std::vector<Loop> m_loops;
    std::set<std::set<int>> m_known;        ///< by their edges
    std::map<int, std::set<int>> m_beside;  ///< of each edge, the loops that may be its faces
};

}  // namespace

std::vector<std::vector<Face>> flatSolids(const Graph& graph) {
    qx::Groups<int> groups(static_cast<int>(graph.vertices.size()));
    for (const Edge& edge : graph.edges) groups.join(edge.vertices[0], edge.vertices[1]);
    std::map<int, std::vector<int>> parts;
    for (int e = 0; e < std::ssize(graph.edges); ++e)
        parts[groups.of(graph.edges[e].vertices[0])].push_back(e);
    std::vector<std::vector<Face>> solids;
    for (const auto& [name, edges] : parts) {
        if (!std::ranges::all_of(edges, [&](int edge) { return isStraight(*graph.edges[edge].curve); }))
            continue;
        if (std::vector<Face> faces = FlatSolid(graph, edges).faces(); !faces.empty())
            solids.push_back(std::move(faces));
    }
    return solids;
}

}  // namespace curvenet
