/*
 * Builds rolled edges, walls, fillets and tubes along the edges of simple surfaces and checks them
 * against shapes known by formula, such as cylinders, cones and a torus. A test makes a surface,
 * takes one of its edges as a joint, hands that to the builder with laws for radius, angle or
 * length, and samples the result. In the sheets made this way u leads away from the edge and v
 * runs along it, which the sampling and the choice of edges rely on. Where two sheets meet, the
 * gap and angle between them are measured as well, and some cases must yield no surface.
 */
#include "shapes/fillets/flanges.h"
#include "shapes/fillets/tubes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/joints/edge_parts.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Surface = ZqOwned<zq_surface>;
using Curve = ZqOwned<zq_spline>;
constexpr double pi = std::numbers::pi;

// A flat patch with corner at u = v = 0 and the two vectors as its sides. Its normal goes along u
// x v, which decides to which side a roll or wall turns.
Surface sheet(const Point& corner, const Vector& u, const Vector& v) {
    Surface s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    s->u.knots = s->v.knots = {0, 1};
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            for (int c = 0; c < 3; ++c) s->cv(i, j)[c] = corner[c] + i * u[c] + j * v[c];
    return s;
}

// The largest distance over a grid that includes the borders. awayOf may be signed, as the
// absolute value is taken here. The grid is finer in v, the direction along the edge.
template <class AwayOf>
double worst(const zq_surface& s, const AwayOf& awayOf) {
    double most = 0;
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 100; ++j) {
            double P[3];
            zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.),
                          std::lerp(s.v.start(), s.v.end(), j / 100.), &s, P);
            most = std::max(most, std::abs(awayOf(Point(P))));
        }
    return most;
}

TEST(RolledEdges, TurnWithTheirRadiusAndGoOnStraight) {
    const Surface panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0});
    // The first flag picks an edge that runs along u, the second its far end in v. On the rolls
    // and sheets below, {false, false} is thus the edge at the start of u, and {false, true} the
    // one at its end.
    const Joint edge = jointOnEdge(*panel, {true, true});  // y = 50
    for (const double turn : {pi / 2, 1.9 * pi}) {
        const RolledEdge rolled =
            MS_roll_edge(edge, MS_even_law(4), MS_even_law(turn), MS_even_law(12), false, {}, {});
        ASSERT_TRUE(rolled.roll && rolled.sheet) << turn;
        // The panel lies in z = 0 and ends at y = 50, so a roll of radius 4 that leaves it
        // smoothly and turns down has its axis at y = 50, z = -4.
        EXPECT_LT(worst(*rolled.roll, [](const Point& p) { return std::hypot(p[1] - 50, p[2] + 4) - 4; }),
                  1e-3);
        EXPECT_LT(measureJoint(*rolled.roll, {false, false}, edge).angle, 3.4e-4);
        EXPECT_LT(measureJoint(*rolled.sheet, {false, false}, jointOnEdge(*rolled.roll, {false, true})).angle,
                  2e-3);
        // A straight edge with even laws needs hardly any control points along it; more would mean
        // that the fit splits without need.
        EXPECT_LE(rolled.roll->v.cvCount(), 6);
    }
    // A sheet that is to hang straight down.
    const RolledEdge hanging = MS_roll_edge(edge, MS_even_law(4), MS_even_law(0), MS_even_law(12), false,
                                            MS_even_direction({0, 0, -1}), {});
    ASSERT_TRUE(hanging.sheet);
    double P[3];
    // The direction sets the turn here, though its law says 0. A quarter turn ends at y = 54, z =
    // -4, and 12 further down is z = -16.
    zq_eval_srf_0(1, 0.5, hanging.sheet.get(), P);
    EXPECT_NEAR(P[1], 54, 1e-3);
    EXPECT_NEAR(P[2], -16, 1e-3);
}

