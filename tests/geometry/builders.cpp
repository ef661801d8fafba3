/*
 * Checks functions that build circles, helices, tangent arcs, interpolating curves and simple
 * one-dimensional laws. The tests sample each curve at shares of its parameter range, mostly
 * through one helper, and compare the points with formulas or with the curve it was built from.
 * Input that has no solution must give null.
 */
#include "shapes/drawn/builders.h"

#include <numbers>

#include "../nurbs/fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/vectors.h"

using enum Kind::Ends;
using qxLinear::Point;
using qxLinear::Vector;
using std::numbers::pi;

namespace {

// A share of 0 is the curve's start and 1 its end, whatever its knots are. The direction is
// normalized, so its length says nothing about speed.
Vector at(const Spline& s, double share, Vector* direction = nullptr) {
    Vector P, P1;
    zq_eval_bs_1(std::lerp(s->start(), s->end(), share), s.get(), P.data(), P1.data());
    if (direction) *direction = P1, direction->normalize();
    return P;
}

}  // namespace

TEST(Circles, PassTheCircleAtTheirKnotsAndNearlyBetween) {
    for (const double radius : {1e-4, 1.0, 1e5})
        for (const int degree : {1, 2, 3, 4, 5})
            for (const auto& [from, to] : {std::pair{0.3, 2.0}, std::pair{0.0, 2 * pi - 5e-6},
                                           std::pair{1.0, -1.0}, std::pair{0.0, 5 * pi}}) {
                const Spline s(MO_circle_bs(radius, 16, from, to, degree));
                const bool isWhole = std::abs(to - from) > 6.28;
                EXPECT_EQ(s->form == ZQ_FORM_PERIODIC, isWhole && degree > 1);
                const double end = isWhole ? from + 2 * pi : to;
                const Vector last = at(s, 1);
                EXPECT_NEAR(last.x(), radius * std::cos(end), 1e-12 * radius);
                EXPECT_NEAR(last.y(), radius * std::sin(end), 1e-12 * radius);
                for (int i = 0; i <= 160; ++i)
                    EXPECT_NEAR(at(s, i / 160.0).length(), radius,
                                radius * (i % 10 == 0   ? 1e-12
                                          : degree == 1 ? 0.02
                                                        : 1e-3));
            }
    EXPECT_EQ(MO_circle_bs(1, 4, 1, 1, 3), nullptr);
    EXPECT_EQ(MO_circle_bs(1, 2, 0, 7, 3), nullptr);
    const Spline turns(MO_circle_polyline(2, 8, 0, 4 * pi));
    EXPECT_EQ(turns->form, ZQ_FORM_CLOSED);
}

TEST(Helices, RiseEvenly) {
    for (const int degree : {1, 2, 3, 5}) {
        const Spline s(MO_helix(3, 10, 40, pi, -4 * pi, degree));
        for (int i = 0; i <= 40; ++i) {
            const double angle = std::lerp(pi, -4 * pi, i / 40.0);
            // The height follows the angle itself, 10 for each turn, and doesn't begin at 0: it
            // goes from 5 at pi down to -20 at -4 pi.
            const Vector expected(3 * std::cos(angle), 3 * std::sin(angle), 10 * angle / (2 * pi));
            EXPECT_LT((at(s, i / 40.0) - expected).length(), 1e-11) << degree << " " << i;
        }
    }
}

