// Bodies as programs build them: surfaces, trimmed by curves and stitched face by face.
#include <cmath>
#include <numbers>

#include "base/linear/points.h"
#include "meshes/compact_mesh.h"
#include "nurbs/build.h"
#include "surfaces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshExt.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUniverse.h"

namespace {

using namespace surface_tests;
using std::numbers::pi;

// Builds a drilled block and a tube with a cut-out from NURBS surfaces and compares lengths, areas
// and volume with values worked out by hand. The fixture's side() makes a plane, puts it under a
// node and passes it to trim(), which leaves the surface with a trim region. The block's regions
// are then stitched into a shell one at a time, and the shell is turned into triangles whose
// volume is summed up here. Trimming has to come before stitching, because a shell is built from
// regions and not from surfaces.
double volume(const qxGeom::CompactMesh& mesh) {
    double sum = 0;
    for (const qxGeom::Triangle& t : mesh.triangles) {
        const auto corner = [&](int i) { return qxLinear::Vector(mesh.vertices[t[i]].data()); };
        // Each triangle spans a tetrahedron with the origin, whose signed volume is a · (b × c) /
        // 6. The parts outside the body cancel out, provided the mesh is closed and all its
        // triangles turn the same way. Triangles facing outwards give a positive sum.
        sum += dot(corner(0), cross(corner(1), corner(2))) / 6;
    }
    return sum;
}

class Bodies : public Surfaces {
 protected:
    Bodies() { VoUniverse::initialize(); }

    /// A plane through two opposite corners of a box, with a round hole where wanted.
    std::unique_ptr<VoSurface> side(const double* low, const double* high, int axis, double hole = 0) {
        double normal[3] = {};
        normal[axis] = 1;
        std::unique_ptr<VoSurface> plane(VoSurfaceExt::createPlane(low, normal, low, high));
        nodes.push_back(std::make_unique<VoSurfaceNode>());
        EXPECT_EQ(nodes.back()->create(plane.get()), kSuccess);
        // Filled as the start of u, the start of v, the end of u and the end of v. trim() and the
        // seam test read it in the same order.
        double d[4];
        zq_domain(VoFriend::getSurfacePtr(plane.get()), d);
        if (hole == 0) {
            trim(*plane);
            return plane;
        }
        // The plane's parameters are its lengths.
        const double middle[] = {(d[0] + d[2]) / 2, (d[1] + d[3]) / 2, 0}, z[] = {0, 0, 1}, x[] = {1, 0, 0};
        // The circle is first drawn as an ordinary curve at z = 0, its x and y standing for u and
        // v, and then turned into a curve on the surface.
        VoCurve drawn;
        VoCurveOnSurface circle;
        EXPECT_EQ(drawn.createArc(middle, z, x, hole, 0, 2 * pi, 3, false), kSuccess);
        EXPECT_EQ(circle.create(&drawn), kSuccess);
        trim(*plane, &circle);
        // Both curves were only needed for cutting; the trimmed plane is used further without
        // them.
        drawn.deleteObject();
        circle.deleteObject();
        return plane;
    }

