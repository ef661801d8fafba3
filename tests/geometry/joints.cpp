/*
 * Each test builds two surfaces, describes a curve on one of them as a Joint, and has the other
 * surface's edge moved onto that curve. measureJoint tells how far the two are apart in gap,
 * angle, curvature and its change, while alignEdges alters the surface in place and reports what
 * is left. What has to be compared with the old state is therefore copied or measured before the
 * alignment runs. Fixtures built from formulas give starting errors that are known or checked
 * first, so that reaching a tolerance means something.
 */
#include "shapes/joints/joints.h"

#include <numbers>

#include "../nurbs/surface_fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/surfaces/primitives.h"

namespace {

// Filled by position in the table of the first test, so the order of the fields matters there.
struct Case {
    const char* name;
    bool rational, closed, reversed;
    bool inside;              ///< the neighbour is met on a curve across it, as at a trim edge
    bool doubleKnot = false;  ///< the neighbour has one
};

/// A gently waved sheet, or a waved pipe; x runs along it from 0 to 1, y across.
void place(double x, double y, double wave, bool closed, double* cv) {
    // On a closed pipe x drops out of the wave, since sin(5x) differs at 0 and 1 and would tear
    // the pipe open where it closes. The term in y squared adds bending across the edge.
    const double height = wave * std::sin(5 * x * (closed ? 0 : 1) + 0.3 * y) + 0.02 * y * y;
    const double angle = 2 * std::numbers::pi * x;
    // The pipe has a radius of 4 plus the wave. The open sheet is sheared only where y is
    // positive: at y = 8 it starts at x = 2.4, while a neighbour with negative y runs straight
    // back.
    if (closed)
        cv[0] = (4 + height) * std::cos(angle), cv[1] = (4 + height) * std::sin(angle), cv[2] = y;
    else
        cv[0] = 10 * x + 0.3 * std::max(y, 0.0), cv[1] = y, cv[2] = height;
}

// The given edge lies at `from` and the opposite side at `to`, whichever of the four sides the
// edge is. This lets the tests run the same shape through each side. `a` is the direction along
// the edge and `b` the one across it.
Surface sheet(const Case& c, SurfaceEdge edge, double from, double to, double wave, bool reversed,
              bool doubleKnot = false) {
    const Kind along{3, 3, c.rational, c.closed ? Kind::Periodic : Kind::Clamped},
        across{4, 3, c.rational, Kind::Clamped};
    Surface s = edge.constantV ? makeSurface(along, across, 4, 4) : makeSurface(across, along, 4, 4);
    auto& a = edge.constantV ? s->u : s->v;
    // The knot has to be doubled before the control points are placed, because their places come
    // from averages of the knots.
    if (doubleKnot) a.knots[a.degree] = a.knots[a.degree + 1];
    const auto& b = edge.constantV ? s->v : s->u;
    // Averages as many neighbouring knots as the degree and scales the result to the range from
    // start to end. In a clamped direction the first control point gets 0 and the last gets 1.
    const auto middle = [](const zq_surface::Direction& d, int i) {
        double sum = 0;
        for (int k = 0; k < d.degree; ++k) sum += d.knots[i + k];
        return (sum / d.degree - d.start()) / (d.end() - d.start());
    };
    for (int i = 0; i < a.cvCount(); ++i)
        for (int j = 0; j < b.cvCount(); ++j) {
            double* cv = edge.constantV ? s->cv(i, j) : s->cv(j, i);
            // At an end edge y is turned round, so the last row gets y = 0 and with it the value
            // `from`.
            const double x = middle(a, i), y = edge.atEnd ? 1 - middle(b, j) : middle(b, j);
            place(reversed ? 1 - x : x, from + (to - from) * y, wave, c.closed, cv);
            // The weights stay between 0.8 and 1.2, hence positive, and repeat with x, so that a
            // closed surface also closes in its weights.
            const double w = c.rational ? 1 + 0.2 * std::sin(2 * std::numbers::pi * x + j) : 1;
            // Rational control points hold their coordinates multiplied by the weight, so the
            // place has to be scaled by w as well as w stored.
            for (int k = 0; k < 3; ++k) cv[k] *= w;
            if (c.rational) cv[3] = w;
        }
    return s;
}

// Wraps a single task for alignEdges, which takes a list of them, and changes `surface` in place.
JointAlignment alignEdge(zq_surface& surface, SurfaceEdge edge, const Joint& joint, JointOrder order,
                         const JointDeviation& tolerances, int maxSpans = 64,
                         const JointManner& manner = {}) {
    const JointTask task{edge, joint, order, manner};
    return alignEdges(surface, {&task, 1}, tolerances, maxSpans);
}

}  // namespace

