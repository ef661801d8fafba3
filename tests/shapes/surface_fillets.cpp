/*
 * Checks the paths of a ball that rolls between two sides, and the fillets swept along such paths,
 * against shapes whose measures follow from plain geometry: cylinders, tori and tubes along lines
 * that grow. A test builds its surfaces, wraps raw pointers to them in side faces, groups those
 * into two sides and hands these to the path or fillet calls; the surfaces stay owned by the
 * test's locals meanwhile. What comes back is judged by its count, by its ends, and by sampling
 * its distance and edge normals. The later tests cut finished fillets back to a corner and fill or
 * mitre what is left there.
 */
#include "shapes/fillets/fillet_ends.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <numbers>
#include <numeric>

#include "../slowness.h"
#include "drawn_curves.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/ball_paths.h"
#include "shapes/fillets/mitre.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Surface = ZqOwned<zq_surface>;

/// A flat sheet from a corner along two ways.
Surface sheet(const Point& corner, const Vector& u, const Vector& v, int spans = 1) {
    // Degree 1 both ways puts the control points on the sheet itself, so more spans cut it into
    // more patches without changing its shape.
    Surface s(zq_bld_srf(3, 1, 1, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Parameters count spans, not lengths: with one span both run from 0 to 1, so a v of 0.2 on a
    // sheet 50 deep lies 10 from its corner.
    for (int i = 0; i <= spans; ++i) s->u.knots[i] = s->v.knots[i] = i;
    // Both ways are whole sides, not unit vectors. Their order matters to the callers: u x v is
    // the normal, and that decides on which side of the sheet the ball lies.
    for (int i = 0; i <= spans; ++i)
        for (int j = 0; j <= spans; ++j)
            for (int c = 0; c < 3; ++c) s->cv(i, j)[c] = corner[c] + u[c] * i / spans + v[c] * j / spans;
    return s;
}

// Measures by the range of the path's own parameter, which for a straight edge of 100 is expected
// to be 100. No paths give 0, so the tests that want a certain length check the count first.
double longest(const std::vector<BallPath>& paths) {
    double most = 0;
    for (const BallPath& path : paths) most = std::max(most, path.to() - path.from());
    return most;
}

// A ball of 10 in the right angle between z = 0 and y = 0 has its centre at y = 10, z = 10. So its
// foot on the floor lies at y = 10 and the one on the wall at z = 10, at whatever x it stops.
TEST(BallContacts, AreFoundBetweenSheetsAlongTheAxes) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}),
                  wall = sheet({0, 0, 0}, {0, 0, 40}, {100, 0, 0});
    // The wall's u x v is y.
    const SideFace a{floor.get()}, b{wall.get()};
    const FaceSide first({&a, 1}), second({&b, 1});
    const auto paths = MS_ball_paths({first, second, 10});
    ASSERT_EQ(paths.size(), 1u);
    EXPECT_NEAR(longest(paths), 100, 1e-5);
    for (const auto& stop : paths[0].stops) {
        EXPECT_NEAR(stop.contact.feet[0].at[1], 10, 1e-7);
        EXPECT_NEAR(stop.contact.feet[1].at[2], 10, 1e-7);
    }
    EXPECT_TRUE(MS_ball_paths({first, second, 60}).empty());  // larger than the floor
    // Starting from a point in the middle of the shared edge must find the same single path as the
    // search without one.
    EXPECT_EQ(MS_ball_paths_from({first, second, 10}, {50, 0, 0}).size(), 1u);
    // The third field turns the normal round. The ball would then hang below the floor with its
    // centre at z = -10, where a wall from 0 to 40 has no place for its foot.
    const SideFace under{floor.get(), nullptr, true};
    EXPECT_TRUE(MS_ball_paths({FaceSide({&under, 1}), second, 10}).empty());
}

/// The wall goes on where the floor has ended.
TEST(BallContacts, NeverStartBeyondTheirSides) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}),
                  wall = sheet({-50, 0, 0}, {0, 0, 40}, {150, 0, 0});
    const SideFace a{floor.get()}, b{wall.get()};
    const FaceSide first({&a, 1}), second({&b, 1});
    // There is wall at both places but no floor, which begins at x = 0. Even a hundredth outside
    // must give nothing, rather than a path that begins at the nearest end of the floor.
    for (const double x : {-0.01, -1.})
        EXPECT_TRUE(MS_ball_paths_from({first, second, 10}, {x, 0, 0}).empty()) << x;
}

/// On a grid both feet pass on at once.
TEST(BallContacts, TakeFewStepsOverPatchesThatMeet) {
    constexpr int kPatches = 40;
    std::vector<Surface> patches;
    std::vector<SideFace> sides[2];
    for (int i = 0; i < kPatches; ++i)
        for (const bool up : {false, true}) {
            const Vector along(10, 0, 0);
            // Both kinds keep the ball in the same corner: x x y gives the floor's normal z, and z
            // x x gives the wall's normal y.
            patches.push_back(up ? sheet({10. * i, 0, 0}, {0, 0, 30}, along)
                                 : sheet({10. * i, 0, 0}, along, {0, 30, 0}));
            // The side faces take the pointer to the sheet, not to the vector's element, so they
            // stay good when the vector grows and moves its elements.
            sides[up].push_back({patches.back().get()});
        }
    const FaceSide first(sides[0]), second(sides[1]);
    const auto paths = MS_ball_paths({first, second, 8});
    ASSERT_EQ(paths.size(), 1u);
    EXPECT_NEAR(longest(paths), 10 * kPatches, 1e-4);
    // Forty patches meet at 39 joints. Floor and wall are split at the same x, and both feet
    // passing there must count as one change, not as two.
    EXPECT_EQ(paths[0].changes.size(), kPatches - 1u);
    // A straight run needs no fine steps, so fewer than eight stops a patch (320 for the 400 of
    // length) shows that the joints do not make it creep.
    EXPECT_LT(paths[0].stops.size(), 8u * kPatches);
}

/// Two halves of a wall come apart right along the way of the ball.
TEST(BallContacts, FollowCracksAsFastAsFaces) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0});
    const auto half = [](double z0, double z1, double slope) {
        Surface made = sheet({0, 0, z0}, {0, 0, z1 - z0}, {100, 0, 0});
        // Moves one control point, the one at x = 100 on the edge where the halves meet. The lower
        // half's top sinks from 10 to 9.5 and the upper half's bottom rises to 10.5, so the crack
        // opens from nothing to 1. Its middle stays at z = 10, which is just where a ball of
        // radius 10 has its foot on the wall.
        made->cv(z1 > 10 ? 0 : 1, 1)[2] += 100 * slope;
        return made;
    };
    const Surface low = half(0, 10, -0.005), high = half(10, 30, 0.005);
    const SideFace a{floor.get()}, walls[] = {{low.get()}, {high.get()}};
    const FaceSide first({&a, 1}), second(walls);
    // How many paths come back is left open here. What counts is that none of them takes 200 stops
    // or more, however often the foot meets the crack's edges.
    for (const BallPath& path : MS_ball_paths_from({first, second, 10}, {5, 0, 0}))
        EXPECT_LT(path.stops.size(), 200u);
}