    /// What is left between the closed curves in its parameters. The whole surface has a region then, too.
    static void trim(VoSurface& surface, VoCurveOnSurface* hole = nullptr) {
        double d[4];
        zq_domain(VoFriend::getSurfacePtr(&surface), d);
        // Once round the domain, with the first corner repeated to close the outline. Each row is
        // u, v, 0 and a weight of 1. Five points of degree 1 go with five knots.
        const double corners[][4] = {{d[0], d[1], 0, 1},
                                     {d[2], d[1], 0, 1},
                                     {d[2], d[3], 0, 1},
                                     {d[0], d[3], 0, 1},
                                     {d[0], d[1], 0, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        VoCurveOnSurface outline;
        EXPECT_EQ(outline.create(1, kClosed, 5, knots, 5, corners), kSuccess);
        // Without a hole the second entry is null, and the count of 1 below keeps it from being
        // used.
        const VoCurveOnSurface* curves[] = {&outline, hole};
        EXPECT_EQ(VoSurfaceExt::trim3D(&surface, hole ? 2 : 1, curves, 1e-6), kSuccess);
        outline.deleteObject();
    }

    // Holds the nodes of the planes until the test is over, since side() returns just the surface.
    std::vector<std::unique_ptr<VoSurfaceNode>> nodes;
};

TEST_F(Bodies, ADrilledBlockIsClosed) {
    const double size[] = {6, 4, 2}, radius = 1;
    const double low[] = {0, 0, 0}, middle[] = {3, 2, 0}, top[] = {3, 2, 2};
    std::vector<std::unique_ptr<VoSurface>> faces;
    for (int axis = 0; axis < 3; ++axis)
        for (const int end : {0, 1}) {
            double from[3], to[3];
            for (int k = 0; k < 3; ++k) {
                // Both corners share the coordinate along the axis and differ in the other two:
                // for axis 0 and end 1 the face runs from (6, 0, 0) to (6, 4, 2). The faces are
                // stored as x = 0, x = 6, y = 0, y = 4, z = 0, z = 2.
                from[k] = k == axis ? end * size[k] : low[k];
                to[k] = k == axis ? from[k] : size[k];
            }
            faces.push_back(side(from, to, axis, axis == 2 ? radius : 0));
        }
    VoSurface wall;
    VoSurfaceNode wallNode;
    ASSERT_EQ(wall.createCylinder(middle, top, radius), kSuccess);
    wallNode.create(&wall);
    // Cuts nothing away, but gives the cylinder the region that is added to the shell later.
    trim(wall);

    // Puts the bottom first, which borders on all four sides. Otherwise x = 6 would be added right
    // after x = 0, and those two have no edge in common.
    std::swap(faces[0], faces[4]);  // one that all but the last touch
    VoShell shell;
    for (const auto& face : faces) {
        const std::unique_ptr<VoTrimRegion> region(face->firstTrimRegion());
        ASSERT_EQ(&face == &faces[0] ? shell.create(region.get()) : shell.addToShell(region.get()), kSuccess)
            << &face - &faces[0];
    }
    double open = 0, area = 0;
    EXPECT_EQ(shell.circumference(open, true, 1), kSuccess);
    EXPECT_NEAR(open, 0, 1e-6) << "only the hole is open";
    EXPECT_EQ(shell.area(area, true, 1), kSuccess);
    // The six sides come to 88, less a disc of area pi in the bottom and one in the top. The wall
    // isn't in the shell yet.
    EXPECT_NEAR(area, 2 * (24 + 12 + 8) - 2 * pi, 1e-3);
    EXPECT_EQ(shell.addToShell(std::unique_ptr<VoTrimRegion>(wall.firstTrimRegion()).get()), kSuccess);
    EXPECT_EQ(shell.circumference(open, true, 1), kSuccess);
    EXPECT_NEAR(open, 0, 1e-6);

    // The circumference was 0 even with the holes open, so it can't show that the wall closed
    // them. This flag and the mesh checks below can.
    EXPECT_TRUE(VoFriend::getShellPtr(&shell)->closed);

    const std::unique_ptr<VoShellNode> node(shell.shellNode());
    EXPECT_EQ(node->setSurfaceOrientation(true), kSuccess);  // the first plane's normal leads into the block
    VoDagNode* made = nullptr;
    ASSERT_EQ(VoTesselate::chordHeightDeviationAccurate(made, node.get(), 0.001), kSuccess);
    const std::unique_ptr<VoDagNode> triangles(made);
    const std::unique_ptr<VoMesh> shown(triangles->asMeshNodePtr()->mesh());
    // Has to come before the boundary check: as long as each face has its own corners, the edges
    // between faces count as open.
    EXPECT_EQ(shown->mergeVertices(1e-5f), kSuccess);  // faces have corners of their own
    const qxGeom::CompactMesh& mesh = VoMeshExt::getCompactMesh(triangles->asMeshNodePtr());
    EXPECT_TRUE(meshBoundaries(mesh).empty());
    EXPECT_TRUE(meshCheckGoodTriangles(mesh) && meshCheckManifold(mesh) && meshCheckOriented(mesh));
    // The block is 6 · 4 · 2 = 48 and the drilled cylinder pi · 1 · 2. The tolerance is the
    // allowed deviation of 0.001 over a surface of about 88.
    EXPECT_NEAR(volume(mesh), 48 - 2 * pi, 0.001 * 88);
}

TEST_F(Bodies, TrimsMayRunOverASeam) {
    const double low[] = {0, 0, 0}, top[] = {0, 0, 6};
    VoSurface tube;
    VoSurfaceNode node;
    ASSERT_EQ(tube.createCylinder(low, top, 2), kSuccess);
    node.create(&tube);
    double d[4], area = 0;
    zq_domain(VoFriend::getSurfacePtr(&tube), d);
    // A quarter of the way round, half of it on each side of the seam, and a third of the height
    const int round = tube.uForm() == kOpen, along = 1 - round;
    double corners[5][4] = {};
    for (int i = 0; i < 5; ++i) {
        // The corners go near and low, far and low, far and high, near and high, and the fifth is
        // the first again, which closes the outline.
        const bool far = i == 1 || i == 2, high = i == 2 || i == 3;
        // 1.125 lies an eighth beyond the end of the domain on purpose: the outline runs straight
        // on across the seam instead of being split there.
        corners[i][round] = std::lerp(d[round], d[round + 2], far ? 1.125 : 0.875);
        corners[i][along] = std::lerp(d[along], d[along + 2], high ? 2 / 3.0 : 1 / 3.0);
        corners[i][3] = 1;
    }
    const double knots[] = {0, 1, 2, 3, 4};
    VoCurveOnSurface outline;
    ASSERT_EQ(outline.create(1, kClosed, 5, knots, 5, corners), kSuccess);
    const VoCurveOnSurface* curves[] = {&outline};
    ASSERT_EQ(VoSurfaceExt::trim3D(&tube, 1, curves, 1e-6), kSuccess);
    outline.deleteObject();
    EXPECT_EQ(tube.area(area, false, 1), kSuccess);
    // A quarter of the circumference 4 pi is pi, times a third of the height, 2.
    EXPECT_NEAR(area, 2 * pi, 1e-3);
    VoDagNode* made = nullptr;
    ASSERT_EQ(VoTesselate::chordHeightDeviationAccurate(made, &node, 0.001), kSuccess);
    const std::unique_ptr<VoDagNode> triangles(made);
    // The tube stands on the z axis, so each vertex has to be at distance 2 from it. One that
    // strayed off the surface while the seam was crossed would show here.
    for (const auto& p : VoMeshExt::getCompactMesh(triangles->asMeshNodePtr()).vertices)
        EXPECT_NEAR(std::hypot(p[0], p[1]), 2, 1e-5);
}

}  // namespace
