/*
 * Pairs places on two rings by their corners and carries shares of the way round from one ring to
 * the other. Rings with equally many corners are matched by the cyclic shift with the least sum of
 * distances, or corner to side where two shifts are about as good; others keep just the corners
 * that clearly choose each other. The pairs have to ascend in their first share, as the
 * interpolation searches them by halving.
 */
#include "shapes/chains/corners_beside.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace {

// Brings a share into [0, 1): -0.3 becomes 0.7, and 1.05 becomes 0.05.
double inTurn(double share) {
    return share - std::floor(share);
}

/// None where another one is about as near.
std::optional<size_t> nearest(const SeenCorner& corner, const std::vector<SeenCorner>& others) {
    constexpr double kClearly = 1.2;
    double least = HUGE_VAL, next = HUGE_VAL;
    size_t best = 0;
    for (size_t i = 0; i < others.size(); ++i) {
        const double apart = (others[i].place - corner.place).length();
        if (apart < least)
            next = std::exchange(least, apart), best = i;
        else
            next = std::min(next, apart);
    }
    // A single candidate passes, as `next` is still infinite. With no candidates both are
    // infinite, and the answer is none.
    return next > kClearly * least ? std::optional(best) : std::nullopt;
}

/// Both rings pass them one after the other, once round.
bool areInOrder(const std::vector<SharesBeside>& pairs) {
    double round = 0;
    // The steps forward add up to whole rounds. Shares of 0, 0.3, 0.6 give 0.3 + 0.3 + 0.4 = 1,
    // but 0, 0.6, 0.3 give 0.6 + 0.7 + 0.7 = 2. Two pairs can't be out of order.
    for (size_t i = 0; i < pairs.size(); ++i)
        round += inTurn(pairs[(i + 1) % pairs.size()].second - pairs[i].second);
    return pairs.size() < 3 || round < 1.5;
}

std::vector<SharesBeside> clearPairs(const std::vector<SeenCorner>& first,
                                     const std::vector<SeenCorner>& second) {
    std::vector<SharesBeside> pairs;
    for (size_t i = 0; i < first.size(); ++i)
        if (const auto its = nearest(first[i], second); its && nearest(second[*its], first) == i)
            pairs.push_back({first[i].at, second[*its].at});
    std::ranges::sort(pairs, {}, &SharesBeside::first);
    return areInOrder(pairs) ? pairs : std::vector<SharesBeside>();
}

/// How far corners are from places of the other ring, in sum, for each corner of that to begin with.
std::vector<double> farnesses(const std::vector<SeenCorner>& first, const std::vector<SeenCorner>& second,
                              qxLinear::Vector SeenCorner::*there) {
    // Both rings need equally many corners here, since one count serves for both. Entry `shift`
    // belongs to pairing corner i with corner i + shift.
    const size_t count = first.size();
    std::vector<double> sums(count);
    for (size_t shift = 0; shift < count; ++shift)
        for (size_t i = 0; i < count; ++i)
            sums[shift] += (first[i].place - second[(i + shift) % count].*there).length();
    return sums;
}

std::vector<SharesBeside> pairsInOrder(const std::vector<SeenCorner>& first,
                                       const std::vector<SeenCorner>& second) {
    const std::vector<double> sums = farnesses(first, second, &SeenCorner::place);
    const size_t best = std::ranges::min_element(sums) - sums.begin();
    std::vector<SharesBeside> pairs;
    for (size_t i = 0; i < first.size(); ++i)
        pairs.push_back({first[i].at, second[(i + best) % first.size()].at});
    return pairs;
}

/// Each corner of one ring beside the middle of a side of the other one.
std::vector<SharesBeside> turnedPairs(const std::vector<SeenCorner>& first,
                                      const std::vector<SeenCorner>& second) {
    const size_t count = first.size();
    const std::vector<double> sums = farnesses(first, second, &SeenCorner::halfway);
    const size_t best = std::ranges::min_element(sums) - sums.begin();
    const auto halfwayFrom = [&](const std::vector<SeenCorner>& ring, size_t i) {
        // Half the way forward to the next corner, also across the start: between 0.9 and 0.1 that
        // is 0.
        return inTurn(ring[i].at + inTurn(ring[(i + 1) % count].at - ring[i].at) / 2);
    };
    std::vector<SharesBeside> pairs;
    for (size_t i = 0; i < count; ++i) {
        pairs.push_back({first[i].at, halfwayFrom(second, (i + best) % count)});
        pairs.push_back({halfwayFrom(first, i), second[(i + best + 1) % count].at});
    }
    // A middle may wrap past the start and get a smaller share than its corner, so the order has
    // to be made again.
    std::ranges::sort(pairs, {}, &SharesBeside::first);
    return pairs;
}

}  // namespace

bool MC_are_turned(const std::vector<SeenCorner>& first, const std::vector<SeenCorner>& second) {
    if (first.size() != second.size() || first.size() < 2 || first.size() > kMostSeenCorners) return false;
    constexpr double kAlike = 1.15;
    std::vector<double> sums = farnesses(first, second, &SeenCorner::place);
    // Puts the least sum first and the second least behind it. With 4 and 4.5 the rings count as
    // turned, as 4.5 is below 4.6; with 4 and 5 they don't.
    std::ranges::nth_element(sums, sums.begin() + 1);
    return sums[1] < kAlike * sums[0];
}

std::vector<SharesBeside> MC_corners_beside(const std::vector<SeenCorner>& first,
                                            const std::vector<SeenCorner>& second) {
    if (std::max(first.size(), second.size()) > kMostSeenCorners) return {};
    if (MC_are_turned(first, second)) return turnedPairs(first, second);
    return first.size() == second.size() ? pairsInOrder(first, second) : clearPairs(first, second);
}

double MC_share_beside(const std::vector<SharesBeside>& pairs, double first) {
    // Needs at least one pair. Before the first pair and behind the last one, the neighbours are
    // taken across the start. With pairs 0.1 to 0.2 and 0.6 to 0.9, a share of 0.85 lies halfway
    // from the second to the first, which gives 0.9 + 0.5 * 0.3, wrapped to 0.05.
    const auto next = std::ranges::upper_bound(pairs, first, {}, &SharesBeside::first);
    const SharesBeside &before = next == pairs.begin() ? pairs.back() : next[-1],
                       &behind = next == pairs.end() ? pairs.front() : *next;
    const auto wayTo = [](double from, double to) {
        const double way = inTurn(to - from);
        return way > 0 ? way : 1;  // once round, where there is one pair
    };
    const double share = inTurn(first - before.first) / wayTo(before.first, behind.first);
    return inTurn(before.second + share * wayTo(before.second, behind.second));
}
