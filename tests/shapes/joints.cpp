/*
 * Tests how edges of surfaces are fitted to lines, and how what is left between them is measured.
 * A joint answers for a share from 0 to 1 with a place and a normal; alignEdges moves a sheet to
 * it, and measureJoint compares both. Two flags name an edge: with the first set it runs along u,
 * and the second then picks the end of v instead of its start. The later tests take joints that
 * are rings, and rows of control points that are given back.
 */
#include "shapes/joints/joints.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "nurbs/build.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/joined_rows.h"

namespace {

// The generator has a fixed seed and goes on from call to call, so the order of calls decides
// which sheet a test gets: one more call changes those after it.
class WavySheets {
 public:
    /// Between two places of y, 100 long. All its control points are a little off.
    ZqOwned<zq_surface> next(double from, double to, int spans, double height) {
        ZqOwned<zq_surface> sheet(zq_bld_srf(3, 3, 3, spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        zq_set_srf_sim_knu(sheet.get()), zq_set_srf_sim_knv(sheet.get());
        zq_srf_mek(sheet.get(), 0, 0);
        const int count = sheet->u.cvCount();
        for (int i = 0; i < count; ++i)
            for (int j = 0; j < 4; ++j) {
                double* cv = sheet->cv(i, j);
                cv[0] = 100. * i / (count - 1) + height / 4 * m_any(m_random);
                cv[1] = std::lerp(from, to, j / 3.) + height / 4 * m_any(m_random);
                cv[2] = height * m_any(m_random);
            }
        return sheet;
    }

 private:
    std::mt19937 m_random{7};
    std::uniform_real_distribution<double> m_any{-1, 1};
};

}  // namespace

/// However far an edge may be off, its tangents are as good as was asked: along curved lines on wavy sheets.
TEST(EdgeAlignment, LooseGapsDontCostTangents) {
    WavySheets sheets;
    for (int i = 0; i < 12; ++i) {
        SCOPED_TRACE(i);
        const auto ground = sheets.next(-100, 0, 8, 8), own = sheets.next(2, 100, 1, 4);
        // This runs across the ground, not along its edge: v goes from 0.6 up to 0.9 and back to
        // 0.87, so y is about -40 to -10, while the sheet's edge lies near 2.
        const Joint line = jointOn(*ground, [&](double share, double* uv) {
            uv[0] = std::lerp(ground->u.start(), ground->u.end(), 0.1 + 0.77 * share);
            uv[1] = std::lerp(ground->v.start(), ground->v.end(), 0.6 + 0.3 * std::sin(2 * share));
        });
        const JointTask task{{true, false}, line, JointOrder::Tangent};
        const JointDeviation asked{1e-2, 1.7e-4, 0.01, 0.1};
        EXPECT_TRUE(alignEdges(*own, {&task, 1}, asked).reached);
        EXPECT_LE(measureJoint(*own, task.edge, line).angle, 1.01 * asked.angle);
    }
}

/// A cubic that stands still at one end is still one, and a cubic edge can lie on it.
TEST(EdgeAlignment, EdgesLieOnCurvesThatStandStillAtTheirEnds) {
    const qxLinear::Point first(0, 0, 0), last(100, 0, 0);
    // The curve is a cubic in s = t^2, written with degree 6 in t. Control point i has i(i - 1) /
    // 30 of the t^2 term, so 1/15, 1/5, 2/5 and 2/3 for 2 to 5. The first two points coincide, so
    // the speed there is 0.
    const qxLinear::Vector ahead(90, 75, 0), bend(30, -210, 30);
    // first + ahead t^2 + bend t^4 + ...
    const qxLinear::Point points[] = {first,
                                      first,
                                      first + ahead / 15,
                                      first + ahead / 5,
                                      first + ahead * 0.4 + bend / 15,
                                      first + ahead * (2 / 3.) + bend / 3,
                                      last};
    for (const bool atEnd : {false, true}) {
        const ZqOwned<zq_spline> curve(zq_bld_bs_Bez(3, 6, 0));
        for (int i = 0; i < 7; ++i) std::copy_n(points[i].data(), 3, curve->cv(atEnd ? 6 - i : i));
        WavySheets sheets;
        const auto own = sheets.next(20, 100, 1, 4);
        // The bounds change places along with the order of the control points, so the joint runs
        // from x = 0 to x = 100 both times, as the sheet's edge does.
        const JointTask task{{true, false}, jointOnCurve(*curve, atEnd, !atEnd), JointOrder::Position};
        EXPECT_TRUE(alignEdges(*own, {&task, 1}, {.gap = 1e-5}, 0).reached) << atEnd;
    }
}

/// So fast lines run off an edge whose row of control points is there twice, and along it where its first point is.
TEST(JointMeasure, SurfacesThatStandStillAtTheirEdgesAreAsSmoothAsTheyLook) {
    constexpr double kLength = 10, kTurn = 0.01;
    const ZqOwned<zq_surface> flat(zq_bld_srf_Bez(3, 1, 1, 0));
    for (const int i : {0, 1})
        for (const int j : {0, 1}) flat->cv(i, j)[0] = kLength * i, flat->cv(i, j)[1] = kLength * (j - 1);
    for (const double angle : {0., kTurn})
        for (const bool restsAlong : {false, true})
            for (const bool restsAcross : {false, true}) {
                const ZqOwned<zq_surface> own(zq_bld_srf_Bez(3, 3, 2, 0));
                const double along[] = {0, restsAlong ? 1e-15 : 1 / 3., restsAlong ? 1 : 2 / 3., 1},
                             across[] = {0, restsAcross ? 1e-15 : 0.5, 1};
                for (int i = 0; i < 4; ++i)
                    for (int j = 0; j < 3; ++j) {
                        double* cv = own->cv(i, j);
                        cv[0] = kLength * along[i], cv[1] = kLength * across[j];
                        // The last term is noise. Where the second row rests on the edge it is
                        // 1e-14 away from it, and 4e-15 of height there makes a slope of 0.4: a
                        // normal taken from that row alone would fail the 1e-6 below.
                        cv[2] = std::tan(angle) * cv[1] + 1e-15 * (i + 1) * j;
                    }
                const JointDeviation left =
                    measureJoint(*own, {true, false}, jointOnEdge(*flat, {true, true}));
                EXPECT_NEAR(left.angle, angle, 1e-6) << restsAlong << restsAcross;
            }
}

/// Tangent planes that turn a little along an edge bend lines that lean, and nothing across.
TEST(JointMeasure, CurvatureIsThatAcrossHoweverLinesLean) {
    constexpr double kTurn = 2e-4, kLength = 10;
    const ZqOwned<zq_surface> flat(zq_bld_srf_Bez(3, 1, 1, 0)), own(zq_bld_srf_Bez(3, 1, 2, 0));
    for (const int i : {0, 1})
        for (const int j : {0, 1}) flat->cv(i, j)[0] = kLength * i, flat->cv(i, j)[1] = kLength * (j - 1);
    for (const double bend : {0., 1e-4})
        for (const double lean : {-1., 0., 0.5}) {
            // z = turn * (x - 5) * y + bend * y^2 / 2
            for (const int i : {0, 1})
                for (const int j : {0, 1, 2}) {
                    // Across, this is a parabola: what is linear in y spreads evenly over the
                    // three points, and what goes with y^2 belongs to the last one alone. As x
                    // moves by lean * y, turn * lean joins bend / 2: for 0.5 and 1e-4 that is
                    // 1.5e-4 * 100 = 0.015.
                    const double y = kLength * j / 2, x = kLength * i, linear = kTurn * (x - 5) * y;
                    double* cv = own->cv(i, j);
                    cv[0] = x + lean * y, cv[1] = y;
                    cv[2] = linear + (j == 2 ? (kTurn * lean + bend / 2) * y * y : 0);
                }
            zq_boxdel(own.get());
            const JointDeviation left = measureJoint(*own, {true, false}, jointOnEdge(*flat, {true, true}));
            // The slope across is turn * (x - 5), greatest at both ends with 5 * 2e-4 = 1e-3.
            // Curvature counts in units of 0.01 over the length, so a bend of 1e-4 has to give 0.1
            // at each lean.
            EXPECT_NEAR(left.angle, 5 * kTurn, 1e-6);
            EXPECT_NEAR(left.curvature, bend / (0.01 / kLength), 1e-4) << bend << " " << lean;
        }
}

/// Round a corner, its first place has the ground behind that, and its last one the ground before.
TEST(JointPart, OnceRoundFromACorner) {
    for (const double corner : {0.25, 0.33984960395393415, 0.01904782166738983}) {
        Joint ring;
        ring.at = [=](double share, JointOrder) {
            JointGround ground;
            constexpr double kLastDigits = 1e-14;  // no ring knows its corners any better
            ground.normal =
                share < corner - kLastDigits ? qxLinear::Vector(1, 0, 0) : qxLinear::Vector(0, 0, 1);
            return std::optional(ground);
        };
        ring.breaks = {{corner, 0}};
        // Adding 1 can cost the corner its last digits, so the way back to a share of the ring may
        // end on either side of the step in the normals.
        const Joint round = jointPart(ring, corner, corner + 1);
        EXPECT_EQ(round.at(0, JointOrder::Tangent)->normal.z(), 1) << corner;
        EXPECT_EQ(round.at(1, JointOrder::Tangent)->normal.x(), 1) << corner;
    }
}

TEST(ShareNearest, OfARingLiesOnEitherSideOfItsStart) {
    Joint ring;
    ring.at = [](double share, JointOrder) {
        JointGround ground;
        const double angle = 2 * std::numbers::pi * share;
        ground.place = {50 * std::cos(angle), 50 * std::sin(angle), 0};
        return std::optional(ground);
    };
    // 0.003 and 0.997 are less than 1 away from the circle's start, on either side of it. The
    // share itself has to come back, not one a whole turn off.
    for (const double share : {0.003, 0.4, 0.997})
        EXPECT_NEAR(shareNearest(ring, ring.at(share, JointOrder::Position)->place), share, 1e-9);
}

/// Whoever gives them back may have put in knots of his own.
TEST(JoinedRows, ComeBackToAFinerSurface) {
    const ZqOwned<zq_surface> before = WavySheets().next(0, 100, 2, 5);
    const ZqOwned<zq_surface> finer(zq_srf_copy(before.get()));
    for (const bool v : {false, true}) zq_srf_add_kn(0.3, 1, v, finer.get(), 0);
    // This moves the finer surface away from the other one, so places and tangents agree again
    // only where rows are given back.
    for (double& number : finer->cvs) number += 7;
    const JoinedRows rows{{true, false}, JointOrder::Tangent};
    ASSERT_TRUE(giveBackRows(*finer, *before, {&rows, 1}));
    for (int i = 0; i <= 10; ++i) {
        const double u = std::lerp(before->u.start(), before->u.end(), i / 10.);
        qxLinear::Vector wanted[3], now[3];
        zq_eval2_1(u, before->v.start(), before.get(), wanted[0].data(), wanted[1].data(), wanted[2].data());
        zq_eval2_1(u, finer->v.start(), finer.get(), now[0].data(), now[1].data(), now[2].data());
        for (const int k : {0, 1, 2}) EXPECT_LT((now[k] - wanted[k]).length(), 1e-9) << u << k;
    }
    EXPECT_FALSE(giveBackRows(*before.get(), *finer, {&rows, 1})) << "that has lost knots";
}
