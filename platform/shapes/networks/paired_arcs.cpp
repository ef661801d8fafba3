// Opposite sides of a face that go on from lines into arcs, as round a rounded outline and its offset.
#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/networks/graph.h"

namespace curvenet {
namespace {

/// A line, an arc, or another bend.
struct Stretch {
    double from, to;  ///< of its side
    double length, turn;
    bool isLine;
};

/// None where it has no bends, or corners.
std::vector<Stretch> stretchesOf(const Graph& graph, const Side& side) {
    const ZqOwned<zq_spline> curve = graph.curveOf(side);
    if (!curve || !nurbs::kinks(curve.get(), ZQ_tol_parall).empty()) return {};
    std::vector<double> ends{0};
    for (const CurveBend& bend : MC_bends_along(*curve)) ends.push_back(bend.t);
    if (ends.size() == 1) return {};
    ends.push_back(1);
    std::vector<Stretch> found;
    for (size_t i = 0; i + 1 < ends.size(); ++i) {
        const double from = ends[i], to = ends[i + 1];
        found.push_back({from, to, (to - from) * derivativesAt(*curve, (from + to) / 2)[1].length(),
                         MC_turn_between(*curve, from, to), MC_is_line(*curve, from, to)});
    }
    return found;
}

/// Whether they go on from lines into arcs and back, and lie at an even distance from each other: then their lines are equally long. Other
/// outlines go over into each other as their lines lead them.
bool areParallel(const std::vector<Stretch>& one, const std::vector<Stretch>& other) {
    constexpr double kSameTurn = 1e-3, kSameLength = 1e-3;
    if (one.size() != other.size()) return false;
    for (size_t i = 0; i < one.size(); ++i) {
        const Stretch &a = one[i], &b = other[i];
        if (a.isLine != b.isLine || (i > 0 && a.isLine == one[i - 1].isLine)) return false;
        if (std::abs(a.turn - b.turn) > kSameTurn) return false;
        if (a.isLine && std::abs(a.length - b.length) > kSameLength * a.length) return false;
    }
    return true;
}

/// What bends within a round corner has a curvature across it that its ends alone don't tell.
bool isCrossedInArcs(const Graph& graph, const Face& face, int side, const std::vector<Stretch>& stretches) {
    if (stretches.front().isLine && stretches.back().isLine) return false;
    const ZqOwned<zq_spline> next = graph.curveOf(face.sides[side + 1]),
                             last = graph.curveOf(face.sides[(side + 3) % 4]);
    return !next || !last || !hardlyTurns(*next) || !hardlyTurns(*last);
}
bool areBeside(const std::vector<Stretch>& one, const std::vector<Stretch>& other) {
    constexpr double kSame = 1e-4;
    return std::ranges::equal(
        one, other, [](const Stretch& a, const Stretch& b) { return std::abs(a.to - b.to) < kSame; });
}

/// Where the stretches of both come to lie. Arcs take as much room as the longer ones have at an even speed: along the others lines slow
/// down towards them.
std::vector<double> placesFor(const std::vector<Stretch>& one, const std::vector<Stretch>& other) {
    constexpr double kLeast = 0.1;  // of all lines: short spans can hardly bend
    double lines = 0;
    for (const Stretch& its : one) lines += its.isLine ? its.length : 0;
    std::vector<double> ends{0};
    for (size_t i = 0; i < one.size(); ++i)
        ends.push_back(ends.back() + (one[i].isLine
                                          ? one[i].length
                                          : std::max({one[i].length, other[i].length, kLeast * lines})));
    for (double& end : ends) end /= ends.back();
    return ends;
}

/// Its stretches between these places. Arcs are passed evenly, and smooth lines so that their speed goes on into these.
Side sideAt(const Side& side, const std::vector<Stretch>& stretches, const std::vector<double>& ends,
            Speed speed) {
    Side made;
    const auto speedOn = [&](size_t i) {
        return (stretches[i].to - stretches[i].from) / (ends[i + 1] - ends[i]);
    };
    for (size_t i = 0; i < stretches.size(); ++i) {
        Pace pace;
        if (stretches[i].isLine && speed == Speed::Smooth) {
            const bool isFirst = i == 0, isLast = i + 1 == stretches.size();
            if (!isFirst) pace.first = speedOn(i - 1) / speedOn(i);
            if (!isLast) pace.last = speedOn(i + 1) / speedOn(i);
            // Towards the crossing the speed hardly changes any more.
            if (isFirst) pace.first = (3 - pace.last) / 2;
            if (isLast) pace.last = (3 - pace.first) / 2;
        }
        for (Part part : side.between(stretches[i].from, stretches[i].to).parts) {
            const double from = pace.whereAt(part.start), to = pace.whereAt(part.end);
            part.pace = pace.between(from, to);
            part.start = std::lerp(ends[i], ends[i + 1], from),
            part.end = std::lerp(ends[i], ends[i + 1], to);
            made.parts.push_back(part);
        }
    }
    return made;
}

}  // namespace

void pairArcs(Graph& graph, Speed speed) {
    for (Face& face : graph.faces) {
        face.paired.clear();
        if (face.sides.size() != 4 || face.woven) continue;
        for (const int i : {0, 1}) {
            const Side opposite = face.sides[i + 2].turned();
            const std::vector<Stretch> its = stretchesOf(graph, face.sides[i]),
                                       others = stretchesOf(graph, opposite);
            if (its.empty() || others.empty()) continue;
            if (!areParallel(its, others) || areBeside(its, others) || isCrossedInArcs(graph, face, i, its))
                continue;
            const std::vector<double> ends = placesFor(its, others);
            if (face.paired.empty()) face.paired = face.sides;
            face.paired[i] = sideAt(face.sides[i], its, ends, speed);
            face.paired[i + 2] = sideAt(opposite, others, ends, speed).turned();
        }
    }
}

}  // namespace curvenet
