#include "shapes/chains/corners_beside.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace {

double inTurn(double share) {
    return share - std::floor(share);
}

/// None where another one is about as near.
std::optional<size_t> nearest(const SeenCorner& corner, const std::vector<SeenCorner>& others) {
    constexpr double kClearly = 1.2;
    double least = HUGE_VAL, next = HUGE_VAL;
    size_t best = 0;
    for (size_t i = 0; i < others.size(); ++i) {
        const double apart = (others[i].from - corner.from).length();
        if (apart < least)
            next = std::exchange(least, apart), best = i;
        else
            next = std::min(next, apart);
    }
    return next > kClearly * least ? std::optional(best) : std::nullopt;
}

/// Both rings pass them one after the other, once round.
bool areInOrder(const std::vector<SharesBeside>& pairs) {
    double round = 0;
    for (size_t i = 0; i < pairs.size(); ++i)
        round += inTurn(pairs[(i + 1) % pairs.size()].second - pairs[i].second);
    return pairs.size() < 3 || round < 1.5;
}

}  // namespace

std::vector<SharesBeside> MC_corners_beside(const std::vector<SeenCorner>& first,
                                            const std::vector<SeenCorner>& second) {
    constexpr size_t kMost = 16;  // polylines that stand for something round go by their lengths
    if (std::max(first.size(), second.size()) > kMost) return {};
    std::vector<SharesBeside> pairs;
    for (size_t i = 0; i < first.size(); ++i)
        if (const auto its = nearest(first[i], second); its && nearest(second[*its], first) == i)
            pairs.push_back({first[i].at, second[*its].at});
    std::ranges::sort(pairs, {}, &SharesBeside::first);
    return areInOrder(pairs) ? pairs : std::vector<SharesBeside>();
}

double MC_share_beside(const std::vector<SharesBeside>& pairs, double first) {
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