TEST(EdgeAlignment, MeetsTheNeighbourAndMovesNoOtherRows) {
    const JointDeviation tolerances{1e-4, 1e-4, 1e-2};
    for (const Case& c :
         {Case{"plain", false, false, false, false}, Case{"rational", true, false, false, false},
          Case{"reversed", false, false, true, false}, Case{"closed", false, true, false, false},
          Case{"trimmed", true, false, true, true}, Case{"double knot", false, false, false, false, true}})
        for (int number = 0; number < 12; ++number) {
            // The number packs three choices: its lowest bit picks the direction, the next one the
            // end, and the quotient by 4 the order. So 7 is the end edge at constant v with order
            // 1.
            const SurfaceEdge edge{number % 2 == 1, number / 2 % 2 == 1};
            const auto order = static_cast<JointOrder>(number / 4);
            SCOPED_TRACE(testing::Message() << c.name << ", edge " << number % 4 << ", order " << number / 4);
            const Surface other = sheet(c, {true, true}, 0, -8, 0.3, false, c.doubleKnot);
            const Surface before = sheet(c, edge, 0.2, 8, -0.2, c.reversed);
            const Surface after(zq_copy(before.get()));
            // The function turns a share from 0 to 1 along the edge into parameters of the
            // neighbour. With a reversed own surface the share runs backwards in u, so that equal
            // shares still mean places opposite each other.
            const Joint neighbour = jointOn(*other, [&](double share, double* uv) {
                const auto &u = other->u, &v = other->v;
                uv[0] = u.start() + (u.end() - u.start()) * (c.reversed ? 1 - share : share);
                // The inner curve wanders between 10 and 12 percent of the way in from the end, so
                // it follows no line of constant v.
                uv[1] =
                    c.inside ? v.end() - (v.end() - v.start()) * (0.1 + 0.02 * std::sin(3 * share)) : v.end();
            });
            const JointDeviation first = measureJoint(*before, edge, neighbour);
            // The surfaces have to start clearly apart, or reaching the tolerances would prove
            // nothing.
            EXPECT_GT(first.gap, 0.1);
            EXPECT_GT(first.angle, 0.01);
            const JointAlignment result = alignEdge(*after, edge, neighbour, order, tolerances);
            EXPECT_TRUE(result.reached)
                << result.left.gap << " " << result.left.angle << " " << result.left.curvature;

            // The same knots in the old surface make the rows comparable.
            const auto& knots = (edge.constantV ? after->u : after->v).knots;
            // Knot insertion keeps the shape, so afterwards any difference between control points
            // comes from the alignment itself. The loop reads the knots of `after` while it
            // changes `before`, which keeps the iteration valid.
            for (const double t : knots)
                zq_srf_add_kn(t, static_cast<int>(std::ranges::count(knots, t)), edge.constantV ? 0 : 1,
                              before.get(), 1e-9);
            // Without equal counts the indices below would pair unrelated control points or run
            // past the end, so the test stops here.
            ASSERT_EQ(before->cvs.size(), after->cvs.size());
            const int rows = (edge.constantV ? after->v : after->u).cvCount();
            double moved = 0;
            for (int j = 0; j < after->v.cvCount(); ++j)
                for (int i = 0; i < after->u.cvCount(); ++i) {
                    const int row = edge.constantV ? j : i;
                    // Rows are counted from the edge. Order n may move the rows 0 to n and nothing
                    // further in: with 7 rows, an end edge and order 1, these are rows 6 and 5.
                    if ((edge.atEnd ? rows - 1 - row : row) <= number / 4) continue;
                    // The whole stride is compared, so a changed weight counts as movement too.
                    for (int k = 0; k < after->stride(); ++k)
                        moved = std::max(moved, std::abs(after->cv(i, j)[k] - before->cv(i, j)[k]));
                }
            EXPECT_LT(moved, 1e-9);
        }
}

