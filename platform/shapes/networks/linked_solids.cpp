// Solids of which the edges are drawn, as boxes and ducts. Walls may be warped, lean over each other or turn on their way up, so that corners
// don't tell their faces. But what hangs together behind every face of a solid does so only there: no other loops could be its faces.
#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <span>
#include <utility>

#include "base/groups.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

using Loop = std::vector<Part>;

class LinkedSolid {
 public:
    LinkedSolid(const Graph& graph, const std::vector<int>& edges) : m_graph(graph) {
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
    std::vector<Loop> loops() && {
        std::map<int, int> beside;
        for (const Loop& loop : m_loops)
            for (const Part& part : loop) ++beside[part.edge];
        size_t ends = 0;
        for (const auto& [vertex, parts] : m_behind) ends += parts.size();
        const bool isWhole = beside.size() == ends / 2 && m_behind.size() + m_loops.size() == ends / 2 + 2 &&
                             std::ranges::all_of(beside, [](const auto& its) { return its.second == 2; });
        return isWhole ? std::move(m_loops) : std::vector<Loop>();
    }

 private:
    int endOf(const Part& part) const { return m_graph.edges[part.edge].vertices[!part.isReversed]; }
    bool isPassed(int vertex) const { return std::ranges::count(m_passed, vertex) > 0; }

    /// Along edges that no other one joins across the loop.
    void goOn() {
        constexpr size_t kMostSides = 8;
        const std::vector<Part>& ways = m_behind[m_passed.back()];
        const auto closing =
            std::ranges::find_if(ways, [&](const Part& way) { return endOf(way) == m_passed.front(); });
        if (m_round.size() > 1 && closing != ways.end()) {
            m_round.push_back(*closing), takeLoop(), m_round.pop_back();
            return;
        }
        if (m_round.size() + 1 >= kMostSides) return;
        for (const Part& way : ways) {
            const int next = endOf(way);
            const auto touches = [&](const Part& its) {
                const int at = endOf(its);
                return at != m_passed.back() && at != m_passed.front() && isPassed(at);
            };
            if (way.edge < m_first || isPassed(next) || std::ranges::any_of(m_behind[next], touches))
                continue;
            m_round.push_back(way), m_passed.push_back(next);
            goOn();
            m_round.pop_back(), m_passed.pop_back();
        }
    }

    void takeLoop() {
        std::set<int> edges;
        for (const Part& part : m_round) edges.insert(part.edge);
        if (*edges.begin() == m_first && hangsTogetherBehind() && m_known.insert(edges).second)
            m_loops.push_back(m_round);
    }
    bool hangsTogetherBehind() const {
        qx::Groups<int> groups(m_graph.vertices.size());
        size_t between = 0;  // corners of the loop
        for (const auto& [vertex, parts] : m_behind)
            for (const Part& part : parts)
                if (!isPassed(vertex) && !isPassed(endOf(part)))
                    groups.join(vertex, endOf(part));
                else if (isPassed(vertex) && isPassed(endOf(part)) && !part.isReversed)
                    ++between;
        std::set<int> found;
        for (const auto& [vertex, parts] : m_behind)
            if (!isPassed(vertex)) found.insert(groups.of(vertex));
        return found.size() == 1 && between == m_round.size();
    }

    const Graph& m_graph;
    std::map<int, std::vector<Part>> m_behind;  ///< of each corner, the edges that leave it
    int m_first = 0;                            ///< of a loop's edges it has the lowest number
    Loop m_round;
    std::vector<int> m_passed;  ///< corners
    std::set<std::set<int>> m_known;
    std::vector<Loop> m_loops;
};

/// Corners of two outlines that lie above each other without a line, though one leads from outline to outline on either side of them.
class MissingLines {
 public:
    MissingLines(const Graph& graph, const std::vector<int>& edges) : m_graph(graph) {
        for (const int edge : edges) {
            const auto& [from, to] = graph.edges[edge].vertices;
            m_next[from].insert(to), m_next[to].insert(from);
        }
        for (const int edge : edges) {
            m_row = {{graph.edges[edge].vertices[0], graph.edges[edge].vertices[1]}};
            goOn();
        }
    }
    const std::set<std::pair<int, int>>& found() const { return m_found; }

 private:
    using Pair = std::pair<int, int>;  ///< of corners, one above the other

    /// From pair to pair, up to the next line.
    void goOn() {
        constexpr size_t kMostInRow = 4;
        for (const Pair& its : stepsBeside(m_row.back().first, m_row.back().second)) {
            const auto isBeside = [&](const Pair& before) {
                return its.first != before.first && its.second != before.second &&
                       !m_next[its.first].contains(before.second) &&
                       !m_next[its.second].contains(before.first);
            };
            if (!std::ranges::all_of(m_row, isBeside)) continue;
            m_row.push_back(its);
            if (m_next[its.first].contains(its.second))
                addRow();
            else if (m_row.size() <= kMostInRow)
                goOn();
            m_row.pop_back();
        }
    }
    /// Between several corners a sheet may end, as a gutter does, unless a body leads on behind one of the outlines.
    void addRow() {
        constexpr size_t kOfOutline = 2;
        const std::span corners = std::span(m_row).subspan(1, m_row.size() - 2);
        const auto leadsOn = [&](int Pair::*end) {
            return std::ranges::all_of(corners,
                                       [&](const Pair& its) { return countAt(its.*end) > kOfOutline; });
        };
        const auto lacksLines = [&](int Pair::*end) {
            const size_t most = std::min(countAt(m_row.front().*end), countAt(m_row.back().*end));
            return std::ranges::all_of(corners, [&](const Pair& its) { return countAt(its.*end) < most; });
        };
        if (lacksLines(&Pair::first) && lacksLines(&Pair::second) &&
            (corners.size() < 2 || leadsOn(&Pair::first) || leadsOn(&Pair::second)))
            for (const auto& [below, above] : corners) m_found.insert(std::minmax(below, above));
    }
    /// Of edges there.
    size_t countAt(int corner) const { return m_next.at(corner).size(); }
    /// Of the outlines that leave both corners, where they come to next.
    std::vector<Pair> stepsBeside(int below, int above) {
        constexpr double kAlike = 0.5;
        std::vector<Pair> steps;
        for (const int foot : m_next[below])
            for (const int top : m_next[above])
                if (foot != above && top != below && foot != top &&
                    dot(wayTo(below, foot), wayTo(above, top)) > kAlike)
                    steps.emplace_back(foot, top);
        return steps;
    }
    Vector wayTo(int from, int to) const { return unit(m_graph.vertices[to].at - m_graph.vertices[from].at); }

