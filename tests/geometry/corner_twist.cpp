#include "geometry/surfaces/corner_twist.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/numbers/vectors.h"

namespace {
/// The angle between the patch's cross derivative and the neighbour's tangent plane, per length, just beside the corner
/// on the edge along u. The normal in the corner is z.
double tiltBeside(const CornerCell& c, const double* normalU) {
    const double u = 1e-5;
    double across[3], twist[3], normal[3] = {0, 0, 1}, edge[3];
    zq_V_AmB(c.p01, c.p00, across, 3);
    zq_V_aA(c.degreeV / c.spanV, across, across, 3);
    cornerTwist(c, twist);
    zq_V_ApbB(across, u, twist, across, 3);
    zq_V_ApbB(normal, u, normalU, normal, 3);
    zq_V_AmB(c.p10, c.p00, edge, 3);
    const double length = u * c.degreeU / c.spanU * zq_v_len(edge, 3);
    return std::abs(zq_v_dot(across, normal, 3)) / zq_v_len(across, 3) / length;
}
}  // namespace

// z = xy over [0, 1]^2 is bilinear: as a bicubic its inner vertex is known.
TEST(CornerTwist, ClosesBetweenNeighboursOfOneSurface) {
    CornerCell c{{0, 0, 0}, {1 / 3., 0, 0}, {0, 1 / 3., 0}, {1 / 3., 1 / 3., 5}, 1, 1, 3, 3};
    const double normalU[] = {0, -1, 0}, normalV[] = {-1, 0, 0};
    EXPECT_NEAR(closeCorner(c, normalU, normalV), 0, 1e-15);
    EXPECT_NEAR(c.p11[0], 1 / 3., 1e-15);
    EXPECT_NEAR(c.p11[2], 1 / 9., 1e-15);
}

TEST(CornerTwist, TellsHowFarDisagreeingNeighboursAreOff) {
    CornerCell c{{0, 0, 0}, {2, 0, 0}, {0, 3, 0}, {2, 3, 1}, 0.5, 2, 3, 2};
    const double normalU[] = {0, -0.4, 0}, normalV[] = {0.1, 0, 0};
    const double off = closeCorner(c, normalU, normalV);
    EXPECT_GT(off, 0.01);
    EXPECT_NEAR(tiltBeside(c, normalU), off, 1e-4 * off);
}

TEST(CornerTwist, LeavesACornerWithoutAPlaneAlone) {
    CornerCell c{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 7}, 1, 1, 3, 3};
    const double still[3] = {};
    EXPECT_EQ(closeCorner(c, still, still), -1);
    EXPECT_EQ(c.p11[2], 7);
}