TEST(EdgeAlignment, TellsWhatItCannotReach) {
    const Case c{"", false, false, false, false};
    const Surface other = sheet(c, {true, true}, 0, -8, 0.3, false),
                  own = sheet(c, {true, false}, 0.2, 8, -0.2, false);
    const Joint neighbour = jointOn(*other, [&](double share, double* uv) {
        uv[0] = other->u.start() + (other->u.end() - other->u.start()) * share, uv[1] = other->v.end();
    });
    // The tolerances lie below what rounding allows, and the limit on spans is the number the edge
    // already has, so no knots can be added to get closer.
    const JointAlignment result =
        alignEdge(*own, {true, false}, neighbour, JointOrder::Curvature, {1e-15, 1e-15, 1e-15}, own->u.spans);
    EXPECT_FALSE(result.reached);
    // What is reported has to describe the surface as it was left, down to the last bit, and not
    // some earlier attempt.
    EXPECT_EQ(result.left.gap, measureJoint(*own, {true, false}, neighbour).gap);
}

TEST(EdgeAlignment, AFlatPieceBendsWithFewControlPoints) {
    const Case c{"", false, false, false, false};
    const Surface other = sheet(c, {true, true}, 0, -8, 0.1, false);
    const Joint neighbour = jointOn(*other, [&](double share, double* uv) {
        uv[0] = std::lerp(other->u.start(), other->u.end(), share);
        uv[1] = other->v.end();
    });
    const double corner[] = {0, 0, 0}, along[] = {10, 0, 0};
    // The second one is a wall that leans over the neighbour. It opens, and doesn't fold down onto it.
    for (const double y : {8.0, -1.0}) {
        const double across[] = {0, y, 5};
        const Surface own(zq_srf_pln(corner, along, across));
        // The neighbour runs on towards positive y. The first piece rises from there by about 0.56
        // radians, atan(5/8), whereas the wall with y = -1 stands at about 1.77, beyond a right
        // angle.
        EXPECT_EQ(measureJoint(*own, {true, false}, neighbour).angle > 1.5, y < 0);
        // The orders build on each other: each run starts from the surface that the run before it
        // has left.
        for (const JointOrder order : {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature})
            EXPECT_TRUE(alignEdge(*own, {true, false}, neighbour, order, {1e-3, 1e-3, 0.1}).reached);
        // The second row must lie on the far side of the edge from the neighbour. A wall folded
        // down onto it would meet the same tangent plane with a negative y here.
        EXPECT_GT(own->cv(1, 1)[1], 0);
        // At the right angle to the edge at its start, leaning over at its end, and of even length
        const double leans[] = {0, 0.4};
        JointManner manner;
        manner.leans = leans, manner.evenLengths = true;
        EXPECT_TRUE(
            alignEdge(*own, {true, false}, neighbour, JointOrder::Tangent, {1e-3, 1e-3, 0}, 64, manner)
                .reached);
        for (const int end : {0, 1}) {
            double p[3], u[3], v[3];
            zq_eval2_1(end ? own->u.end() : own->u.start(), own->v.start(), own.get(), p, u, v);
            const double dot = u[0] * v[0] + u[1] * v[1] + u[2] * v[2];
            // A lean is measured from the right angle to the edge, so the cosine between the two
            // derivatives is the sine of the lean: 0 at the start and about 0.389 for 0.4 at the
            // end.
            EXPECT_NEAR(std::abs(dot) / (std::hypot(u[0], u[1], u[2]) * std::hypot(v[0], v[1], v[2])),
                        std::sin(leans[end]), 1e-3);
        }
        EXPECT_LE(own->u.spans, 8);
        EXPECT_LE(own->v.cvCount(), 4);
    }
}

TEST(EdgeAlignment, KnotsThatDoNotHelpGoAgain) {
    // A ring can't meet an open edge.
    const Surface ring = sheet({"", false, true, false, false}, {true, false}, 0, 8, 0.1, false),
                  other = sheet({"", false, false, false, false}, {true, true}, 0, -8, 0.1, false);
    const Joint neighbour = jointOn(*other, [&](double share, double* uv) {
        uv[0] = std::lerp(other->u.start(), other->u.end(), share);
        uv[1] = other->v.end();
    });
    const auto result = alignEdge(*ring, {true, false}, neighbour, JointOrder::Position, {1e-3, 0, 0});
    EXPECT_FALSE(result.reached);
    EXPECT_EQ(result.left.gap, measureJoint(*ring, {true, false}, neighbour).gap);
    // The limit would allow 64 spans. Knots tried in vain must not stay behind in the surface.
    EXPECT_LE(ring->u.spans, 8);
}