/// There they touch both in one place, all over. Whoever looks for lines in that takes seconds, or a minute.
TEST(BallContacts, AreNotFoundBetweenASheetAndItself) {
    constexpr int kSpans = 16, kDegree = 5;
    const Surface waves(zq_bld_srf(3, kDegree, kDegree, kSpans, kSpans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Clamps both ways: the knots for i up to 4 are 0, five in a row as degree 5 needs, then they
    // rise by one a span until they stay at 16.
    for (auto* way : {&waves->u, &waves->v})
        for (int i = 0; i < way->knotCount(); ++i) way->knots[i] = std::clamp(i - kDegree + 1, 0, kSpans);
    for (int i = 0; i < waves->u.cvCount(); ++i)
        for (int j = 0; j < waves->v.cvCount(); ++j) {
            double* cv = waves->cv(i, j);
            cv[0] = 5 * i, cv[1] = 5 * j, cv[2] = 6 * std::sin(i) * std::cos(j);
        }
    // A copy of its own rather than the same pointer twice, so that the search cannot tell from
    // the addresses that both sides are one shape.
    const Surface copy(zq_copy(waves.get()));
    const SideFace a{waves.get()}, b{copy.get()};
    // The clock starts after the surfaces are built, so the limit covers the search alone. Half a
    // second is scaled by kSlowness for builds that run slower.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(MS_ball_paths({FaceSide({&a, 1}), FaceSide({&b, 1}), 4}).empty());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(500 * kSlowness));
}

/// The ring round a rung is short on a leg, and may lie between all places where anybody looks. A rung that goes through has two.
TEST(BallContacts, GoRoundRungsOnLongLegs) {
    for (const double length : {300, 445})
        for (const double share : {0.31, 0.77})
            for (const double reach : {0, 30}) {
                const double foot[] = {0, 0, 0}, top[] = {50, 50, length};
                // The place on the leg's axis where the rung's axis crosses it, 0.31 or 0.77 of
                // the way up, so never at a middle or an end.
                const Point on(50 * share, 50 * share, length * share);
                // With a reach of 0 the rung starts on the leg's axis and comes out on one side.
                // With 30 it starts well beyond the leg's radius of 14 and comes out on both,
                // which makes two rings.
                const Point from = on + Vector(0, reach, 0), to = on - Vector(0, 300, 0);
                const Surface leg(zq_srf_cyl(foot, top, 14)), rung(zq_srf_cyl(from.data(), to.data(), 3));
                const SideFace a{leg.get()}, b{rung.get()};
                const FaceSide legs({&a, 1}), rungs({&b, 1});
                const size_t wanted = reach > 0 ? 2 : 1;
                EXPECT_EQ(MS_ball_paths({legs, rungs, 2}).size(), wanted) << length << ' ' << share;
                // Swapping the sides must not change the count, as it may change on which surface
                // the search looks for its starts.
                EXPECT_EQ(MS_ball_paths({rungs, legs, 2}).size(), wanted) << length << ' ' << share;
            }
}

/// Where a floor steps down by a little, the ball may find no way on, and yet come back up.
TEST(BallContacts, CloseRingsThatTheyPassOnlyOneWay) {
    constexpr double kPost = 12, kRadius = 1.4, kArc = 0.5522847498;  // a quarter's inner control points
    // The high floor ends at x = -0.005 and the low one starts at x = 0.005, 0.09 further down, so
    // a narrow gap lies between them as well as a step. The low one rises slowly from there, by
    // 0.003 for each unit of x.
    const Surface low = sheet({0.005, -50, -0.09}, {50, 0, 0.15}, {0, 100, 0}),
                  high = sheet({-50, -50, 0}, {49.995, 0, 0}, {0, 100, 0});
    const SideFace floor[] = {{high.get()}, {low.get()}};
    // The post's middle lies about 4 left of the step, so a ring of about 13 round it crosses the
    // step twice, once down and once up. Shifting it by tenths changes the angle and the place of
    // both crossings.
    for (const double middle : {-4.2, -4.1, -4., -3.9}) {
        std::vector<Surface> quarters;
        std::vector<SideFace> post;
        for (const Vector& from : {Vector::xAxis, Vector::yAxis, -Vector::xAxis, -Vector::yAxis}) {
            const Vector to = cross(Vector::zAxis, from);
            // Control points of a cubic quarter circle: its two ends, and two inner points set off
            // along the tangents there. Each quarter ends in the direction in which the next one
            // starts, so the four close up.
            const Vector arc[] = {from, from + kArc * to, to + kArc * from, to};
            // Without weights a cubic is not quite a circle. At a radius of 12 it is off by about
            // 0.003, far less than the 0.1 allowed for the length below.
            Surface& wall = quarters.emplace_back(zq_bld_srf_Bez(3, 3, 1, 0));
            for (int i = 0; i < 4; ++i)
                for (const int j : {0, 1}) {
                    // The post runs from z = -20 to 20, so it passes through both floors and
                    // neither of its ends comes near the ball.
                    const Point at = Point(middle, 0, 40 * j - 20) + kPost * arc[i];
                    std::copy_n(at.data(), 3, wall->cv(i, j));
                }
            post.push_back({wall.get()});
        }
        const auto paths = MS_ball_paths({FaceSide(floor), FaceSide(post), kRadius});
        ASSERT_EQ(paths.size(), 1u) << middle;
        EXPECT_TRUE(paths[0].isClosed) << middle;
        // The length expected is that of a circle halfway between the feet: 12 on the post and
        // 13.4 on the floor give 12.7, so about 79.8 in all. A ring that was closed too early or
        // run through twice would miss this by far.
        EXPECT_NEAR(paths[0].length(), 2 * std::numbers::pi * (kPost + kRadius / 2), 0.1) << middle;
    }
}

/// A wall over an ellipse bends by 5 at its narrowest, where the ball inside ends. It takes no gap in the trims for that.
TEST(BallContacts, EndBeforeABendThatIsABitNarrower) {
    constexpr double kCentre[] = {0, 0, 0}, kLong[] = {20, 0, 0}, kShort[] = {0, 10, 0}, kUp[] = {0, 0, 1};
    const ZqOwned<zq_spline> oval(zq_bs_ell(kCentre, kLong, kShort, 0, 2 * std::numbers::pi, 3));
    const Surface wall(zq_srf_extr_bs(oval.get(), kUp, 40, 0, 1)),
        floor = sheet({-30, -30, 0}, {60, 0, 0}, {0, 60, 0});
    // Turned, because the outline's wall faces outwards and the ball is to roll inside.
    const SideFace a{floor.get()}, b{wall.get(), nullptr, true};
    // The ellipse has half axes of 20 and 10, so it bends by 10 * 10 / 20 = 5 at the two ends of
    // its long axis. A ball of 4.9 passes there and makes one closed ring; 5.005 and 5.2 stop
    // short of both ends, which leaves two open paths. With 5.005 the stretch left out is tiny.
    for (const double radius : {4.9, 5.005, 5.2}) {
        const auto paths = MS_ball_paths({FaceSide({&a, 1}), FaceSide({&b, 1}), radius});
        EXPECT_EQ(paths.size(), radius < 5 ? 1u : 2u) << radius;
        for (const BallPath& path : paths) {
            EXPECT_EQ(path.isClosed, radius < 5) << radius;
            // Near the narrowest place the steps may shrink, but they must not pile up there
            // without end.
            EXPECT_LT(path.stops.size(), 200u) << radius;
        }
    }
}

/// A ball that is wider than the corners of a post rolls along each of its sides alone. Beyond their ends it lies on the next one, too.
TEST(BallContacts, EndBeforeCornersOfPostsThatTaper) {
    struct Case {
        double foot, top, radius;
        bool isInside;
    };
    // The floor rises by 2 over its 80 of depth, so the ball meets the tapering post at slightly
    // different heights on its way.
    const Surface floor = sheet({-40, -40, 0}, {80, 0, 0}, {0, 80, 2});
    for (const auto& [foot, top, radius, isInside] : {Case{2, 1, 2, false}, {2, 4, 8, true}}) {
        const ZqOwned<zq_spline> rings[] = {ZqOwned<zq_spline>(shapes_test::roundSquare(12, foot, -20)),
                                            ZqOwned<zq_spline>(shapes_test::roundSquare(12, top, 25))};
        const Surface post(
            zq_bld_srf(3, rings[0]->degree, 1, rings[0]->spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        // One knot vector serves both outlines. Joining them row by row relies on both having the
        // same degree, spans and number of control points, which then pair up by index.
        std::ranges::copy(rings[0]->knots, post->u.knots.begin());
        post->v.knots[0] = 0, post->v.knots[1] = 1;
        for (int i = 0; i < post->u.cvCount(); ++i)
            for (const int j : {0, 1}) std::copy_n(rings[j]->cv(i), 3, post->cv(i, j));
        zq_set_formuv(post.get());
        const SideFace a{floor.get()}, b{post.get(), nullptr, isInside};
        // The post is 24 wide between opposite sides. A path as long as that must have passed a
        // corner and gone on along the next side.
        EXPECT_LT(longest(MS_ball_paths({FaceSide({&a, 1}), FaceSide({&b, 1}), radius})), 24) << radius;
    }
}

/// How far the fillet is from a tube about an axis-parallel line or ring, and how far its edges' normals are off, in degrees.
struct Measured {
    double off = 0, angle = 0;
};
// Samples 21 places across and 401 along, and keeps the worst of each measure. awayOf gives a
// signed distance from the ideal tube; normalOf gets true for the edge at the start of u and false
// for the one at its end, and returns a unit normal, or a zero vector to leave that edge's angle
// out.
template <class AwayOf, class NormalOf>
Measured measure(const zq_surface& s, const AwayOf& awayOf, const NormalOf& normalOf) {
    Measured most;
    for (int j = 0; j <= 400; ++j)
        for (int i = 0; i <= 20; ++i) {
            const double u = std::lerp(s.u.start(), s.u.end(), i / 20.),
                         v = std::lerp(s.v.start(), s.v.end(), j / 400.);
            double P[3], N[3];
            // A place that cannot be evaluated makes both measures infinite, so that every upper
            // limit set on them fails instead of passing on the samples before it.
            if (zq_eval2_0normal(u, v, &s, P, N) != 0) return {HUGE_VAL, HUGE_VAL};
            most.off = std::max(most.off, std::abs(awayOf(Point(P))));
            // Holds for i = 0 and i = 20 alone, the two edges where the fillet touches its sides.
            if (i % 20 == 0) {
                const Vector normal = normalOf(i == 0);
                // For unit vectors this is the sine of the angle between them. It is the same for
                // opposite normals, so it does not matter which way the fillet faces.
                const double turn = cross(Vector(N), normal).length();
                // Rounding can lift the sine a little above 1, where asin would give NaN, and NaN
                // would be lost in the maximum; hence the cap.
                if (normal.length() > 0)
                    most.angle = std::max(most.angle, qxLinear::toDegrees(std::asin(std::min(1., turn))));
            }
        }
    return most;
}

TEST(SurfaceFillets, BetweenPlanesAreCylinders) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}),
                  wall = sheet({0, 0, 0}, {0, 0, 40}, {100, 0, 0});
    const SideFace a{floor.get()}, b{wall.get()};
    const FaceSide first({&a, 1}), second({&b, 1});
    const auto normals = [](bool isFirst) { return isFirst ? Vector(0, 0, 1) : Vector(0, 1, 0); };
    struct Case {
        FilletOptions options;
        double radius;
    };
    FilletOptions byRadius, byWidth, curved;
    // In a right angle the feet of a ball of 10 lie at (10, 0) and (0, 10), which are 10 times the
    // root of 2 apart. The radius of 3 disagrees on purpose: the result must follow the width and
    // come out as the same cylinder as byRadius.
    byWidth.width = 10 * std::sqrt(2.), byWidth.radius = 3;
    curved.order = SectionOrder::Curvature;
    for (const FilletOptions* options : {&byRadius, &byWidth}) {
        const auto fillets = MS_fillet_sides(first, second, *options);
        ASSERT_EQ(fillets.size(), 1u);
        const zq_surface& s = *fillets[0].surface;
        const auto measured = measure(
            s, [](const Point& p) { return std::hypot(p[1] - 10, p[2] - 10) - 10; }, normals);
        EXPECT_LT(measured.off, 1e-5);
        EXPECT_LT(measured.angle, 1e-4);
        EXPECT_LE(s.v.cvCount(), 6);
        ASSERT_EQ(fillets[0].contacts[0].size(), 1u);
        // Contact lines are drawn in the parameters of the side they lie on, so evaluating one
        // gives u and v, not a point in space.
        double uv[2];
        zq_eval_bs_0(fillets[0].contacts[0][0].line->start(), fillets[0].contacts[0][0].line.get(), uv);
        EXPECT_NEAR(uv[1], 0.2, 1e-6);  // 10 of 50
    }
    const auto fillets = MS_fillet_sides(first, second, curved);
    ASSERT_EQ(fillets.size(), 1u);
    const zq_surface& s = *fillets[0].surface;
    for (const double u : {s.u.start(), s.u.end()}) {  // it begins without any bend
        double P[3], Pu[3], Pv[3], Puu[3], Puv[3], Pvv[3];
        // The curvature across the fillet is |Pu x Puu| / |Pu| cubed. At both edges it must be
        // next to zero, like that of the flat sides, so that the curvature does not jump there; an
        // arc of radius 10 would give 0.1.
        zq_eval2_2(u, std::midpoint(s.v.start(), s.v.end()), &s, P, Pu, Pv, Puu, Puv, Pvv);
        EXPECT_LT(cross(Vector(Pu), Vector(Puu)).length() / std::pow(Vector(Pu).length(), 3), 1e-4);
    }
}

/// A post on a floor: the ring is whole, and runs over the post's seam.
TEST(SurfaceFillets, RoundAPostAreTori) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 40};
    const Surface floor = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0}, 4), post(zq_srf_cyl(foot, top, 20));
    ASSERT_TRUE(post);
    double N[3], P[3];
    zq_eval2_0normal(post->u.start(), std::midpoint(post->v.start(), post->v.end()), post.get(), P, N);
    // Finds out which way the post faces rather than assuming it. The axis runs through the
    // origin, so a normal against the direction of its own point points inwards; the face is then
    // turned to put the ball outside.
    const bool isInwards = P[0] * N[0] + P[1] * N[1] < 0;
    const SideFace a{floor.get()}, b{post.get(), nullptr, isInwards};
    const FaceSide first({&a, 1}), second({&b, 1});
    FilletOptions options;
    options.radius = 5;
    const auto fillets = MS_fillet_sides(first, second, options);
    ASSERT_EQ(fillets.size(), 1u);
    EXPECT_TRUE(fillets[0].isClosed);
    // The ball's centre runs on a circle of 20 + 5 = 25 at a height of 5, so the surface is a tube
    // of 5 round that circle. The post's own normal changes round the ring, so a zero vector
    // leaves that edge out.
    const auto measured = measure(
        *fillets[0].surface,
        [](const Point& p) { return std::hypot(std::hypot(p[0], p[1]) - 25, p[2] - 5) - 5; },
        [](bool isFirst) { return isFirst ? Vector(0, 0, 1) : Vector(0, 0, 0); });
    EXPECT_LT(measured.off, options.gap);
    EXPECT_LT(measured.angle, 0.01);
    EXPECT_LE(fillets[0].surface->v.cvCount(), 40);
}

