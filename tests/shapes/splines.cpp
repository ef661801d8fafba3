/*
 * Evaluates, cuts, joins and mends splines, and checks the results against places worked out by
 * hand or against zq_eval_bs_0 on the same spline. Many cases lie where plain derivative formulas
 * give out: coinciding points, zero speed, inflections, straight lines and parameters beyond the
 * end. Small cubics with hand-written knots come from cubic, others from makeSpline or the
 * library's builders. Functions that return a new spline or curve hand over its ownership to
 * Spline or Curve; the rest write into their argument or the arrays passed in.
 */
#include "shapes/splines.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/points.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/weights.h"

using enum Kind::Ends;

namespace {

// Builds a non-rational cubic. The caller must give two knots more than points, as 6 for 4 or 9
// for 7; this is not checked here.
Spline cubic(std::vector<double> knots, std::vector<std::array<double, 3>> points) {
    Spline s(zq_bld_bs(3, nullptr, nullptr, 0, 3, static_cast<int>(points.size()) - 3, 0, ZQ_FORM_OPEN));
    s->knots = std::move(knots);
    for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 3, s->cv(static_cast<int>(i)));
    return s;
}

struct DeleteCurve {
    // zq_delete takes the address of a pointer. Here that is the parameter, a local copy, so the
    // pointer held by the unique_ptr is not written to.
    void operator()(zq_curve* c) const { zq_delete(&c); }
};
using Curve = std::unique_ptr<zq_curve, DeleteCurve>;

}  // namespace

TEST(Splines, ParametersJustOutsideCountAsTheEnd) {
    const Spline s = makeSpline({3, 3, true, Clamped});
    double P[3], end[3];
    EXPECT_EQ(MC_eval_snapped(s->end() + 1, s.get(), P), 1);
    zq_eval_bs_0(s->end(), s.get(), end);
    EXPECT_LT(zq_v_dist(P, end, 3), 1e-14);

    const Spline periodic = makeSpline({3, 3, false, Periodic});
    double Q[3];
    // A periodic spline wraps instead of stopping at its end: half a unit past the end is the
    // place half a unit past the start.
    MC_eval_snapped(periodic->end() + 0.5, periodic.get(), P);
    zq_eval_bs_0(periodic->start() + 0.5, periodic.get(), Q);
    EXPECT_LT(zq_v_dist(P, Q, 3), 1e-12);
    EXPECT_EQ(MC_eval_snapped(0, nullptr, P), 0);
}

TEST(Splines, TangentsExistWhereTheSplineStandsStill) {
    // Both points at the start, and both at the end, are one.
    const Spline s = cubic({0, 0, 0, 1, 1, 1}, {{0, 0, 0}, {0, 0, 0}, {4, 0, 0}, {4, 0, 0}});
    double P[3], T[3];
    for (const int side : {0, 1}) {
        // Side 1 looks forward and side 0 back, so the start is asked with 1 and the end with 0.
        // The first derivative is zero at both, and the direction has to come from further along
        // the curve.
        ASSERT_TRUE(MC_unit_tangent_at(s.get(), side ? s->start() : s->end(), side, P, T));
        EXPECT_NEAR(T[0], 1, 1e-12) << side;
    }
    EXPECT_FALSE(MC_unit_tangent_at(s.get(), 1.1, 1, P, T));
    // Just beside these places it is on the same way.
    for (const double t : {1e-9, 1 - 1e-9})
        for (const int side : {0, 1}) {
            ASSERT_TRUE(MC_unit_tangent_at(s.get(), t, side, P, T));
            EXPECT_NEAR(T[0], 1, 1e-6) << t << " " << side;
        }

    // A polyline with its corner and its end twice
    const double knots[] = {0, 1, 2, 3, 4}, corners[][2] = {{0, 0}, {1, 0}, {1, 0}, {1, 2}, {1, 2}};
    const Spline line(zq_bs_data(2, 1, 4, 0, knots, corners[0]));
    // The polyline stands still from 1 to 2 and from 3 to 4. At 1.5, side 0 looks back to the span
    // along x and side 1 ahead to the one along y; at 4, side 0 skips the still span and also
    // finds y.
    for (const auto& [t, side, x] :
         {std::tuple{1.5, 0, 1}, {1.5, 1, 0}, {1.0, 1, 0}, {2.0, 0, 1}, {4.0, 0, 0}}) {
        ASSERT_TRUE(MC_unit_tangent_at(line.get(), t, side, P, T));
        EXPECT_EQ(T[0], x) << t << " " << side;
        EXPECT_EQ(T[1], 1 - x);
    }
}

