#include "shapes/fillets/corner.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/surface_fillets.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Surface = ZqOwned<zq_surface>;

/// Faces around the origin, each between two of its edges, and fillets along these.
struct Apex {
    std::vector<Surface> faces, fillets;

    /// `dome`: of faces between straight edges.
    Apex(const std::vector<Vector>& edges, const std::vector<double>& radii, double bulge, double dome = 0) {
        const int n = int(edges.size());
        for (int k = 0; k < n; ++k) {
            const Vector &a = edges[k], &b = edges[(k + 1) % n];
            Vector up = cross(a, b);
            up.normalize();
            Surface face(zq_bld_srf_Bez(3, 3, 3, 0));
            for (int i = 0; i < 4; ++i)
                for (int j = 0; j < 4; ++j) {
                    const Vector at =
                        a * (i * 100 / 3.) + b * (j * 100 / 3.) +
                        up * (bulge * ((i % 3 != 0) + (j % 3 != 0)) + dome * (i % 3 != 0 && j % 3 != 0));
                    std::copy_n(at.data(), 3, face->cv(i, j));
                }
            faces.push_back(std::move(face));
        }
        for (int k = 0; k < n; ++k) {
            const SideFace before{faces[(k + n - 1) % n].get()}, behind{faces[k].get()};
            FilletOptions options;
            options.radius = radii[k];
            auto made = MS_fillet_sides(FaceSide({&before, 1}), FaceSide({&behind, 1}), options);
            EXPECT_EQ(made.size(), 1u);
            if (!made.empty()) fillets.push_back(std::move(made[0].surface));
        }
    }
    std::vector<const zq_surface*> blends(std::vector<int> order) const {
        std::vector<const zq_surface*> all;
        for (const int k : order) all.push_back(fillets[k].get());
        return all;
    }
};

/// How far the patch's edges are off what lies there: the nearest of all neighbours. Normals in degrees.
void expectClosed(const zq_surface& patch, const std::vector<const zq_surface*>& around, double gap,
                  double degrees) {
    for (int edge = 0; edge < 4; ++edge)
        for (int k = 0; k <= 200; ++k) {
            const double share = k / 200., uv[] = {edge == 1   ? 1
                                                   : edge == 3 ? 0
                                                               : share,
                                                   edge == 0   ? 0
                                                   : edge == 2 ? 1
                                                               : share};
            double P[3], N[3], least = HUGE_VAL, turn = HUGE_VAL;
            zq_eval2_0normal(uv[0], uv[1], &patch, P, N);
            for (const zq_surface* other : around) {
                double at[2], Q[3], M[3];
                ASSERT_EQ(zq_cls_pt_srf(other, P, at), 1);
                zq_eval2_0normal(at[0], at[1], other, Q, M);
                const double distance = (Point(P) - Point(Q)).length();
                if (distance > gap) continue;
                least = std::min(least, distance);
                turn = std::min(
                    turn, qxLinear::toDegrees(std::asin(std::min(1., cross(Vector(N), Vector(M)).length()))));
            }
            ASSERT_LE(least, gap) << "edge " << edge << " at " << share;
            ASSERT_LE(turn, degrees) << "edge " << edge << " at " << share;
        }
}

const Vector kX(1, 0, 0), kY(0, 1, 0), kZ(0, 0, 1);

TEST(Corner, OfThreeFilletsRunsOnIntoThemAndTheBase) {
    for (const double bulge : {0., 3.})
        for (const std::vector<double>& radii : {std::vector<double>{8, 8, 8}, {8, 12, 16}}) {
            const Apex apex({kX, kY, kZ}, radii, bulge);
            for (int base = 0; base < 3; ++base) {
                const auto blends = apex.blends({1, 0, 2});
                const ClosedCorner corner = MS_close_corner(blends, apex.faces[base].get(), {});
                ASSERT_EQ(corner.fault, CornerFault::None);
                EXPECT_TRUE(corner.isClosed);
                EXPECT_EQ(corner.cuts.size(), 4u);
                auto around = blends;
                around.push_back(apex.faces[base].get());
                expectClosed(*corner.surface, around, 1e-3, 0.0101);
            }
        }
}

TEST(Corner, OfFourFilletsIsBetweenThem) {
    const Apex apex({{1, 0, 0.7}, {0, 1, 0.7}, {-1, 0, 0.7}, {0, -1, 0.7}}, {8, 12, 10, 9}, 0);
    for (const std::vector<int>& order : {std::vector<int>{0, 1, 2, 3}, {2, 0, 3, 1}}) {
        const auto blends = apex.blends(order);
        const ClosedCorner corner = MS_close_corner(blends, nullptr, {});
        ASSERT_EQ(corner.fault, CornerFault::None);
        EXPECT_TRUE(corner.isClosed);
        expectClosed(*corner.surface, blends, 1e-3, 0.0101);
    }
}

/// On long panels that bulge, the corner leaves fillets aslant.
TEST(Corner, LeavesWhatIsLeftOfItsFilletsOnTheirSides) {
    constexpr double kSize = 40, kGap = 0.01;
    const Apex apex({kSize * kX, kSize * kY, kSize * kZ}, {310, 300, 248}, 0, -400);
    const auto blends = apex.blends({1, 2, 0});
    CornerOptions options;
    options.tolerances.gap = kGap;
    const ClosedCorner corner = MS_close_corner(blends, apex.faces[0].get(), options);
    ASSERT_EQ(corner.fault, CornerFault::None);
    for (int i = 0; i < 3; ++i) {
        const Surface part = MS_shortened_to_corner(*blends[i], corner.cuts[i], options.tolerances);
        ASSERT_TRUE(part);
        double off = 0;
        for (int k = 0; k <= 200; ++k)
            for (const double u : {part->u.start(), part->u.end()}) {
                double P[3], least = HUGE_VAL;
                zq_eval_srf_0(u, std::lerp(part->v.start(), part->v.end(), k / 200.), part.get(), P);
                for (const Surface& face : apex.faces) {
                    double at[2], Q[3];
                    ASSERT_EQ(zq_cls_pt_srf(face.get(), P, at), 1);
                    zq_eval_srf_0(at[0], at[1], face.get(), Q);
                    least = std::min(least, distance(Point(P), Point(Q)));
                }
                off = std::max(off, least);
            }
        EXPECT_LT(off, kGap) << i;
    }
}

TEST(Corner, NeedsBlendsThatMeet) {
    const Apex apex({kX, kY, kZ}, {8, 8, 8}, 0);
    auto blends = apex.blends({0, 1, 2});
    const Surface far(zq_srf_copy(apex.faces[0].get()));
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) far->cv(i, j)[2] -= 50;
    EXPECT_EQ(MS_close_corner(blends, far.get(), {}).fault, CornerFault::NoBase);
    blends[0] = far.get();
    EXPECT_EQ(MS_close_corner(blends, apex.faces[0].get(), {}).fault, CornerFault::Apart);
    blends[0] = blends[1];  // one twice
    EXPECT_NE(MS_close_corner(blends, apex.faces[0].get(), {}).fault, CornerFault::None);
    CornerOptions options;
    options.setback = 1000;
    EXPECT_NE(MS_close_corner(apex.blends({0, 1, 2}), apex.faces[0].get(), options).fault, CornerFault::None);
}

}  // namespace
