/*
 * Finds the start of one ring by comparing how both rings turn between their bends. Each ring
 * becomes a list of turns placed by shares of the way round; the lists are shifted against each
 * other, and the closest shift whose angles agree gives pairs of shares. Interpolating these at
 * the other ring's start gives the answer.
 */
#include "shapes/chains/arcs_beside.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/records.h"
#include "shapes/chains/corners_beside.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/rail_ways.h"

namespace {

/// Between two places where a ring bends otherwise all at once.
struct Turn {
    double at;  ///< a share of the way round, from where it is to begin
    double angle;
};

std::vector<Turn> turnsOf(const zq_spline& ring, double start) {
    std::vector<double> ends;
    if (MC_bend_at_seam(ring)) ends.push_back(ring.start());
    for (const CurveBend& bend : MC_bends_along(ring)) ends.push_back(bend.t);
    if (ends.empty()) return {};
    const RailWays ways(ring);
    std::vector<Turn> turns;
    for (size_t i = 0; i < ends.size(); ++i) {
        // Wrapped into [0, 1), since a place before `start` gives a negative share: 0.1 - 0.7
        // becomes 0.4.
        const double share = ways.shareAt(ends[i]) - ways.shareAt(start);
        const double to = i + 1 < ends.size() ? ends[i + 1] : ring.end();
        turns.push_back({share - std::floor(share), MC_turn_between(ring, ends[i], to)});
    }
    // The last turn runs on through the seam, so the stretch from there to the first bend belongs
    // to it.
    turns.back().angle += MC_turn_between(ring, ring.start(), ends[0]);
    std::ranges::sort(turns, {}, &Turn::at);
    return turns;
}

/// One after the other, as near to each other as that lets them be.
std::vector<SharesBeside> pairsOf(const std::vector<Turn>& first, const std::vector<Turn>& second) {
    const size_t count = first.size();
    std::vector<SharesBeside> best;
    double least = HUGE_VAL;
    // Rings with different numbers of turns skip the loop and get no pairs.
    for (size_t ahead = 0; count == second.size() && ahead < count; ++ahead) {
        std::vector<SharesBeside> pairs;
        double apart = 0;
        for (size_t i = 0; i < count; ++i) {
            const Turn& its = second[(i + ahead) % count];
            if (!MC_turns_alike(first[i].angle, its.angle)) break;
            pairs.push_back({first[i].at, its.at});
            // The short way round counts: 0.95 and 0.05 are 0.1 apart, not 0.9.
            apart += std::pow(std::remainder(its.at - first[i].at, 1), 2);
        }
        if (pairs.size() == count && apart < least) least = apart, best = std::move(pairs);
    }
    return best;
}

}  // namespace

double MC_start_beside_arcs(const zq_spline& other, const zq_spline& ring, double near) {
    const std::vector<SharesBeside> pairs = pairsOf(turnsOf(other, other.start()), turnsOf(ring, near));
    if (pairs.empty()) return near;
    const RailWays ways(ring);
    // The pairs count from `near` on this ring, so its own share has to be added again.
    const double share = ways.shareAt(near) + MC_share_beside(pairs, 0);
    return ways.parameterAt((share - std::floor(share)) * ways.length());
}
