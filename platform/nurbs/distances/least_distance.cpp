#include <algorithm>
#include <queue>

#include "nurbs/distances/distances.h"
#include "nurbs/distances/pair_walk.h"
#include "nurbs/distances/peaks.h"

// Pairs of parts are halved, the nearest ones first, until none can come nearer than what was found. Where the middles of two
// parts are nearer than any before, the way down from there finds the place itself.

namespace nurbs {
namespace {

/// Walls are as near to each other all over, and no pair of them can be left out.
constexpr int kMostPairs = 20000;

}  // namespace

std::optional<Extreme> leastDistance(const Measured& a, const Measured& b, double precision) {
    const double enough = 0.5 * precision;  // the rest is for edges, which are drawn
    PartTree trees[2] = {PartTree(a), PartTree(b)};
    if (trees[0].isEmpty() || trees[1].isEmpty()) return std::nullopt;
    struct Pair {
        double bound;
        int parts[2];
        bool operator<(const Pair& other) const { return bound > other.bound; }
    };
    std::priority_queue<Pair> pairs;
    pairs.push({0, {0, 0}});
    Extreme best{.distance = HUGE_VAL};
    double nearestMiddles = HUGE_VAL;
    for (int count = 0; !pairs.empty() && pairs.top().bound < best.distance - enough; ++count) {
        if (count == kMostPairs) return nearestPlace(a, b, precision, best);
        const Pair pair = pairs.top();
        pairs.pop();
        const Part &first = trees[0][pair.parts[0]], &second = trees[1][pair.parts[1]];
        if (first.span && second.span) {
            const double apart = length(first.middle - second.middle);
            if (apart < best.distance || apart < 0.999 * nearestMiddles) {
                nearestMiddles = std::min(nearestMiddles, apart);
                if (const auto found = nearestFrom(first, second); found && found->distance < best.distance)
                    best = *found;
            }
        }
        int larger = first.size() >= second.size() ? 0 : 1;
        if (!trees[larger].divide(pair.parts[larger])) {
            larger = 1 - larger;
            if (!trees[larger].divide(pair.parts[larger])) continue;
        }
        const Part& divided = trees[larger][pair.parts[larger]];
        for (int i = 0; i < divided.count; ++i) {
            Pair next = pair;
            next.parts[larger] = divided.first + i;
            if (trees[larger].isOutside(next.parts[larger])) continue;
            const Part &one = trees[0][next.parts[0]], &other = trees[1][next.parts[1]];
            next.bound = std::max(pair.bound, apartAtLeast(one, other, best.distance - enough));
            if (next.bound < best.distance - enough && canStandOnBoth(one, other)) pairs.push(next);
        }
    }
    if (best.distance == HUGE_VAL) return std::nullopt;
    best.bound = std::max(0.0, best.distance - precision);
    return best;
}

}  // namespace nurbs