TEST(Splines, FramesAreLimitsWhereTheSplineStandsStill) {
    const auto spline = [](const std::vector<std::array<double, 3>>& points) {
        const int degree = static_cast<int>(points.size()) - 1;
        Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, 1, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i <= degree; ++i) std::copy_n(points[i].data(), 3, s->cv(i));
        return s;
    };
    // No real radius is negative, so -1 can stand for none. It is also the starting value of
    // found, which has to survive when zq_cen_rad_bs reports a straight place.
    constexpr double kStraight = -1;
    // The quartic below has x = 10 t^2, whose control values are 10 * i(i - 1) / 12: 0, 0, 5/3, 5,
    // 10.
    const double diagonal = std::sqrt(0.5), fifth = 5. / 3;
    struct Case {
        const char* name;
        std::vector<std::array<double, 3>> points;
        bool atEnd;
        double radius;
        std::array<double, 2> tangent, outwards;
    };
    // With an end point doubled, the way along the tangent grows with t^2 and the way aside with
    // t^3. The curvature then grows without limit towards that end, so the radius is 0. The
    // parabola has slope 1 and second derivative -1/5 at x = 0, which gives 2^1.5 * 5 = 10 *
    // sqrt(2).
    for (const auto& [name, points, atEnd, radius, tangent, outwards] :
         {Case{"first point twice",
               {{0, 0, 0}, {0, 0, 0}, {5, 5, 0}, {10, 0, 0}},
               false,
               0,
               {diagonal, diagonal},
               {-diagonal, diagonal}},
          Case{"last point twice",
               {{10, 0, 0}, {5, 5, 0}, {0, 0, 0}, {0, 0, 0}},
               true,
               0,
               {-diagonal, -diagonal},
               {-diagonal, diagonal}},
          Case{"line",
               {{0, 0, 0}, {0, 0, 0}, {5, 5, 0}, {10, 10, 0}},
               false,
               kStraight,
               {diagonal, diagonal},
               {}},
          // y = x - x^2 / 10, where x is 10 t^2
          Case{"slow parabola",
               {{0, 0, 0}, {0, 0, 0}, {fifth, fifth, 0}, {5, 5, 0}, {10, 0, 0}},
               false,
               10 * std::sqrt(2.),
               {diagonal, diagonal},
               {-diagonal, diagonal}}}) {
        SCOPED_TRACE(name);
        const Spline s = spline(points);
        const double t = atEnd ? s->end() : s->start();
        double P[3], T[3], N[3], B[3], centre[3], found = kStraight;
        ASSERT_EQ(MC_eval_frame(t, s.get(), P, T, N, B), 0);
        for (const int c : {0, 1}) {
            EXPECT_NEAR(T[c], tangent[c], 1e-9);
            // A straight line has no outer side, so its normal may point anywhere across it.
            if (radius != kStraight) {
                EXPECT_NEAR(N[c], outwards[c], 1e-6);
            }
        }
        // The call returns true where there is no radius, the reverse of a success flag.
        EXPECT_EQ(zq_cen_rad_bs(s.get(), t, centre, &found), radius == kStraight);
        EXPECT_NEAR(found, radius, 1e-3);
    }
    const Spline point = spline({{1, 1, 1}, {1, 1, 1}, {1, 1, 1}});
    double P[3], T[3], N[3], B[3];
    // With its points all in one place the spline has no direction at all, and the frame fails
    // with -1.
    EXPECT_EQ(MC_eval_frame(0, point.get(), P, T, N, B), -1);
}

TEST(Splines, LinesOfConstantParameterTellTheirRange) {
    const double a[] = {0.25, 3}, b[] = {0.25, -1};
    const Spline line(MC_line_spline(a, b, 2));
    double value = 0, from = 0, to = 0;
    EXPECT_EQ(MC_query_iso_u(line.get(), 1e-6, &value, &from, &to), 1);
    EXPECT_EQ(value, 0.25);
    // The range follows the line's own direction and is not sorted, so from may be greater than
    // to.
    EXPECT_EQ(from, 3);
    EXPECT_EQ(to, -1);
    EXPECT_EQ(MC_query_iso_v(line.get(), 1e-6, &value, &from, &to), 0);
}