namespace {

/// Over x from 0 to 100 and y from one value to another: a y^2 / 2 + b y^3 / 6 + c x^2 / 2, raised.
Surface ground(double fromY, double toY, double a, double b, double c, double raised = 0, double slope = 0) {
    Surface s(zq_bld_srf_Bez(3, 3, 3, 0));
    // The blossom of the polynomial gives its control points.
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 4; ++i) {
            // The three arguments of the blossom: control point j takes toY j times and fromY for
            // the rest. From 0 to 100, j = 2 gives 0, 100, 100, and hence a y of 66.7.
            const double y[] = {j > 2 ? toY : fromY, j > 1 ? toY : fromY, j > 0 ? toY : fromY};
            const double x[] = {i > 2 ? 100. : 0., i > 1 ? 100. : 0., i > 0 ? 100. : 0.};
            // The blossom of t squared is the mean of the pairwise products. For 0, 100, 100 it is
            // 3333, the third control value of t squared over that range.
            const auto second = [](const double* t) { return (t[0] * t[1] + t[1] * t[2] + t[2] * t[0]) / 3; };
            double* P = s->cv(i, j);
            P[0] = (x[0] + x[1] + x[2]) / 3, P[1] = (y[0] + y[1] + y[2]) / 3;
            P[2] = a * second(y) / 2 + b * y[0] * y[1] * y[2] / 6 + c * second(x) / 2 + raised + slope * P[1];
        }
    return s;
}

}  // namespace

TEST(Joints, TellWhatIsOff) {
    const double bend = 0.01;
    struct Planted {
        const char* name;
        Surface own;
        JointDeviation off;
    };
    // Each surface differs from the neighbour in one term at y = 0, and -1 marks what isn't
    // checked. Curvature counts as a share: 0.008 against 0.01 is off by 0.2. Its change is
    // divided by the curvature squared, so 2e-5 over 1e-4 is 0.2 too.
    Planted all[] = {
        {"nothing", ground(0, 100, bend, 1e-5, 0), {}},
        {"a gap", ground(0, 100, bend, 1e-5, 0, 0.02), {0.02, 0, 0, 0}},
        {"an angle", ground(0, 100, bend, 1e-5, 0, 0, 0.01), {0, std::atan(0.01), -1, -1}},
        {"curvature", ground(0, 100, 0.8 * bend, 1e-5, 0), {0, 0, 0.2, -1}},
        {"its change", ground(0, 100, bend, 3e-5, 0), {0, 0, 0, 2e-5 / (bend * bend)}},
    };
    const Surface other = ground(-100, 0, bend, 1e-5, 0);
    for (const Planted& planted : all) {
        SCOPED_TRACE(planted.name);
        const JointDeviation found =
            measureJoint(*planted.own, {true, false}, jointOnEdge(*other, {true, true}));
        const auto expectNear = [](double value, double asked) {
            if (asked >= 0) {
                EXPECT_NEAR(value, asked, 0.01 * asked + 1e-9);
            }
        };
        expectNear(found.gap, planted.off.gap);
        expectNear(found.angle, planted.off.angle);
        expectNear(found.curvature, planted.off.curvature);
        expectNear(found.change, planted.off.change);
    }
    // Nearly flat across and bent along: reflections don't show what is a large share of next to nothing.
    const Surface bonnet = ground(-100, 0, 1e-8, 0, 1e-3), half = ground(0, 100, 2e-8, 0, 1e-3);
    // Across the edge one bends twice as much as the other, yet the difference of 1e-8 is only
    // 1e-5 of the bend along it.
    EXPECT_LT(measureJoint(*half, {true, false}, jointOnEdge(*bonnet, {true, true})).curvature, 1e-4);
}

