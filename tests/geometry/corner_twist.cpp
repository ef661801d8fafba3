/*
 * Checks the twist in a patch's corner, the mixed derivative that the vertex diagonal to the
 * corner decides. Single corner cells are closed first, against a known surface, against an angle
 * measured beside the corner and without a tangent plane. The last test then writes twists to a
 * whole surface and compares them with its evaluated derivatives.
 */
#include "shapes/joints/corner_twist.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {
/// The angle between the patch's cross derivative and the neighbour's tangent plane, per length, just beside the corner
/// on the edge along u. The normal in the corner is z.
double tiltBeside(const CornerCell& c, const double* normalU) {
    // Small enough for the first order to do: both the cross derivative and the normal are carried
    // along the edge by u times their rate of change.
    const double u = 1e-5;
    double across[3], twist[3], normal[3] = {0, 0, 1}, edge[3];
    zq_V_AmB(c.p01, c.p00, across, 3);
    zq_V_aA(c.degreeV / c.spanV, across, across, 3);
    cornerTwist(c, twist);
    zq_V_ApbB(across, u, twist, across, 3);
    zq_V_ApbB(normal, u, normalU, normal, 3);
    zq_V_AmB(c.p10, c.p00, edge, 3);
    // The step in space: u times the length of the edge's derivative, which is degree over span
    // times the first leg.
    const double length = u * c.degreeU / c.spanU * zq_v_len(edge, 3);
    return std::abs(zq_v_dot(across, normal, 3)) / zq_v_len(across, 3) / length;
}
}  // namespace

// z = xy over [0, 1]^2 is bilinear: as a bicubic its inner vertex is known.
TEST(CornerTwist, ClosesBetweenNeighboursOfOneSurface) {
    // The inner vertex starts at a height of 5 and must end at 1/9: nine times 1/9 is the mixed
    // derivative 1 of xy.
    CornerCell c{{0, 0, 0}, {1 / 3., 0, 0}, {0, 1 / 3., 0}, {1 / 3., 1 / 3., 5}, 1, 1, 3, 3};
    const double normalU[] = {0, -1, 0}, normalV[] = {-1, 0, 0};
    EXPECT_NEAR(closeCorner(c, normalU, normalV), 0, 1e-15);
    EXPECT_NEAR(c.p11[0], 1 / 3., 1e-15);
    EXPECT_NEAR(c.p11[2], 1 / 9., 1e-15);
}

TEST(CornerTwist, TellsHowFarDisagreeingNeighboursAreOff) {
    // Along u the neighbour asks for a twist of 0.4 * 3 = 1.2 in z, along v for -0.1 * 12 = -1.2.
    // No vertex can satisfy both, so an angle remains.
    CornerCell c{{0, 0, 0}, {2, 0, 0}, {0, 3, 0}, {2, 3, 1}, 0.5, 2, 3, 2};
    const double normalU[] = {0, -0.4, 0}, normalV[] = {0.1, 0, 0};
    const double off = closeCorner(c, normalU, normalV);
    EXPECT_GT(off, 0.01);
    EXPECT_NEAR(tiltBeside(c, normalU), off, 1e-4 * off);
}

TEST(CornerTwist, LeavesACornerWithoutAPlaneAlone) {
    // Both legs run along x and span no plane; the answer is -1 and the inner vertex keeps its 7.
    CornerCell c{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 7}, 1, 1, 3, 3};
    const double still[3] = {};
    EXPECT_EQ(closeCorner(c, still, still), -1);
    EXPECT_EQ(c.p11[2], 7);
}

TEST(CornerTwist, IsTheMixedDerivativeAtBothEndsOfAnEdge) {
    const ZqOwned<zq_surface> s(zq_bld_srf(3, 3, 2, 2, 3, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(s.get());
    zq_set_srf_sim_knv(s.get());
    for (size_t i = 0; i < s->cvs.size(); ++i) s->cvs[i] = std::sin(1.7 * i);
    const double turn[] = {0.3, -1, 2};
    for (const bool constantV : {false, true})
        for (const bool atEnd : {false, true})
            for (const bool corner : {false, true}) {
                const SurfaceEdge edge{constantV, atEnd};
                // The flags pick a parameter of zero or the end: constant v at its start with the
                // far corner is (end, 0). Each corner is thus reached through both of its edges.
                const double u = s->u.end() * (constantV ? corner : atEnd),
                             v = s->v.end() * (constantV ? atEnd : corner);
                double twists[2][3], mixed[3];
                // Also renews the mixed derivative that the expectations after each change look
                // at, so it has to run before them.
                const auto check = [&] {
                    MS_corner_twist_vectors(*s, edge, twists[0], twists[1]);
                    zq_eval2_2(u, v, s.get(), nullptr, nullptr, nullptr, nullptr, mixed, nullptr);
                    for (int c = 0; c < 3; ++c) EXPECT_NEAR(twists[corner][c], mixed[c], 1e-12);
                };
                check();
                MS_corner_twist_apply(*s, edge, corner ? nullptr : turn, corner ? turn : nullptr, false);
                check();
                for (int c = 0; c < 3; ++c) EXPECT_NEAR(mixed[c], turn[c], 1e-12);
                // With the last argument set, just the present twist's part along the given
                // direction stays: (0.3, -1, 2) along z leaves (0, 0, 2), and the length 7 does
                // not matter.
                const double up[] = {0, 0, 7}, upwards[] = {0, 0, 2};
                MS_corner_twist_apply(*s, edge, corner ? nullptr : up, corner ? up : nullptr, true);
                check();
                for (int c = 0; c < 3; ++c) EXPECT_NEAR(mixed[c], upwards[c], 1e-12);
            }
}
