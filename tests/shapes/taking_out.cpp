/*
 * Removes control vertices, edit points and whole rows from small curves and surfaces, and checks
 * what remains. The calls change their argument in place, so each test notes what should survive
 * before it removes something. Afterwards it checks that the result is sound and compares vertices
 * or evaluated points with those notes. Shapes that have too little left to give must be refused
 * with false.
 */
#include "shapes/knots/taking_out.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Curve = ZqOwned<zq_spline>;

// An open curve has its vertex i at x = i, so x alone tells which vertices are left. A periodic
// one has degree + spans vertices on a circle, of which the last degree come round to the places
// of the first.
Curve wave(int degree, int spans, bool periodic = false) {
    Curve s(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, periodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN,
                         !periodic));
    for (int i = 0; i < s->cvCount(); ++i) {
        const double turn = 2 * M_PI * i / spans;
        const Vector at = periodic ? Vector(10 * std::cos(turn), 10 * std::sin(turn), std::sin(2 * turn))
                                   : Vector(i, std::sin(i), 0.1 * i * i);
        std::copy_n(at.data(), 3, s->cv(i));
    }
    return s;
}
Point at(const zq_spline& s, double t) {
    Point P;
    zq_eval_bs_0(t, &s, P.data());
    return P;
}

TEST(TakingOut, KeepsAllOtherVertices) {
    for (const int degree : {1, 2, 3, 5})
        for (const int spans : {1, 2, 5})
            for (int gone = 0; gone < degree + spans; ++gone) {
                const Curve s = wave(degree, spans);
                const std::vector<double> before = s->cvs;
                // There are degree + spans vertices, and a line needs two. Degree 1 with one span
                // is the case that must be refused.
                const bool isPossible = degree + spans > 2;
                ASSERT_EQ(MC_take_out_cv(*s, gone), isPossible);
                if (!isPossible) continue;
                ASSERT_TRUE(nurbs::isSound(s.get()));
                ASSERT_EQ(s->cvCount(), degree + spans - 1);
                // A single span can't be given up, so the degree drops instead: a cubic of 4
                // vertices becomes a quadratic of 3. With more spans, one of them goes and the
                // degree stays.
                EXPECT_EQ(s->degree, spans == 1 ? degree - 1 : degree);
                // Vertices from the gap onwards have moved down by one. With gone = 2, vertex 1 is
                // compared with the old 1 and vertex 2 with the old 3.
                for (int i = 0; i < s->cvCount(); ++i)
                    EXPECT_EQ(s->cv(i)[0], before[3 * (i + (i >= gone))])
                        << degree << " " << spans << " " << gone;
                EXPECT_LT(distance(at(*s, s->start()), Point(s->cv(0))), 1e-12);
            }
}

TEST(TakingOut, KeepsRingsClosed) {
    // The range includes the repeated vertices at the end, so taking out a copy has to work as
    // well as taking out its original.
    for (const int degree : {2, 3, 5})
        for (int gone = 0; gone < 6 + degree; ++gone) {
            const Curve s = wave(degree, 6, true);
            const Point lost(s->cv(gone));
            ASSERT_TRUE(MC_take_out_cv(*s, gone));
            ASSERT_TRUE(nurbs::isSound(s.get()));
            EXPECT_EQ(s->spans, 5);
            Vector first, last;
            Point P, Q;
            zq_eval_bs_1(s->start(), s.get(), P.data(), first.data());
            zq_eval1_0tk(s->end(), s.get(), -1, Q.data(), last.data());
            EXPECT_LT(distance(P, Q), 1e-12);
            EXPECT_LT((first - last).length(), 1e-9);
            // Neighbours in the ring are at least 10 apart, so a vertex within 1 of the lost place
            // would be a copy left behind.
            for (int i = 0; i < s->cvCount(); ++i) EXPECT_GT(distance(Point(s->cv(i)), lost), 1);
        }
    // It has three different vertices, the fewest a ring can do with here.
    const Curve triangle = wave(2, 3, true);
    EXPECT_FALSE(MC_take_out_cv(*triangle, 0));
}

