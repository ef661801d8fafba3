#include "shapes/networks/unsure_walls.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "shapes/networks/field_ends.h"
#include "shapes/networks/turning_outline.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// A part of a ball or of a body's top, where lines meet level above an outline that turns: crossings know these, and leave them without a pole.
bool isCap(const Graph& graph, const Face& face, std::array<int, 2> lines, const Vector& up) {
    constexpr double kLevel = 0.01, kTurns = 0.1;
    const int count = static_cast<int>(face.sides.size());
    if (lines[1] - lines[0] > 1) std::swap(lines[0], lines[1]);
    if ((lines[1] - lines[0] + count) % count != 1) return false;
    const auto startOf = [&](int side) {
        return wayAt(graph, face.sides[side % count].parts.front(), false);
    };
    const auto endOf = [&](int side) { return wayAt(graph, face.sides[side % count].parts.back(), true); };
    return std::abs(dot(endOf(lines[0]), up)) < kLevel && std::abs(dot(startOf(lines[1]), up)) < kLevel &&
           cross(startOf(lines[1] + 1), endOf(lines[0] + count - 1)).length() > kTurns;
}

/// A whole ring of walls. What is woven there lies as its outlines do only where arcs are beside arcs, and all lines lead them alike.
bool isUnsureRing(const Graph& graph, const std::vector<int>& faces, const Levels& levels, double gap) {
    const auto isInRing = [&](int f) {
        const std::vector<Side>& sides = graph.faces[f].sides;
        return sides.size() == 4 &&
               std::ranges::none_of(*linesOf(graph, graph.faces[f], levels, gap),
                                    [&](int line) { return graph.edges[sides[line].parts[0].edge].isRim(); });
    };
    return faces.size() > 1 && std::ranges::all_of(faces, isInRing) && !areSurelyWoven(graph, faces);
}

/// Whether a flat side ends or begins there.
bool isFlatAt(const Graph& graph, const Side& side, bool atEnd) {
    constexpr double kHardlyBends = 0.01;
    const ZqOwned<zq_spline> curve = graph.curveOf(side);
    if (!curve) return false;
    const auto slopes = derivativesAt(*curve, atEnd);
    return cross(slopes[1], slopes[2]).length() <= kHardlyBends * slopes[1].length2();
}

}  // namespace

bool areSurelyWoven(const Graph& graph, const std::vector<int>& faces) {
    return std::ranges::all_of(faces, [&](int f) { return graph.faces[f].woven && !graph.faces[f].isMixed; });
}

bool needsLeading(const Graph& graph, const std::vector<int>& faces, const Levels& levels, double gap,
                  double angle) {
    constexpr size_t kPlain = 4;
    bool isPlain = true, hasBothOutlines = false, hasRingBetween = false, foldFades = false, isTurned = false;
    struct Ways {
        int edge;
        std::array<Vector, 2> ways;
    };
    std::map<const zq_spline*, Ways> known;  // of outlines, where lines begin and end
    for (const int f : faces) {
        const std::vector<Side>& sides = graph.faces[f].sides;
        const int count = static_cast<int>(sides.size());
        const std::array<int, 2> lines = *linesOf(graph, graph.faces[f], levels, gap);
        hasBothOutlines |= areBetweenOutlines(graph.faces[f], lines);
        if (isCap(graph, graph.faces[f], lines, levels[0].up)) continue;
        isPlain &= sides.size() == kPlain;
        for (int side = 0; side < count; ++side)
            hasRingBetween |=
                std::ranges::count(lines, side) == 0 && !graph.edges[sides[side].parts.front().edge].isRim();
        for (const int line : lines) {
            std::array<Vector, 2> its{wayAt(graph, sides[(line + count - 1) % count].parts.back(), true),
                                      wayAt(graph, sides[(line + 1) % count].parts.front(), false)};
            isTurned |= levels.size() == 1 && cross(its[0], its[1]).length() > TurningOutline::kSameWay &&
                        isFlatAt(graph, sides[(line + count - 1) % count], true) &&
                        isFlatAt(graph, sides[(line + 1) % count], false);
            const Part& part = sides[line].parts.front();
            if (part.isReversed) std::swap(its[0], its[1]);
            const Ways& first =
                known.insert({graph.edges[part.edge].curve.get(), {part.edge, its}}).first->second;
            const auto differ = [&](int end) { return cross(first.ways[end], its[end]).length() > angle; };
            if (first.edge == part.edge)
                isPlain &= !differ(0) && !differ(1);
            else
                foldFades |= differ(0) != differ(1);
        }
    }
    return hasBothOutlines &&
           (!isPlain || isTurned || (foldFades && hasRingBetween) || isUnsureRing(graph, faces, levels, gap));
}

}  // namespace curvenet
