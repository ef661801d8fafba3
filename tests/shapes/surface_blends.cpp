/*
 * Tests the surfaces that MS_blend_joints and MS_blend_rings lead across a gap. A test builds
 * simple surfaces, takes joints along their edges, sets the options and asks for a blend, whose u
 * runs from the first joint to the last and whose v runs along them. measureJoint then tells how
 * well the borders meet their sides, while sampled points, counts of spans and isPinched tell
 * about the shape between. Some rings are paired and brought together first, and this has to
 * happen before the blend is made from them.
 */
#include "shapes/fillets/surface_blends.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>
#include <tuple>
#include <vector>

#include "drawn_curves.h"
#include "far_from.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/ring_pairs.h"

namespace {

using qxLinear::Point;
using Surface = ZqOwned<zq_surface>;

/// A hump over [x, x + 40] by [0, 100].
Surface hump(double x, double z, double height) {
    // Both directions are cubic with one span, which makes 4 by 4 control points. Knot vectors
    // here hold an end knot as often as the degree, not once more, so there are three at either
    // end.
    Surface s(zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    s->u.knots = s->v.knots = {0, 0, 0, 1, 1, 1};
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            // Being an inner row and being an inner column each add height once: corners stay at
            // z, the four inner points get z + 2 * height. With height 8 the borders bow up by
            // 0.75 * 8 = 6 and the centre by 12, and the surface meets its borders in x at a slope
            // of 3 * 8 / 40 = 0.6.
            const double along[] = {x + 40 * i / 3., 100 * j / 3.,
                                    z + height * ((i == 1 || i == 2) + (j == 1 || j == 2))};
            std::copy_n(along, 3, s->cv(i, j));
        }
    return s;
}

// The gap goes from x = 40, where left ends, to x = 70, where right begins 20 higher and hollow
// instead of raised. So a blend has to change height and the sense of its bending on the way.
TEST(SurfaceBlends, RunOnIntoBothSides) {
    const Surface left = hump(0, 0, 8), right = hump(70, 20, -6);
    const Joint first = jointOnEdge(*left, {false, true}), second = jointOnEdge(*right, {false, false});
    for (const JointOrder a :
         {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change})
        for (const JointOrder b : {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature}) {
            BlendOptions options;
            options.orders[0] = a, options.orders[1] = b;
            const SurfaceBlend blend = MS_blend_joints(first, second, options);
            ASSERT_TRUE(blend.surface) << int(a) << int(b);
            const JointDeviation start = measureJoint(*blend.surface, {false, false}, first),
                                 end = measureJoint(*blend.surface, {false, true}, second);
            EXPECT_LT(std::max(start.gap, end.gap), 2e-3);
            // The orders grow from Position to Change, so these lines read as conditions: if at
            // least this order was asked for on that side, its deviation must be small. A pair of
            // Position and Position is held to the gap alone.
            EXPECT_TRUE(a < JointOrder::Tangent || start.angle < 3.5e-4) << int(a) << int(b);
            EXPECT_TRUE(b < JointOrder::Tangent || end.angle < 3.5e-4) << int(a) << int(b);
            EXPECT_TRUE(a < JointOrder::Curvature || start.curvature < 0.02) << int(a) << int(b);
            EXPECT_TRUE(b < JointOrder::Curvature || end.curvature < 0.02) << int(a) << int(b);
            EXPECT_LE(blend.surface->v.cvCount(), 20);
        }
}

/// Two sheets at a right angle: a round section would have a radius of 30.
TEST(SurfaceBlends, BendInTheirMiddleAsAsked) {
    const auto sheet = [](const Point& corner, const qxLinear::Vector& across) {
        Surface s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = s->v.knots = {0, 1};
        for (const int i : {0, 1})
            for (const int j : {0, 1}) {
                const Point at = corner + i * across + qxLinear::Vector(0, 100. * j, 0);
                std::copy_n(at.data(), 3, s->cv(i, j));
            }
        return s;
    };
    // The floor ends at the origin, heading along x, and the wall begins at (30, 0, 30), heading
    // up. A quarter circle that fits between them has its centre at (0, 0, 30), which is where the
    // 30 comes from.
    const Surface floor = sheet({-40, 0, 0}, {40, 0, 0}), wall = sheet({30, 0, 30}, {0, 0, 40});
    const Joint first = jointOnEdge(*floor, {false, true}), second = jointOnEdge(*wall, {false, false});
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature})
        for (const double form : {0.5, 0.8}) {
            BlendOptions options;
            options.orders[0] = options.orders[1] = order, options.form = form;
            const SurfaceBlend blend = MS_blend_joints(first, second, options);
            ASSERT_TRUE(blend.surface);
            const ZqOwned<zq_spline> section(zq_bs_srf_v(blend.surface->v.start(), blend.surface.get()));
            double P[3], d1[3], d2[3];
            zq_eval_bs_2(0.5, section.get(), P, d1, d2);
            const qxLinear::Vector a(d1), b(d2);
            // The radius of curvature is the cube of the first derivative's length over the length
            // of its cross product with the second, whatever the speed of the section. form scales
            // the radius of 30: 0.5 asks for 15 in the middle and 0.8 for 24.
            EXPECT_NEAR(std::pow(a.length(), 3) / cross(a, b).length(), 30 * form, 0.02);
        }
}

