/*
 * Fits a four-sided patch between its neighbours and measures how well it closes. A test prepares
 * a start surface and a task with one joint per neighbour, runs the fit, and compares its reported
 * gaps, angles and folds with what the shapes demand. Edges are numbered 0 at the start of v, 1 at
 * the end of u, 2 at the end of v and 3 at the start of u. Joints refer to the neighbouring
 * surfaces instead of copying them, so these must outlive the fit, and a change made to one after
 * the setup still counts.
 */
#include "shapes/joints/corner_patch.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace {
using Surface = ZqOwned<zq_surface>;

/// A patch and its neighbours, cut from one smooth surface on [0, 3] x [0, 3].
struct Cut {
    // The ranges are set to 0 to 3 before anything is cut, because the cuts are given in these
    // parameters. The patch is the middle cell, from 1 to 2 both ways, and the parts keep the
    // parameters of the whole.
    explicit Cut(int degree) : whole(zq_bld_srf_Bez(3, degree, degree, 0)) {
        zq_srf_chv_lnu(whole.get(), 0, 3);
        zq_srf_chv_lnv(whole.get(), 0, 3);
        for (int j = 0; j <= degree; ++j)
            for (int i = 0; i <= degree; ++i) {
                double* P = whole->cv(i, j);
                P[0] = 30. * i / degree + std::sin(2 * j), P[1] = 30. * j / degree + std::cos(3 * i);
                P[2] = 4 * std::sin(1.1 * i + 0.8 * j * i);
            }
        patch = part(1, 2, 1, 2);
        // The lower corner of each neighbour's cell: neighbour 1 covers u from 2 to 3 and v from 1
        // to 2.
        const double from[4][2] = {{1, 0}, {2, 1}, {1, 2}, {0, 1}};
        for (int e = 0; e < 4; ++e) {
            around[e] = part(from[e][0], from[e][0] + 1, from[e][1], from[e][1] + 1);
            // Maps a share of the edge to the neighbour's parameters: on edge 1 a share of 0.25 is
            // (2, 1.25). Opposite joints run the same way, not around the patch.
            task.neighbours[e].joint = jointOn(*around[e], [e](double share, double* uv) {
                uv[0] = e % 2 == 0 ? 1 + share : e == 1 ? 2 : 1;
                uv[1] = e % 2 == 1 ? 1 + share : e == 2 ? 2 : 1;
            });
        }
        // What the fit has to find again.
        for (int j = 1; j < degree; ++j)
            for (int i = 1; i < degree; ++i) patch->cv(i, j)[2] += 0.5 * std::cos(5 * i + j);
    }
    Surface part(double u0, double u1, double v0, double v1) const {
        Surface s(zq_srf_copy(whole.get()));
        nurbs::partIn(*s, false, u0, u1);
        nurbs::partIn(*s, true, v0, v1);
        return s;
    }
    Surface whole, patch, around[4];
    PatchTask task;
};
}  // namespace

TEST(CornerPatch, ClosesBetweenNeighboursOfOneSurface) {
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
        // A tangent joint settles two rows of vertices on each side, a curvature joint three. Four
        // rows of a cubic or six of a quintic are then used up exactly, and the patch can close
        // without further knots.
        Cut cut(order == JointOrder::Tangent ? 3 : 5);
        for (PatchNeighbour& n : cut.task.neighbours) n.order = order;
        const CornerPatch result = MS_fit_corner_patch(cut.patch.get(), cut.task);
        ASSERT_TRUE(result.surface);
        EXPECT_TRUE(result.closed);
        // No knots were added: the neighbours come from one surface, so the start has room enough.
        EXPECT_EQ(result.surface->cvs.size(), cut.patch->cvs.size());
        for (const JointDeviation& joint : result.joints) {
            EXPECT_LT(joint.gap, 1e-6);
            EXPECT_LT(joint.angle, 1e-5);
            if (order == JointOrder::Curvature) {
                EXPECT_LT(joint.curvature, 1e-3);
            }
        }
    }
}

