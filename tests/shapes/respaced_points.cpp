/*
 * Checks that edit points can be moved far away without the curve swinging out. Curves that are
 * smooth, cornered, straight-sided or closed get two points moved in one call. The test then looks
 * for all points at their places, for knot spans that suit the new distances, and for a length not
 * much above that of the chords. A second test makes sure that refused moves leave the control
 * points as they were.
 */
#include "shapes/drawn/respaced_points.h"

#include <gtest/gtest.h>

#include "drawn_curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"

using namespace shapes_test;
using qxLinear::Point, qxLinear::Vector;

namespace {

ZqOwned<zq_spline> through(const std::vector<Point>& points, bool isRing = false) {
    zq_cpl list;
    for (const Point& point : points) zq_cpl_app_pt(&list, point.data());
    return ZqOwned<zq_spline>(isRing ? zq_bsp_cub_fit_cpl(&list, 1e-6)
                                     : zq_bs_cub_intp_cpl(&list, nullptr, nullptr, true));
}

// Leaves out the degree - 1 outer knots at either end and takes each value once, so that there is
// one knot per edit point, even at a corner with its three equal knots.
std::vector<double> knotsOf(const zq_spline& curve) {
    std::vector<double> knots(curve.knots.begin() + curve.degree - 1, curve.knots.end() - curve.degree + 1);
    knots.erase(std::ranges::unique(knots).begin(), knots.end());
    return knots;
}

}  // namespace

TEST(RespacedPoints, MoveFarWithoutABulge) {
    const std::vector<Point> sill{{0, 0, 0}, {10, 2, 0}, {20, 3, 0}, {30, 3, 0}, {40, 2, 0}, {50, 0, 0}};
    const auto cornered = [&] {
        auto curve = through(sill);
        zq_bs_add_kn(2, 3, curve.get());
        return curve;
    };
    const auto lines = [&] { return ZqOwned<zq_spline>(polyline(sill)); };
    const auto ring = [&] {
        return through(
            {{20, 0, 0}, {14, 14, 0}, {0, 20, 0}, {-14, 14, 0}, {-20, 0, 0}, {0, -20, 0}, {20, 0, 0}}, true);
    };
    struct Case {
        const char* name;
        ZqOwned<zq_spline> curve;
    };
    for (const Case& c : {Case{"smooth", through(sill)}, Case{"with a corner", cornered()},
                          Case{"polyline", lines()}, Case{"ring", ring()}}) {
        zq_spline* const curve = c.curve.get();
        ASSERT_TRUE(curve) << c.name;
        const std::vector<double> former = knotsOf(*curve);
        std::vector<Point> expected;
        for (const double t : former) expected.push_back(nurbs::pointAt(*curve, t));
        // The mean distance covered per unit of parameter before the move, which is the measure
        // for the new spans. At a pace of 10, a chord of 81 gets a span of 8.1.
        double pace = 0;
        for (int k = 0; k + 1 < int(former.size()); ++k) pace += distance(expected[k], expected[k + 1]);
        pace /= former.back() - former.front();
        const Vector leaves = nurbs::wayAt(*curve, curve->start());
        const Point far(12, 80, 5), end(200, 10, 0);
        const int last = int(former.size()) - 1;
        const bool isRing = curve->form == ZQ_FORM_PERIODIC;
        const MC_MovedEditPoint moved[] = {{1, far.data()}, {last, end.data()}};
        ASSERT_TRUE(MC_move_and_respace_edit_points(curve, moved)) << c.name;
        expected[1] = far, expected[last] = end;
        // On a ring the last edit point is also the first, so moving one moves both.
        if (isRing) expected[0] = end;

        EXPECT_TRUE(nurbs::isSound(curve)) << c.name;
        const std::vector<double> knots = knotsOf(*curve);
        ASSERT_EQ(knots.size(), former.size()) << c.name;
        double chords = 0;
        for (int k = 0; k <= last; ++k) {
            EXPECT_LT(distance(nurbs::pointAt(*curve, knots[k]), expected[k]), 1e-9) << c.name << k;
            if (k == last) break;
            const double chord = distance(expected[k], expected[k + 1]);
            chords += chord;
            // The spans 0 and 1 lie on either side of point 1, and the final one leads to the last
            // point. On a ring, span 0 also adjoins the moved seam. The spans between must keep
            // their former length.
            const bool isBeside = k < 2 || k == last - 1;
            EXPECT_NEAR(knots[k + 1] - knots[k], isBeside ? chord / pace : former[k + 1] - former[k], 1e-9)
                << c.name;
        }
        EXPECT_LT(zq_len_bs(curve, 1e-6), 1.25 * chords) << c.name;
        // Only an open cubic is asked to keep the direction it starts in. The first side of a
        // polyline turns with point 1, and on the ring the start itself is moved.
        if (curve->degree == 3 && !isRing) {
            EXPECT_GT(dot(leaves, nurbs::wayAt(*curve, curve->start())), 0.999 * leaves.length()) << c.name;
        }
    }
}

TEST(RespacedPoints, ChangeNothingWhereTheyArent) {
    const auto curve = through({{0, 0, 0}, {10, 2, 0}, {20, 3, 0}});
    const std::vector<double> before = curve->cvs;
    const double to[] = {1, 2, 3}, nowhere[] = {1, NAN, 3};
    // Three points have the numbers 0 to 2, so 3 and -1 are out of range, and neither NAN nor null
    // gives a place to go to.
    for (const MC_MovedEditPoint& wrong : {MC_MovedEditPoint{3, to}, {-1, to}, {1, nowhere}, {1, nullptr}})
        EXPECT_FALSE(MC_move_and_respace_edit_points(curve.get(), {&wrong, 1}));
    EXPECT_EQ(curve->cvs, before);
    const ZqOwned<zq_spline> round(arc({0, 0, 0}, {5, 5, 0}, {10, 0, 0}));
    const MC_MovedEditPoint end{1, to};
    EXPECT_FALSE(MC_move_and_respace_edit_points(round.get(), {&end, 1})) << "weights";
}