TEST(Splines, ThousandsOfCornersAreCutApart) {
    zq_cpl corners;
    for (int i = 0; i <= 100000; ++i) {
        const double corner[] = {1.0 * i, 1.0 * (i % 2), 0};
        zq_cpl_app_pt(&corners, corner);
    }
    const Spline s(zq_bs_linear(&corners));
    // Raising the degree gives each corner a knot of three copies, so both ways of cutting find
    // the same 100000 pieces.
    zq_set_deg_bs(s.get(), 3);
    // The plus turns each lambda into a plain function pointer; without it the two would differ in
    // type and could not share one list.
    for (const auto cut : {+[](const zq_spline* whole) { return MC_split_at_kinks(whole, 0.9999); },
                           +[](const zq_spline* whole) { return MC_break_at_multi_knots(whole); }}) {
        const Curve pieces(cut(s.get()));
        ASSERT_EQ(pieces->pieces, 100000);
        // The knots run 0 0 0 1 1 1 2 2 2, so index 3 * 3 - 1 = 8 is the last copy of 2, where the
        // second piece ends.
        EXPECT_EQ(pieces->first->next->end(), s->knots[s->degree * 3 - 1]);
    }
}

TEST(Splines, PiecesBetweenBreaksMakeUpTheWhole) {
    // A corner at 1, a double knot without one at 2.
    Spline s = cubic({0, 0, 0, 1, 1, 1, 3, 3, 3},
                     {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {3, 1, 0}, {3, 2, 1}, {3, 3, 3}});
    zq_bs_add_kn(2, 2, s.get());
    const Curve kinks(MC_split_at_kinks(s.get(), 0.9999)), knots(MC_break_at_multi_knots(s.get()));
    EXPECT_EQ(kinks->pieces, 2);
    EXPECT_EQ(knots->pieces, 3);
    for (const zq_curve* c : {kinks.get(), knots.get()})
        for (const double t : {0.0, 0.7, 1.5, 2.5, 3.0}) {
            double P[3], Q[3];
            zq_eval1_0(t, c, P);
            zq_eval_bs_0(t, s.get(), Q);
            EXPECT_LT(zq_v_dist(P, Q, 3), 1e-12);
        }
    // Merging undoes the cut at 2, where the tangent runs on, and leaves the corner at 1. The
    // result is a curve of its own; the pieces stay with knots.
    const Curve joined(MC_merge_tangent_continuous(knots.get(), 1e-3, false));
    EXPECT_EQ(joined->pieces, 2);
}

TEST(Splines, RepairedNeighboursDifferAndTheShapeStays) {
    const Spline s = cubic({0, 0, 0, 1, 2, 2, 2}, {{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {2, 0, 0}, {2, 0, 0}});
    const Spline repaired(MC_fix_close_cvs(s.get()));
    for (int i = 1; i < 5; ++i) EXPECT_GT(zq_v_dist(repaired->cv(i), repaired->cv(i - 1), 3), ZQ_tol_dist);
    // Points that coincide can be told apart only by moving them, so a tiny deviation is allowed,
    // with one percent to spare for rounding.
    EXPECT_LT(deviation(*s, *repaired), 1.01 * ZQ_tol_dist10);
    const Spline point = cubic({0, 0, 0, 1, 1, 1}, {{1, 1, 1}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}});
    // With a single place there is no direction to part the points in, and the result is null.
    EXPECT_EQ(MC_fix_close_cvs(point.get()), nullptr);
}

TEST(Splines, PolygonNormalsLookAgainstTheTurn) {
    const Spline s = cubic({0, 0, 0, 1, 1, 1}, {{0, 0, 5}, {1, 0, 5}, {1, 1, 5}, {0, 1, 5}});
    double n[3];
    EXPECT_EQ(MC_cv_polygon_normal(s.get(), n), 1);
    // The square runs counter-clockwise seen from above, for which the right-hand rule would give
    // +z; the function gives the opposite.
    EXPECT_NEAR(n[2], -1, 1e-14);
    const Spline line = cubic({0, 0, 0, 1, 1, 1}, {{0, 0, 0}, {1, 1, 1}, {2, 2, 2}, {3, 3, 3}});
    EXPECT_EQ(MC_cv_polygon_normal(line.get(), n), 0);
}

TEST(Weights, PointsKeepTheirPlaceWhenWeightsChange) {
    Spline s = makeSpline({3, 3, true, Clamped});
    EXPECT_EQ(MC_is_rational(s.get(), 1e-3), 1);
    s->cv(2)[3] = -0.5;
    // Stored coordinates are multiplied by the weight, so writing a new weight alone has moved the
    // point. The place to keep is the one it has now, under -0.5.
    const std::array<double, 3> place{s->cv(2)[0] / -0.5, s->cv(2)[1] / -0.5, s->cv(2)[2] / -0.5};
    EXPECT_FALSE(MC_all_weights_positive(s.get()));
    const double other = s->cv(3)[3];
    EXPECT_EQ(MC_fix_weights(s.get(), false), 1);
    EXPECT_EQ(s->cv(2)[3], 1);
    // A weight that was fine stays as it is; the unit weights come with the later call.
    EXPECT_EQ(s->cv(3)[3], other);
    EXPECT_NEAR(s->cv(2)[0], place[0], 1e-12);
    MC_set_unit_weights(s.get());
    EXPECT_EQ(MC_is_rational(s.get(), 0), 0);
}