TEST(TangentArcs, LeaveTheCurveAndEndInThePoint) {
    const Spline curve = makeSpline({3, 3, true, Clamped});
    for (const double share : {0.0, 0.4, 1.0})
        for (const int side : {-1, 0, 1})
            for (const double x : {-20.0, 3.0, 20.0}) {
                const double end[] = {x, 5, 1}, t = std::lerp(curve->start(), curve->end(), share);
                MC_Arc arc;
                const Spline s(MO_arc_tangent_to_crv(curve.get(), t, side, end, true, &arc));
                Vector leaving, along;
                const Vector start = at(curve, share, &along);
                EXPECT_LT((at(s, 0, &leaving) - start).length(), 1e-10);
                EXPECT_LT((at(s, 1) - Vector(end)).length(), 1e-10);
                // Side 1 leaves along the curve's direction and -1 against it. With 0 both are
                // allowed, but the arc must not exceed half a circle.
                if (side)
                    EXPECT_LT((leaving - along * side).length(), 1e-8);
                else
                    EXPECT_TRUE(cross(leaving, along).length() < 1e-8 && arc.sweep < 180.1);
                EXPECT_NEAR((at(s, 0.3) - Vector(arc.centre)).length(), arc.radius, 1e-9 * arc.radius);
                EXPECT_NEAR(qxLinear::toRadians(arc.sweep) * arc.radius, zq_len_bs(s.get(), 1e-9), 1e-6);
            }
    const double from[3] = {}, to[] = {1, 0, 0}, ahead[] = {5, 0, 0}, beside[] = {0, 2, 0};
    const Spline line(zq_bs_line_2pt(from, to));
    // The point lies straight ahead on the tangent, so no circle touches the line and passes
    // through it.
    EXPECT_EQ(MO_arc_tangent_to_crv(line.get(), 1, 1, ahead, false), nullptr);
    const Spline half(MO_arc_tangent_to_crv(line.get(), 0, 0, beside, false));
    // From (0, 0, 0) to (0, 2, 0) this is half a circle around (0, 1, 0), and its middle is (-1,
    // 1, 0).
    EXPECT_LT(at(half, 0.5).x(), 0);  // it goes on from the curve's start
}

TEST(Builders, SpaceTheirKnotsByThePoints) {
    // The second and third points coincide, so their chord is 0. The knots must still be valid
    // with each spacing.
    const std::vector<Point> points{{0, 0, 0}, {1, 0, 0}, {1, 0, 0}, {9, 0, 0}, {9, 4, 0}};
    for (const MO_Spacing spacing : {SPACED_BY_CHORD, SPACED_EVENLY, SPACED_BY_ROOT}) {
        const Spline s(MO_bs_from_points(points, 3, spacing));
        EXPECT_EQ(zq_check(s.get()), 0);
        // Five points at degree 3 give 5 - 3 = 2 spans. Degree 5 would need six points, so below
        // it gives null.
        EXPECT_EQ(zq_n_sp_in_bs(s.get()), 2);
        EXPECT_LT((at(s, 1) - Vector(9, 4, 0)).length(), 1e-12);
    }
    EXPECT_EQ(MO_bs_from_points(points, 5, SPACED_EVENLY), nullptr);

    // Pairs of a value and its parameter: 5 at 0, 7 at 1, 4 at... -1 and 4 being the last pair.
    // Halfway between the first two the value is 6.
    const zq_cpl law{2, {5, 0, 7, 1, -1, 4}};
    const Spline s(MO_bs_linear_from_cpl(law, 1));
    double value;
    zq_eval_bs_0(0.5, s.get(), &value);
    EXPECT_EQ(value, 6);
    EXPECT_EQ(MO_bs_linear_from_cpl({2, {5, 0, 7, 0}}, 1), nullptr);

    const Spline curve = makeSpline({3, 3, true, Clamped}), even(MO_bs_arc_length_param(curve.get(), 1e-3));
    double P[3];
    zq_crvp_fract_bs(curve.get(), 0.25, 1e-9, P, nullptr);
    // The new curve's parameter is meant to be its share of the length, so a quarter of the range
    // must lie near the point at a quarter of the length.
    EXPECT_LT((at(even, 0.25) - Vector(P)).length(), 0.02);
    EXPECT_EQ(even->end(), 1);
}

TEST(Builders, ChangesFadeWithTheSlopesGiven) {
    // The first argument is the slope at the end, the second the one at the start.
    const ZqOwned<zq_spline> fade(MC_cubic_slope_function(2, 0.5));
    double value, slope;
    // A failed evaluation may leave value and slope unset, so the test stops here.
    ASSERT_EQ(zq_eval_bs_1(0, fade.get(), &value, &slope), 0);
    EXPECT_NEAR(value, 0, 1e-12);
    EXPECT_NEAR(slope, 0.5, 1e-12);
    ASSERT_EQ(zq_eval_bs_1(1, fade.get(), &value, &slope), 0);
    EXPECT_NEAR(value, 1, 1e-12);
    EXPECT_NEAR(slope, 2, 1e-12);
}
