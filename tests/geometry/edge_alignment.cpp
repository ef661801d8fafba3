/*
 * Tests moving the edge of one surface onto a neighbour so that position, tangent or curvature
 * agree. A sheet and its neighbour are built with a gap and opposite waves between them; the joint
 * is described by a callback that gives the neighbour's u and v for a share of the way along the
 * edge. alignEdges changes the surface in place and may add knots, so the tests look at what it
 * reports, how many spans remain and which control points have moved.
 */
#include "shapes/joints/joints.h"

#include <numbers>

#include "../nurbs/surface_fixtures.h"
#include "nurbs/surfaces/primitives.h"

namespace {

// Both sheets are rational or closed together, while reversed turns only the sheet being aligned
// and the direction in which the joint is read.
struct Case {
    const char* name;
    bool rational, closed, reversed;
    bool inside;              ///< the neighbour is met on a curve across it, as at a trim edge
    bool doubleKnot = false;  ///< the neighbour has one
};

/// A gently waved sheet, or a waved pipe; x runs along it from 0 to 1, y across.
void place(double x, double y, double wave, bool closed, double* cv) {
    // On a pipe the wave leaves out x, so that the height is the same where x = 0 and x = 1 meet.
    const double height = wave * std::sin(5 * x * (closed ? 0 : 1) + 0.3 * y) + 0.02 * y * y;
    const double angle = 2 * std::numbers::pi * x;
    if (closed)
        cv[0] = (4 + height) * std::cos(angle), cv[1] = (4 + height) * std::sin(angle), cv[2] = y;
    else
        cv[0] = 10 * x + 0.3 * std::max(y, 0.0), cv[1] = y, cv[2] = height;
}

// Builds a sheet whose given edge lies at y = from, whichever side of the surface that is; the
// opposite edge lies at y = to.
Surface sheet(const Case& c, SurfaceEdge edge, double from, double to, double wave, bool reversed,
              bool doubleKnot = false) {
    const Kind along{3, 3, c.rational, c.closed ? Kind::Periodic : Kind::Clamped},
        across{4, 3, c.rational, Kind::Clamped};
    Surface s = edge.constantV ? makeSurface(along, across, 4, 4) : makeSurface(across, along, 4, 4);
    auto& a = edge.constantV ? s->u : s->v;
    // In a clamped direction the first degree knots belong to the start, so knots[degree] is the
    // first inner one. Setting it to the next one makes a double knot.
    if (doubleKnot) a.knots[a.degree] = a.knots[a.degree + 1];
    const auto& b = edge.constantV ? s->v : s->u;
    // The mean of the degree knots belonging to control point i, scaled to 0 to 1. With knots 0,
    // 0, 0, 1 and degree 3, the first point gives 0 and the second a mean of 1/3 before scaling.
    const auto middle = [](const zq_surface::Direction& d, int i) {
        double sum = 0;
        for (int k = 0; k < d.degree; ++k) sum += d.knots[i + k];
        return (sum / d.degree - d.start()) / (d.end() - d.start());
    };
    for (int i = 0; i < a.cvCount(); ++i)
        for (int j = 0; j < b.cvCount(); ++j) {
            double* cv = edge.constantV ? s->cv(i, j) : s->cv(j, i);
            // Counting from the other side when the edge is at the end keeps y = 0 at the edge
            // itself.
            const double x = middle(a, i), y = edge.atEnd ? 1 - middle(b, j) : middle(b, j);
            place(reversed ? 1 - x : x, from + (to - from) * y, wave, c.closed, cv);
            // Weights lie between 0.8 and 1.2 and repeat after a whole turn in x, so a closed
            // sheet stays closed. The coordinates are stored multiplied by them.
            const double w = c.rational ? 1 + 0.2 * std::sin(2 * std::numbers::pi * x + j) : 1;
            for (int k = 0; k < 3; ++k) cv[k] *= w;
            if (c.rational) cv[3] = w;
        }
    return s;
}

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
            // The twelve numbers cover four edges for each of three orders: number 7 is the end in
            // v, as 7 % 2 and 3 % 2 are both 1, with order 7 / 4 = 1.
            const SurfaceEdge edge{number % 2 == 1, number / 2 % 2 == 1};
            const auto order = static_cast<JointOrder>(number / 4);
            SCOPED_TRACE(testing::Message() << c.name << ", edge " << number % 4 << ", order " << number / 4);
            const Surface other = sheet(c, {true, true}, 0, -8, 0.3, false, c.doubleKnot);
            const Surface before = sheet(c, edge, 0.2, 8, -0.2, c.reversed);
            const Surface after(zq_copy(before.get()));
            // A reversed sheet needs the neighbour's edge read backwards. For the trimmed case the
            // curve winds across the inside, 8 to 12 percent of the range away from the end.
            const Joint neighbour = jointOn(*other, [&](double share, double* uv) {
                const auto &u = other->u, &v = other->v;
                uv[0] = u.start() + (u.end() - u.start()) * (c.reversed ? 1 - share : share);
                uv[1] =
                    c.inside ? v.end() - (v.end() - v.start()) * (0.1 + 0.02 * std::sin(3 * share)) : v.end();
            });
            const JointDeviation first = measureJoint(*before, edge, neighbour);
            EXPECT_GT(first.gap, 0.1);
            EXPECT_GT(first.angle, 0.01);
            const JointAlignment result = alignEdge(*after, edge, neighbour, order, tolerances);
            EXPECT_TRUE(result.reached)
                << result.left.gap << " " << result.left.angle << " " << result.left.curvature;

