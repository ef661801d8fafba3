#include "geometry/surfaces/corner_patch.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace {
using Surface = ZqOwned<zq_surface>;

/// A patch and its neighbours, cut from one smooth surface on [0, 3] x [0, 3].
struct Cut {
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
        const double from[4][2] = {{1, 0}, {2, 1}, {1, 2}, {0, 1}};
        for (int e = 0; e < 4; ++e) {
            around[e] = part(from[e][0], from[e][0] + 1, from[e][1], from[e][1] + 1);
            task.neighbours[e].surface = around[e].get();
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
    for (const int continuity : {1, 2}) {
        Cut cut(continuity == 1 ? 3 : 5);
        for (PatchNeighbour& n : cut.task.neighbours) n.continuity = continuity;
        const CornerPatch result = fitCornerPatch(cut.patch.get(), cut.task);
        ASSERT_TRUE(result.surface);
        EXPECT_TRUE(result.closed);
        EXPECT_EQ(result.surface->cvs.size(), cut.patch->cvs.size());
        for (const PatchJoint& joint : result.joints) {
            EXPECT_LT(joint.gap, 1e-6);
            EXPECT_LT(joint.angle, 1e-4);
            if (continuity == 2) {
                EXPECT_LT(joint.curvature, 1e-4);
            }
        }
    }
}

TEST(CornerPatch, TellsHowFarContradictingNeighboursAreOff) {
    Cut cut(3);
    // The tangent plane turns along the edge, and not in its ends: only the twists disagree.
    cut.around[0]->cv(1, 2)[2] += 1;
    const CornerPatch result = fitCornerPatch(cut.patch.get(), cut.task);
    ASSERT_TRUE(result.surface);
    EXPECT_FALSE(result.closed);
    double worst = 0;
    for (int k = 0; k <= 100; ++k) {
        double N[3], M[3], across[3];
        zq_eval2_normal(1 + k / 100., 1, result.surface.get(), ZQ_AFTER, N);
        zq_eval2_normal(1 + k / 100., 1, cut.around[0].get(), ZQ_AFTER, M);
        zq_V_AxB(N, M, across);
        worst = std::max(worst, std::asin(zq_v_len(across, 3)) * 180 / 3.14159265358979);
    }
    EXPECT_GT(worst, cut.task.angle);
    EXPECT_NEAR(result.joints[0].angle, worst, 1e-3 * worst);
}
