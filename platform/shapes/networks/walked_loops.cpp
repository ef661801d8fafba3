#include "shapes/networks/walked_loops.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <numbers>
#include <set>
#include <utility>

namespace curvenet {
namespace {

constexpr double kPi = std::numbers::pi;

/// An edge as it leaves a crossing.
struct Dart {
    int edge;
    bool isEnd;
    double angle;  ///< a little further on
    double way;    ///< where it leaves
};
/// In their order round the crossing.
std::vector<Dart> dartsRound(const Graph& graph, const Vertex& vertex) {
    double shortest = HUGE_VAL;
    for (const auto& [edge, isEnd] : vertex.ends)
        shortest = std::min(shortest, derivativesAt(*graph.edges[edge].curve, isEnd)[1].length());
    std::vector<Dart> darts;
    for (const auto& [edge, isEnd] : vertex.ends) {
        const auto d = derivativesAt(*graph.edges[edge].curve, isEnd);
        const Flat way = vertex.flat(isEnd ? -d[1] : d[1]), bend = vertex.flat(d[2]);
        // Curves that touch leave the same way: the order is that a little further on.
        constexpr double kAhead = 0.01;
        const double step = shortest > 0 ? kAhead * shortest / d[1].length() : 0;
        const Flat ahead{way[0] + step / 2 * bend[0], way[1] + step / 2 * bend[1]};
        darts.push_back({edge, isEnd, std::atan2(ahead[1], ahead[0]), std::atan2(way[1], way[0])});
    }
    std::ranges::sort(darts, {}, &Dart::angle);
    return darts;
}

/// Along an edge, on one side of the surface. Crossings may call opposite sides up: the side is taken along.
struct Step {
    int edge;
    bool isReversed, isAbove;
    auto operator<=>(const Step&) const = default;
};

class Walk {
 public:
    static constexpr size_t kMostSides = 1000;

    explicit Walk(const Graph& graph) : m_graph(graph) {
        for (const Vertex& vertex : graph.vertices) m_darts.push_back(dartsRound(graph, vertex));
    }

    /// Until it comes to where somebody was before.
    WalkedLoop from(Step step) {
        WalkedLoop made;
        while (made.loop.sides.size() < kMostSides && m_isDone.insert(step).second) {
            made.loop.sides.push_back({{{step.edge, step.isReversed}}});
            made.isAbove.push_back(step.isAbove);
            step = next(step, made);
        }
        return made;
    }

 private:
    Step next(const Step& step, WalkedLoop& made) {
        const Edge& edge = m_graph.edges[step.edge];
        const bool isAbove = step.isAbove != (edge.sign < 0);
        m_isDone.insert({step.edge, !step.isReversed, !isAbove});  // the same loop the other way round
        const std::vector<Dart>& darts = m_darts[edge.vertices[!step.isReversed]];
        const auto own = std::ranges::find_if(darts, [&](const Dart& dart) {
            return dart.edge == step.edge && dart.isEnd == !step.isReversed;
        });
        const size_t count = darts.size(), at = own - darts.begin();
        const Dart& next = darts[(at + (isAbove ? 1 : count - 1)) % count];
        const auto between = [&](double Dart::*angle) {
            return isAbove ? next.*angle - (*own).*angle : (*own).*angle - next.*angle;
        };
        double angle = between(&Dart::angle);
        while (angle <= 1e-9) angle += 2 * kPi;
        made.turning += kPi - angle;
        // A curve that bends sharply where a line meets it has no corner there.
        made.corners += kPi - angle - std::remainder(between(&Dart::way) - angle, 2 * kPi);
        made.loop.turns.push_back(kPi - angle);
        return {next.edge, next.isEnd, isAbove};
    }

    const Graph& m_graph;
    std::vector<std::vector<Dart>> m_darts;  ///< round each crossing
    std::set<Step> m_isDone;
};

}  // namespace

std::vector<WalkedLoop> walkedLoops(const Graph& graph) {
    Walk walk(graph);
    std::vector<WalkedLoop> loops;
    for (int edge = 0; edge < std::ssize(graph.edges); ++edge)
        for (const bool isReversed : {false, true})
            for (const bool isAbove : {false, true}) {
                WalkedLoop made = walk.from({edge, isReversed, isAbove});
                const size_t sides = made.loop.sides.size();
                if (sides >= 2 && sides < Walk::kMostSides) loops.push_back(std::move(made));
            }
    return loops;
}

}  // namespace curvenet
