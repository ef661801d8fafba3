/*
 * Meets triangle meshes with NURBS surfaces and checks the chains of points that come back. A test
 * builds a mesh, puts a tree over it, and hands both to meetSurface with a transform, a surface or
 * face, and a tolerance. The chains are judged by what plain geometry tells: how many there are,
 * how long they are, and whether their points lie on both partners. The tree is made from the
 * finished mesh, so the two must stay together.
 */
#include "meshes/surface_meeting.h"

#include <gtest/gtest.h>

#include "../nurbs/face_fixtures.h"
#include "bodies.h"
#include "nurbs/surfaces/primitives.h"

namespace {

using qxLinear::Point;

TEST(MeshesAndSurfaces, MeetOnBoth) {
    const Surface torus = makeTorus(6, 2);
    // The ring has radius 6 and the tube 2. The ball of 3 about a point of the ring cuts the tube
    // on either side of it, the plane at height 0 cuts circles of 4 and 8, and the ball about the
    // origin ends at 3, short of the inner side at 4.
    const struct {
        const char* name;
        qxGeom::CompactMesh mesh;
        size_t chains;
    } cases[] = {
        {"a ball around the ring", ballMesh(30, 3, {6, 0, 0}), 2},
        {"a box that cuts it in halves", boxMesh(1, {-20, -20, -20}, {20, 0, 20}), 2},
        {"a plane along its middle", boxMesh(3, {-20, -20, -20}, {20, 20, 0}), 2},
        {"nothing", ballMesh(30, 3), 0},
    };
    for (const auto& [name, mesh, count] : cases) {
        SCOPED_TRACE(name);
        const qx::BoxTree tree = meshOctree(mesh);
        const auto chains = qxGeom::meetSurface({mesh, tree}, {}, *torus, 0.01);
        EXPECT_EQ(chains.size(), count);
        for (const qxGeom::SurfaceChain& chain : chains) {
            EXPECT_TRUE(chain.isClosed);
            EXPECT_GT(chain.points.size(), 20u);
            for (const qxGeom::SurfaceChain::Point& point : chain.points) {
                Point onSurface, onMesh(point.onMesh.point), onTriangle;
                zq_eval2_0(point.uv[0], point.uv[1], torus.get(), onSurface.data());
                // The weights must lead from the triangle's corners to the same place that the
                // mesh point states; a wrong triangle or swapped weights would show here.
                for (int k = 0; k < 3; ++k)
                    onTriangle +=
                        qxLinear::Vector(mesh.vertices[mesh.triangles[point.onMesh.triangle][k]].data()) *
                        point.onMesh.weights[k];
                EXPECT_LT(distance(onSurface, onMesh), 1e-9);
                EXPECT_LT(distance(onTriangle, onMesh), 1e-9);
            }
        }
    }
}

TEST(MeshesAndSurfaces, ChainsGoForwardsWhereTheyMeetAtASmallAngle) {
    const qxGeom::CompactMesh waves =
        sheetMesh(300, 300, [](double u, double v) { return Point(100 * u, 100 * v, std::sin(5 * u)); });
    const qx::BoxTree tree = meshOctree(waves);
    const double corners[][3] = {{0, 0, -0.3}, {100, 0, 0.1}, {0, 100, 0.3}, {100, 100, 0.2}};
    const Surface flat(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
    const auto chains = qxGeom::meetSurface({waves, tree}, {}, *flat, 0.01);
    ASSERT_EQ(chains.size(), 2u);
    // Segments are summed, so a chain that steps back on itself comes out too long. One chain runs
    // from (0, 50) to about (6, 100), 50.4 long, the other from about (63.7, 0) to (57.9, 100),
    // 100.2 long.
    double length = 0;
    for (const auto& chain : chains)
        for (size_t i = 1; i < chain.points.size(); ++i)
            length += qxLinear::distance(Point(chain.points[i].onMesh.point),
                                         Point(chain.points[i - 1].onMesh.point));
    EXPECT_NEAR(length, 150.5, 1);
}

/// There its triangles have sides, but for the roundings of single precision.
TEST(MeshesAndSurfaces, ChainsReachTheBordersOfASheetThatIsCutAlongItsDiagonal) {
    const double corners[][3] = {{-20, -20, -80}, {120, 120, -80}, {-20, -20, 80}};
    const Surface wall(zq_srf_pln(corners[0], corners[1], corners[2]));
    for (const double turn : {0., 0.3, 0.7, 1.9})
        for (const int count : {1, 5}) {
            qxLinear::AffineMatrix place;
            place.rotate(qxLinear::Normal(1, 2, 3), turn);
            const qxGeom::CompactMesh sheet = sheetMesh(
                count, count, [&](double u, double v) { return Point(100 * u, 100 * v, 0) * place; });
            const qx::BoxTree tree = meshOctree(sheet);
            double length = 0;
            // The sheet is turned and the wall is not, so the inverse takes the mesh back to the
            // wall. Ends are enough for straight chains, and the sum lets the diagonal come in
            // pieces.
            for (const auto& chain : qxGeom::meetSurface({sheet, tree}, *place.inverse(), *wall, 0.01))
                length += qxLinear::distance(Point(chain.points.front().onMesh.point),
                                             Point(chain.points.back().onMesh.point));
            EXPECT_NEAR(length, 100 * std::sqrt(2), 0.01) << turn << ' ' << count;
        }
}

/// A wall that ends on a floor meets it all along, whichever of both is the mesh.
TEST(MeshesAndSurfaces, BordersThatEndOnTheOtherOneMeetItAllAlong) {
    for (const double turn : {0., 0.3, 0.7, 1.9})
        for (const int count : {1, 5, 10})
            for (const bool isMeshWall : {false, true}) {
                qxLinear::AffineMatrix place;
                place.rotate(qxLinear::Normal(1, 2, 3), turn);
                const qxGeom::CompactMesh sheet = sheetMesh(count, count, [&](double u, double v) {
                    return (isMeshWall ? Point(100 * u, 50, 30 * v) : Point(100 * u, 100 * v, 0)) * place;
                });
                // Both partners share the line y = 50 at height 0. The surface reaches from -20 to
                // 120, past the mesh, so the mesh's 100 sets the length. With 10 squares a floor
                // mesh has sides along that line; with 5 the line runs through the middle of
                // squares.
                const Point corners[] = {Point(-20, isMeshWall ? -20 : 50, 0) * place,
                                         Point(120, isMeshWall ? -20 : 50, 0) * place,
                                         (isMeshWall ? Point(-20, 120, 0) : Point(-20, 50, 30)) * place};
                const Surface surface(zq_srf_pln(corners[0].data(), corners[1].data(), corners[2].data()));
                const qx::BoxTree tree = meshOctree(sheet);
                double length = 0;
                for (const auto& chain : qxGeom::meetSurface({sheet, tree}, {}, *surface, 0.01))
                    length += qxLinear::distance(Point(chain.points.front().onMesh.point),
                                                 Point(chain.points.back().onMesh.point));
                EXPECT_NEAR(length, 100, 0.02) << turn << ' ' << count << ' ' << isMeshWall;
            }
}

TEST(MeshesAndSurfaces, FacesEndAtTheirTrims) {
    const Surface plane = makePlane();
    const double end = plane->u.end();
    const Face face = makeFace(plane.get(), {makeLoop({{0, 0}, {end, 0}, {end, end}, {0, end}}),
                                             makeCircle(end / 2, end / 2, end / 4)});
    // The box's side at y = 5 cuts the plane. For an end of 10 the line there is 10 long, and the
    // hole of radius 2.5 takes 2.5 to 7.5 out of it, which leaves two pieces of 2.5.
    const qxGeom::CompactMesh wall = boxMesh(4, {-50, 5, -50}, {50, 60, 50});
    const qx::BoxTree tree = meshOctree(wall);
    const auto chains = qxGeom::meetSurface({wall, tree}, {}, *face, 0.01);
    ASSERT_EQ(chains.size(), 2u);
    for (const auto& chain : chains)
        EXPECT_NEAR(qxLinear::distance(Point(chain.points.front().onMesh.point),
                                       Point(chain.points.back().onMesh.point)),
                    2.5, 0.02);
}

}  // namespace
