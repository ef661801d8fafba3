// Which edges are one side of a face.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <utility>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {
namespace {

constexpr double kPi = std::numbers::pi;
constexpr size_t kPlain = 4;  ///< sides

/// At which of its corners an outline goes straight on, by how far it turns after each of its edges.
class Straights {
 public:
    explicit Straights(const std::vector<double>& turns) : m_turns(turns), m_least(leastTurn()) {
        while (m_first < count() && isStraight(m_first + count() - 1)) ++m_first;
    }

    /// The edge behind the first corner.
    size_t first() const { return m_first % count(); }
    /// Whether an edge and the next one are one side. A smooth outline has two halves.
    bool joinsNext(size_t edge) const {
        edge %= count();
        const bool isSmooth = m_first == count();
        return isSmooth ? edge != count() - 1 && edge != (count() - 1) / 2 : isStraight(edge);
    }

 private:
    static constexpr double kMostStraight = 0.3, kLeastCorner = 0.05;  // radians

    size_t count() const { return m_turns.size(); }
    double turnAfter(size_t edge) const { return m_turns[edge % count()]; }
    bool isStraight(size_t after) const {
        return std::abs(turnAfter(after)) < m_least && !isEndOfStrip(after);
    }

    /// What turns by less is no corner. But a narrow strip between slanting ends has two sharp ones and two slight ones.
    double leastTurn() const {
        std::vector<double> turns;
        for (const double turn : m_turns) turns.push_back(std::abs(turn));
        const auto sharp = std::ranges::count_if(turns, [](double turn) { return turn >= kMostStraight; });
        if (sharp != 2 || count() < kPlain) return kMostStraight;
        std::ranges::sort(turns, std::greater());
        return turns[kPlain - 1] > kLeastCorner ? turns[kPlain - 1] : kMostStraight;
    }
    /// Where only one end slants, its corners tell that both sides run along each other.
    bool isEndOfStrip(size_t after) const {
        constexpr double kParallel = 0.02;
        const double turn = turnAfter(after);
        const auto runsAlong = [&](size_t next) {
            return std::abs(turn + turnAfter(next) - kPi) < kParallel;
        };
        return count() >= kPlain && turn > kLeastCorner &&
               (runsAlong(after + 1) || runsAlong(after + count() - 1));
    }

    const std::vector<double>& m_turns;
    const double m_least;
    size_t m_first = 0;  ///< as many as there are where none is behind a corner
};

/// By the side's own parameters.
double speedAt(const Graph& graph, const Part& part, bool atEnd) {
    const double place = part.parameterAt(atEnd ? part.end : part.start);
    return derivativesAt(*graph.edges[part.edge].curve, place)[1].length() * (part.to - part.from) /
           (part.end - part.start);
}

/// Parameters run on at the speed with which both meet, and beyond 1.
void goOn(const Graph& graph, Side& side, const Side& next) {
    const double end = side.parts.back().end,
                 pace = speedAt(graph, next.parts[0], false) / speedAt(graph, side.parts.back(), true);
    for (Part part : next.parts) {
        part.start = end + pace * part.start, part.end = end + pace * part.end;
        side.parts.push_back(part);
    }
}

void joinSidesOf(const Graph& graph, Face& face) {
    const Straights straights(face.turns);
    const size_t count = face.sides.size();
    std::vector<Side> sides;
    std::vector<double> turns;
    for (size_t k = 0; k < count; ++k) {
        const size_t i = (straights.first() + k) % count;
        if (!straights.joinsNext(i)) turns.push_back(face.turns[i]);
        if (k > 0 && straights.joinsNext(i + count - 1))
            goOn(graph, sides.back(), face.sides[i]);
        else
            sides.push_back(face.sides[i]);
    }
    for (Side& side : sides) {
        const double whole = side.parts.back().end;
        for (Part& part : side.parts) part.start /= whole, part.end /= whole;
    }
    if (sides.size() == 1) {  // with a single corner, as a drop, it has halves, too
        const double middle = graph.middleOf(sides[0]);
        sides = {sides[0].between(0, middle), sides[0].between(middle, 1)};
        turns.insert(turns.begin(), 0);
    }
    face.sides = std::move(sides), face.turns = std::move(turns);
}

}  // namespace

void joinSides(Graph& graph) {
    constexpr size_t kHalves = 2;  // of an outline
    for (Face& face : graph.faces)
        if (!face.woven && face.sides.size() > kHalves) joinSidesOf(graph, face);
}

}  // namespace curvenet
