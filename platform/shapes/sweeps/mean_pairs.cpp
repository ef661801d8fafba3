/*
 * Mixes two pairings of places on two rails into one. Each is thinned and cut at its corners into
 * smooth laws. At the sum of each given pair, both are asked for the way along the first rail;
 * share mixes the answers, and the rest of the sum is the way along the second. Neither list may
 * be empty.
 */
#include "shapes/sweeps/mean_pairs.h"

#include <algorithm>
#include <cmath>

namespace {

double sumOf(const RailPair& pair) {
    return pair.first + pair.second;
}

/// Of places that lie side by side one is enough, above all a corner.
std::vector<RailPair> thinned(const std::vector<RailPair>& pairs) {
    const double near = 1e-3 * (sumOf(pairs.back()) - sumOf(pairs.front()));
    std::vector<RailPair> kept{pairs.front()};
    for (const RailPair& pair : pairs) {
        if (sumOf(pair) - sumOf(kept.back()) > near)
            kept.push_back(pair);
        else if (pair.isCorner && !kept.back().isCorner && kept.size() > 1)
            kept.back() = pair;
    }
    // The end has to stay exact, so it replaces its close neighbour; a lone start stays.
    if (kept.size() > 1) kept.pop_back();
    kept.push_back(pairs.back());
    return kept;
}

double firstAtSum(const std::vector<PairedWays>& laws, double sum) {
    // The last law is left out of the search, so a sum beyond its end still finds one.
    const auto isBefore = [sum](const PairedWays& law) { return law.endSum() < sum; };
    return std::partition_point(laws.begin(), laws.end() - 1, isBefore)->firstAtSum(sum);
}

}  // namespace

std::vector<PairedWays> smoothWays(const std::vector<RailPair>& pairs) {
    std::vector<PairedWays> laws(1);
    for (const RailPair& pair : thinned(pairs)) {
        laws.back().add(pair);
        if (pair.isCorner) laws.emplace_back().add(pair);
    }
    for (PairedWays& law : laws) law.buildSmoothly();
    return laws;
}

std::vector<RailPair> meanPairs(const std::vector<RailPair>& first, const std::vector<RailPair>& second,
                                double share) {
    const std::vector<PairedWays> ways[] = {smoothWays(first), smoothWays(second)};
    std::vector<RailPair> all = first;
    all.insert(all.end(), second.begin(), second.end());
    std::ranges::sort(all, {}, sumOf);
    for (RailPair& pair : all) {
        const double sum = sumOf(pair);
        pair.first = std::lerp(firstAtSum(ways[0], sum), firstAtSum(ways[1], sum), share);
        // Sums stay as they were, and so does the sorted order.
        pair.second = sum - pair.first;
    }
    return all;
}