/// Flat sheets at an angle, that end before the line in which their planes meet: nothing of a blend lies beyond either of them. Where both
/// end as far before it, sections are as they would be by themselves.
TEST(SurfaceBlends, StayInTheWedge) {
    const auto sheet = [](double angle, double gap, double farGap) {
        // Distances along way are counted from the y axis, in which the planes of both sheets
        // meet. A sheet starts gap away from it at y = 0 and farGap away at y = 100, and reaches
        // 200 farther.
        const qxLinear::Vector way(std::cos(angle), 0, std::sin(angle)), along(0, 100, 0);
        Surface s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = s->v.knots = {0, 1};
        for (const int i : {0, 1})
            for (const int j : {0, 1}) {
                const Point at = Point(0, 0, 0) + ((j ? farGap : gap) + 200 * i) * way + j * along;
                std::copy_n(at.data(), 3, s->cv(i, j));
            }
        return s;
    };
    for (const double degrees : {30., 90., 160.})
        for (const double gap : {10., 20., 50., 100.})
            for (const auto& [own, other, form] :
                 {std::tuple(JointOrder::Tangent, JointOrder::Tangent, 0.),
                  std::tuple(JointOrder::Curvature, JointOrder::Curvature, 0.),
                  std::tuple(JointOrder::Change, JointOrder::Change, 0.),
                  std::tuple(JointOrder::Curvature, JointOrder::Tangent, 0.),
                  std::tuple(JointOrder::Tangent, JointOrder::Tangent, 0.7)}) {
                SCOPED_TRACE(testing::Message()
                             << degrees << ' ' << gap << ' ' << int(own) << ' ' << int(other) << ' ' << form);
                const double angle = degrees * M_PI / 180;
                // The wall's edge stays 10 from the common line. With a gap of 100 the floor's
                // edge slants from 100 to 10, so that sections near y = 0 join ends at very
                // unequal distances; with 10 both edges are parallel to the line.
                const Surface floor = sheet(0, gap, 10), wall = sheet(angle, 10, 10);
                const Joint first = jointOnEdge(*floor, {false, false}),
                            second = jointOnEdge(*wall, {false, false});
                BlendOptions options;
                options.orders[0] = own, options.orders[1] = other, options.staysInWedge = true,
                options.form = form;
                const SurfaceBlend blend = MS_blend_joints(first, second, options);
                ASSERT_TRUE(blend.surface);
                EXPECT_FALSE(blend.isPinched);
                EXPECT_LE(blend.surface->v.spans, 70);
                double beyond = 0;
                // One loop covers both directions: v creeps from 0 to 1 in 400 steps, while u runs
                // through its 21 places from 0 to 1 again and again.
                for (int i = 0; i <= 400; ++i) {
                    double P[3];
                    zq_eval_srf_0(i % 21 / 20., i / 400., blend.surface.get(), P);
                    // Below the floor -z is positive; beyond the wall's plane the other term is,
                    // which is the signed distance from it. At 90 degrees that term is simply -x.
                    // beyond starts at 0, so it stays 0 for a blend that keeps inside and
                    // otherwise holds the worst breach of either plane.
                    beyond = std::max({beyond, -P[2], P[2] * std::cos(angle) - P[0] * std::sin(angle)});
                }
                EXPECT_LT(beyond, 0.05);
                if (gap != 10) continue;
                options.staysInWedge = false;
                const SurfaceBlend plain = MS_blend_joints(first, second, options);
                for (size_t i = 0; i < plain.surface->cvs.size(); ++i)
                    ASSERT_NEAR(blend.surface->cvs[i], plain.surface->cvs[i], 1e-12);
            }
}

/// The wall's top passes through the floor's plane: no section could stay in the wedge there, and those beside it don't turn for it.
TEST(SurfaceBlends, PassOverTheEndOfTheWedge) {
    const auto sheet = [](const Point& a, const Point& b, const qxLinear::Vector& across) {
        Surface s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = s->v.knots = {0, 1};
        for (const int i : {0, 1})
            for (const int j : {0, 1}) std::copy_n(((j ? b : a) + i * across).data(), 3, s->cv(i, j));
        return s;
    };
    // The planes z = 0 and x = 0 meet in the y axis. The wall's top climbs from z = -20 to z = 5
    // and reaches the floor's plane at y = 80, as -20 + 25 * 0.8 = 0.
    const Surface floor = sheet({10, 0, 0}, {10, 100, 0}, {50, 0, 0}),
                  wall = sheet({0, 0, -20}, {0, 100, 5}, {0, 0, -50});
    BlendOptions options;
    options.staysInWedge = true;
    const SurfaceBlend blend =
        MS_blend_joints(jointOnEdge(*floor, {false, false}), jointOnEdge(*wall, {false, false}), options);
    ASSERT_TRUE(blend.surface);
    EXPECT_FALSE(blend.isPinched);
    EXPECT_LE(blend.surface->v.spans, 6);
}