            // The same knots in the old surface make the rows comparable.
            const auto& knots = (edge.constantV ? after->u : after->v).knots;
            // Inserts each knot with the multiplicity it has after the alignment. This changes
            // before, so it has to come after the first measurement.
            for (const double t : knots)
                zq_srf_add_kn(t, static_cast<int>(std::ranges::count(knots, t)), edge.constantV ? 0 : 1,
                              before.get(), 1e-9);
            ASSERT_EQ(before->cvs.size(), after->cvs.size());
            const int rows = (edge.constantV ? after->v : after->u).cvCount();
            double moved = 0;
            for (int j = 0; j < after->v.cvCount(); ++j)
                for (int i = 0; i < after->u.cvCount(); ++i) {
                    const int row = edge.constantV ? j : i;
                    // Rows are counted from the aligned edge. Order 0 may move row 0, order 1 rows
                    // 0 and 1, and order 2 rows 0 to 2; rows further in must stay.
                    if ((edge.atEnd ? rows - 1 - row : row) <= number / 4) continue;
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
    // The tolerances are beyond reach, and the limit is the number of spans the surface already
    // has, so there is no room for more knots.
    const JointAlignment result =
        alignEdge(*own, {true, false}, neighbour, JointOrder::Curvature, {1e-15, 1e-15, 1e-15}, own->u.spans);
    EXPECT_FALSE(result.reached);
    // The reported deviation must be that of the surface as it was left, not of some earlier
    // attempt.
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
        // With y = 8 the plane rises at about 0.56 radians from the neighbour's continuation; with
        // y = -1 it leans back to about 1.77.
        EXPECT_EQ(measureJoint(*own, {true, false}, neighbour).angle > 1.5, y < 0);
        for (const JointOrder order : {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature})
            EXPECT_TRUE(alignEdge(*own, {true, false}, neighbour, order, {1e-3, 1e-3, 0.1}).reached);
        // The neighbour lies on the side of negative y, so the second row must have come out on
        // the positive side, even for the leaning wall.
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
            // The cosine between the two derivatives is the sine of the lean: 0 at the start for a
            // right angle, and about 0.389 at the end for 0.4.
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
    // Refinement could go up to 64 spans here, but knots that bring no gain must not be left in
    // the surface.
    EXPECT_LE(ring->u.spans, 8);
}