    const Graph& m_graph;
    std::map<int, std::set<int>> m_next;
    std::vector<Pair> m_row;  ///< from line to line
    std::set<Pair> m_found;
};

/// Between the same corners a round outline has two edges. Either may pass a corner of the next outline.
void halveOutlines(Graph& graph, std::vector<int>& edges) {
    std::map<std::pair<int, int>, std::vector<int>> between;
    for (const int edge : edges)
        between[std::minmax(graph.edges[edge].vertices[0], graph.edges[edge].vertices[1])].push_back(edge);
    for (const auto& [ends, all] : between) {
        if (all.size() < 2) continue;
        for (const int edge : all) {
            const int middle = static_cast<int>(graph.vertices.size());
            graph.vertices.emplace_back().at = Point(derivativesAt(*graph.edges[edge].curve, 0.5)[0]);
            edges.push_back(static_cast<int>(graph.edges.size()));
            Edge& half = graph.edges.emplace_back();
            half.vertices[0] = middle;
            half.vertices[1] = std::exchange(graph.edges[edge].vertices[1], middle);
        }
    }
}

/// Round both, without the edge between them.
Loop joinedAlong(int edge, Loop one, Loop other) {
    for (Loop* loop : {&one, &other}) std::ranges::rotate(*loop, std::ranges::find(*loop, edge, &Part::edge));
    if (one[0].isReversed == other[0].isReversed) {
        std::reverse(other.begin() + 1, other.end());
        for (Part& part : other) part.isReversed = !part.isReversed;
    }
    one.erase(one.begin());
    one.insert(one.end(), other.begin() + 1, other.end());
    return one;
}

/// Lines between corners may be left out: then the walls beside them are one loop.
std::vector<Loop> loopsWithoutLines(const Graph& drawn, std::vector<int> edges) {
    Graph graph;
    graph.vertices = drawn.vertices, graph.edges = drawn.edges;
    halveOutlines(graph, edges);
    const int first = static_cast<int>(graph.edges.size());
    const MissingLines missing(graph, edges);
    for (const auto& [below, above] : missing.found()) {
        edges.push_back(static_cast<int>(graph.edges.size()));
        Edge& added = graph.edges.emplace_back();
        added.vertices[0] = below, added.vertices[1] = above;
    }
    const int last = static_cast<int>(graph.edges.size());
    if (last == first) return {};
    std::vector<Loop> loops = LinkedSolid(graph, edges).loops();
    for (int line = first; line < last && !loops.empty(); ++line) {
        const auto beside = std::ranges::partition(
            loops, [&](const Loop& loop) { return std::ranges::count(loop, line, &Part::edge) == 0; });
        if (beside.size() != 2) return {};
        Loop both = joinedAlong(line, beside[0], beside[1]);
        loops.erase(beside.begin(), loops.end());
        loops.push_back(std::move(both));
    }
    for (Loop& loop : loops)
        std::erase_if(loop, [&](const Part& part) { return part.edge >= std::ssize(drawn.edges); });
    return loops;
}

Face faceIn(const Graph& graph, const Loop& loop) {
    const size_t count = loop.size();
    const auto placeOf = [&](size_t i) {
        const Part& part = loop[i % count];
        return graph.vertices[graph.edges[part.edge].vertices[part.isReversed]].at;
    };
    Vector up;
    for (size_t i = 0; i < count; ++i) up += cross(placeOf(i) - placeOf(0), placeOf(i + 1) - placeOf(0));
    Face face;
    for (size_t i = 0; i < count; ++i) {
        const Vector in = wayAt(graph, loop[i], true), out = wayAt(graph, loop[(i + 1) % count], false);
        const double turn = std::acos(std::clamp(dot(in, out), -1., 1.));
        face.sides.push_back({{loop[i]}});
        face.turns.push_back(dot(up, cross(in, out)) < 0 ? -turn : turn);
    }
    return face;
}

}  // namespace

std::vector<Face> linkedSolid(const Graph& graph, const std::vector<int>& edges) {
    constexpr size_t kMany = 200;
    const auto liesOnNeighbour = [&](int edge) { return graph.edges[edge].neighbour != nullptr; };
    if (edges.size() > kMany || std::ranges::any_of(edges, liesOnNeighbour)) return {};
    std::vector<Loop> loops = LinkedSolid(graph, edges).loops();
    if (loops.empty()) loops = loopsWithoutLines(graph, edges);
    std::vector<Face> faces;
    for (const Loop& loop : loops) faces.push_back(faceIn(graph, loop));
    return faces;
}

}  // namespace curvenet