/// One edge bows towards the other. Where they touch, nothing is left for a blend to turn in; one that goes straight on has no need to.
TEST(SurfaceBlends, TellWhereTheirLinesTouch) {
    const auto sheet = [](const std::array<double, 3>& away, const qxLinear::Vector& across) {
        Surface s(zq_bld_srf(3, 1, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = {0, 1}, s->v.knots = {0, 0, 1, 1};
        for (const int i : {0, 1})
            for (const int j : {0, 1, 2}) {
                const Point at = Point(away[j], 50 * j, 0) + i * across;
                std::copy_n(at.data(), 3, s->cv(i, j));
            }
        return s;
    };
    // A parabola with the control values 5, m and 8 has its least value (5 * 8 - m * m) / (5 + 8 -
    // 2 * m). For m = -sqrt(40), about -6.3, this is 0 and the edges touch in one place. For m =
    // -5 it is 15 / 23, about 0.65, so a narrow gap remains.
    const double touches = -std::sqrt(5 * 8);
    const struct {
        double degrees, middle;
        bool isPinched;
    } cases[] = {
        {0, touches, false}, {30, -5, false}, {30, touches, true}, {90, -5, false}, {90, touches, true}};
    const Surface floor = sheet({0, 0, 0}, {-40, 0, 0});
    for (const auto& [degrees, middle, isPinched] : cases) {
        SCOPED_TRACE(testing::Message() << degrees << ' ' << middle);
        const double angle = degrees * M_PI / 180;
        const Surface wall = sheet({5, middle, 8}, {40 * std::cos(angle), 0, 40 * std::sin(angle)});
        const SurfaceBlend blend =
            MS_blend_joints(jointOnEdge(*floor, {false, false}), jointOnEdge(*wall, {false, false}), {});
        ASSERT_TRUE(blend.surface);
        EXPECT_EQ(blend.isPinched, isPinched);
    }
}

/// From the side of one panel to the front of another: sections that come back cross those that lead on.
TEST(SurfaceBlends, TellWhereTheyTurnOver) {
    const auto sheet = [](const Point& corner, const qxLinear::Vector& across,
                          const qxLinear::Vector& along) {
        Surface s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = {0, 1}, s->v.knots = {0, 1};
        for (const int i : {0, 1})
            for (const int j : {0, 1}) {
                const Point at = corner + i * across + j * along;
                std::copy_n(at.data(), 3, s->cv(i, j));
            }
        return s;
    };
    const Surface panel = sheet({100, 25, 0}, {-100, 0, 0}, {0, 75, 0});
    // Sections leave the panel at x = 100 towards larger x. With a front from 0 to 200 the first
    // one has to turn back to x = 0 while the last leads on to x = 200, so they cross if the front
    // lies 10 lower; 60 gives them room. From 310 to 110 the ends lie beyond x = 100 throughout,
    // so none has to come back.
    const struct {
        double from, to, height;
        bool isFolded;
    } cases[] = {{0, 200, 10, true}, {0, 200, 60, false}, {310, 110, 10, false}};
    for (const auto& [from, to, height, isFolded] : cases) {
        const Surface front = sheet({from, 120, -height}, {0, 60, 0}, {to - from, 0, 0});
        const SurfaceBlend blend =
            MS_blend_joints(jointOnEdge(*panel, {false, false}), jointOnEdge(*front, {false, false}), {});
        ASSERT_TRUE(blend.surface);
        EXPECT_EQ(blend.isPinched, isFolded) << to << ' ' << height;
    }
}

/// From one ball to another, through a ring beside the way.
TEST(SurfaceBlends, PassRingsOnTheirWay) {
    const double low[] = {0, 0, 0}, high[] = {15, 0, 150}, middle[] = {20, 5, 80}, up[] = {0, 0, 1},
                 start[] = {50, 5, 80};
    const Surface balls[] = {Surface(zq_srf_sph(low, 50)), Surface(zq_srf_sph(high, 40))};
    const ZqOwned<zq_spline> ring(zq_bs_carc_ang(middle, up, 30, start, 0, 2 * std::numbers::pi));
    // Once round the ball at a constant v. height is copied, as the joint may call the function
    // after parallel has returned; ball is held by reference and stands for an element of balls,
    // which lives until the end of the test.
    const auto parallel = [](const Surface& ball, double height) {
        return jointOn(*ball, [&, height](double share, double* uv) {
            uv[0] = std::lerp(ball->u.start(), ball->u.end(), share);
            uv[1] = std::lerp(ball->v.start(), ball->v.end(), height);
        });
    };
    for (const JointOrder a :
         {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change})
        for (const JointOrder b : {JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change}) {
            SCOPED_TRACE(testing::Message() << int(a) << int(b));
            Joint rings[] = {parallel(balls[0], 0.7), jointOnCurve(*ring, ring->start(), ring->end()),
                             parallel(balls[1], 0.3)};
            BlendOptions options;
            // orders[0] belongs to the low ball and orders[1] to the high one. The ring between
            // them has no order: the blend is to pass through it, which is checked by distance
            // further down.
            options.orders[0] = a, options.orders[1] = b;
            options.leavesStraight = MS_bring_in_row(rings).mayLeaveStraight;
            const SurfaceBlend blend = MS_blend_rings(rings, options);
            ASSERT_TRUE(blend.surface);
            EXPECT_FALSE(blend.isPinched);
            const JointOrder orders[] = {a, b};
            for (const bool atEnd : {false, true}) {
                const JointDeviation left =
                    measureJoint(*blend.surface, {false, atEnd}, rings[atEnd ? 2 : 0]);
                EXPECT_LT(left.gap, 2e-3);
                EXPECT_TRUE(orders[atEnd] < JointOrder::Tangent || left.angle < 3.5e-4) << left.angle;
                EXPECT_TRUE(orders[atEnd] < JointOrder::Curvature || left.curvature < 0.02) << left.curvature;
                EXPECT_TRUE(orders[atEnd] < JointOrder::Change || left.change < 0.1) << left.change;
            }
            const nurbs::SurfaceSearch search(blend.surface.get());
            // i = 20 is left out because the ring is closed and would give its first place again.
            for (int i = 0; i < 20; ++i) {
                nurbs::SurfacePoint nearest;
                const double t = std::lerp(ring->start(), ring->end(), i / 20.);
                ASSERT_TRUE(search.closest(nurbs::pointAt(*ring, t).data(), nearest));
                EXPECT_LT(nearest.distance, 2e-3);
            }
        }
}

TEST(SurfaceBlends, FollowProfiles) {
    const Surface left = hump(0, 0, 0), right = hump(70, 0, 0);
    const Joint first = jointOnEdge(*left, {false, true}), second = jointOnEdge(*right, {false, false});
    // Two arches over the gap, the second one higher.
    const auto arch = [](double y, double height) {
        // Degree 5 with six control points, of which two at either end lie at z = 0, so that the
        // arch leaves the flat panels along their own plane. Halfway its height is (10 + 10) / 32
        // = 0.625 of the given one: 6.25 for the low arch and 12.5 for the high one.
        ZqOwned<zq_spline> s(zq_bld_bs(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN));
        s->knots = {0, 0, 0, 0, 0, 1, 1, 1, 1, 1};
        const double x[] = {40, 46, 52, 58, 64, 70}, z[] = {0, 0, height, height, 0, 0};
        for (int i = 0; i < 6; ++i) s->cv(i)[0] = x[i], s->cv(i)[1] = y, s->cv(i)[2] = z[i];
        return s;
    };
    const auto low = arch(30, 10), high = arch(70, 20);
    // These stand against the direction of the edge, y = 70 before y = 30. Their heights must
    // still come out at their own shares, 0.7 and 0.3.
    const zq_spline* profiles[] = {high.get(), low.get()};
    const SurfaceBlend blend = MS_blend_joints(first, second, {}, profiles);
    ASSERT_TRUE(blend.surface);
    const zq_surface& s = *blend.surface;
    const auto top = [&](double share) {
        double P[3], most = 0;
        for (int i = 0; i <= 100; ++i) {
            zq_eval_srf_0(i / 100., std::lerp(s.v.start(), s.v.end(), share), &s, P);
            most = std::max(most, P[2]);
        }
        return most;
    };
    EXPECT_NEAR(top(0.3), 0.625 * 10, 0.01);
    EXPECT_NEAR(top(0.7), 0.625 * 20, 0.01);
    // Between the profiles the blend passes from 6.25 to 12.5 in height, so in the middle it has
    // to be clearly above the lower one.
    EXPECT_GT(top(0.5), 8);
    EXPECT_LT(measureJoint(s, {false, false}, first).angle, 3.5e-4);
}

/// Whose tangents have other lengths than the sections would, or which meet the sides' curvature.
TEST(SurfaceBlends, PassThroughTheirProfiles) {
    const Surface left = hump(0, 0, 0), right = hump(70, 0, 0);
    const Joint first = jointOnEdge(*left, {false, true}), second = jointOnEdge(*right, {false, false});
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
        ZqOwned<zq_spline> profile(zq_bld_bs_Bez(3, 7, 0));
        // Three control points at either end lie at z = 0, so the profile meets the flat panels in
        // tangent and in curvature. In x the first leg is 1 long and the last one 9, which gives
        // tangents of 7 * 1 and 7 * 9, very unlike each other.
        const double x[] = {40, 41, 44, 50, 54, 58, 61, 70}, z[] = {0, 0, 0, 30, 25, 0, 0, 0};
        for (int i = 0; i < 8; ++i)
            profile->cv(i)[0] = x[i], profile->cv(i)[1] = 50, profile->cv(i)[2] = z[i];
        BlendOptions options;
        options.orders[0] = options.orders[1] = order;
        const zq_spline* profiles[] = {profile.get()};
        const SurfaceBlend blend = MS_blend_joints(first, second, options, profiles);
        ASSERT_TRUE(blend.surface);
        double most = 0;
        for (int i = 0; i <= 50; ++i) {
            double P[3], Q[3], uv[2];
            zq_eval_bs_0(std::lerp(profile->start(), profile->end(), i / 50.), profile.get(), P);
            // The nearest place is looked up first, since a point of the profile need not have the
            // same share on the surface: the two may be run through at different speeds.
            zq_cls_pt_srf(blend.surface.get(), P, uv);
            zq_eval_srf_0(uv[0], uv[1], blend.surface.get(), Q);
            most = std::max(most, distance(Point(P), Point(Q)));
        }
        EXPECT_LT(most, 0.1) << int(order);
        EXPECT_LT(measureJoint(*blend.surface, {false, false}, first).angle, 3.5e-4);
        EXPECT_LT(measureJoint(*blend.surface, {false, true}, second).angle, 3.5e-4);
    }
}

/// Between crowned panels of other heights sections leave their ends aslant by themselves.
TEST(SurfaceBlends, LeaveTheirSidesAsProfilesDo) {
    const Surface left = hump(0, 0, 8), right = hump(70, -20, 8);
    const Joint first = jointOnEdge(*left, {false, true}), second = jointOnEdge(*right, {false, false});
    for (const double y : {0, 100}) {
        const ZqOwned<zq_spline> profile(zq_bld_bs_Bez(3, 3, 0));
        // The first leg falls by 6 over 10, the slope of 0.6 at which the left panel drops to its
        // edge at y = 0 and y = 100. The last one climbs from -26 to -20, again 0.6, as the right
        // panel does from its edge. So the profile is tangent to both sides.
        const double x[] = {40, 50, 60, 70}, z[] = {0, -6, -26, -20};
        for (int i = 0; i < 4; ++i) profile->cv(i)[0] = x[i], profile->cv(i)[1] = y, profile->cv(i)[2] = z[i];
        const zq_spline* const profiles[] = {profile.get()};
        const SurfaceBlend blend = MS_blend_joints(first, second, {}, profiles);
        ASSERT_TRUE(blend.surface);
        const nurbs::SurfaceSearch search(blend.surface.get());
        for (int i = 0; i <= 50; ++i) {
            nurbs::SurfacePoint nearest;
            EXPECT_TRUE(search.closest(nurbs::pointAt(*profile, i / 50.).data(), nearest, 2e-3)) << i;
        }
        EXPECT_LT(measureJoint(*blend.surface, {false, false}, first).angle, 3.5e-4);
        EXPECT_LT(measureJoint(*blend.surface, {false, true}, second).angle, 3.5e-4);
    }
}

/// One profile goes all round a gap between two pipes, and so do two that are alike.
TEST(SurfaceBlends, TurnTheirProfilesAlongBentGaps) {
    constexpr double kRadius = 100, kHeight = 10;
    const double origin[] = {0, 0, 0}, axis[] = {0, 0, 1};
    const auto pipe = [&](double from, double to) {
        const double start[] = {kRadius, 0, from}, end[] = {kRadius, 0, to};
        return Surface(zq_srf_rev_seg_fit(ZqOwned<zq_spline>(zq_bs_line_2pt(start, end)).get(), origin, axis,
                                          0, 2 * std::numbers::pi));
    };
    const Surface low = pipe(-60, -20), high = pipe(20, 60);
    const Joint first = jointOnEdge(*low, {false, true}), second = jointOnEdge(*high, {false, false});
    // The first one stands where the pipes begin, or a little before that.
    for (const double turn : {0., -0.02}) {
        std::vector<ZqOwned<zq_spline>> bows;
        for (const double angle : {turn, std::numbers::pi}) {
            bows.emplace_back(zq_bld_bs_Bez(3, 5, 0));
            const double out[] = {0, 0, kHeight, kHeight, 0, 0};
            for (int i = 0; i < 6; ++i) {
                // A bow stands in a plane through the axis of the pipes and swells outwards from z
                // = -20 to z = 20. Its middle lies 0.625 * 10 = 6.25 farther out than the pipes,
                // at a radius of 106.25.
                const double r = kRadius + out[i],
                             at[] = {r * std::cos(angle), r * std::sin(angle), -20 + 8. * i};
                std::copy_n(at, 3, bows.back()->cv(i));
            }
        }
        const zq_spline* const profiles[] = {bows[0].get(), bows[1].get()};
        // With one profile the whole way round takes its shape from the bow at or near angle 0.
        // The second stands half a turn on and has the same shape, so the radius halfway must be
        // the same with both.
        for (const size_t count : {1, 2}) {
            const SurfaceBlend blend = MS_blend_joints(first, second, {}, std::span(profiles, count), true);
            ASSERT_TRUE(blend.surface) << count;
            for (int i = 0; i <= 16; ++i) {
                double P[3], foot[3];
                const double v = std::lerp(blend.surface->v.start(), blend.surface->v.end(), i / 16.);
                zq_eval_srf_0(0.5, v, blend.surface.get(), P);
                zq_eval_srf_0(0, v, blend.surface.get(), foot);
                EXPECT_NEAR(std::hypot(P[0], P[1]), kRadius + 0.625 * kHeight, 0.01) << count << ' ' << i;
                // The two products are equal if the middle and the foot of a section lie in the
                // same direction from the axis. They differ by about 106.25 * 100 times the sine
                // of the angle between them, so the limit of 1 allows about 1e-4 radians.
                EXPECT_NEAR(P[0] * foot[1], P[1] * foot[0], 0.01 * kRadius) << "it leans aside";
            }
        }
    }
}

/// As at the bottom of a shut line.
TEST(SurfaceBlends, TurnBackBetweenParallelSheets) {
    for (const double apart : {3., 3.02}) {  // at the far end
        const auto sheet = [](double near, double far) {
            // a and b span the lower edge, which is v = start, and up is the way the sheet rises
            // from there. So both joints lie at z = 0 and a blend that goes on from the sheets has
            // to leave them downwards.
            const double a[] = {near, 0, 0}, b[] = {far, 100, 0}, up[] = {near, 0, 20};
            return Surface(zq_srf_pln(a, b, up));
        };
        const Surface left = sheet(0, 0), right = sheet(3, apart);
        const Joint first = jointOnEdge(*left, {true, false}), second = jointOnEdge(*right, {true, false});
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
            BlendOptions options;
            options.orders[0] = options.orders[1] = order;
            const SurfaceBlend blend = MS_blend_joints(first, second, options);
            ASSERT_TRUE(blend.surface);
            EXPECT_LT(measureJoint(*blend.surface, {false, false}, first).angle, 3.5e-4);
            EXPECT_LT(measureJoint(*blend.surface, {false, true}, second).angle, 3.5e-4);
            double P[3];
            zq_eval_srf_0(0.5, 0.5, blend.surface.get(), P);
            // The sheets are 3 apart at one end and 3 or 3.02 at the other, so halfway along the
            // middle lies at x = 1.5 or 1.505. The limit on z tells a blend that swings down and
            // back up from one that goes straight across.
            EXPECT_NEAR(P[0], 1.5, 0.01);
            EXPECT_LT(P[2], -0.5);
        }
    }
}