/// Its way bends otherwise all at once at eight places. Wherever the ring begins, it has a knot there, and arcs take next to no more.
TEST(SurfaceFillets, RoundWallsOfLinesAndArcsTakeFewSpans) {
    constexpr double kHalf = 120, kCorner = 20, kHeight = 40;
    const Surface floor = sheet({-200, -200, 0}, {400, 0, 0}, {0, 400, 0});
    const ZqOwned<zq_spline> outline(shapes_test::roundSquare(kHalf, kCorner, 0));
    const double up[] = {0, 0, 1};
    const Surface wall(zq_srf_extr_bs(outline.get(), up, kHeight, 0, 1));
    const SideFace a{floor.get()}, b{wall.get()};
    const auto awayOf = [](double radius) {
        return [=](const Point& p) {
            const double x = std::abs(p[0]) - kHalf + kCorner, y = std::abs(p[1]) - kHalf + kCorner;
            // Distance outside the rounded square, folded into one quadrant by the absolute
            // values. Beside a straight side the larger coordinate counts, beyond both the
            // distance from the corner's centre. For the point (126, 0), x is 26 and y is -100, so
            // it is 26 - 20 = 6 outside.
            const double out = (x > 0 && y > 0 ? std::hypot(x, y) : std::max(x, y)) - kCorner;
            return std::hypot(out - radius, p[2] - radius) - radius;
        };
    };
    FilletOptions options;
    // One start in the middle of a straight side and the others at both ends of one corner's arc,
    // exactly where the bending changes at once.
    for (const Point& start :
         {Point(0, -kHalf, 0), Point(kHalf - kCorner, -kHalf, 0), Point(kHalf, kHalf - kCorner, 0)})
        for (const double radius : {6., 12.}) {
            options.near = start, options.radius = radius;
            const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
            ASSERT_EQ(fillets.size(), 1u);
            const zq_surface& s = *fillets[0].surface;
            const auto measured =
                measure(s, awayOf(radius), [](bool isFirst) { return isFirst ? Vector(0, 0, 1) : Vector(); });
            EXPECT_LT(measured.off, 1e-4);
            EXPECT_LT(measured.angle, 0.01);
            // Four lines and four arcs share these spans, so that is six apiece on average.
            EXPECT_LE(s.v.spans, 48);
        }
}

