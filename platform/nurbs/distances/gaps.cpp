/*
 * Finds, for many planes across a chain, the shortest way between two shapes that stays within
 * each plane. A plane comes from the chain's place and tangent at a parameter, and batches of
 * parameters go to tasks, each with a search of its own. A search divides pairs of parts, lowest
 * bound first, and drops those that the plane misses or that can't beat the best way so far. Its
 * trees stay divided and its last place is tried first on the next plane, so it gains when
 * neighbouring parameters follow one another.
 */
#include "nurbs/distances/gaps.h"

#include <algorithm>
#include <queue>

#include "base/os/tasks.h"
#include "nurbs/distances/pair_walk.h"
#include "nurbs/records.h"

namespace nurbs {
namespace {

// The box must come within reach of the plane's place, and its middle may be no higher than the
// box extends along the normal: half sizes 1, 2, 3 and a normal along the third axis allow a
// height of 3. The test on the points then relies on the part staying within their hull.
bool isMet(const Part& part, const AcrossPlane& plane) {
    constexpr double kRounding = 1e-9;
    double away2 = 0, middle = 0, extent = 0;
    for (int c = 0; c < 3; ++c) {
        const double away = std::max({0.0, part.min[c] - plane.at[c], plane.at[c] - part.max[c]});
        away2 += away * away;
        middle += (0.5 * (part.min[c] + part.max[c]) - plane.at[c]) * plane.along[c];
        extent += 0.5 * (part.max[c] - part.min[c]) * std::abs(plane.along[c]);
    }
    if (std::sqrt(away2) > plane.reach || std::abs(middle) > extent + kRounding) return false;
    if (!part.points) return true;
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (const Vector3& point : *part.points) {
        const double height = plane.heightOf(point);
        low = std::min(low, height), high = std::max(high, height);
    }
    return low <= kRounding && high >= -kRounding;
}

/// Inside a sheet, the shortest way within the plane stands on the line in which the two meet. False where none between these parts can:
/// beside a trim, what lies behind the edge would else be searched down to the last digits.
bool canStandWithin(const AcrossPlane& plane, const Part& a, const Part& b) {
    if (!a.span || !b.span) return true;
    const Vector3 way = 0.5 * (b.min + b.max) - 0.5 * (a.min + a.max);
    const double far = length(way), reach = 0.5 * (a.size() + b.size());
    if (!(reach < 0.7 * far)) return true;
    for (const Part* part : {&a, &b}) {
        if (!part->patch || part->hasEdge) continue;
        // This runs along the line in which plane and patch meet, and a shortest way is square to
        // it. Spread normals and the parts' sizes loosen that: with reach at 0.1 of far, a spread
        // of 0.1 and a plane normal square to the axis, turn is 0.2, so a way is dropped if more
        // than 0.199 of its length runs along the line.
        const Vector3 line = cross(plane.along, part->directions.axis);
        const double lean = std::sin(part->directions.angle) / std::max(length(line), 1e-300);
        if (!(part->directions.angle < 1.5) || !(lean < 1)) continue;  // it may run any way
        const double turn = std::asin(reach / far) + std::asin(lean);
        if (turn < 1.5 && std::abs(dot(unit(line), way)) > far * std::sin(turn) + 1e-12 * far) return false;
    }
    return true;
}

class GapSearch {
 public:
    GapSearch(const Measured& a, const Measured& b, double precision)
        : m_trees{PartTree(a), PartTree(b)}, m_precision(precision) {}