/// Edges that turn away from the other side, or to it and back. Where sections have no room, the blend says so.
TEST(SurfaceBlends, LeaveEdgesThatTurnAway) {
    using Line = std::array<Point, 4>;
    // Cubic along v and straight from edge to inside along u. A blend sets off from the edge away
    // from inside, so the second line decides in which direction its sections start.
    const auto panel = [](const Line& edge, const Line& inside) {
        Surface s(zq_bld_srf(3, 1, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        s->u.knots = {0, 1}, s->v.knots = {0, 0, 0, 1, 1, 1};
        for (int j = 0; j < 4; ++j)
            std::copy_n(edge[j].data(), 3, s->cv(0, j)), std::copy_n(inside[j].data(), 3, s->cv(1, j));
        return s;
    };
    const auto moved = [](Line line, const qxLinear::Vector& by) {
        for (Point& point : line) point += by;
        return line;
    };
    // The control points of wave lie 30 to either side, but the curve itself swings by 90 * t * (1
    // - t) * (1 - 2 * t), at most about 8.7. So it stays clear of the straight edge at x = 30.
    const Line straight{{{30, 0, 0}, {30, 33, 0}, {30, 67, 0}, {30, 100, 0}}},
        wave{{{0, 0, 0}, {30, 33, 0}, {-30, 67, 0}, {0, 100, 0}}},
        away{{{0, 0, 0}, {0, 50, 0}, {-20, 90, 0}, {-60, 80, 0}}},
        farInside{{{-20, 0, 0}, {-20, 45, 0}, {-30, 65, 0}, {-55, 60, 0}}};
    const struct {
        const char* name;
        Surface first, second;
        double shape;
        bool hasRoom;
    } cases[] = {
        {"waves between walls", panel(wave, moved(wave, {-5, 0, -40})),
         panel(straight, moved(straight, {5, 0, -40})), 1, true},
        {"a corner of a panel over a wall", panel(away, farInside),
         panel(straight, moved(straight, {0, 0, -40})), 1, true},
        {"too far along both tangents", panel(straight, moved(straight, {40, 0, 0})),
         panel(moved(straight, {-30, 0, 1}), moved(straight, {-70, 0, 1})), 4, false},
    };
    for (const auto& each : cases)
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
            SCOPED_TRACE(testing::Message() << each.name << ' ' << int(order));
            const Joint first = jointOnEdge(*each.first, {false, false}),
                        second = jointOnEdge(*each.second, {false, false});
            BlendOptions options;
            options.orders[0] = options.orders[1] = order;
            // In the last case the edges at x = 30 and x = 0 face each other at almost the same
            // height. With a shape of 4 on both sides the sections overrun each other within these
            // 30, and isPinched is expected.
            options.shapes[0] = options.shapes[1] = each.shape;
            const SurfaceBlend blend = MS_blend_joints(first, second, options);
            ASSERT_TRUE(blend.surface);
            EXPECT_EQ(blend.isPinched, !each.hasRoom);
            // This holds for the case without room too: a pinched blend is still made and still
            // has to meet its sides in tangent.
            EXPECT_LT(measureJoint(*blend.surface, {false, false}, first).angle, 3.5e-4);
            EXPECT_LT(measureJoint(*blend.surface, {false, true}, second).angle, 3.5e-4);
            EXPECT_LE(blend.surface->v.spans, 60);
        }
}

/// Lines go on faster from nearly the same place on. Between two knots there, sections would seem to turn back.
TEST(SurfaceBlends, HaveNoSliversWhereBothLinesLeap) {
    const Surface left = hump(0, 0, 0), right = hump(70, 20, 0);
    // Follows the same edge at another pace: half as fast up to leap, then faster, so that it
    // still arrives at 1. Both branches give leap / 2 at the leap. With 0.5 the first half covers
    // a quarter of the edge and the second half the other three, and breaks names the place where
    // the pace changes.
    const auto leaping = [](const Surface& side, bool atEnd, double leap) {
        Joint line = jointOnEdge(*side, {false, atEnd});
        line.breaks = {{leap, 0}};
        // The function of the plain edge is moved into the lambda before line.at gets its new
        // value, so its still means the edge as it was and the new function doesn't call itself.
        line.at = [its = std::move(line.at), leap](double share, JointOrder order) {
            return its(share < leap ? share / 2 : 1 - (1 - share) * (1 - leap / 2) / (1 - leap), order);
        };
        return line;
    };
    const SurfaceBlend blend = MS_blend_joints(leaping(left, true, 0.5), leaping(right, false, 0.500001), {});
    ASSERT_TRUE(blend.surface);
    EXPECT_FALSE(blend.isPinched);
    const std::vector<double>& knots = blend.surface->v.knots;
    // The two leaps lie 1e-6 apart. Knots may repeat or be more than 1e-4 apart, so a span as thin
    // as the one between the leaps fails.
    for (size_t i = 1; i < knots.size(); ++i)
        EXPECT_TRUE(knots[i] == knots[i - 1] || knots[i] > knots[i - 1] + 1e-4) << knots[i];
}

/// Ducts with sharp edges that lean towards each other: beside a corner both walls' planes leave other room for sections.
TEST(SurfaceBlends, CloseAtSharpEdges) {
    const auto duct = [](double wide, double high, double z, const qxLinear::Vector& into) {
        // Each corner gets the z that makes its offset from the centre square to into, which needs
        // into[2] to differ from 0. For the second duct the corner at (56, 33.5) is raised by
        // (40.32 - 1.34) / 2 = 19.49 above 190.
        std::vector<Point> rim;
        for (const auto& [x, y] : {std::pair{-wide, -high}, {wide, -high}, {wide, high}, {-wide, high}})
            rim.emplace_back(x / 2, y / 2, z - (x * into[0] + y * into[1]) / (2 * into[2]));  // square ends
        rim.push_back(rim[0]);
        const ZqOwned<zq_spline> line(shapes_test::polyline(rim));
        return Surface(zq_srf_extr_bs(line.get(), into.data(), 50, 0, 1));
    };
    const Surface ducts[] = {duct(100, 80, 0, {0, 0, -1}), duct(112, 67, 190, {-0.36, 0.02, 1})};
    Joint rings[2];
    // The rim has several straight parts and the extrusion has one, so the direction with more
    // than one span is the one that follows the rim. If that is u, the rim is the edge v = start,
    // otherwise u = start.
    for (const int i : {0, 1}) rings[i] = jointOnEdge(*ducts[i], {ducts[i]->u.spans > 1, false});
    // The pair is found from the rings as they are, MS_bring_together then adapts them by it, and
    // the blend comes last because it has to see the adapted rings.
    const RingPair pair = MS_pair_rings(rings[0], rings[1]);
    MS_bring_together(rings, pair);
    BlendOptions options;
    options.leavesStraight = pair.mayLeaveStraight, options.staysInWedge = true;
    const SurfaceBlend blend = MS_blend_joints(rings[0], rings[1], options);
    ASSERT_TRUE(blend.surface);
    EXPECT_LT(blend.surface->v.spans, 30);
    // v = 0 and v = 1 must be the same place, since the blend goes once round the ducts and has to
    // close there.
    for (const double u : {0.25, 0.5, 0.75})
        EXPECT_LT(distance(nurbs::pointAt(*blend.surface, u, 0), nurbs::pointAt(*blend.surface, u, 1)), 1e-3);
}

/// From a long body to a round neck. Level sections have no dents, whether its sides stand upright or lean inwards.
TEST(SurfaceBlends, HaveNoGroovesOverLongShoulders) {
    const double low[] = {0, 0, 0}, rim[] = {0, 0, 10}, neck[] = {0, 0, 55}, top[] = {0, 0, 90};
    const Surface pipe(zq_srf_cyl(neck, top, 18));
    const struct {
        double wide, deep;  ///< of the rim, halved
        double lean;
    } bodies[] = {{90, 26, 0}, {90, 26, 0.3}, {60, 26, 0.3}, {40, 26, 0.3}, {40, 20, 0.6}};
    for (const auto& [wide, deep, lean] : bodies) {
        SCOPED_TRACE(testing::Message() << wide << " by " << deep << ", leaning " << lean);
        const Surface body(zq_srf_cyl(low, rim, 1));
        for (int i = 0; i < body->u.cvCount(); ++i)
            for (int j = 0; j < body->v.cvCount(); ++j) {
                double* const cv = body->cv(i, j);
                // Control points above z = 5 belong to the rim at 10, which becomes an oval of
                // wide by deep. Those at the foot are widened by lean as well: with 0.3 a rim of
                // 90 by 26 stands on a foot of 105 by 27.8, so the sides lean inwards on their way
                // up.
                const double out = cv[2] > 5 ? 0 : lean;
                cv[0] *= wide + 50 * out, cv[1] *= deep + 6 * out;
            }
        // Looks among the four edges for the one at this height. Two places are compared because a
        // line up the side of a cylinder may start at that height, while its middle lies
        // elsewhere. If none fits, the joint is empty.
        const auto edgeAt = [](const Surface& s, double height) {
            for (const bool isV : {false, true})
                for (const bool atEnd : {false, true}) {
                    const auto pointOn = [&](double share) {
                        const double its = atEnd ? 1 : 0, u = isV ? share : its, v = isV ? its : share;
                        return nurbs::pointAt(*s, std::lerp(s->u.start(), s->u.end(), u),
                                              std::lerp(s->v.start(), s->v.end(), v));
                    };
                    if (pointOn(0)[2] == height && pointOn(0.5)[2] == height)
                        return jointOnEdge(*s, {isV, atEnd});
                }
            return Joint();
        };
        Joint rings[] = {edgeAt(body, 10), edgeAt(pipe, 55)};
        const RingPair pair = MS_pair_rings(rings[0], rings[1]);
        MS_bring_together(rings, pair);
        BlendOptions options;
        options.leavesStraight = pair.mayLeaveStraight, options.staysInWedge = true;
        const SurfaceBlend blend = MS_blend_joints(rings[0], rings[1], options, {}, true);
        ASSERT_TRUE(blend.surface);
        EXPECT_FALSE(blend.isPinched);
        EXPECT_TRUE(blend.isWithin(options.tolerances));
        const zq_surface& s = *blend.surface;
        for (const double height : {15., 25., 35., 45.}) {
            constexpr int kPlaces = 200;
            std::vector<Point> level;
            for (int k = 0; k < kPlaces; ++k) {
                // Halving finds where a line of constant v passes the height. It relies on the
                // blend climbing with u, from the body at 10 to the neck at 55, and keeps below on
                // the lower side. Forty halvings narrow the range to about 1e-12 of its length.
                double below = s.u.start(), above = s.u.end();
                const double v = std::lerp(s.v.start(), s.v.end(), double(k) / kPlaces);
                for (int i = 0; i < 40; ++i) {
                    const double u = std::midpoint(below, above);
                    (nurbs::pointAt(s, u, v)[2] < height ? below : above) = u;
                }
                level.push_back(nurbs::pointAt(s, below, v));
            }
            // Turns with their sign add up to one full turn round a closed outline, while turns
            // without it also count what bends the wrong way and back. Their difference is twice
            // the wrong turns: 0 for an oval without dents, and the limit of 0.2 allows 0.1
            // radians in all.
            double turned = 0, all = 0;
            for (int k = 0; k < kPlaces; ++k) {
                const qxLinear::Vector in = level[(k + 1) % kPlaces] - level[k],
                                       out = level[(k + 2) % kPlaces] - level[(k + 1) % kPlaces];
                const double turn = std::atan2(cross(in, out)[2], dot(in, out));
                turned += turn, all += std::abs(turn);
            }
            EXPECT_NEAR(std::abs(turned), 2 * std::numbers::pi, 1e-6) << height;
            EXPECT_LT(all - std::abs(turned), 0.2) << height;
        }
    }
}

/// Where one line ends before the other, sections leave its corner like a fan, and its edge has no direction that could turn.
TEST(SurfaceBlends, LeaveACornerLikeAFan) {
    const Surface left = hump(0, 0, 8), right = hump(70, 20, -6);
    Joint first = jointOnEdge(*left, {false, true});
    first.breaks = {{0.5, 0}};
    // The line runs along its edge at double pace and then rests at the corner: a share of 0.25
    // gives the middle of the edge, 0.5 and 0.75 both give its end. So for the second half of the
    // blend the sections start from one point, and beyond sends them along x over the gap.
    first.at = [its = std::move(first.at)](double share, JointOrder order) {
        auto ground = its(std::min(2 * share, 1.), order);
        if (ground) ground->beyond = {1, 0, 0};
        return ground;
    };
    BlendOptions options;
    options.leavesStraight = {true, true};
    const SurfaceBlend blend = MS_blend_joints(first, jointOnEdge(*right, {false, false}), options);
    ASSERT_TRUE(blend.surface);
    EXPECT_LT(blend.left.angle, options.tolerances.angle);
    EXPECT_LT(blend.surface->v.spans, 60);
}

/// They turn evenly from edge to edge, wherever the side has knots, and however unlike the other one is.
TEST(SurfaceBlends, FollowTheEdgesOfTheirSidesWhereverKnotsLie) {
    for (const double width : {100., 40.}) {
        // finer has the shape of left with one more knot along the edge. As everything else is the
        // same for both blends, a difference between them can come from that knot alone.
        const Surface left = hump(0, 0, 8), finer(zq_srf_copy(left.get())), right = hump(70, 20, -6);
        zq_srf_add_knv(0.3, 1, finer.get(), 1e-9);
        // With a width of 40 the right edge covers y from 0 to 40 against 0 to 100 on the left.
        // right is made anew in each round, so the scaling isn't applied twice.
        for (int j = 0; j < right->v.cvCount(); ++j)
            for (int i = 0; i < right->u.cvCount(); ++i) right->cv(i, j)[1] *= width / 100;
        BlendOptions options;
        // Directions for the first side at the shares 0 and 1 of its edge: aslant towards smaller
        // y at the start, slightly towards larger y at the end.
        options.leads[0] = {{0, {1, -0.6, 0}}, {1, {1, 0.2, 0}}};
        const auto blendFrom = [&](const zq_surface& side) {
            return MS_blend_joints(jointOnEdge(side, {false, true}), jointOnEdge(*right, {false, false}),
                                   options)
                .surface;
        };
        const Surface plain = blendFrom(*left), other = blendFrom(*finer);
        ASSERT_TRUE(plain && other);
        for (const double v : {0.1, 0.3, 0.5, 0.9}) {
            const ZqOwned<zq_spline> section(
                zq_bs_srf_u(std::lerp(plain->v.start(), plain->v.end(), v), plain.get()));
            EXPECT_LT(shapes_test::farFrom(*section, *other), 5e-3) << width << " " << v;
        }
    }
}

TEST(SurfaceBlends, BulgeWhereTheyOnlyMeetTheSides) {
    const Surface left = hump(0, 0, 0), right = hump(70, 0, 0);
    BlendOptions options;
    options.orders[0] = options.orders[1] = JointOrder::Position;
    options.crown.share = 0.2;
    const SurfaceBlend blend =
        MS_blend_joints(jointOnEdge(*left, {false, true}), jointOnEdge(*right, {false, false}), options);
    ASSERT_TRUE(blend.surface);
    double P[3];
    zq_eval_srf_0(0.5, 0.5, blend.surface.get(), P);
    EXPECT_NEAR(std::abs(P[2]), 0.2 * 30, 0.1);
}

}  // namespace
