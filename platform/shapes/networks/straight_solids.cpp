// Boxes and ducts drawn by straight edges alone. Walls may be warped, and lean over each other, so that corners don't tell their faces. But
// what hangs together behind every face of a solid does so only there: no other loops could be its faces.
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "base/groups.h"
#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

// Starts a search at each edge and walks from corner to corner until an edge leads back to the
// first one. A loop that holds a lower number than its starting edge is left to the search from
// that lower edge.
class StraightSolid {
 public:
    StraightSolid(const Graph& graph, const std::vector<int>& edges) : m_graph(graph) {
        for (const int edge : edges)
            for (const int end : {0, 1})
                m_behind[graph.edges[edge].vertices[end]].push_back({edge, end == 1});
        for (const int edge : edges) {
            m_first = edge, m_round = {{edge, false}};
            m_passed = {graph.edges[edge].vertices[0], graph.edges[edge].vertices[1]};
            goOn();
        }
    }

    /// None unless each edge has two, and they enclose one room.
    std::vector<Face> faces() && {
        std::map<int, int> beside;
        for (const Face& face : m_faces)
            for (const Side& side : face.sides) ++beside[side.parts[0].edge];
        size_t ends = 0;
        for (const auto& [vertex, parts] : m_behind) ends += parts.size();
        // Each edge stands twice in m_behind, so ends / 2 counts the edges. Faces round one room
        // keep Euler's rule, corners + faces = edges + 2: for a box, 8 + 6 = 12 + 2. Without edges
        // 0 + 0 isn't 0 + 2, so nothing comes out.
        const bool isWhole = beside.size() == ends / 2 && m_behind.size() + m_faces.size() == ends / 2 + 2 &&
                             std::ranges::all_of(beside, [](const auto& its) { return its.second == 2; });
        return isWhole ? std::move(m_faces) : std::vector<Face>();
    }

 private:
    int endOf(const Part& part) const { return m_graph.edges[part.edge].vertices[!part.isReversed]; }

    /// Along edges that no other one joins across the loop.
    void goOn() {
        constexpr size_t kMostSides = 8;
        const std::vector<Part>& ways = m_behind[m_passed.back()];
        const auto closing =
            std::ranges::find_if(ways, [&](const Part& way) { return endOf(way) == m_passed.front(); });
        // With one edge so far, that edge itself, reversed, would close the loop. Once a closing
        // edge exists, the walk ends here: in a longer loop it would join two corners across.
        if (m_round.size() > 1 && closing != ways.end()) {
            m_round.push_back(*closing), takeLoop(), m_round.pop_back();
            return;
        }
        if (m_round.size() + 1 >= kMostSides) return;
        for (const Part& way : ways) {
            const int next = endOf(way);
            // An edge from the next corner to one passed earlier would cut across the loop. The
            // last corner is exempt, as the walk comes from there, and so is the first, where the
            // next call closes the loop.
            const auto touches = [&](const Part& its) {
                const int at = endOf(its);
                return at != m_passed.back() && at != m_passed.front() &&
                       std::ranges::count(m_passed, at) > 0;
            };
            if (way.edge < m_first || std::ranges::count(m_passed, next) > 0 ||
                std::ranges::any_of(m_behind[next], touches))
                continue;
            m_round.push_back(way), m_passed.push_back(next);
            goOn();
            m_round.pop_back(), m_passed.pop_back();
        }
    }

    void takeLoop() {
        std::set<int> edges;
        for (const Part& part : m_round) edges.insert(part.edge);
        // The closing edge was chosen without a look at its number, so that is tested here.
        if (*edges.begin() < m_first || !hangsTogetherBehind() || !m_known.insert(edges).second) return;
        const auto placeOf = [&](size_t i) { return m_graph.vertices[m_passed[i % m_passed.size()]].at; };
        // Sums up the loop's area as a vector, over triangles from its first corner, which gives
        // warped loops a mean normal. Against it, corners that turn with the loop are positive: a
        // square has four of a quarter turn. Inward corners get a minus.
        Vector up;
        for (size_t i = 0; i < m_passed.size(); ++i)
            up += cross(placeOf(i) - placeOf(0), placeOf(i + 1) - placeOf(0));
        Face& face = m_faces.emplace_back();
        for (size_t i = 0; i < m_round.size(); ++i) {
            const Vector in = wayAt(m_graph, m_round[i], true),
                         out = wayAt(m_graph, m_round[(i + 1) % m_round.size()], false);
            const double turn = std::acos(std::clamp(dot(in, out), -1., 1.));
            face.sides.push_back({{m_round[i]}});
            face.turns.push_back(dot(up, cross(in, out)) < 0 ? -turn : turn);
        }
    }
    // Joins the corners outside the loop along edges that don't touch it, and asks for exactly one
    // group. A box's side leaves four joined corners. A loop of six edges round the box leaves two
    // opposite corners that no edge joins, so it is refused, as is a loop that leaves no corner.
    bool hangsTogetherBehind() const {
        qx::Groups<int> groups(m_graph.vertices.size());
        const auto isBehind = [&](int vertex) { return std::ranges::count(m_passed, vertex) == 0; };
        for (const auto& [vertex, parts] : m_behind)
            for (const Part& part : parts)
                if (isBehind(vertex) && isBehind(endOf(part))) groups.join(vertex, endOf(part));
        std::set<int> found;
        for (const auto& [vertex, parts] : m_behind)
            if (isBehind(vertex)) found.insert(groups.of(vertex));
        return found.size() == 1;
    }

    const Graph& m_graph;
    std::map<int, std::vector<Part>> m_behind;  ///< of each corner, the edges that leave it
    int m_first = 0;                            ///< of a loop's edges it has the lowest number
    std::vector<Part> m_round;
    std::vector<int> m_passed;  ///< corners
    std::set<std::set<int>> m_known;
    std::vector<Face> m_faces;
};

}  // namespace

std::vector<Face> straightSolid(const Graph& graph, const std::vector<int>& edges) {
    constexpr size_t kMany = 200, kCorner = 3;
    const auto isPlain = [&](int number) {
        const Edge& edge = graph.edges[number];
        return !edge.neighbour && isStraight(*edge.curve) &&
               std::ranges::all_of(edge.vertices,
                                   [&](int vertex) { return graph.vertices[vertex].ends.size() >= kCorner; });
    };
    if (edges.size() > kMany || !std::ranges::all_of(edges, isPlain)) return {};
    return StraightSolid(graph, edges).faces();
}

}  // namespace curvenet