/// Reflections run on into the roll, and from there into the sheet.
TEST(RolledEdges, RunOnInCurvature) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 80};
    const Surface cylinder(zq_srf_cyl(foot, top, 60));
    // Keeps the first fifth of the way round, so that the edges used are open arcs with a bend of
    // their own.
    const Surface side(MS_trim_to_edge_range(cylinder.get(), {true, false}, cylinder->u.start(),
                                             std::lerp(cylinder->u.start(), cylinder->u.end(), 0.2)));
    ASSERT_TRUE(side);
    for (const SurfaceEdge edge : {SurfaceEdge{false, true}, SurfaceEdge{true, true}})
        for (const bool isTurned : {false, true})
            for (const double turn : {0.6, pi / 2, pi}) {
                const Joint ground = jointOnEdge(*side, edge);
                const RolledEdge rolled = MS_roll_edge(ground, MS_even_law(4), MS_even_law(turn),
                                                       MS_even_law(12), isTurned, {}, {}, {true, 0.7});
                ASSERT_TRUE(rolled.roll && rolled.sheet) << turn;
                // The first joint is where the roll leaves the ground, the last where the sheet
                // leaves the roll. Both are held to a limit on curvature as well as on angle.
                const JointDeviation first = measureJoint(*rolled.roll, {false, false}, ground),
                                     last = measureJoint(*rolled.sheet, {false, false},
                                                         jointOnEdge(*rolled.roll, {false, true}));
                EXPECT_LT(first.angle, 3.4e-4) << turn;
                EXPECT_LT(last.angle, 2e-3) << turn;
                EXPECT_LT(std::max(first.curvature, last.curvature), 0.03) << turn;
            }
    // With these last settings a turn of 4, which is more than half a turn, gives no roll. Without
    // them even 1.9 pi does, as the test above shows.
    EXPECT_FALSE(MS_roll_edge(jointOnEdge(*side, {}), MS_even_law(4), MS_even_law(4), MS_even_law(12), false,
                              {}, {}, {true, 0.7})
                     .roll);
}

TEST(Walls, AlongACircleAreCones) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 30};
    const Surface drum(zq_srf_cyl(foot, top, 20));
    const Joint rim = jointOnEdge(*drum, {true, true});
    WallTask task;
    task.pull = MS_even_direction({0, 0, 1}), task.angle = MS_even_law(pi / 6), task.length = MS_even_law(10);
    FlangeOptions options;
    options.isClosed = true;
    Surface wall = MS_wall(rim, task, options).surface;
    ASSERT_TRUE(wall);
    // Signed distance from the cone that leaves the rim at radius 20 and height 30, leaning out by
    // 30 degrees. A wall of length 10 ends at radius 25 and height 38.66, where 5 * 0.866 - 8.66 *
    // 0.5 is 0.
    const auto cone = [](const Point& p) {
        return (std::hypot(p[0], p[1]) - 20) * std::cos(pi / 6) - (p[2] - 30) * std::sin(pi / 6);
    };
    EXPECT_LT(worst(*wall, cone), 1e-3);
    EXPECT_LE(wall->v.cvCount(), 40);

    const Surface lid = sheet({-100, -100, 45}, {200, 0, 0}, {0, 200, 0});
    // The task points to target, which is made from face, so both have to outlive the calls to
    // MS_wall.
    const SideFace face{lid.get()};
    const FaceSide target({&face, 1});
    task.target = &target;
    wall = MS_wall(rim, task, options).surface;
    ASSERT_TRUE(wall);
    EXPECT_LT(worst(*wall, cone), 1e-3);
    double P[3];
    zq_eval_srf_0(1, 0.3, wall.get(), P);
    // The wall goes on to the lid, 15 above the rim, although a length of 10 would take it up by
    // only 8.66.
    EXPECT_NEAR(P[2], 45, 1e-3);
    task.pull = MS_even_direction({0, 0, -1});  // away from the lid
    EXPECT_FALSE(MS_wall(rim, task, options).surface);
}

