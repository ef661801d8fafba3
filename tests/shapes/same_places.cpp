/*
 * Builds pairs of curves that run through the same points at different parameters, and checks that
 * SamePlaces turns a share of one curve's range into the share of the other's where the same point
 * lies. Each pair is tried in both directions.
 */
#include "shapes/curves/same_places.h"

#include <gtest/gtest.h>

#include "drawn_curves.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "shapes/curves/smooth_joints.h"

using shapes_test::arc, shapes_test::bezier, shapes_test::polyline, shapes_test::rounded;

/// Joined at any speeds, or standing still at an end: the places are the same.
TEST(SamePlaces, LieOnCurvesWithOtherParameters) {
    using Curve = ZqOwned<zq_spline>;
    const qxLinear::Point a(0, 0, 0), b(100, 0, 0);
    const auto inParts = [](const Curve& whole) {
        // Both pieces get the range 0 to 1 before they are merged, so the shorter 0.3 counts as
        // much as the other 0.7 and the speed jumps at the joint.
        Curve first(zq_bs_trim(0, 0.3, whole.get()));
        zq_spline* second = zq_bs_trim(0.3, 1, whole.get());
        zq_bs_chv_ln01(first.get()), zq_bs_chv_ln01(second);
        zq_bs_merge(first.get(), &second);
        return first;
    };
    std::vector<std::pair<Curve, Curve>> pairs;
    for (zq_spline* drawn : {arc(a, {50, 0, 45}, b), bezier({a, {30, 0, 20}, {80, 0, 12}, b}),
                             rounded({a, {30, 0, 40}, b}, 20)}) {
        Curve whole(drawn);
        zq_bs_chv_ln01(whole.get());
        Curve parts = inParts(whole);
        pairs.emplace_back(std::move(whole), std::move(parts));
        // The whole curve has been moved into the list by now, so it has to be read from there.
        Curve joined = inParts(pairs.back().first);
        MC_join_pieces(*joined);
        pairs.emplace_back(inParts(pairs.back().first), std::move(joined));
    }
    pairs.emplace_back(polyline({a, b}), bezier({a, a, {40, 0, 0}, b}));
    // Three equal control points make x = 100 t³: t = 0.5 lies at 12.5, an eighth of the line, and
    // the curve stands still at its start.
    pairs.emplace_back(polyline({a, b}), bezier({a, a, a, b}));
    for (const auto& [first, second] : pairs)
        for (const bool isBack : {false, true}) {
            const zq_spline &from = isBack ? *second : *first, &to = isBack ? *first : *second;
            const SamePlaces places(from, to);
            constexpr int kPlaces = 997;
            for (int k = 0; k <= kPlaces; ++k) {
                const double share = double(k) / kPlaces;
                const auto at = [](const zq_spline& curve, double its) {
                    return nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), its));
                };
                ASSERT_LT(distance(at(from, share), at(to, places.at(share))), 1e-6)
                    << "pair " << &first - &pairs[0].first << (isBack ? ", back" : "") << ", at " << share;
            }
        }
}
