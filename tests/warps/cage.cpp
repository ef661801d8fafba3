/*
 * Bends subdivision cages and judges the result by the smooth limit surface, not by the cage's own
 * vertices. A sheet, a half sheet with a mirror and one lone vertex pass through warpedCage in
 * turn, and the surface or its limit points are compared with the heights that the warp asks for.
 * A warp that reports failure and an empty cage must give no result.
 */
#include "warps/cage.h"

#include <gtest/gtest.h>

#include <cmath>

#include "../modelling/cages.h"
#include "base/linear/shapes.h"
#include "modelling/limit_surface.h"

using qxLinear::Point, qxLinear::Vector, qxWarp::warpedCage;

TEST(WarpedCage, TheSurfaceFollowsAndNotTheCageAlone) {
    // A sheet of 20 by 20 faces goes up by a bulge: its surface does, nearly everywhere.
    const auto sheet = cages::sheet(20, 20, [](int, int) { return 0.0; });
    std::vector<int32_t> vertices;
    sheet.eachVertex([&](int32_t vertex) { vertices.push_back(vertex); });
    const auto height = [](const Point& p) {
        return 3 * std::exp(-((p.x() - 10) * (p.x() - 10) + (p.y() - 10) * (p.y() - 10)) / 25);
    };
    const nurbs::Warp bulge = [&](std::span<Point> points) {
        for (Point& p : points) p[2] += height(p);
        return true;
    };
    const auto warped = warpedCage(sheet, vertices, bulge);
    ASSERT_TRUE(warped);
    // Largest height error over the limit surface, sampled at shares 0 and 0.5 of both domains.
    // The goal height is taken at the sample's own x and y, so sliding sideways along the hill
    // doesn't count as an error.
    const auto off = [&](const qxDGD::SubdivControlCage& cage) {
        double most = 0;
        for (const auto& surface : qxDGA::limitSurfaces(cage, cages::allFaces(cage))) {
            double u[2], v[2];
            surface.getUDomain(u[0], u[1]), surface.getVDomain(v[0], v[1]);
            for (const double share : {0.0, 0.5}) {
                Point p;
                surface.eval(std::lerp(u[0], u[1], share), std::lerp(v[0], v[1], share), 0, p.data());
                most = std::max(most, std::abs(p.z() - height(p)));
            }
        }
        return most;
    };
    // The yardstick: the warp applied straight to the cage vertices. The limit surface smooths its
    // cage and so misses the hill; the warped cage may keep less than a tenth of that error.
    auto naive = sheet;
    for (const int32_t vertex : vertices) bulge({&naive.editVertex(vertex), 1});
    EXPECT_LT(off(*warped), 0.1 * off(naive));
    // Half of it, which runs on into its reflection.
    const auto half = cages::sheet(20, 10, [](int, int) { return 0.0; });
    std::vector<int32_t> its;
    half.eachVertex([&](int32_t vertex) { its.push_back(vertex); });
    const nurbs::Warp slope = [](std::span<Point> points) {
        for (Point& p : points) p[2] += 0.3 * p[1];
        return true;
    };
    const qxLinear::Plane plane(Point(0, 0, 0), qxLinear::Normal(0, 1, 0));
    const qxDGA::CageMirror mirror{plane, 1e-6};
    const auto sloping = warpedCage(half, its, slope, &mirror);
    ASSERT_TRUE(sloping);
    for (const Point& p : qxDGA::limitPoints(*sloping, its, &mirror)) EXPECT_NEAR(p.z(), 0.3 * p.y(), 0.02);
    // Only what was asked for moves.
    const std::vector<int32_t> one = {vertices[7]};
    const auto lifted = warpedCage(sheet, one, [](std::span<Point> points) {
        for (Point& p : points) p[2] += 1;
        return true;
    });
    ASSERT_TRUE(lifted);
    // Compared exactly, so the unasked vertices may not even shift by rounding.
    for (const int32_t vertex : vertices)
        EXPECT_EQ(lifted->vertex(vertex) == sheet.vertex(vertex), vertex != vertices[7]);
    EXPECT_FALSE(warpedCage(sheet, vertices, [](std::span<Point>) { return false; }));
    EXPECT_FALSE(warpedCage({}, {}, bulge));
}
