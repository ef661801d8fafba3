// Which results go on as which, where a command makes more or fewer of them than before: each stays in its place.
#pragma once
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "base/linear/matrix.h"
#include "base/linear/points.h"

struct zq_spline;
struct zq_surface;

/// Where something lies, whichever way it runs.
struct StandingPlace {
    std::vector<qxLinear::Point> points;  ///< all over it; none where it lies nowhere
    std::vector<qxLinear::Point> moved;   ///< or it may have come to lie here since
    double reach = HUGE_VAL;              ///< nothing farther away takes its place

    StandingPlace() = default;
    explicit StandingPlace(const zq_surface& surface);
    explicit StandingPlace(const zq_spline& curve);
    explicit StandingPlace(const qxLinear::AffineMatrix& copy);
};

/// For each of the new places the number of the one that goes on there, or -1. What stands there does, then the two that lie nearest to
/// each other. Where as many are left as there are open places, all of them may have moved. `areAsMany`: nothing unless each stands there.
std::vector<int> MO_find_standing(const std::vector<StandingPlace>& now,
                                  const std::vector<StandingPlace>& before, bool areAsMany);

enum class ShapeOrder {
    OfInputs,
    AlongSurfaces,  ///< in the order of their parameters: another one when they are turned round
    AsFound         ///< by a search, which meets them otherwise when inputs move, or are turned round
};

/// Brings results into the order of the new shapes, and what is left over stands behind them. Where none goes on, there is an empty one. As
/// many as have stood before are the same ones, wherever they lie, if their order tells which is which.
template <class Results, class Shapes, class ToPlace, class Stands, class PlaceOf>
void MO_keep_places(Results& results, const Shapes& shapes, ToPlace toPlace, Stands stands, PlaceOf placeOf,
                    ShapeOrder order = ShapeOrder::OfInputs) {
    const auto standing = std::ranges::count_if(results, stands);
    const bool areAsMany = order == ShapeOrder::OfInputs && standing == std::ssize(shapes);
    if (results.empty() || (areAsMany && standing == std::ssize(results))) return;
    std::vector<StandingPlace> now, before;
    for (const auto& shape : shapes) now.push_back(toPlace(shape));
    for (const auto& result : results) before.push_back(placeOf(result));
    const std::vector<int> found = MO_find_standing(now, before, areAsMany);
    if (found.empty()) return;
    Results sorted(found.size());
    std::vector<bool> isTaken(results.size());
    for (size_t i = 0; i < found.size(); ++i)
        if (found[i] >= 0) sorted[i] = results[found[i]], isTaken[found[i]] = true;
    for (size_t i = 0; i < results.size(); ++i)
        if (!isTaken[i]) sorted.push_back(results[i]);
    results = std::move(sorted);
}

/// Which old one each new thing goes on as, or -1: the two that lie nearest to each other first. Where there are too many to compare
/// them all, in their order.
template <class Far, class MayBe>
void MO_match_nearest(std::vector<int>& matches, std::vector<bool>& isTaken, Far far, MayBe mayBe) {
    constexpr size_t kMostPairs = 100000;
    struct Pair {
        double far;
        size_t now, old;
    };
    std::vector<size_t> open, left;
    for (size_t i = 0; i < matches.size(); ++i)
        if (matches[i] < 0) open.push_back(i);
    for (size_t i = 0; i < isTaken.size(); ++i)
        if (!isTaken[i]) left.push_back(i);
    const auto take = [&](size_t now, size_t old) {
        if (matches[now] >= 0 || isTaken[old]) return;
        matches[now] = static_cast<int>(old);
        isTaken[old] = true;
    };
    if (open.size() * left.size() > kMostPairs) {
        for (size_t next = 0; const size_t now : open) {
            while (next < left.size() && (isTaken[left[next]] || !mayBe(now, left[next]))) ++next;
            if (next < left.size()) take(now, left[next]);
        }
        return;
    }
    std::vector<Pair> pairs;
    for (const size_t now : open)
        for (const size_t old : left)
            if (mayBe(now, old)) pairs.push_back({far(now, old), now, old});
    std::ranges::stable_sort(pairs, {}, &Pair::far);
    for (const Pair& pair : pairs) take(pair.now, pair.old);
}
