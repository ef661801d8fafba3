/*
 * Checks that a closed spline can begin at another parameter, still closed or opened there,
 * without changing shape, and that knots are put in where a curve meets another curve or a
 * surface. The first test changes a copy and compares it with its source by evaluation. The second
 * lets the changes pile up on one line, so its expected span counts depend on the order of the
 * calls.
 */
#include "shapes/curves/seams.h"

#include <gtest/gtest.h>

#include <cmath>

#include "../nurbs/face_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/surfaces/primitives.h"

namespace {

using Spline = ZqOwned<zq_spline>;

/// A wavy ring of so many vertices.
Spline makeRing(int vertices) {
    Spline ring(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, vertices, 0, ZQ_FORM_PERIODIC, 1));
    for (int i = 0; i < ring->cvCount(); ++i) {
        // A periodic spline repeats its first control points at the end, and i % vertices puts
        // those copies where their originals are: with 7 vertices, i = 7 has angle 0 and radius 5
        // again.
        const double angle = 2 * M_PI * (i % vertices) / vertices, r = 5 + i % vertices % 3;
        const double point[] = {r * std::cos(angle), r * std::sin(angle), double(i % vertices % 2)};
        std::copy_n(point, 3, ring->cv(i));
    }
    return ring;
}

Spline makeLine(std::array<double, 3> from, std::array<double, 3> to) {
    return Spline(zq_bs_line_2pt(from.data(), to.data()));
}

TEST(Seams, ClosedCurvesBeginElsewhereInTheSameShape) {
    const double centre[3] = {}, normal[] = {0, 0, 1};
    const Spline curves[] = {makeRing(7), makeRing(3), Spline(zq_bs_cir_CrN(centre, 4, normal, 3))};
    for (const Spline& curve : curves)
        for (const double share : {0.001, 0.3, 2. / 7, 0.5, 0.97})
            for (const bool opens : {false, true}) {
                const double start = curve->start(), period = curve->end() - start,
                             t = start + share * period;
                Spline moved(zq_copy(curve.get()));
                ASSERT_TRUE(opens ? MO_bs_open_at(moved.get(), t) : MO_bs_move_seam(moved.get(), t));
                EXPECT_EQ(zq_get_form_bs(moved.get()), opens ? ZQ_FORM_OPEN : zq_get_form_bs(curve.get()));
                EXPECT_NEAR(moved->start(), t, 1e-9);
                EXPECT_NEAR(moved->end(), t + period, 1e-9);
                for (int i = 0; i <= 50; ++i) {
                    const double at = t + period * i / 50;
                    double p[3], q[3];
                    zq_eval_bs_0(at, moved.get(), p);
                    // The copy runs on past the end of its source, so one period is taken off
                    // there. With a share of 0.97 this holds from i = 2 on.
                    zq_eval_bs_0(at > start + period ? at - period : at, curve.get(), q);
                    for (int c = 0; c < 3; ++c) EXPECT_NEAR(p[c], q[c], 1e-9) << share << ' ' << i;
                }
            }
    const Spline line = makeLine({0, 0, 0}, {1, 0, 0});
    EXPECT_FALSE(MO_bs_open_at(line.get(), 0.5));
    EXPECT_FALSE(MO_bs_move_seam(line.get(), 0.5));
    EXPECT_FALSE(MO_bs_open_at(nullptr, 0.5));
}

TEST(Seams, EditPointsComeWhereCurvesMeet) {
    const Spline across = makeLine({-9, 1, 0}, {9, 1, 0}), along = makeLine({2, -9, 0}, {2, 9, 0});
    const int before = across->spans;
    // Both curves get a knot at (2, 1, 0), yet the meeting counts once.
    EXPECT_EQ(MC_insert_points_at_meetings(across.get(), along.get(), 1e-4), 1);
    EXPECT_EQ(across->spans, before + 1);
    EXPECT_EQ(along->spans, before + 1);
    double point[3];
    zq_eval_bs_0(across->knots[across->degree], across.get(), point);
    EXPECT_NEAR(point[0], 2, 1e-6);

    const Surface sphere = makeSphere(5);
    EXPECT_EQ(MC_insert_points_where_met(across.get(), *sphere, 1e-4), 2);
    // One span came from the crossing line, two more from entering and leaving the sphere.
    EXPECT_EQ(across->spans, before + 3);
    const Spline far = makeLine({0, 0, 9}, {1, 0, 9});
    EXPECT_EQ(MC_insert_points_where_met(across.get(), *far, 1e-4), 0);
    EXPECT_EQ(across->spans, before + 3);
    // Null gives -1, which differs from the 0 for curves that don't meet.
    EXPECT_EQ(MC_insert_points_at_meetings(nullptr, far.get(), 1e-4), -1);
}

}  // namespace