/// The strip above a curve in space.
Surface strip(std::initializer_list<std::array<double, 3>> points) {
    const int degree = static_cast<int>(points.size()) - 1;
    Surface s(zq_bld_srf(3, degree, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Knots for a single Bézier span: four points make degree 3 and the knots 0, 0, 0, 1, 1, 1.
    s->u.knots.assign(degree, 0.), s->u.knots.insert(s->u.knots.end(), degree, 1.), s->v.knots = {0, 1};
    int i = 0;
    for (const auto& point : points) {
        for (const int j : {0, 1}) std::copy_n(point.data(), 3, s->cv(i, j)), s->cv(i, j)[2] += j;
        ++i;
    }
    return s;
}

/// The same above a closed cubic with one control point in each corner of a rectangle, and one on either side of it.
Surface stripAbove(double halfWidth, double halfHeight, double corner) {
    constexpr int kSpans = 12;
    Surface s(zq_bld_srf(3, 3, 1, kSpans, 1, 0, ZQ_FORM_PERIODIC, ZQ_FORM_OPEN));
    s->u.knots.resize(kSpans + 5), s->v.knots = {0, 1};
    std::iota(s->u.knots.begin(), s->u.knots.end(), -2.);
    const Vector sides[] = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}};
    // Three control points to a corner: before it, on it and after it. With 24, 6.5 and 3 the
    // first are (24, 3.5), (24, 6.5) and (21, 6.5). Of the 15 points the last three repeat the
    // first three, as i / 3 % 4 comes round again, and that closes the curve.
    for (int i = 0; i < s->u.cvCount(); ++i) {
        const Vector &to = sides[i / 3 % 4], &on = sides[(i / 3 + 1) % 4];
        const Vector at(halfWidth * (to[0] + on[0]), halfHeight * (to[1] + on[1]), 0),
            place = at + (i % 3 == 0   ? -corner * on
                          : i % 3 == 2 ? -corner * to
                                       : Vector());
        for (const int j : {0, 1}) std::copy_n(place.data(), 3, s->cv(i, j)), s->cv(i, j)[2] += j;
    }
    return s;
}

/// The range of the angle between the wall and the z axis, in degrees.
std::pair<double, double> draftsOf(const zq_surface& wall) {
    // Begins the wrong way round, so that the first sample replaces both ends.
    std::pair range{90., 0.};
    for (int i = 0; i <= 10; ++i)
        for (int j = 0; j <= 1000; ++j) {
            double P[3], N[3];
            zq_eval2_0normal(std::lerp(wall.u.start(), wall.u.end(), i / 10.),
                             std::lerp(wall.v.start(), wall.v.end(), j / 1000.), &wall, P, N);
            // The normal of an upright wall is level, so its z component is the sine of the wall's
            // lean. The absolute value makes leaning in and out look the same, so a draft of -10
            // is also read as 10.
            const double draft = std::asin(std::abs(N[2])) * 180 / pi;
            range = {std::min(range.first, draft), std::max(range.second, draft)};
        }
    return range;
}

/// Also where the rail rises and turns. Neighbours share their ends all the way up, and nothing bends away to get there.
TEST(Walls, KeepTheirDraftUpToTheCorner) {
    const Surface sides[] = {strip({{0, 0, 0}, {30, -10, 0}, {70, -10, 10}, {100, 0, 0}}),
                             strip({{100, 0, 0}, {110, 20, 5}, {110, 40, 5}, {100, 60, 0}})};
    for (const double angle : {10., -10.}) {
        WallTask task;
        // The pull has length 2 on purpose or not, the draft must come out the same, as it depends
        // on the direction.
        task.pull = MS_even_direction({0, 0, 2}), task.angle = MS_even_law(angle * pi / 180);
        task.lean = WallTask::Lean::Draft, task.length = MS_even_law(20);
        FlangeOptions options;
        options.angle = 1e-3;
        // Both walls go into one call, since they have to agree on the edge they share above (100,
        // 0, 0).
        const WallSide walls[] = {{jointOnEdge(*sides[0], {true, false}), task, options},
                                  {jointOnEdge(*sides[1], {true, false}), task, options}};
        const std::vector<SheetAlong> made = MS_walls(walls, false);
        ASSERT_TRUE(made[0].surface && made[1].surface);
        for (const SheetAlong& wall : made) {
            const auto [least, most] = draftsOf(*wall.surface);
            EXPECT_NEAR(least, 10, 0.06);
            EXPECT_NEAR(most, 10, 0.06);
        }
        for (int i = 0; i <= 20; ++i) {
            double P[3], Q[3];
            // The first wall ends in v where the second begins, and at the same u both must be at
            // the same place, from the rail to the top.
            zq_eval_srf_0(i / 20., made[0].surface->v.end(), made[0].surface.get(), P);
            zq_eval_srf_0(i / 20., made[1].surface->v.start(), made[1].surface.get(), Q);
            EXPECT_LT(distance(Point(P), Point(Q)), 1e-6);
        }
    }
}