TEST(TakingOut, LeavesBoundariesClosed) {
    const Curve s = wave(1, 4);
    std::copy_n(s->cv(0), 3, s->cv(4));
    const Point second(s->cv(1));
    // Vertex 4 is at the place of vertex 0, so both have to go. The curve then begins and ends at
    // the old second vertex and has three corners left.
    ASSERT_TRUE(MC_take_out_cv(*s, 4, true));
    EXPECT_EQ(s->cvCount(), 4);
    EXPECT_EQ(Point(s->cv(0)), second);
    EXPECT_EQ(Point(s->cv(3)), second);
    EXPECT_FALSE(MC_take_out_cv(*s, 1, true));  // a triangle needs all of its corners
}

TEST(TakingOut, KeepsAllOtherEditPoints) {
    for (const bool periodic : {false, true})
        for (const int degree : {1, 2, 3, 5})
            for (int gone = 0; gone <= 6; ++gone) {
                if (periodic && degree < 2) continue;
                const Curve s = wave(degree, 6, periodic);
                const double start = s->start();
                std::vector<Point> before;
                // The knots are 1 apart, so start + k runs through the 7 edit points, ends
                // included.
                for (int k = 0; k <= 6; ++k) before.push_back(at(*s, start + k));
                ASSERT_TRUE(MC_take_out_edit_point(*s, start + gone));
                ASSERT_TRUE(nurbs::isSound(s.get()));
                EXPECT_EQ(s->spans, 5);
                for (int k = 0; k <= 6; ++k) {
                    // In a ring the points 0 and 6 are one place, and taking out either removes
                    // both.
                    if (k == gone || (periodic && k % 6 == gone % 6)) continue;
                    double least = HUGE_VAL;  // a ring may begin elsewhere now
                    // An end knot is stored degree times, so the domain begins at index degree -
                    // 1. The six knots from there bound the 5 spans that are left.
                    for (int i = 0; i <= 5; ++i)
                        least = std::min(least, distance(at(*s, s->knots[s->degree - 1 + i]), before[k]));
                    // Rings of even degree have no such curve for each number of points.
                    EXPECT_LT(least, periodic && degree == 2 ? 1 : 1e-9) << degree << " " << gone << " " << k;
                }
            }
    const Curve one = wave(3, 1);
    EXPECT_FALSE(MC_take_out_edit_point(*one, one->start()));
    EXPECT_TRUE(MC_take_out_edit_point(*one, 0.5));  // there is none
    EXPECT_EQ(one->spans, 1);
}

TEST(TakingOut, TakesWholeRows) {
    const ZqOwned<zq_surface> s(zq_bld_srf(3, 3, 2, 2, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // The knots fit 5 rows of degree 3 in u and 3 of degree 2 in v, and each vertex carries its
    // own indices as x and y.
    s->u.knots = {0, 0, 0, 1, 2, 2, 2}, s->v.knots = {0, 0, 1, 1};
    for (int i = 0; i < 5; ++i)
        for (int j = 0; j < 3; ++j) s->cv(i, j)[0] = i, s->cv(i, j)[1] = j;
    ASSERT_TRUE(MS_take_out_row(*s, false, 1));
    ASSERT_TRUE(MS_take_out_row(*s, true, 1));
    ASSERT_TRUE(nurbs::isSound(s.get()));
    EXPECT_EQ(s->u.cvCount(), 4);
    // The flag chose v, which has one span and so loses a degree. Of its rows 0, 1 and 2 the outer
    // two stay, hence 2 * j below, and with two left the next removal is refused.
    EXPECT_EQ(s->v.degree, 1);
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 2; ++j) {
            EXPECT_EQ(s->cv(i, j)[0], i + (i >= 1));
            EXPECT_EQ(s->cv(i, j)[1], 2 * j);
        }
    EXPECT_FALSE(MS_take_out_row(*s, true, 0));
}

}  // namespace
