// Which edges are one side of a face.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "shapes/networks/graph.h"

namespace curvenet {

constexpr double kPi = std::numbers::pi;

void joinSides(Graph& graph) {
    constexpr double kMostStraight = 0.3, kLeastCorner = 0.05;  // radians
    constexpr size_t kPlain = 4;
    const auto speedAt = [&](const Part& part, bool atEnd) {
        return derivativesAt(*graph.edges[part.edge].curve,
                             part.parameterAt(atEnd ? part.end : part.start))[1]
                   .length() *
               (part.to - part.from) / (part.end - part.start);
    };
    for (Face& face : graph.faces) {
        const size_t count = face.sides.size();
        if (face.woven) continue;  // these are the sides of its surface
        if (count <= 2) continue;  // halves of an outline
        double straight = kMostStraight;
        // A narrow strip between slanting ends has two sharp corners and two slight ones.
        if (std::ranges::count_if(face.turns, [](double turn) { return std::abs(turn) >= kMostStraight; }) ==
                2 &&
            count >= kPlain) {
            std::vector<double> turns;
            for (const double turn : face.turns) turns.push_back(std::abs(turn));
            std::ranges::sort(turns, std::greater());
            if (turns[kPlain - 1] > kLeastCorner) straight = turns[kPlain - 1];
        }
        // Where only one end slants, its corners tell that both sides run along each other.
        const auto isEndOfStrip = [&](size_t after) {
            constexpr double kParallel = 0.02;
            const double turn = face.turns[after % count];
            const auto runsAlong = [&](size_t next) {
                return std::abs(turn + face.turns[next % count] - kPi) < kParallel;
            };
            return count >= kPlain && turn > kLeastCorner &&
                   (runsAlong(after + 1) || runsAlong(after + count - 1));
        };
        const auto isStraight = [&](size_t after) {
            return std::abs(face.turns[after % count]) < straight && !isEndOfStrip(after);
        };
        size_t first = 0;
        while (first < count && isStraight(first + count - 1)) ++first;
        // A smooth outline has two halves.
        const bool isSmooth = first == count;
        const auto isJoined = [&](size_t after) {
            return isSmooth ? after % count != count - 1 && after % count != (count - 1) / 2
                            : isStraight(after);
        };
        std::vector<Side> sides;
        std::vector<double> turns;
        for (size_t k = 0; k < count; ++k) {
            const size_t i = (first + k) % count;
            if (!isJoined(i)) turns.push_back(face.turns[i]);
            if (k == 0 || !isJoined(i + count - 1)) {
                sides.push_back(face.sides[i]);
                continue;
            }
            // Parameters run on at the speed with which the sides meet.
            std::vector<Part>& parts = sides.back().parts;
            const double end = parts.back().end,
                         pace = speedAt(face.sides[i].parts[0], false) / speedAt(parts.back(), true);
            for (Part part : face.sides[i].parts) {
                part.start = end + pace * part.start, part.end = end + pace * part.end;
                parts.push_back(part);
            }
        }
        for (Side& side : sides) {
            const double whole = side.parts.back().end;
            for (Part& part : side.parts) part.start /= whole, part.end /= whole;
        }
        if (sides.size() == 1) {  // so has one with a single corner, as a drop
            const double middle = graph.middleOf(sides[0]);
            sides = {sides[0].between(0, middle), sides[0].between(middle, 1)};
            turns.insert(turns.begin(), 0);
        }
        face.sides = std::move(sides), face.turns = std::move(turns);
    }
}

}  // namespace curvenet
