/*
 * Gives picked curves an order and direction that depend on their control points alone, then puts
 * results back in the terms of the picking. The constructor turns each usable curve to read from
 * its lesser end, sorts them, and fills sources and numbers in step. The member tell undoes the
 * turning in place, so it must run once on each result: a second call would turn it again.
 */
#include "shapes/networks/picked_curves.h"

#include <algorithm>
#include <compare>
#include <map>
#include <tuple>
#include <utility>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"

namespace curvenet {
namespace {

/// By their control points, each from its start or from its end.
std::partial_ordering compare(const zq_spline& a, bool fromEndOfA, const zq_spline& b, bool fromEndOfB) {
    constexpr int kDim = 3;  // the weights of some tell nothing about others without
    for (int i = 0; i < std::min(a.cvCount(), b.cvCount()); ++i) {
        const double *one = a.cv(fromEndOfA ? a.cvCount() - 1 - i : i),
                     *other = b.cv(fromEndOfB ? b.cvCount() - 1 - i : i);
        const auto order = std::lexicographical_compare_three_way(one, one + kDim, other, other + kDim);
        if (order != 0) return order;
    }
    // Reached only if the points match as far as the shorter curve goes, which then comes first.
    return a.cvCount() <=> b.cvCount();
}

NetworkStretch turned(const NetworkStretch& its) {
    // A stretch that runs over the seam ends above 1, so 0.8 to 1.3 becomes 0.7 to 1.2, while 0.2
    // to 0.5 becomes 0.5 to 0.8.
    const double overSeam = its.to > 1 ? 1 : 0;
    return {its.curve, 1 - its.to + overSeam, 1 - its.from + overSeam};
}

}  // namespace

PickedCurves::PickedCurves(std::span<const NetworkCurve> picked) : m_isTurned(picked.size()) {
    for (size_t i = 0; i < picked.size(); ++i) {
        const zq_spline* const curve = picked[i].curve;
        if (!nurbs::isSound(curve) || curve->dim != 3) continue;
        numbers.push_back(static_cast<int>(i));
        m_isTurned[i] = compare(*curve, true, *curve, false) < 0;
    }
    std::ranges::stable_sort(numbers, [&](int a, int b) {
        return compare(*picked[a].curve, m_isTurned[a], *picked[b].curve, m_isTurned[b]) < 0;
    });
    for (const int i : numbers) {
        const NetworkCurve& its = picked[i];
        sources.push_back({its.curve, its.neighbour, its.isCrease, its.isTangent});
        if (!m_isTurned[i]) continue;
        // Only a copy is reversed, so the caller's curve stays as drawn.
        m_turned.emplace_back(zq_bs_copy(its.curve));
        zq_bs_dir_rev(m_turned.back().get());
        sources.back().curve = m_turned.back().get();
    }
}

void PickedCurves::tell(std::vector<NetworkFace>& faces, std::vector<NetworkEdge>* edges) const {
    using Stretches = std::vector<std::pair<int, double>>;
    std::map<int, Stretches> round;  // of each face, which may have several surfaces
    for (NetworkFace& face : faces) {
        Stretches its;
        for (NetworkStretch& stretch : face.stretches) {
            if (m_isTurned[stretch.curve]) stretch = turned(stretch);
            its.emplace_back(stretch.curve, stretch.from);
        }
        std::ranges::sort(its);
        // The first surface's list stays for each number, so surfaces of one face share a key and
        // stay together.
        round.insert({face.number, std::move(its)});
    }
    std::ranges::stable_sort(faces, [&](const NetworkFace& a, const NetworkFace& b) {
        return std::tie(round[a.number], a.number) < std::tie(round[b.number], b.number);
    });
    if (!edges) return;
    for (NetworkEdge& edge : *edges)
        if (edge.curve >= 0 && m_isTurned[edge.curve]) std::swap(edge.from, edge.to);
    // As unsigned, a negative curve is huge, so such edges come last.
    std::ranges::stable_sort(*edges, {},
                             [](const NetworkEdge& its) { return static_cast<unsigned>(its.curve); });
}

}  // namespace curvenet