// Ribs between any five places of a plain edge
TEST(Joints, OpenBetweenThePlacesOfAPlainEdge) {
    const Surface plain = ground(0, 100, 0, 0, 0), ribbed = ground(-100, 0, 0, 0, 0);
    for (int k = 1; k < 100; ++k) zq_srf_add_knu(k / 100., 1, ribbed.get(), 1e-9);
    // With 99 knots added there are 103 control points across u, and four of them are raised. Each
    // rib is only 0.04 wide, around 0.11, 0.36, 0.61 and 0.86, so samples at the quarters would
    // miss them all. A cubic reaches two thirds of a lone raised control point, hence 1.5 for a
    // height of 1.
    for (int i = 12; i < ribbed->u.cvCount() - 2; i += 25) ribbed->cv(i, ribbed->v.cvCount() - 1)[2] = 1.5;
    const Joint joint = jointOnEdge(*ribbed, {true, true});
    EXPECT_NEAR(measureJoint(*plain, {true, false}, joint).gap, 1, 0.1);
    const JointTask task{{true, false}, joint, JointOrder::Position};
    // Two spans can't follow the ribs, so the alignment has to admit that it failed.
    EXPECT_FALSE(alignEdges(*plain, {&task, 1}, {1e-3, 0, 0}, 2).reached);
}

// Run on beyond its edge, a surface leaves the ground only with the next higher power of the way.
TEST(Joints, RunOnIntoAnyGround) {
    const double centre[] = {50, -80, -60}, top[] = {50, -80, 200}, corner[] = {0, 5, 30},
                 along[] = {100, 5, 30}, across[] = {0, 80, 45};
    const Surface sphere(zq_srf_sph(centre, 100)), cylinder(zq_srf_cyl(centre, top, 100)),
        free = sheet({"", false, false, false, false}, {true, true}, 0, -8, 0.3, false);
    // Makes a joint along a straight line in the parameters, with its ends given as shares of the
    // u and v ranges.
    const auto on = [](const Surface& s, double u0, double u1, double v0, double v1) {
        return jointOn(*s, [&s = *s, u0, u1, v0, v1](double share, double* uv) {
            uv[0] = std::lerp(s.u.start(), s.u.end(), std::lerp(u0, u1, share));
            uv[1] = std::lerp(s.v.start(), s.v.end(), std::lerp(v0, v1, share));
        });
    };
    struct Ground {
        const char* name;
        const zq_surface* surface;
        Joint joint;
        double scale = 1;
    };
    const Ground grounds[] = {
        {"a circle of a sphere", sphere.get(), on(sphere, 0.15, 0.35, 0.7, 0.7)},
        {"up to a pole", sphere.get(), on(sphere, 0.25, 0.25, 0.6, 1)},
        {"a slanted line on a cylinder", cylinder.get(), on(cylinder, 0.15, 0.35, 0.3, 0.6)},
        {"a trim across a free surface", free.get(), on(free, 0.1, 0.9, 0.5, 0.6), 0.1},
    };
    const JointDeviation tolerances{1e-4, 1e-4, 1e-3, 0.01};
    for (const Ground& ground : grounds)
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change}) {
            SCOPED_TRACE(testing::Message() << ground.name << ", order " << static_cast<int>(order));
            const Surface own(zq_srf_pln(corner, along, across));
            // The free surface is 10 units long and not 100, so the flat piece shrinks with it.
            for (double& x : own->cvs) x *= ground.scale;
            zq_srf_up_mu_mv(own.get(), 5, 5);
            const JointTask task{{true, false}, ground.joint, order};
            const JointAlignment result = alignEdges(*own, {&task, 1}, tolerances);
            EXPECT_TRUE(result.reached);
            EXPECT_LE(own->u.spans, 12);
            // Evaluates the surface at a negative v, beyond its start, and returns the distance
            // from there to the closest point of the ground.
            const auto leaves = [&](double share, double way) {
                double P[3], Q[3], uv[2];
                zq_eval_srf_0(std::lerp(own->u.start(), own->u.end(), share), -way, own.get(), P);
                zq_cls_pt_srf(ground.surface, P, uv);
                zq_eval_srf_0(uv[0], uv[1], ground.surface, Q);
                return std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]);
            };
            // Contact of order n leaves a distance that grows with the power n + 1 of the way. The
            // way is longer for higher orders, because their distance is smaller: 0.02 for power
            // 2, 0.08 for power 4.
            const double power = static_cast<int>(order) + 1, way = 0.01 * std::pow(2, power - 1);
            for (const double share : {0.2, 0.5, 0.7}) {
                const double far = leaves(share, way), near = leaves(share, way / 2);
                // The distance has to stand well above the gap that the tolerance permits, or the
                // ratio below would measure that remainder instead of the power.
                EXPECT_GT(far, 20 * tolerances.gap * ground.scale);
                // Halving the way divides the distance by 2 to the power, so for order 1 it falls
                // to a quarter and the logarithm gives 2.
                EXPECT_NEAR(std::log2(far / near), power, 0.4) << far << " " << near;
            }
            // A joint that is already within the tolerances must be left exactly as it is, so the
            // values are compared without any margin.
            const auto before = own->cvs;
            alignEdges(*own, {&task, 1}, tolerances);
            EXPECT_EQ(own->cvs, before) << "a second run";
        }
}