    std::optional<Extreme> within(const AcrossPlane& plane) {
        if (m_trees[0].isEmpty() || m_trees[1].isEmpty()) return std::nullopt;
        Extreme best{.distance = HUGE_VAL};
        const auto offer = [&](int first, int second) {
            const auto found = nearestFrom(m_trees[0][first], m_trees[1][second], &plane);
            if (found && found->distance < best.distance) best = *found, m_last = {first, second};
            return found.has_value();
        };
        // Most of the work is to see that nothing else is nearer than beside the last place.
        if (m_last[0] >= 0) offer(m_last[0], m_last[1]);
        std::priority_queue<Pair> pairs;
        pairs.push({0, {0, 0}});
        double nearestMiddles = HUGE_VAL;
        for (int count = 0; !pairs.empty() && pairs.top().bound < best.distance - m_precision; ++count) {
            if (count == kMostPairs) break;
            const Pair pair = pairs.top();
            pairs.pop();
            const Part &first = m_trees[0][pair.parts[0]], &second = m_trees[1][pair.parts[1]];
            if (first.span && second.span) {
                // The height is added because a pair with near middles is a poor start if it lies
                // off the plane.
                const double apart =
                    length(first.middle - second.middle) + std::abs(plane.heightOf(first.middle));
                // Places that trims have taken away say nothing about how near the rest is.
                if ((apart < best.distance || apart < 0.7 * nearestMiddles) &&
                    offer(pair.parts[0], pair.parts[1]))
                    nearestMiddles = std::min(nearestMiddles, apart);
            }
            // If the larger part can't be divided the other one is, and a pair in which neither
            // can has nothing more to give.
            int larger = first.size() >= second.size() ? 0 : 1;
            if (!m_trees[larger].divide(pair.parts[larger])) {
                larger = 1 - larger;
                if (!m_trees[larger].divide(pair.parts[larger])) continue;
            }
            const Part& divided = m_trees[larger][pair.parts[larger]];
            for (int i = 0; i < divided.count; ++i) {
                Pair next = pair;
                next.parts[larger] = divided.first + i;
                if (m_trees[larger].isOutside(next.parts[larger]) ||
                    !isMet(m_trees[larger][next.parts[larger]], plane))
                    continue;
                // A part of a pair can't be nearer than the whole, so the parent's bound is kept
                // where the new estimate is weaker.
                next.bound =
                    std::max(pair.bound, apartAtLeast(m_trees[0][next.parts[0]], m_trees[1][next.parts[1]],
                                                      best.distance - m_precision));
                if (next.bound < best.distance - m_precision &&
                    canStandWithin(plane, m_trees[0][next.parts[0]], m_trees[1][next.parts[1]]))
                    pairs.push(next);
            }
        }
        if (best.distance == HUGE_VAL) return std::nullopt;
        // Pairs may still wait here, also after the cap on their number. The lowest of their
        // bounds then limits how much nearer another way could be.
        best.bound = pairs.empty() ? std::max(0.0, best.distance - m_precision)
                                   : std::min(best.distance, pairs.top().bound);
        return best;
    }

 private:
    static constexpr int kMostPairs = 100000;
    struct Pair {
        double bound;
        std::array<int, 2> parts;
        bool operator<(const Pair& other) const { return bound > other.bound; }
    };
    PartTree m_trees[2];
    const double m_precision;
    std::array<int, 2> m_last = {-1, -1};
};

}  // namespace

std::vector<std::optional<Extreme>> gapsAlong(const Measured& a, const Measured& b, const zq_spline& chain,
                                              std::span<const double> parameters, const GapRules& rules) {
    std::vector<std::optional<Extreme>> gaps(parameters.size());
    const SplineView curve(chain);
    if (curve.dim != 3 || a.isEmpty() || b.isEmpty()) return gaps;
    constexpr size_t kTogether = 64;  // they share what was divided
    qxUtil::parallelFor(parameters.size(), kTogether, [&](size_t begin, size_t end) {
        GapSearch search(a, b, rules.precision);
        for (size_t i = begin; i < end; ++i) {
            double values[6];
            // At the chain's end there is nothing to the right, so the tangent is taken from the
            // left.
            if (!evaluate(curve, parameters[i], 1, values,
                          parameters[i] >= chain.end() ? Side::Left : Side::Right))
                continue;
            const AcrossPlane plane{vectorOf(values), unit(vectorOf(values + 3)), rules.reach};
            // Without a tangent no plane is defined, and the entry stays empty. Tasks write to
            // separate entries, so they need no lock.
            if (plane.along != Vector3{}) gaps[i] = search.within(plane);
        }
    });
    return gaps;
}

}  // namespace nurbs