/// The wall over a guitar's outline bends otherwise at each of its knots: wherever the ring begins, and whichever way it runs.
TEST(SurfaceFillets, RoundSmoothOutlinesWithinTheirSpans) {
    constexpr int kPoints = 12;
    constexpr double kPlaces[kPoints][2] = {{210, 0},    {204, 112},  {120, 142},  {20, 92},
                                            {-70, 165},  {-190, 150}, {-220, 0},   {-190, -150},
                                            {-70, -165}, {20, -92},   {120, -142}, {204, -112}};
    const Surface floor = sheet({-300, -300, 0}, {600, 0, 0}, {0, 600, 0});
    const SideFace a{floor.get()};
    FilletOptions options;
    // Rough fillets are asked for too, so that a miss comes back to be seen as isRough below
    // instead of as an empty result.
    options.isShownRough = true, options.mostSpans = 100;
    // A step of kPoints - 1 is one step back, modulo 12: from 3 the points run 3, 2, 1, 0, 11 and
    // so on. That gives the same outline run the other way, while a new first point moves the
    // place where it starts.
    const struct {
        int first, step;  // of its control points
        double radius;
    } cases[] = {{0, 1, 3}, {0, 1, 6},           {0, 1, 9},          {5, 1, 6},
                 {5, 1, 9}, {0, kPoints - 1, 6}, {3, kPoints - 1, 9}};
    for (const auto& [first, step, radius] : cases) {
        ZqOwned<zq_spline> outline(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, kPoints, 0, ZQ_FORM_PERIODIC, 0));
        // The index wraps round, so the control points past the twelfth repeat the first ones,
        // which is what closes a periodic curve smoothly.
        for (int i = 0; i < outline->cvCount(); ++i)
            std::copy_n(kPlaces[(first + i * step) % kPoints], 2, outline->cv(i)), outline->cv(i)[2] = 0;
        const double up[] = {0, 0, 1};
        const Surface wall(zq_srf_extr_bs(outline.get(), up, 40, 0, 1));
        // Running the outline backwards turns the wall's normals over. Turning the face for one
        // direction alone keeps the ball on the same side in both.
        const SideFace b{wall.get(), nullptr, step == 1};
        const FaceSide side({&b, 1});
        options.radius = radius;
        const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), side, options);
        ASSERT_EQ(fillets.size(), 1u);
        EXPECT_FALSE(fillets[0].isRough) << first << ", " << step << ", " << radius;
        const zq_surface::Direction& along = fillets[0].surface->v;
        const auto start = along.knots.begin() + along.degree - 1;  // what lies before it comes round again
        std::vector<double> ends(start, start + along.spans + 1);
        // Knots that repeat enclose no length. They are dropped so that just the spans one can see
        // count towards the limit.
        ends.erase(std::ranges::unique(ends).begin(), ends.end());
        EXPECT_LE(std::ssize(ends) - 1, options.mostSpans);
        // There is no formula for the distance to this outline, so the wall itself is asked for
        // its nearest point, without a limit on how far that may be. The floor lies at z = 0, so
        // p[2] is the height above it.
        const auto away = [&](const Point& p) {
            return std::hypot(side.nearest(p, HUGE_VAL)->distance - radius, p[2] - radius) - radius;
        };
        const auto measured = measure(*fillets[0].surface, away,
                                      [](bool isFirst) { return isFirst ? Vector(0, 0, 1) : Vector(); });
        EXPECT_LT(measured.off, options.gap);
        EXPECT_LT(measured.angle, 0.1);
    }
}

