/*
 * Checks the code that moves a surface's control points near its edges, removes repeated knots,
 * restores rows beside an edge, and lays an edge on a curve. The tests copy a surface, disturb the
 * copy, let one function repair or change it, then compare it with the untouched original.
 * Expected values are therefore offsets from that original, not stored numbers.
 */
#include "shapes/joints/boundary_rows.h"

#include "../nurbs/surface_fixtures.h"
#include "nurbs/transform.h"

namespace {
constexpr Kind kCubic{3, 3, true, Kind::Clamped};
}

TEST(BoundaryRows, TheInsideGoesAlongWithItsEdges) {
    const Surface before = makeSurface(kCubic, kCubic);
    const double way[] = {1, 2, 3};
    const auto after = [&](const BoundaryReach& reach) {
        // All edges move the same way, what lies between them gets lost.
        Surface s(zq_copy(before.get()));
        zq_translate(s.get(), way);
        // The inner points get an extra 10 that must vanish: the expected values below hold no
        // trace of it, so the inside has to be computed from the original and the edges' movement.
        for (int j = 1; j < s->v.cvCount() - 1; ++j)
            for (int i = 1; i < s->u.cvCount() - 1; ++i) s->cv(i, j)[0] += 10;
        EXPECT_TRUE(MS_blend_boundary_displacement(*s, *before, {reach, reach, reach, reach}));
        return s;
    };
    const Surface all = after({1, 100, 1}), none = after({1, 0, 1});
    for (int j = 1; j < before->v.cvCount() - 1; ++j)
        for (int i = 1; i < before->u.cvCount() - 1; ++i)
            for (int k = 0; k < 3; ++k) {
                const double* cv = before->cv(i, j);
                // Control points are homogeneous, so a shift by way adds way times the weight
                // cv[3]. With weight 2, the shift of 1 in x adds 2.
                EXPECT_NEAR(all->cv(i, j)[k], cv[k] + cv[3] * way[k], 1e-9);
                EXPECT_NEAR(none->cv(i, j)[k], cv[k], 1e-9);
            }
    const Surface other = makeSurface(kCubic, kCubic, 4);
    EXPECT_FALSE(MS_blend_boundary_displacement(*other, *before, {}));
}

TEST(BoundaryRows, KnotsThatOnlyAnInsertionMadeMultipleGoAgain) {
    const Surface before = makeSurface({3, 3, false, Kind::Clamped}, kCubic);
    const Surface s(zq_copy(before.get()));
    const size_t own = MS_multi_knots(*s, 1e-9).u.size();
    const double t = (s->u.start() + s->u.end()) / 2 + 0.01;
    zq_srf_add_kn(t, 3, 0, s.get(), 1e-9);
    EXPECT_EQ(MS_multi_knots(*s, 1e-9).u.size(), own + 1);
    // Insertion brought t to three copies, so coming down to a single one takes at least two
    // removals. The knots along v must stay untouched.
    EXPECT_GE(MS_remove_multiple_knots(*s, 1), 2);
    EXPECT_EQ(std::ranges::count(s->u.knots, t), 1);
    EXPECT_EQ(s->v.knots, before->v.knots);
    MS_remove_multiple_knots(*s, 3, true);
    EXPECT_TRUE(MS_multi_knots(*s, 1e-9).u.empty() && MS_multi_knots(*s, 1e-9).v.empty());
}

TEST(BoundaryRows, RowsComeFromAnotherSurface) {
    const Surface from = makeSurface(kCubic, kCubic);
    for (const SurfaceEdge edge : {SurfaceEdge{false, false}, {false, true}, {true, false}, {true, true}}) {
        const Surface s(zq_copy(from.get()));
        // Counts rows from the edge inwards, so the edge itself is row 0 at either end.
        const auto row = [&](int i, int j) {
            const int across = edge.constantV ? j : i, last = (edge.constantV ? s->v : s->u).cvCount() - 1;
            return edge.atEnd ? last - across : across;
        };
        const auto forAll = [&](auto visit) {
            for (int j = 0; j < s->v.cvCount(); ++j)
                for (int i = 0; i < s->u.cvCount(); ++i) visit(row(i, j), s->cv(i, j)[0], from->cv(i, j)[0]);
        };
        forAll([](int at, double& x, double) { x += at > 0 ? 5 : 1; });
        JointOrder orders[4] = {};
        orders[(edge.constantV ? 0 : 1) + (edge.atEnd ? 2 : 0)] = JointOrder::Curvature;
        const Surface other = makeSurface(kCubic, kCubic, 4);
        MS_restore_edge_rows(*s, edge.constantV ? *from : *other, edge.constantV ? *other : *from, orders);
        // Curvature covers rows 0 to 2. Rows 1 and 2 were moved by 5 but end up moved by 1, like
        // the edge; from row 3 on, the 5 stays.
        forAll([](int at, double x, double old) { EXPECT_NEAR(x, old + (at > 2 ? 5 : 1), 1e-9); });
    }
}

TEST(BoundaryRows, AnEdgeLiesDownOnAPartOfACurve) {
    const Surface s = makeSurface(kCubic, kCubic);
    const Spline curve = makeSpline({3, 3, false, Kind::Clamped});
    const double from = curve->start(), to = (curve->start() + curve->end()) / 2;
    // The curve's range is given backwards, so the start of u must land on to and its end on from.
    const auto result = MS_align_edge_row_to_curve(*s, {true, true}, s->u.start(), s->u.end(), *curve, to,
                                                   from, {1e-2, 0, 0}, true);
    EXPECT_TRUE(result.reached) << result.left.gap;
    double start[3], end[3], edge[3];
    zq_eval_bs_0(to, curve.get(), start);
    zq_eval_srf_0(s->u.start(), s->v.end(), s.get(), edge);
    EXPECT_LT(std::hypot(start[0] - edge[0], start[1] - edge[1], start[2] - edge[2]), 1e-3);
    zq_eval_bs_0(from, curve.get(), end);
    zq_eval_srf_0(s->u.end(), s->v.end(), s.get(), edge);
    EXPECT_LT(std::hypot(end[0] - edge[0], end[1] - edge[1], end[2] - edge[2]), 1e-3);
}
