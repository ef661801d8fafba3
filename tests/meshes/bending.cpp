/*
 * Checks how strongly and in which directions meshes bend at a vertex, and the ways that follow a
 * bent edge. Shapes with known radii come from the mesh builders, a vertex is picked by its
 * position, and the result is compared with the formula of the shape. The places built from a mesh
 * are handed over together with that same mesh.
 */
#include "meshes/bending.h"

#include <gtest/gtest.h>

#include "bodies.h"

namespace {

using namespace qxGeom;
using qxLinear::Point;

int32_t nearest(const CompactMesh& mesh, const Point& to) {
    const auto away = [&](const Float3& vertex) { return distance(Point(vertex.data()), to); };
    return int32_t(std::ranges::min_element(mesh.vertices, {}, away) - mesh.vertices.begin());
}

TEST(MeshBending, TellsRadiiAndDirections) {
    const CompactMesh ball = ballMesh(40, 5);
    const MeshPlaces places(ball);
    // On a radius of 5 the bend is 1 / 5 = 0.2 in every direction, and the normal at (3, 4, 0) is
    // (0.6, 0.8, 0).
    const MeshBend onBall = MeshBending(ball, places, 2).at(nearest(ball, {3, 4, 0}));
    EXPECT_NEAR(onBall.most, 0.2, 0.01);
    EXPECT_NEAR(onBall.least, 0.2, 0.01);
    EXPECT_NEAR(onBall.normal[0], 0.6, 0.02);

    // A trough along x
    const CompactMesh trough = sheetMesh(80, 80, [](double x, double y) {
        const double angle = 2 * y - 1;
        return Point(20 * x, 10 * std::sin(angle), -10 * std::cos(angle));
    });
    const MeshPlaces inTrough(trough);
    const MeshBend bend = MeshBending(trough, inTrough, 3).at(nearest(trough, {10, 0, -10}));
    // Hollow seen from the upper side, so the bend across is -1 / 10 and the straight direction
    // along x, with 0, is the larger one.
    EXPECT_NEAR(bend.least, -0.1, 0.003);
    EXPECT_NEAR(bend.most, 0, 0.001);
    EXPECT_NEAR(std::abs(bend.mostWay[0]), 1, 1e-3);
    EXPECT_NEAR(std::abs(bend.leastWay[1]), 1, 1e-3);
}

TEST(MeshBending, TheWayFollowsARoundEdge) {
    // A ridge that swings from side to side.
    const auto ridge = [](double x) { return 10 * std::sin(x / 15); };
    const CompactMesh mesh = sheetMesh(200, 120, [&](double u, double v) {
        const double x = 100 * u, y = 60 * v - 30, off = y - ridge(x);
        return Point(x, y, -std::sqrt(off * off + 9));
    });
    const MeshPlaces places(mesh);
    const auto way =
        MeshBending(mesh, places, 1.5)
            .wayAlong(nearest(mesh, {2, ridge(2), -3}), nearest(mesh, {98, ridge(98), -3}), 1 / 3.);
    ASSERT_GT(way.size(), 100u);
    // A straight line between the ends would miss the swings, which reach 10 to either side.
    for (const Point& each : way) EXPECT_NEAR(each[1], ridge(each[0]), 1.2);
    // To a part of its own there is none.
    CompactMesh two = mesh;
    // The ball shares no vertex with the sheet, so no edges lead from one to the other.
    meshAppend(two, ballMesh(4, 1, {0, 0, 50}));
    const MeshPlaces ofTwo(two);
    EXPECT_TRUE(MeshBending(two, ofTwo, 1.5).wayAlong(0, int32_t(two.vertices.size()) - 1, 1).empty());
}

}  // namespace