/// Round a soft corner, a wall that leans bends across the joint as well. Beside it the wall is flat: over which hundredth of a millimetre
/// one passes into the other nobody sees.
TEST(SurfaceFillets, BendAsLeaningWallsDoRoundSoftCorners) {
    // The points run straight along y = -40, then straight along x = 20. A cubic through such a
    // frame is flat on its outer stretches and turns softly near (20, -40).
    constexpr double kPlaces[][2] = {{-60, -40}, {-20, -40}, {10, -40}, {20, -40},
                                     {20, -30},  {20, 0},    {20, 60}};
    constexpr int kDegree = 3, kPoints = std::size(kPlaces);
    // The floor lies at 30 while the wall starts at 0, so the wall passes through it and the ball
    // stays clear of the wall's lower edge.
    const Surface floor = sheet({-200, -200, 30}, {400, 0, 0}, {0, 400, 0});
    const ZqOwned<zq_spline> outline(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, kDegree, kPoints - kDegree, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < kPoints; ++i) std::copy_n(kPlaces[i], 2, outline->cv(i)), outline->cv(i)[2] = 0;
    FilletOptions options;
    options.order = SectionOrder::Curvature, options.gap = 0.01, options.angle = qxLinear::toRadians(0.1);
    // Leans the wall in x, so the part along x = 20 is tilted while the part along y = -40 leans
    // within its own plane.
    const double up[] = {0.5, 0, 1};
    const Surface wall(zq_srf_extr_bs(outline.get(), up, 80, 0, 1));
    const SideFace a{floor.get()}, b{wall.get()};
    for (const double radius : {2., 4., 8.}) {
        options.radius = radius;
        const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
        ASSERT_EQ(fillets.size(), 1u);
        for (const int side : {0, 1}) {
            const FilletContact& contact = fillets[0].contacts[side].at(0);
            // Describes the shared edge as it lies on the side: a share from 0 to 1 is spread over
            // the contact line's range and gives the u and v there.
            const Joint joint = jointOn(*contact.surface, [&](double share, double* uv) {
                double P[4];
                zq_eval_bs_0(std::lerp(contact.line->start(), contact.line->end(), share), contact.line.get(),
                             P);
                std::copy_n(P, 2, uv);
            });
            // Compares the fillet's bending with the side's across this joint. The second flag
            // picks the fillet's edge: the start of u for side 0, its end for side 1.
            EXPECT_LT(measureJoint(*fillets[0].surface, {false, side == 1}, joint).curvature, 0.2)
                << radius << ", " << side;
        }
    }
}

TEST(SurfaceFillets, AreRoughWhereTheyAreFartherThanAsked) {
    const double low[] = {0, 0, -10}, high[] = {0, 0, 60};
    constexpr double kPost = 100, kRadius = 5;
    const Surface floor = sheet({-200, -200, 0}, {400, 0, 0}, {0, 400, 0}),
                  post(zq_srf_cyl(low, high, kPost));
    const SideFace a{floor.get()}, b{post.get()};
    FilletOptions options;
    options.radius = kRadius, options.isShownRough = true;
    int rough = 0;
    // Walks the limit from 4 to 11 spans, across the point where a ring of this size begins to
    // fit.
    for (options.mostSpans = 4; options.mostSpans < 12; ++options.mostSpans) {
        const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
        ASSERT_EQ(fillets.size(), 1u);
        const auto away = [](const Point& p) {
            return std::hypot(std::hypot(p[0], p[1]) - kPost - kRadius, p[2] - kRadius) - kRadius;
        };
        const double off = measure(*fillets[0].surface, away, [](bool) { return Vector(); }).off;
        // The flag must agree with a measurement made from outside, in both directions: no fillet
        // within the gap called rough, none beyond it passed as good.
        EXPECT_EQ(fillets[0].isRough, off > options.gap) << options.mostSpans << ": " << off;
        rough += fillets[0].isRough;
    }
    EXPECT_EQ(rough, 5);  // up to eight spans
}

/// The limit is one for surfaces.
TEST(SurfaceFillets, HaveExactContactLinesWithFewSpans) {
    const Surface floor = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0});
    const double low[] = {0, 0, -10}, high[] = {0, 0, 60};
    const Surface post(zq_srf_cyl(low, high, 20));
    FilletOptions options;
    options.radius = 5, options.mostSpans = 1, options.isShownRough = true;
    int lines = 0;
    // Unturned, the ball rolls outside the post and touches the floor at 20 + 5 = 25 from the
    // axis; turned, it rolls inside, at 20 - 5 = 15.
    for (const bool isTurned : {false, true}) {
        const SideFace a{floor.get()}, b{post.get(), nullptr, isTurned};
        for (const SurfaceFillet& fillet : MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options)) {
            // A single span cannot follow a ring within the gap, so the surface is rough. The
            // lines checked next must be exact all the same.
            EXPECT_TRUE(fillet.isRough);
            for (const FilletContact& contact : fillet.contacts[0])
                for (int i = 0; i <= 200; ++i, ++lines) {
                    double uv[3], P[4];
                    const zq_spline& line = *contact.line;
                    zq_eval_bs_0(std::lerp(line.start(), line.end(), i / 200.), &line, uv);
                    // The line holds places on the floor, so its u and v go through the floor
                    // before they can be measured in space.
                    zq_eval_srf_0(uv[0], uv[1], floor.get(), P);
                    EXPECT_NEAR(std::hypot(P[0], P[1]), isTurned ? 15 : 25, options.gap);
                }
        }
    }
    // Makes sure that something was sampled: without fillets or contacts the loops above would
    // check nothing and pass.
    EXPECT_GT(lines, 0);
}

/// Sides in halves that meet on an edge, and a radius that grows until it fits no more.
/// Pipes of one size touch in two places, where four fillets come together and fade out.
TEST(SurfaceFillets, FadeOutWherePipesTouch) {
    // The pipes lie along x and z and have equal radii, so they cross in two ellipses that meet at
    // y = 20 and y = -20. Between these two points run the four fillets, one in each opening
    // between the arms.
    const double R = 20, r = 3, ends[][3] = {{-50, 0, 0}, {50, 0, 0}, {0, 0, -50}, {0, 0, 50}};
    const Surface along(zq_srf_cyl(ends[0], ends[1], R)), up(zq_srf_cyl(ends[2], ends[3], R));
    const SideFace a{along.get()}, b{up.get()};
    FilletOptions options;
    options.radius = r;
    const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
    ASSERT_EQ(fillets.size(), 4u);
    for (const SurfaceFillet& fillet : fillets) {
        const zq_surface& s = *fillet.surface;
        double middle[3];
        zq_eval_srf_0(std::midpoint(s.u.start(), s.u.end()), std::midpoint(s.v.start(), s.v.end()), &s,
                      middle);
        // At y = 0 the ball's centre lies 20 + 3 = 23 from both axes, so the fillet's middle is a
        // little more than 20 out in x as well as in z.
        EXPECT_GT(std::min(std::abs(middle[0]), std::abs(middle[2])), R);
        for (const double v : {s.v.start(), s.v.end()}) {
            double first[3], last[3];
            zq_eval_srf_0(s.u.start(), v, &s, first), zq_eval_srf_0(s.u.end(), v, &s, last);
            // Both edges come together at each end, where the width has gone to nothing, and they
            // do so at one of the two places where the pipes touch.
            EXPECT_LT(distance(Point(first), Point(last)), 0.01);
            EXPECT_NEAR(std::abs(first[1]), R, 0.01);
        }
    }
}