TEST(Splines, EveryPlaceHasAFrame) {
    const double origin[3] = {}, up[3] = {0, 0, 1}, diagonal[3] = {1, 1, 1 + 1e-9};
    const Spline line(MC_line_spline(origin, diagonal, 3)), circle(zq_bs_cir_CrN(origin, 2, up));
    const Spline wave = cubic({0, 0, 0, 1, 1, 1}, {{0, 0, 0}, {1, 3, 0}, {2, -3, 0}, {3, 0, 0}});
    for (const Spline* s : {&line, &circle, &wave})
        for (int i = 0; i <= 32; ++i) {
            double P[3], T[3], N[3], B[3], cross[3];
            // For the wave, i = 16 falls on 0.5, its inflection, where the curvature vanishes and
            // gives no normal. The frame must still lie in the curve's plane.
            ASSERT_EQ(MC_eval_frame(i / 32.0 * (*s)->end(), s->get(), P, T, N, B), 0);
            EXPECT_NEAR(zq_v_dot(T, N, 3), 0, 1e-12);
            EXPECT_NEAR(zq_v_len(N, 3), 1, 1e-12);
            zq_V_AxB(N, T, cross);
            EXPECT_LT(zq_v_dist(cross, B, 3), 1e-12);
            if (s == &line) continue;
            EXPECT_NEAR(std::abs(B[2]), 1, 1e-9) << "in its plane, at the turning point too";
            // The circle is centred on the origin, so P itself points outwards and N has to agree
            // with it.
            EXPECT_TRUE(s == &wave || zq_v_dot(P, N, 3) > 0);
        }
}

TEST(Splines, TwoPlacesMakeALine) {
    const Spline bunched = cubic({2, 2, 2, 5, 5, 5}, {{0, 0, 0}, {0, 0, 0}, {4, 0, 0}, {4, 0, 0}});
    ASSERT_TRUE(MC_bs_to_line_if_two_points(bunched.get()));
    EXPECT_EQ(bunched->degree, 1);
    double P[3];
    zq_eval_bs_0(3, bunched.get(), P);
    // The domain 2 to 5 stays, but the speed becomes even: 3 is a third of the way, so 4/3. The
    // cubic itself would be at 28/27 there, so the path is kept and the timing is not.
    EXPECT_NEAR(P[0], 4.0 / 3, 1e-15);
    // Here too there are just two places, but the curve returns to the first, which no line can
    // do.
    const Spline back = cubic({0, 0, 0, 1, 1, 1}, {{0, 0, 0}, {4, 0, 0}, {4, 0, 0}, {0, 0, 0}});
    EXPECT_FALSE(MC_bs_to_line_if_two_points(back.get()));
}

TEST(Splines, LinesHaveOneFrameAllAlongWhereverTheyLie) {
    for (const double away : {0.0, 1e7})
        for (const double size : {1e-2, 1.0, 1e3}) {
            const Spline line =
                cubic({0, 0, 0, 1, 2, 2, 2}, {{0, 0, 0}, {1, 1, 0}, {3, 3, 0}, {5, 5, 0}, {6, 6, 0}});
            const double factors[] = {size, size, size}, way[] = {away + 0.1, -away, away / 3};
            // Scaling comes before moving; the other way round would scale the distance from the
            // origin too.
            zq_tr_bs_scl(line.get(), factors), zq_tr_bs_trn(line.get(), way);
            double P[3], T[3], N[3], B[3], first[3];
            for (int i = 0; i <= 64; ++i) {
                ASSERT_EQ(MC_eval_frame(i / 32.0, line.get(), P, T, N, B), 0);
                if (i == 0) zq_V_copy(N, first, 3);
                // Far from the origin, coordinates are rounded more coarsely, and this weighs more
                // the smaller the line is. For away = 1e7 and size = 1e-2 the allowance grows to
                // about 1e-5.
                EXPECT_LT(zq_v_dist(N, first, 3), 1e-9 + 1e-14 * away / size) << size << " " << i;
            }
        }
}