TEST(CornerPatch, TellsHowFarContradictingNeighboursAreOff) {
    Cut cut(3);
    // The tangent plane turns along the edge, and not in its ends: only the twists disagree.
    cut.around[0]->cv(1, 2)[2] += 1;
    const CornerPatch result = MS_fit_corner_patch(cut.patch.get(), cut.task);
    ASSERT_TRUE(result.surface);
    EXPECT_FALSE(result.closed);
    double worst = 0;
    // Measures the angle again without the fit's own figures, at 101 places along the edge. The
    // same u and v name the same place on both surfaces; for unit normals the length of the cross
    // product is the sine of the angle.
    for (int k = 0; k <= 100; ++k) {
        double N[3], M[3], across[3];
        zq_eval2_normal(1 + k / 100., 1, result.surface.get(), ZQ_AFTER, N);
        zq_eval2_normal(1 + k / 100., 1, cut.around[0].get(), ZQ_AFTER, M);
        zq_V_AxB(N, M, across);
        worst = std::max(worst, std::asin(zq_v_len(across, 3)));
    }
    EXPECT_GT(worst, cut.task.tolerances.angle);
    EXPECT_NEAR(result.joints[0].angle, worst, 0.02 * worst);
    // With a single span allowed the fit cannot add the knots it needs, and has to say so.
    cut.task.mostSpans = 1;
    EXPECT_TRUE(MS_fit_corner_patch(cut.patch.get(), cut.task).lacksSpans);
}

// The start is flat and its edges are chords; the neighbour is all around.
TEST(CornerPatch, ClosesHolesInRoundShapes) {
    const double centre[3] = {}, top[] = {0, 0, 10}, radius = 10;
    for (const bool sphere : {true, false})
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
            const Surface round(sphere ? zq_srf_sph(centre, radius) : zq_srf_cyl(centre, top, radius));
            const auto& v = round->v;
            // Turns shares of the patch into parameters of the round shape: u from 1 to 2, and v
            // from 45 to 75 percent of its range. The corner s = 1, t = 0 lies at u = 2 and 45
            // percent.
            const auto place = [&](double s, double t, double* uv) {
                uv[0] = 1 + s, uv[1] = v.start() + (0.45 + 0.3 * t) * (v.end() - v.start());
            };
            const auto corner = [&](double s, double t) {
                double uv[2];
                std::array<double, 3> P;
                place(s, t, uv);
                zq_eval_srf_0(uv[0], uv[1], round.get(), P.data());
                return P;
            };
            // The points are temporaries that live until the end of this statement, long enough
            // for the call to read them.
            const Surface start(zq_srf_bilin(corner(0, 0).data(), corner(0, 1).data(), corner(1, 0).data(),
                                             corner(1, 1).data()));
            zq_srf_up_mu_mv(start.get(), 5, 5);
            PatchTask task;
            // The edge number is captured by value, as the joints are still called after this loop
            // has ended. Edge 1 holds s at 1 and lets t run; edge 2 holds t at 1 and lets s run.
            for (int e = 0; e < 4; ++e)
                task.neighbours[e] = {jointOn(*round,
                                              [&, e](double share, double* uv) {
                                                  place(e % 2 == 0 ? share : e == 1,
                                                        e % 2 == 1 ? share : e == 2, uv);
                                              }),
                                      order};
            const CornerPatch result = MS_fit_corner_patch(start.get(), task);
            ASSERT_TRUE(result.surface);
            EXPECT_TRUE(result.closed);
            double off = 0;
            // One counter walks a grid, 21 places to a row: k = 45 is column 3 of row 2, or (0.15,
            // 0.1). The first division by 21 has to stay one of whole numbers.
            for (int k = 0; k <= 400; ++k) {
                double P[3];
                zq_eval_srf_0(k % 21 / 20., k / 21 / 20., result.surface.get(), P);
                // The distance from the centre for a sphere, from the axis for a cylinder, where z
                // is left out.
                off = std::max(off, std::abs(std::hypot(P[0], P[1], sphere ? P[2] : 0) - radius));
            }
            EXPECT_LT(off, order == JointOrder::Curvature ? 1e-4 : 1e-2);
        }
}