TEST(SurfaceFillets, PassOverPatchesAndVary) {
    const Surface floors[] = {sheet({0, 0, 0}, {50, 0, 0}, {0, 20, 0}),
                              sheet({50, 0, 0}, {50, 0, 0}, {0, 20, 0})},
                  wall = sheet({0, 0, 0}, {0, 0, 40}, {100, 0, 0});
    const SideFace a[] = {{floors[0].get()}, {floors[1].get()}}, b{wall.get()};
    const FaceSide first(a), second({&b, 1});
    FilletOptions options;
    auto fillets = MS_fillet_sides(first, second, options);
    ASSERT_EQ(fillets.size(), 1u);
    // The floor's contact is split where its two sheets meet at x = 50; the wall is one sheet and
    // keeps one line.
    EXPECT_EQ(fillets[0].contacts[0].size(), 2u);
    EXPECT_EQ(fillets[0].contacts[1].size(), 1u);
    EXPECT_LE(fillets[0].surface->v.cvCount(), 6);

    options.law = [](double share) { return 0.5 + 2 * share; };  // 5 to 25, on a floor of 20
    fillets = MS_fillet_sides(first, second, options);
    ASSERT_EQ(fillets.size(), 1u);
    // The law scales the radius of 10, and the floor is used up at 0.5 + 2 * 0.75 = 2, a ball of
    // 20. That is three quarters of the way, and as the fillet starts at x = 100 it stops at x =
    // 25.
    EXPECT_FALSE(fillets[0].isWhole);
    const zq_surface& s = *fillets[0].surface;
    double P[3];
    zq_eval_srf_0(s.u.start(), s.v.start(), &s, P);
    EXPECT_NEAR(P[1], 5, 1e-3);
    zq_eval_srf_0(s.u.start(), s.v.end(), &s, P);
    EXPECT_NEAR(P[1], 20, 1e-3);
    EXPECT_NEAR(P[0], 25, 0.1);  // it runs along the product of both normals
}

/// Where sides end askew, each end lies where the ball that the law has there leaves them.
TEST(SurfaceFillets, VaryFromEndToEnd) {
    const double cases[][2] = {{0, 2}, {1e-6, 2}, {0.1, 2}, {-0.5, 2}, {1, 2}, {0.1, 0}, {-0.3, 0}};
    for (const auto& [slant, least] : cases) {  // 0: it fades out there
        SCOPED_TRACE(testing::Message() << slant << " from " << least);
        // Both sheets are slanted alike, so a ball leaves floor and wall at the same x, which is
        // moved by slant times its radius.
        const Surface floor = sheet({0, 0, 0}, {60, 0, 0}, {40 * slant, 40, 0}),
                      wall = sheet({0, 0, 0}, {40 * slant, 0, 40}, {60, 0, 0});
        const SideFace a{floor.get()}, b{wall.get()};
        FilletOptions options;
        // The factor is applied to a radius of 10, so dividing by 10 makes the ball grow from
        // least to 20.
        options.law = [least = least](double share) { return std::lerp(least, 20, share) / 10; };
        const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
        ASSERT_EQ(fillets.size(), 1u);
        EXPECT_TRUE(fillets[0].isWhole);
        const zq_surface& s = *fillets[0].surface;
        double P[3];
        zq_eval_srf_0(s.u.start(), s.v.start(), &s, P);
        // The fillet starts at the far end, x = 60. With a slant of 1 and a ball of 2 it starts at
        // x = 62, and the ball of 20 at the other end leaves at x = 20.
        EXPECT_NEAR(P[0], 60 + least * slant, 0.005);
        EXPECT_NEAR(P[1], least, 1e-3);
        zq_eval_srf_0(s.u.start(), s.v.end(), &s, P);
        EXPECT_NEAR(P[0], 20 * slant, 1e-3);
        EXPECT_NEAR(P[1], 20, 1e-3);
    }

    // One that gets too narrow before it ends has room for a part alone.
    const Surface floor = sheet({0, 0, 0}, {60, 0, 0}, {0, 40, 0}),
                  wall = sheet({0, 0, 0}, {0, 0, 40}, {60, 0, 0});
    // Pulls in one corner, so the floor is 40 deep at x = 60 and just 10 at x = 0. The ball grows
    // from 1 to 12 towards the narrow end and runs out of floor near 0.95 of the way, at a radius
    // of about 11.5.
    floor->cv(0, 1)[1] = 10;
    const SideFace a{floor.get()}, b{wall.get()};
    FilletOptions options;
    options.law = [](double share) { return 0.1 + 1.1 * share; };  // 1 to 12
    const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
    ASSERT_EQ(fillets.size(), 1u);
    EXPECT_FALSE(fillets[0].isWhole);
}

/// A floor that ends on a slant: the fillet ends along the line from its corner to the wall's.
/// Where that goes on, it ends in the floor's edge alone.
TEST(SurfaceFillets, EndAlongTheirSidesEdges) {
    for (const double beyond : {0., 300.}) {
        const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {30, 50, 0}),
                      wall = sheet({-20 - beyond, 0, 0}, {0, 0, 40}, {120 + 2 * beyond, 0, 0});
        const SideFace a{floor.get()}, b{wall.get()};
        FilletOptions options;
        options.slants[0] = options.slants[1] = true;
        const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
        ASSERT_EQ(fillets.size(), 1u);
        const zq_surface& s = *fillets[0].surface;
        const double ends[] = {s.v.start(), s.v.end()};
        // Least and most are taken over both ends, so the test need not know in which direction
        // the fillet runs.
        double least[2] = {HUGE_VAL, HUGE_VAL}, most[2] = {-HUGE_VAL, -HUGE_VAL}, P[3];
        for (const int side : {0, 1})
            for (const double v : ends) {
                zq_eval_srf_0(side ? s.u.end() : s.u.start(), v, &s, P);
                least[side] = std::min(least[side], P[0]), most[side] = std::max(most[side], P[0]);
            }
        EXPECT_NEAR(least[0], 6, 2e-3);  // 10 of 50 over, so 6 of 30 along
        // The floor's edges both lean by 30 over its depth of 50, so at 10 from the wall the far
        // end is shifted by the same 6, from 100 to 106.
        EXPECT_NEAR(most[0], 106, 2e-3);
        EXPECT_NEAR(most[1], 100, 2e-3);
        const auto measured = measure(
            s, [](const Point& p) { return std::hypot(p[1] - 10, p[2] - 10) - 10; },
            [](bool isFirst) { return isFirst ? Vector(0, 0, 1) : Vector(0, 1, 0); });
        EXPECT_LT(measured.off, 2e-3);
        EXPECT_LT(measured.angle, 0.01);
    }
}

/// The wall goes on in an arc that was drawn as a piece of its own.
TEST(SurfaceFillets, AreNotWholeBeforeABendThatIsNarrower) {
    const double foot[] = {0, 0, 0}, corner[] = {40, 0, 0}, centre[] = {40, 10, 0}, up[] = {0, 0, 1};
    const ZqOwned<zq_spline> line(zq_bs_line_2pt(foot, corner)),
        arc(zq_bs_carc_ang(centre, up, 10, corner, 0, M_PI / 2));
    const Surface floor = sheet({0, 0, 0}, {60, 0, 0}, {0, 50, 0}),
                  flat(zq_srf_extr_bs(line.get(), up, 50, 0, 1)),
                  round(zq_srf_extr_bs(arc.get(), up, 50, 0, 1));
    const SideFace a{floor.get()}, walls[] = {{flat.get(), nullptr, true}, {round.get(), nullptr, true}};
    const FaceSide first({&a, 1}), second(walls);
    // The arc has a radius of 10 about (40, 10) and is seen from inside. A ball of 5 rolls through
    // it to x = 50; those of 12 and 30 do not fit in and stop where the flat part ends, at x = 40.
    for (const auto& [radius, isWhole] : {std::pair(5., true), {12., false}, {30., false}}) {
        SCOPED_TRACE(radius);
        FilletOptions options;
        options.radius = radius;
        const auto made = MS_fillet_sides(first, second, options);
        ASSERT_EQ(made.size(), 1u);
        EXPECT_EQ(made[0].isWhole, isWhole);
        EXPECT_NEAR(zq_box(made[0].surface.get())->max[0], isWhole ? 50 : 40, 2 * options.reach);
    }
}