/// How the surface leaves another one along its first edge.
JointDeviation leaving(const zq_surface& s, const zq_surface& ground) {
    JointDeviation most;
    // Stops short of the end of v, as the sheets measured here are closed and would give the first
    // place again.
    for (int i = 0; i < 400; ++i) {
        Point foot, place;
        Vector normal, up;
        double uv[2];
        zq_eval2_0normal(s.u.start(), std::lerp(s.v.start(), s.v.end(), i / 400.), &s, foot.data(),
                         normal.data());
        zq_cls_pt_srf(&ground, foot.data(), uv);
        zq_eval2_0normal(uv[0], uv[1], &ground, place.data(), up.data());
        most.gap = std::max(most.gap, distance(foot, place));
        // The sine taken from the cross product doesn't depend on which way either normal points,
        // so sheets facing opposite ways still count as tangent.
        most.angle = std::max(most.angle, std::asin(cross(normal, up).length()));
    }
    return most;
}

/// As people draw them: a cubic with three control points at each corner, which all but stops there. Sheets round them keep to their line,
/// and take no more spans than usual.
TEST(Openings, WithRoundCornersHaveWallsAndRolledEdges) {
    struct Opening {
        double width, height, corner, length, radius;
    };
    for (const Opening& its : {Opening{24, 6.5, 3, 3, 0.1},
                               {26, 6.5, 3, 5, 0.4},
                               {8, 6, 4, 2, 0.2},
                               {8, 6, 1.5, 2, 0.4},
                               {200, 120, 30, 5, 1}}) {
        SCOPED_TRACE(testing::Message() << its.width << " " << its.corner << " " << its.radius);
        const Surface edge = stripAbove(its.width, its.height, its.corner);
        const Joint line = jointOnEdge(*edge, {true, false});
        FlangeOptions options{.gap = 0.01, .angle = 1.7e-3, .mostSpans = 100, .isClosed = true};
        WallTask task;
        // The strip stands above its curve, so a wall pulled down goes on from it in its own
        // plane.
        task.pull = MS_even_direction({0, 0, -1}), task.length = MS_even_law(its.length);
        const Surface wall = MS_wall(line, task, options).surface;
        ASSERT_TRUE(wall);
        EXPECT_LT(leaving(*wall, *edge).gap, options.gap);

        const RolledEdge rolled = MS_roll_edge(line, MS_even_law(its.radius), MS_even_law(pi / 2),
                                               MS_even_law(its.length), true, {}, options);
        ASSERT_TRUE(rolled.roll && rolled.sheet);
        const JointDeviation first = leaving(*rolled.roll, *edge),
                             last = measureJoint(*rolled.sheet, {false, false},
                                                 jointOnEdge(*rolled.roll, {false, true}));
        EXPECT_LT(first.gap, options.gap);
        // Far stricter than the gap to the drawn edge: the roll may leave that by the tolerance,
        // but the sheet has to start exactly where the roll ends.
        EXPECT_LT(last.gap, 1e-6);
        EXPECT_LT(first.angle, options.angle);
        EXPECT_LT(last.angle, options.angle);
    }
}

/// Two panels with a gap between them: both fillets stand by the same wall, the second one further off.
TEST(Walls, KeepPanelsApart) {
    const Surface panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}),
                  other = sheet({0, 53.5, 0}, {100, 0, 0}, {0, 50, 0});
    const Joint edge = jointOnEdge(*panel, {true, true});
    WallTask task;
    task.isTurned = true, task.length = MS_even_law(30);  // down from the edge
    const Surface wall = MS_wall(edge, task, {}).surface;
    ASSERT_TRUE(wall);
    double P[3], N[3];
    zq_eval2_0normal(0.5, 0.5, wall.get(), P, N);
    // Tells whether the wall's normal points away from the first panel. The second panel lies on
    // the other side of the wall, so its fillet takes the opposite flag.
    const bool isTurned = N[1] > 0;  // the first panel lies at y < 50
    const SideFace a{panel.get(), nullptr, true}, b{other.get(), nullptr, true};
    FilletOptions options;
    options.radius = 4;
    // The distances 0 and 3.5 put the flanges at y = 50 and y = 53.5. With radius 4 the fillets'
    // axes are then at y = 46 and y = 57.5, both at z = -4 under the panels.
    const auto first = MS_fillet_wall(FaceSide({&a, 1}), *wall, isTurned, 0, MS_even_law(10), options),
               second = MS_fillet_wall(FaceSide({&b, 1}), *wall, !isTurned, 3.5, MS_even_law(10), options);
    ASSERT_TRUE(first && first->flange && second && second->flange);
    EXPECT_LT(
        worst(*first->fillet.surface, [](const Point& p) { return std::hypot(p[1] - 46, p[2] + 4) - 4; }),
        1e-3);
    EXPECT_LT(
        worst(*second->fillet.surface, [](const Point& p) { return std::hypot(p[1] - 57.5, p[2] + 4) - 4; }),
        1e-3);
    EXPECT_LT(worst(*first->flange, [](const Point& p) { return p[1] - 50; }), 1e-4);
    EXPECT_LT(worst(*second->flange, [](const Point& p) { return p[1] - 53.5; }), 1e-4);
}