namespace {
/// Where the rounded edge of a block turns a corner: a quarter of a torus between the rounding's straight parts, a wall
/// that is a cylinder, and the flat top.
struct RoundedCorner {
    // Each neighbour is built outwards from an edge of the torus, so it shares that edge exactly.
    // Edge 0 is extruded downwards to the wall, 1 and 3 to the straight roundings; edge 2 has no
    // direction, as the top is ruled from it instead.
    RoundedCorner() {
        const double centre[3] = {}, axis[] = {0, 0, 1}, x[] = {1, 0, 0}, quarter = std::numbers::pi / 2;
        torus.reset(zq_srf_tor_seg(centre, axis, 20, 5, x, 0, quarter, 0, quarter));
        const double ways[4][3] = {{0, 0, -1}, {-1, 0, 0}, {}, {0, -1, 0}};
        for (int e = 0; e < 4; ++e) {
            edges[e].reset(zq_bs_srf_e(torus.get(), e));
            if (e != 2) around[e].reset(zq_srf_extr_bs(edges[e].get(), ways[e], 10, 0, 1));
        }
        const ZqOwned<zq_spline> inner(zq_bs_copy(edges[2].get()));
        // Halving x and y but neither z nor the weight draws the arc in towards the axis at the
        // same height, which makes the top flat.
        for (int i = 0; i < inner->cvCount(); ++i) inner->cv(i)[0] /= 2, inner->cv(i)[1] /= 2;
        around[2].reset(zq_srf_rule(edges[2].get(), inner.get(), 0, 1));
        // The shared edge is where v starts in all four, since each was built from it.
        for (int e = 0; e < 4; ++e) task.neighbours[e].joint = jointOnEdge(*around[e], {true, false});
    }
    Surface torus, around[4];
    ZqOwned<zq_spline> edges[4];
    PatchTask task;
};
}  // namespace

TEST(CornerPatch, TurnsARoundedEdgeAroundACorner) {
    const RoundedCorner c;
    const Surface exact(zq_srf_4bs(c.edges[0].get(), c.edges[1].get(), c.edges[2].get(), c.edges[3].get()));
    const Surface plain(zq_srf_bilin(exact->cv(0, 0), exact->cv(0, exact->v.cvCount() - 1),
                                     exact->cv(exact->u.cvCount() - 1, 0),
                                     exact->cv(exact->u.cvCount() - 1, exact->v.cvCount() - 1)));
    zq_srf_up_mu_mv(plain.get(), 5, 5);
    // One start knows the true edges, the other just the corners; both have to close.
    for (const zq_surface* start : {exact.get(), plain.get()}) {
        const CornerPatch result = MS_fit_corner_patch(start, c.task);
        ASSERT_TRUE(result.surface);
        EXPECT_TRUE(result.closed);
        // This is 147 numbers at most; six by six vertices with weights take 144.
        EXPECT_LE(result.surface->cvs.size(), 7 * 7 * 3u);
    }
}

TEST(CornerPatch, TellsOfAFoldOverANeighbour) {
    RoundedCorner c;
    // The wall stands on the wrong side of its edge, in the same tangent planes.
    zq_surface& wall = *c.around[0];
    // The edge lies at z = 0 and the second row ten below it. With its sign changed that row
    // stands ten above, while the edge and its upright tangent planes stay.
    for (int i = 0; i < wall.u.cvCount(); ++i) wall.cv(i, 1)[2] *= -1;
    const CornerPatch result = MS_fit_corner_patch(c.torus.get(), c.task);
    ASSERT_TRUE(result.surface);
    EXPECT_TRUE(result.folded[0]);
    EXPECT_FALSE(result.folded[1] || result.folded[2] || result.folded[3]);
    EXPECT_NEAR(result.joints[0].angle, std::numbers::pi, c.task.tolerances.angle) << "right back";
    EXPECT_FALSE(result.closed);
}