TEST(Joints, HalvesMeetTheirMirrorImage) {
    // The slope of 0.2 would make a crease at the mirror, and the cubic term would make the
    // curvature change in opposite directions on the two sides. Both have to go at the edge.
    const Surface half = ground(0, 100, 0.01, 1e-5, 0.002, 0, 0.2);
    const JointTask task{
        {true, false}, jointInMirror(*half, {true, false}, {0, 0, 0}, {0, 2, 0}), JointOrder::Change};
    EXPECT_TRUE(alignEdges(*half, {&task, 1}, {1e-6, 1e-6, 1e-4, 1e-3}).reached);
    const Surface image(zq_srf_copy(half.get()));
    // The image is made from the aligned half. These surfaces have no weights, so each control
    // point takes three numbers and the second is y.
    for (int i = 0; i < image->u.cvCount() * image->v.cvCount(); ++i) image->cvs[3 * i + 1] *= -1;
    const JointDeviation left = measureJoint(*half, {true, false}, jointOnEdge(*image, {true, false}));
    EXPECT_LT(left.gap, 1e-9);
    EXPECT_LT(left.angle, 1e-6);
    EXPECT_LT(left.curvature, 1e-4);
    EXPECT_LT(left.change, 1e-3);
}

// What can't be joined stays as it was.
TEST(Joints, RefuseWhatHasNoEdge) {
    const double place[] = {1, 2, 3}, centre[3] = {}, far = std::numeric_limits<double>::quiet_NaN();
    const Surface plain = ground(0, 100, 0, 0, 0), sphere(zq_srf_sph(centre, 10)),
                  spoilt = ground(0, 100, 0, 0, 0), point = ground(0, 100, 0, 0, 0);
    spoilt->cv(1, 1)[2] = far;
    // All control points fall on one place, so the surface has an edge without length or
    // direction.
    for (size_t i = 0; i < point->cvs.size(); ++i) point->cvs[i] = place[i % 3];
    const Joint pointJoint = jointOnEdge(*point, {true, true});
    for (const auto& [surface, joint] : {std::pair(plain.get(), jointOnEdge(*spoilt, {true, true})),
                                         {spoilt.get(), jointOnEdge(*plain, {true, true})},
                                         {plain.get(), Joint()},
                                         {sphere.get(), Joint()}}) {
        const auto before = surface->cvs;
        const JointTask task{{true, false}, joint, JointOrder::Curvature};
        const JointAlignment result = alignEdges(*surface, {&task, 1}, {1e-3, 1e-3, 1e-2});
        EXPECT_FALSE(result.reached);
        EXPECT_TRUE(std::isinf(result.left.gap));
        // NaN is unequal to itself, so a plain comparison would call the spoilt surface changed
        // even when nothing touched it.
        EXPECT_TRUE(
            std::ranges::equal(before, surface->cvs, [](double a, double b) { return a == b || a != a; }));
    }
    // Written as a negation so that NaN passes as well as a large angle: what counts is that no
    // good angle is claimed.
    EXPECT_FALSE(measureJoint(*plain, {true, false}, pointJoint).angle < 1);
    const JointTask task{{true, false}, pointJoint, JointOrder::Curvature};
    EXPECT_FALSE(alignEdges(*plain, {&task, 1}, {1e-3, 1e-3, 1e-2}).reached);
}