/// The floor rises to both sides of the only place where the ball touches the wall below its top.
TEST(SurfaceFillets, AreMoreThanOnePlace) {
    const Surface floor(zq_bld_srf_Bez(3, 2, 1, 0)), wall = sheet({0, 0, -20}, {0, 0, 50}, {100, 0, 0});
    // A valley across x: the control heights 4, -4, 4 give z = 0 at x = 50, the lowest line, and 4
    // at both ends.
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 2; ++j) {
            const double place[] = {50. * i, 80. * j, i == 1 ? -4. : 4.};
            std::copy_n(place, 3, floor->cv(i, j));
        }
    const SideFace a{floor.get()}, b{wall.get()};
    // The wall's top is at z = 30. A ball of 29 on the valley's bottom touches it just below that,
    // for a short way to both sides until the floor has risen by about 1. A ball of 30 would have
    // its foot on the top edge itself and nowhere lower, so nothing is left.
    for (const auto& [radius, count] : {std::pair(29., 1u), {30., 0u}}) {
        FilletOptions options;
        options.radius = radius, options.near = {50, 0, 0};
        EXPECT_EQ(MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options).size(), count) << radius;
    }
}

/// Where a wall bends towards the floor, feet move apart faster than the ball grows.
TEST(SurfaceFillets, KeepTheirWidthAtFlatAngles) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    for (const double bend : {0., 10., 20., -10.}) {
        const Surface wall(zq_bld_srf_Bez(3, 1, 2, 0));
        for (int i = 0; i < 2; ++i)
            for (int j = 0; j < 3; ++j) {
                // The wall goes away from the floor, towards negative y, and climbs 18 in 50, so
                // it turns from the floor by a mere 20 degrees or so. The bend lifts or lowers its
                // far edge.
                const double place[] = {100. * (1 - i), -50. * j, 18. * j + (j == 2 ? bend : 0)};
                std::copy_n(place, 3, wall->cv(i, j));
            }
        const SideFace a{floor.get()}, b{wall.get()};
        for (const double width : {10., 40., 80.}) {
            SCOPED_TRACE(testing::Message() << bend << ' ' << width);
            FilletOptions options;
            // Half the width is far from the radius needed at such a flat angle. For the straight
            // wall and a width of 10 the ball must have a radius of about 29, not 5.
            options.radius = width / 2, options.width = width;
            const auto made = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
            ASSERT_EQ(made.size(), 1u);
            const zq_surface& s = *made[0].surface;
            EXPECT_TRUE(made[0].isWhole);
            // The width is the straight distance between both feet, taken at the beginning of the
            // fillet.
            EXPECT_NEAR(distance(nurbs::pointAt(s, s.u.start(), s.v.start()),
                                 nurbs::pointAt(s, s.u.end(), s.v.start())),
                        width, 1e-3);
        }
    }
}

/// A line that moves away from the wall: the ball grows with it.
TEST(SurfaceFillets, GrowAlongAGivenLine) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}),
                  wall = sheet({0, 0, 0}, {0, 0, 25}, {100, 0, 0});
    const SideFace b{wall.get()};
    // The line crosses the floor from y = 5 to y = 35 while x goes from 0 to 100. Against an
    // upright wall the ball's radius is the foot's distance from it, so 5 + 0.3 x.
    const Joint line =
        jointOn(*floor, [](double share, double* uv) { uv[0] = share, uv[1] = 0.1 + 0.6 * share; });
    FilletOptions options;
    options.radius = 2;  // only a start
    const auto fillets = MS_fillet_from_line(line, false, FaceSide({&b, 1}), options);
    ASSERT_EQ(fillets.size(), 1u);
    EXPECT_FALSE(fillets[0].isWhole);  // the wall ends at 25, the line at 35
    const zq_surface& s = *fillets[0].surface;
    // The fillet keeps the line's share as its parameter. The ball reaches the wall's top when 5 +
    // 30 * share = 25, so at two thirds.
    EXPECT_NEAR(s.v.end(), 20. / 30, 1e-6);
    const auto measured = measure(
        s,
        [](const Point& p) {
            const double r =
                5 + 0.3 * p[0];  // sections lie across the chord of both feet, which have the same x
            return std::hypot(p[1] - r, p[2] - r) - r;
        },
        [](bool isFirst) { return isFirst ? Vector(0, 0, 1) : Vector(0, 1, 0); });
    EXPECT_LT(measured.off, 2e-3);
    EXPECT_LT(measured.angle, 0.01);
    ASSERT_EQ(fillets[0].contacts[1].size(), 1u);
}

/// What is next to nothing beside a large ball turns a small one.
TEST(SurfaceFillets, FromALineEndWithTheirSideHoweverSmall) {
    const Surface floor = sheet({0, 0, 0}, {1, 0, 0}, {0, 0.5, 0}),
                  wall = sheet({0, 0, 0}, {0, 0, 0.5}, {0.9, 0, 0});
    const SideFace b{wall.get()};
    const Joint line = jointOn(*floor, [](double share, double* uv) { uv[0] = share, uv[1] = 0.1; });
    // The line lies 0.05 from the wall, so that is the ball's radius; the default options start
    // from one far larger than the whole model.
    const auto fillets = MS_fillet_from_line(line, false, FaceSide({&b, 1}), {});
    ASSERT_EQ(fillets.size(), 1u);
    // The wall ends at x = 0.9, before the floor does, and the fillet must end there exactly. As
    // the ball does not change on the way, one span is enough.
    EXPECT_NEAR(fillets[0].surface->v.end(), 0.9, 1e-6);
    EXPECT_EQ(fillets[0].surface->v.spans, 1);
}

/// Two sheets cross along a line, and touch each other where it ends: towards there the fillet gets narrower ever faster.
TEST(SurfaceFillets, LeaveTheirSidesTangentWhereTheyTaper) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}), bent(zq_bld_srf_Bez(3, 2, 1, 0));
    for (const int i : {0, 1, 2})
        for (const int j : {0, 1}) {
            // Along y = 0 the bent sheet meets the floor. It leaves it at a slope that is 2.2 in
            // the middle and falls to 0 at x = 0 and x = 100, so the sheets are tangent at both
            // ends.
            const double at[] = {50. * i, 50. * j, i == 1 ? 220. * j : 0};
            std::copy_n(at, 3, bent->cv(i, j));
        }
    // Turned to face downwards, so that the ball lies in the wedge between the floor and the bent
    // sheet.
    const SideFace a{floor.get()}, b{bent.get(), nullptr, true};
    FilletOptions options;
    options.radius = 20, options.gap = 0.01, options.angle = qxLinear::toRadians(0.1);
    const auto fillets = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
    ASSERT_EQ(fillets.size(), 1u);
    const zq_surface& s = *fillets[0].surface;
    for (const bool isSecond : {false, true})
        for (int k = 0; k <= 100; ++k) {
            double P[3], Q[3], uv[2];
            Vector normal, its;
            zq_eval2_0normal(isSecond ? s.u.end() : s.u.start(), std::lerp(s.v.start(), s.v.end(), k / 100.),
                             &s, P, normal.data());
            const zq_surface& side = isSecond ? *bent : *floor;
            // Drops the fillet's edge point on to the side to get the side's normal at that very
            // place. One answer is required before its u and v are used.
            ASSERT_EQ(zq_cls_pt_srf(&side, P, uv), 1);
            zq_eval2_0normal(uv[0], uv[1], &side, Q, its.data());
            // The length of the product is the sine, which for a tenth of a degree is as good as
            // the angle itself. A fifth more than asked is allowed for places between those that
            // were checked while fitting.
            EXPECT_LT(cross(normal, its).length(), 1.2 * options.angle) << isSecond << ' ' << k;
        }
}