TEST(CornerPatch, LeansAsItIsAsked) {
    RoundedCorner c;
    const Surface start(zq_srf_copy(c.torus.get()));
    zq_srf_up_mu_mv(start.get(), 4, 4);
    // Pushes the inner vertices beside edge 0 by 2 along x; the factor is the weight, as
    // coordinates are stored multiplied by it.
    for (int i = 1; i < 4; ++i) start->cv(i, 1)[0] += 2 * start->cv(i, 1)[3];
    const double upright[] = {0, 0};
    for (const double* leans : {static_cast<const double*>(nullptr), upright}) {
        c.task.neighbours[0].leans = leans;
        const CornerPatch result = MS_fit_corner_patch(start.get(), c.task);
        EXPECT_TRUE(result.closed);
        double P[3], along[3], across[3];
        const auto& u = result.surface->u;
        zq_eval2_1((u.start() + u.end()) / 2, result.surface->v.start(), result.surface.get(), P, along,
                   across);
        // The cosine between the two derivatives turned into an angle: 0 where the patch leaves
        // the edge at a right angle, measured in the middle of edge 0. Without a request the lean
        // stays, with zeros it goes.
        const double lean = std::asin(zq_v_dot(along, across, 3) / zq_v_len(along, 3) / zq_v_len(across, 3));
        if (leans)
            EXPECT_NEAR(lean, 0, 2e-3);
        else
            EXPECT_GT(std::abs(lean), 0.05);
    }
}

// The fourth edge is a point, in which two joints end.
TEST(CornerPatch, ClosesBetweenThreeNeighbours) {
    const double centre[3] = {}, east[] = {10, 0, 0}, north[] = {0, 0, 10}, side[] = {0, 10, 0};
    // The second and fourth corners are both the north pole, so the edge at the end of v has no
    // length and neighbour 2 is left unset.
    const Surface sphere(zq_srf_sph(centre, 10)), start(zq_srf_bilin(east, north, side, north));
    zq_srf_up_mu_mv(start.get(), 5, 5);
    PatchTask task;
    const double quarter = std::numbers::pi / 2, equator = (sphere->v.start() + sphere->v.end()) / 2;
    // From the equator at share 0 to the pole at share 1, so joints 1 and 3 end in the same point.
    const auto up = [&](double share) { return std::lerp(equator, sphere->v.end(), share); };
    task.neighbours[0].joint =
        jointOn(*sphere, [&](double share, double* uv) { uv[0] = quarter * share, uv[1] = equator; });
    task.neighbours[1].joint =
        jointOn(*sphere, [&](double share, double* uv) { uv[0] = quarter, uv[1] = up(share); });
    task.neighbours[3].joint =
        jointOn(*sphere, [&](double share, double* uv) { uv[0] = 0, uv[1] = up(share); });
    const CornerPatch result = MS_fit_corner_patch(start.get(), task);
    ASSERT_TRUE(result.surface);
    EXPECT_TRUE(result.closed);
}

TEST(CornerPatch, KeepsRowsInPlanes) {
    RoundedCorner c;
    const Surface start(zq_srf_copy(c.torus.get()));
    zq_srf_up_mu_mv(start.get(), 5, 5);
    for (int i = 1; i < 5; ++i)
        for (int j = 1; j < 5; ++j) start->cv(i, j)[2] += 0.5 * std::sin(5 * i + j) * start->cv(i, j)[3];
    for (const bool planar : {false, true}) {
        c.task.planarRows = planar;
        const CornerPatch result = MS_fit_corner_patch(start.get(), c.task);
        EXPECT_TRUE(result.closed);
        // Point 0 is kept as it is and the others are taken relative to it. Points 0, 2 and 5 then
        // span a plane, and the distances of 1, 3 and 4 from it tell whether the row is flat.
        double points[6][3], normal[3], off = 0;
        for (int i = 0; i < 6; ++i)
            for (int c = 0; c < 3; ++c)
                points[i][c] = result.surface->cv(i, 2)[c] / result.surface->cv(i, 2)[3] -
                               (i > 0 ? 1 : 0) * points[0][c];
        zq_V_AxB(points[5], points[2], normal);
        for (const int i : {1, 3, 4})
            off = std::max(off, std::abs(zq_v_dot(points[i], normal, 3)) / zq_v_len(normal, 3));
        EXPECT_EQ(off < 0.005, planar) << off;
    }
}

TEST(CornerPatch, TakesJointsInEitherDirection) {
    RoundedCorner c;
    // The joints now run from the other end, and the fit has to match them to the patch's edges
    // itself.
    for (PatchNeighbour& n : c.task.neighbours) n.joint = reversedJoint(n.joint);
    EXPECT_TRUE(MS_fit_corner_patch(c.torus.get(), c.task).closed);
}