// Gives back null where no tube could be made, which the test of bends relies on.
static Surface tubeBeside(const Joint& line, double radius, const TubeSection& section) {
    const TubeSide side{line, MS_even_law(radius), {}};
    return std::move(MS_offset_tubes({&side, 1}, false, section)[0].surface);
}

TEST(OffsetTubes, LieBesideTheirEdge) {
    const Surface panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0});
    const Surface tube = tubeBeside(jointOnEdge(*panel, {true, true}), 3, {.aside = 1, .above = -0.5});
    ASSERT_TRUE(tube);
    // aside and above count in radii: 1 and -0.5 with radius 3 move the middle from the edge at
    // (50, 0) to y = 53, z = -1.5.
    EXPECT_LT(worst(*tube, [](const Point& p) { return std::hypot(p[1] - 53, p[2] + 1.5) - 3; }), 1e-3);
}

/// Lines on a panel that bend most where they begin, and evenly.
TEST(OffsetTubes, FitIntoBendsHoweverTheyWereDrawn) {
    // The first curve bends with a radius of about 9.6 where it begins. The other is an arc of
    // radius 20 about the z axis, as 16 * 16 + 12 * 12 = 400; round it a tube of radius 19 fits,
    // while one of 21 would reach past the axis.
    constexpr double kRadius = 20;
    const Curve bent(shapes_test::bezier({{0, 0, 0}, {5, 3, 0}, {20, 10, 5}, {100, 0, 0}})),
        even(shapes_test::arc({-16, 12, 0}, {0, kRadius, 0}, {16, 12, 0}));
    const struct {
        const Curve& edge;
        double radius, aside, above;
        bool fits;
    } rows[] = {{bent, 4, 0, 1, true},  {bent, 6, 0, 1, false},  {bent, 8, 0, 1, false},
                {bent, 6, -1, 0, true}, {bent, 8, -1, 0, false}, {bent, 8, 1, 1, false},
                {even, 19, 0, 0, true}, {even, 21, 0, 0, false}};
    for (const auto& row : rows)
        for (const bool isReversed : {false, true}) {
            // Works on a copy, because several rows share the curve and reversing changes it in
            // place.
            Curve edge(zq_bs_copy(row.edge.get()));
            if (isReversed) zq_bs_rev_dir(edge.get());
            const Surface panel(zq_srf_extr_bs(edge.get(), Vector(0, -1, 0).data(), 60, 0, 1));
            const Joint line = jointOnEdge(*panel, {true, false});
            // Reversing the edge turns the panel's normal over. The sign makes above mean +z
            // either way, so that both directions must give the same answer.
            const double up = line.at(0.5, JointOrder::Tangent)->normal[2] > 0 ? 1 : -1;
            const Surface tube = tubeBeside(line, row.radius, {.aside = row.aside, .above = up * row.above});
            EXPECT_EQ(tube != nullptr, row.fits)
                << row.radius << ' ' << row.aside << ' ' << row.above << ' ' << isReversed;
            // Goes on with tubes round the even arc, whose surface is a torus; the null check
            // comes first, since the tube is used below.
            if (!tube || &row.edge != &even) continue;
            const auto offTorus = [&](const Point& p) {
                return std::hypot(std::hypot(p[0], p[1]) - kRadius, p[2]) - row.radius;
            };
            EXPECT_LT(worst(*tube, offTorus), 0.01);
        }
}

}  // namespace