// A fillet with one end cut to the corner. atStart tells at which end of v that is, so later steps
// know which edge to look at.
struct CutFillet {
    ZqOwned<zq_surface> surface;
    bool atStart = true;
};
/// Fillets cut back to one corner.
std::vector<CutFillet> cutAtCorner(std::span<const SurfaceFillet* const> fillets,
                                   const FilletOptions& options) {
    std::vector<CutFillet> cut;
    std::vector<CornerEnd> ends;
    // Two fillets meet in a mitre, other numbers in a corner of their own. A mitre that is
    // missing, has a wider side or needs a further cut leaves the ends empty, and the caller's
    // check of the count then fails.
    if (fillets.size() != 2)
        ends = MS_corner_ends(fillets);
    else if (const auto mitre = MS_mitre(*fillets[0], *fillets[1], {}, options, true);
             mitre && mitre->wider < 0 && !mitre->needsCut)
        ends.assign(mitre->ends.begin(), mitre->ends.end());
    for (size_t i = 0; i < ends.size(); ++i) {
        const zq_surface& fillet = *fillets[i]->surface;
        // The end away from the corner keeps its place: a straight end at that same parameter on
        // both edges cuts nothing off.
        const double other = ends[i].atStart ? fillet.v.end() : fillet.v.start();
        const FilletEnd rest = FilletEnd::straight(fillet, other, other);
        // The two ends must be given in the order in which v runs, so the corner's line goes first
        // if it lies at the start and last if not.
        cut.push_back({MS_fillet_between(fillet, ends[i].atStart ? ends[i].line : rest,
                                         ends[i].atStart ? rest : ends[i].line, options),
                       ends[i].atStart});
        // One failed cut discards the others too, as a corner with a piece missing cannot be
        // closed.
        if (!cut.back().surface) return {};
    }
    return cut;
}

/// Three edges of a box with three radii: cut back to the corner, the fillets stay where they were and meet in its crossings.
TEST(SurfaceFillets, AreCutWhereTheyMeetInACorner) {
    const double size = 100, radii[] = {8, 12, 16};
    // The faces of a corner at the origin; the fillets lie inside of the box, which is where the normals point.
    const Surface faces[] = {sheet({0, 0, 0}, {0, size, 0}, {0, 0, size}),
                             sheet({0, 0, 0}, {0, 0, size}, {size, 0, 0}),
                             sheet({0, 0, 0}, {size, 0, 0}, {0, size, 0})};
    std::vector<SurfaceFillet> fillets;
    FilletOptions options;
    for (int i = 0; i < 3; ++i) {  // between the faces i and i + 1, round the corner
        const SideFace a{faces[i].get()}, b{faces[(i + 1) % 3].get()};
        options.radius = radii[i];
        auto made = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
        ASSERT_EQ(made.size(), 1u);
        fillets.push_back(std::move(made[0]));
    }
    // Taken after the last push, as the vector may move its fillets while it grows.
    const SurfaceFillet* round[] = {&fillets[0], &fillets[1], &fillets[2]};
    const auto cut = cutAtCorner(round, options);
    ASSERT_EQ(cut.size(), 3u);
    for (int i = 0; i < 3; ++i) {
        const zq_surface& s = *cut[i].surface;
        // Fillet i lies between faces i and i + 1, so it is round in these two axes and runs along
        // the third. For i = 0 it is round in x and y and runs along z.
        const int along = (i + 2) % 3, x = i,
                  y = (i + 1) % 3;  // the edge runs along the axis that both faces hold
        const double r = radii[i];
        const auto measured = measure(
            s, [&](const Point& p) { return std::hypot(p[x] - r, p[y] - r) - r; },
            [&](bool isFirst) { return isFirst ? Vector::axis(x) : Vector::axis(y); });
        EXPECT_LT(measured.off, 2e-3);
        EXPECT_LT(measured.angle, 0.01);
        // Each ends where the neighbour's contact line passes.
        double P[3];
        zq_eval_srf_0(s.u.start(), cut[i].atStart ? s.v.start() : s.v.end(), &s, P);
        // On face i the neighbour is fillet i + 2, whose contact line there lies its own radius
        // away. For i = 0 that is the ball of 16, so this edge ends at z = 16, and the one on face
        // 1 ends at z = 12 by the ball of 12.
        EXPECT_NEAR(P[along], radii[(i + 2) % 3], 1e-3);
        zq_eval_srf_0(s.u.end(), cut[i].atStart ? s.v.start() : s.v.end(), &s, P);
        EXPECT_NEAR(P[along], radii[(i + 1) % 3], 1e-3);
    }
    // Names the edge of each cut fillet that borders the hole in the corner, in the order of the
    // fillets; the joints checked below come in the same order.
    const FilletEdge ends[] = {{*cut[0].surface, cut[0].atStart},
                               {*cut[1].surface, cut[1].atStart},
                               {*cut[2].surface, cut[2].atStart}};
    const CornerPatch corner = MS_corner_between(ends, options);
    ASSERT_TRUE(corner.surface);
    for (int i = 0; i < 3; ++i) {
        EXPECT_LT(corner.joints[i].gap, 2e-3) << i;
        EXPECT_LT(qxLinear::toDegrees(corner.joints[i].angle), 0.02) << i;
        // Beyond closing without a gap and tangent, the patch must not turn back on itself beside
        // any of its three edges.
        EXPECT_FALSE(corner.folded[i]) << i;
    }
}

/// Two edges of a floor: the fillets meet in a mitre that ends on the edge between both walls.
TEST(SurfaceFillets, OfTwoEdgesMeetInAMitre) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0}),
                  walls[] = {sheet({0, 0, 0}, {0, 0, 50}, {100, 0, 0}),
                             sheet({0, 0, 0}, {0, 100, 0}, {0, 0, 50})};
    std::vector<SurfaceFillet> fillets;
    FilletOptions options;
    // The floor comes first both times, so both fillets have their edge on it at the start of u.
    // With equal radii they are mirror images of each other in the plane x = y.
    for (const Surface& wall : walls) {
        const SideFace a{floor.get()}, b{wall.get()};
        auto made = MS_fillet_sides(FaceSide({&a, 1}), FaceSide({&b, 1}), options);
        ASSERT_EQ(made.size(), 1u);
        fillets.push_back(std::move(made[0]));
    }
    const SurfaceFillet* both[] = {&fillets[0], &fillets[1]};
    const auto cut = cutAtCorner(both, options);
    ASSERT_EQ(cut.size(), 2u);
    for (const CutFillet& fillet : cut) {
        const zq_surface& s = *fillet.surface;
        for (int i = 0; i <= 20; ++i) {  // on the plane x = y
            double P[3];
            // Picks the edge that was cut at the corner and follows it from the floor to the wall;
            // it must stay in the mirror plane all the way, not just at its ends.
            zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.),
                          fillet.atStart ? s.v.start() : s.v.end(), &s, P);
            EXPECT_NEAR(P[0], P[1], 2e-3) << i;
        }
    }
}

}  // namespace
