// Opposite sides of a face that go on from lines into arcs, as round a rounded outline.
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A line or an arc, or another bend.
struct Stretch {
    double from, to;  ///< of its side
    double turn;
    bool isLine;

    double length() const { return to - from; }
    bool isAlike(const Stretch& other) const {
        constexpr double kAlike = 0.1;  // radians
        return isLine == other.isLine && std::abs(turn - other.turn) < kAlike;
    }
};

/// It is passed evenly, too.
bool isLine(const zq_spline& curve, double from, double to) {
    constexpr int kSteps = 8;
    constexpr double kStraight = 1e-5;
    const Vector start = derivativesAt(curve, from)[0], way = derivativesAt(curve, to)[0] - start;
    for (int k = 1; k < kSteps; ++k) {
        const double share = double(k) / kSteps;
        const Vector off = derivativesAt(curve, std::lerp(from, to, share))[0] - start - share * way;
        if (off.length() > kStraight * way.length()) return false;
    }
    return true;
}

/// None where it has no bends, or corners.
std::vector<Stretch> stretchesOf(const Graph& graph, const Side& side) {
    const ZqOwned<zq_spline> curve = graph.curveOf(side);
    if (!curve || !nurbs::kinks(curve.get(), ZQ_tol_parall).empty()) return {};
    std::vector<double> ends{0};
    for (const RailBend& bend : MC_bends_along(*curve)) ends.push_back(bend.t);
    if (ends.size() == 1) return {};
    ends.push_back(1);
    std::vector<Stretch> found;
    for (size_t i = 0; i + 1 < ends.size(); ++i)
        found.push_back({ends[i], ends[i + 1], MC_turn_between(*curve, ends[i], ends[i + 1]),
                         isLine(*curve, ends[i], ends[i + 1])});
    return found;
}

double linesIn(const std::vector<Stretch>& stretches) {
    double length = 0;
    for (const Stretch& its : stretches) length += its.isLine ? its.length() : 0;
    return length;
}

/// Whether they go on from lines into the same arcs, and back into lines.
bool areAlike(const std::vector<Stretch>& one, const std::vector<Stretch>& other) {
    if (one.size() != other.size()) return false;
    for (size_t i = 0; i < one.size(); ++i)
        if (!one[i].isAlike(other[i]) || (i > 0 && one[i].isLine == one[i - 1].isLine)) return false;
    return true;
}
bool areBeside(const std::vector<Stretch>& one, const std::vector<Stretch>& other) {
    constexpr double kSame = 1e-4;
    return std::ranges::equal(
        one, other, [](const Stretch& a, const Stretch& b) { return std::abs(a.to - b.to) < kSame; });
}

/// Where the stretches of both come to lie. Arcs take as much room as the longer ones have at an even speed: along the others lines slow
/// down towards them.
std::vector<double> placesFor(const std::vector<Stretch>& one, const std::vector<Stretch>& other) {
    constexpr double kLeast = 0.1;  // short spans can hardly bend
    const double lines[] = {linesIn(one), linesIn(other)};
    std::vector<double> ends{0};
    for (size_t i = 0; i < one.size(); ++i) {
        const double a = one[i].length() / lines[0], b = other[i].length() / lines[1];
        ends.push_back(ends.back() + (one[i].isLine ? (a + b) / 2 : std::max({a, b, kLeast})));
    }
    for (double& end : ends) end /= ends.back();
    return ends;
}

/// Its stretches between these places. Arcs are passed evenly, and lines so that the speed goes on into them. Nothing where a line would
/// have to run back.
std::optional<Side> sideAt(const Side& side, const std::vector<Stretch>& stretches,
                           const std::vector<double>& ends, Speed speed) {
    constexpr double kMost = 2;
    Side made;
    const auto speedOn = [&](size_t i) { return stretches[i].length() / (ends[i + 1] - ends[i]); };
    for (size_t i = 0; i < stretches.size(); ++i) {
        Pace pace;
        if (stretches[i].isLine && speed == Speed::Smooth) {
            const bool isFirst = i == 0, isLast = i + 1 == stretches.size();
            if (!isFirst) pace.first = speedOn(i - 1) / speedOn(i);
            if (!isLast) pace.last = speedOn(i + 1) / speedOn(i);
            if (std::max(pace.first, pace.last) > kMost) return std::nullopt;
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
            if (its.empty() || !areAlike(its, others) || areBeside(its, others)) continue;
            const std::vector<double> ends = placesFor(its, others);
            const std::optional<Side> one = sideAt(face.sides[i], its, ends, speed),
                                      other = sideAt(opposite, others, ends, speed);
            if (!one || !other) continue;
            if (face.paired.empty()) face.paired = face.sides;
            face.paired[i] = *one, face.paired[i + 2] = other->turned();
        }
    }
}

}  // namespace curvenet
