// Bodies as programs build them: surfaces, trimmed by curves and stitched face by face.
#include <cmath>
#include <filesystem>
#include <numbers>

#include "../surfaces.h"
#include "base/linear/points.h"
#include "files/stl/writer.h"
#include "meshes/compact_mesh.h"
#include "nurbs/build.h"
#include "scene/places/instance.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoGroupNode.h"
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
using qxLinear::Vector;
using std::numbers::pi;

// Builds solids out of trimmed faces and checks that they are closed, oriented outwards and of the
// volume that geometry predicts. The tests make surfaces, cut them with outlines drawn in their
// parameters and stitch the regions into a shell. Then expectBody() turns the node into triangles
// along two routes, the mesh node and the STL export, and measures both. Tessellation is inexact,
// so volumes are compared within the chord tolerance times the area. The surfaces' wrappers stay
// with the fixture until the test ends.
constexpr double kZ[] = {0, 0, 1}, kX[] = {1, 0, 0};

/// u minimum, v minimum, u maximum, v maximum
std::array<double, 4> domainOf(const VoSurface& surface) {
    std::array<double, 4> domain{};
    zq_domain(VoFriend::getSurfacePtr(&surface), domain.data());
    return domain;
}

// The greatest distance between triangles and surface. Faces that are off by at most this much
// change the enclosed volume by about this times their area, which is where the bounds on volumes
// come from.
constexpr double kTolerance = 0.001;

std::unique_ptr<VoMeshNode> trianglesOf(const VoDagNode& node) {
    // Stays null if the tessellation makes nothing, so the result can be null and callers that go
    // on with it have to check.
    VoDagNode* made = nullptr;
    EXPECT_EQ(VoTesselate::chordHeightDeviationAccurate(made, &node, kTolerance), kSuccess);
    return std::unique_ptr<VoMeshNode>(made ? made->asMeshNodePtr() : nullptr);
}

// Adds up the signed tetrahedra between the origin and the triangles. For a closed mesh the origin
// may lie anywhere, and the sum is positive if the triangles face outwards, negative if they face
// inwards. For an open mesh the sum depends on the origin.
double volumeOf(const qxGeom::CompactMesh& mesh) {
    double sum = 0;
    for (const qxGeom::Triangle& t : mesh.triangles) {
        const auto corner = [&](int i) { return Vector(mesh.vertices[t[i]].data()); };
        sum += dot(corner(0), cross(corner(1), corner(2))) / 6;
    }
    return sum;
}

class Bodies : public Surfaces {
 protected:
    Bodies() { VoUniverse::initialize(); }

    /// Curves that lie on no surface are their maker's to delete.
    struct DeleteCurve {
        // Two things have to go: deleteObject() removes the curve itself, delete the wrapper
        // around it.
        void operator()(VoCurveOnSurface* curve) const {
            curve->deleteObject();
            delete curve;
        }
    };
    using Outline = std::unique_ptr<VoCurveOnSurface, DeleteCurve>;

    // Goes round the rectangle from the lower corner in u and v, first along u. Degree 1 with five
    // points, the last equal to the first, makes four straight sides with a knot at each corner.
    static Outline rectangle(const std::array<double, 4>& d) {
        const double corners[][4] = {{d[0], d[1], 0, 1},
                                     {d[2], d[1], 0, 1},
                                     {d[2], d[3], 0, 1},
                                     {d[0], d[3], 0, 1},
                                     {d[0], d[1], 0, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        Outline outline(new VoCurveOnSurface);
        EXPECT_EQ(outline->create(1, kClosed, 5, knots, 5, corners), kSuccess);
        return outline;
    }
    /// In the middle of a plane, whose parameters are its lengths, or beside it.
    static Outline circle(const VoSurface& plane, double radius, double u = 0, double v = 0) {
        const auto d = domainOf(plane);
        // u and v shift the centre away from the middle of the domain, so a caller need not know
        // where the domain begins.
        const double middle[] = {(d[0] + d[2]) / 2 + u, (d[1] + d[3]) / 2 + v, 0};
        VoCurve drawn;
        EXPECT_EQ(drawn.createArc(middle, kZ, kX, radius, 0, 2 * pi, 3, false), kSuccess);
        Outline outline(new VoCurveOnSurface);
        EXPECT_EQ(outline->create(&drawn), kSuccess);
        // The outline was made from the drawn curve but does not depend on it any longer, so the
        // drawing can go.
        drawn.deleteObject();
        return outline;
    }
    static void trim(VoSurface& surface, const Outline& outline, const Outline& hole = {}) {
        const VoCurveOnSurface* curves[] = {outline.get(), hole.get()};
        // The outer outline comes first and the hole after it. Without a hole the count is 1, so
        // the null in the second place is not looked at.
        EXPECT_EQ(VoSurfaceExt::trim3D(&surface, hole ? 2 : 1, curves, 1e-6), kSuccess);
    }

    VoSurface* show(std::unique_ptr<VoSurface> surface) {
        VoSurfaceNode node;
        EXPECT_EQ(node.create(surface.get()), kSuccess);
        // The vector owns the wrapper, and the pointer returned stays good when the vector grows,
        // since growing moves the unique_ptrs and not the surfaces.
        return surfaces.emplace_back(std::move(surface)).get();
    }

    static void stitch(VoShell& shell, const VoSurface& face) {
        const std::unique_ptr<VoTrimRegion> region(face.firstTrimRegion());
        // A shell wrapper without a shell is not valid yet, so the first face creates the shell
        // and the later ones are added to it.
        EXPECT_EQ(VoIsValid(&shell) ? shell.addToShell(region.get()) : shell.create(region.get()), kSuccess);
    }

    /// Triangles that close, and everywhere have their outer side outside.
    static void expectBody(const VoDagNode& node, double volume, double area) {
        const auto made = trianglesOf(node);
        ASSERT_TRUE(made);
        const std::unique_ptr<VoMesh> triangles(made->mesh());
        EXPECT_EQ(triangles->mergeVertices(1e-5f), kSuccess);  // faces have corners of their own
        const qxGeom::CompactMesh& mesh = VoMeshExt::getCompactMesh(made.get());
        // Before the vertices were merged, the edges between faces would have counted as
        // boundaries, since each face brings corners of its own.
        EXPECT_TRUE(meshBoundaries(mesh).empty());
        const qxGeom::MeshCharacteristics checked(mesh);
        EXPECT_TRUE(checked.checkGoodTriangles() && checked.checkManifold() && checked.checkOriented());
        EXPECT_NEAR(volumeOf(mesh), volume, kTolerance * area);

        // The export takes the node itself and not the mesh made above, so closing the gaps
        // between faces is checked a second time, independently.
        qxDMA::StlShellExport printed{DagNodeInstance(VoFriend::getDagNode(&node))};
        ASSERT_TRUE(printed.prepare(kTolerance));
        EXPECT_TRUE(printed.boundaryPoints().empty());
        EXPECT_NEAR(volumeOf(printed.mesh()), volume, kTolerance * area);
    }
    // Asks the shell first and then its triangles. The area may be off by 0.02 percent; the
    // circumference is the length of open edges and has to be 0. It is written over the area in
    // the same variable, so a call that wrote nothing would be noticed.
    static void expectBody(const VoShell& shell, double volume, double area) {
        EXPECT_TRUE(VoFriend::getShellPtr(&shell)->closed);
        double value = -1;
        EXPECT_EQ(shell.area(value, true, 1), kSuccess);
        EXPECT_NEAR(value, area, 2e-4 * area);
        EXPECT_EQ(shell.circumference(value, true, 1), kSuccess);
        EXPECT_NEAR(value, 0, 1e-9);
        expectBody(*std::unique_ptr<VoShellNode>(shell.shellNode()), volume, area);
    }

    std::vector<std::unique_ptr<VoSurface>> surfaces;
};

/// What a circle fills that turns about an axis in its plane. Where it crosses the axis, the larger part or the smaller one.
double tubeVolume(double major, double minor, bool outer) {
    constexpr int kSlices = 200000;
    double sum = 0;
    for (int i = 0; i < kSlices; ++i) {
        // Cuts the circle into thin slices across the axis and takes the middle of each. At height
        // z the circle reaches from near to far, measured from the axis.
        const double z = minor * ((i + 0.5) * 2 / kSlices - 1), half = std::sqrt(minor * minor - z * z);
        const double far = major + half, near = major - half;
        // A slice turns into a ring, or into a full disc where near is not positive. With major 1
        // and minor 2 at z = 0, far is 3 and near is -1: the larger part counts 9 and the smaller
        // one 1, both still to be multiplied by pi. Where the circle does not reach over the axis
        // the smaller part is empty.
        sum += outer ? far * far - (near > 0 ? near * near : 0) : near < 0 ? near * near : 0;
    }
    return pi * sum * 2 * minor / kSlices;
}

TEST_F(Bodies, ClosedSurfacesAreBodies) {
    const double centre[] = {1, 2, 3};
    struct Ring {
        double major, minor;
        bool outer;
    };
    // In turn: an open ring, one whose hole has shrunk to a point, the larger and the smaller part
    // of a circle that crosses the axis, and a negative radius, which is expected to give the
    // larger part although outer is false.
    for (const Ring& ring : {Ring{3, 1, true}, {1, 1, true}, {1, 2, true}, {1, 2, false}, {-1, 2, false}}) {
        SCOPED_TRACE(testing::Message() << ring.major << ' ' << ring.minor << ' ' << ring.outer);
        VoSurface& torus = *show(std::unique_ptr<VoSurface>(
            VoSurfaceExt::createDegenerateTorus(centre, kZ, ring.major, ring.minor, ring.outer)));
        double area = 0;
        // Read from the surface since it just sets the tolerance for the volume.
        EXPECT_EQ(torus.area(area, true, 1), kSuccess);
        expectBody(*std::unique_ptr<VoSurfaceNode>(torus.surfaceNode()),
                   tubeVolume(std::abs(ring.major), ring.minor, ring.outer || ring.major < 0), area);
    }
    VoSurface& ball = *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createSphere(centre, 2)));
    expectBody(*std::unique_ptr<VoSurfaceNode>(ball.surfaceNode()), 32 * pi / 3, 16 * pi);
}

TEST_F(Bodies, ADrilledBlockIsClosed) {
    const double size[] = {6, 4, 2}, low[] = {3, 2, 0}, high[] = {3, 2, 2};
    VoShell shell;
    // Each pair names the axis that a face is square to and which end it lies at. For {0, 1} the
    // corners become (6, 0, 0) and (6, 4, 2). The normals point up the axis at both ends, so
    // opposite faces disagree about the outside, and stitching has to settle that.
    for (const auto& [axis, end] : {std::pair(2, 0), {0, 0}, {0, 1}, {1, 0}, {1, 1}, {2, 1}}) {
        double from[3] = {}, to[3], normal[3] = {};
        std::copy_n(size, 3, to);
        from[axis] = to[axis] = end * size[axis];
        normal[axis] = 1;
        VoSurface& side =
            *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createPlane(from, normal, from, to)));
        // Just the two faces square to z are drilled. The hole has radius 1 and sits in the
        // middle, at (3, 2), where the cylinder below stands.
        trim(side, rectangle(domainOf(side)), axis == 2 ? circle(side, 1) : Outline());
        stitch(shell, side);
    }
    VoSurface& wall = *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createCylinder(low, high, 1)));
    trim(wall, rectangle(domainOf(wall)));
    stitch(shell, wall);
    // The first plane's normal leads into the block.
    const std::unique_ptr<VoShellNode> node(shell.shellNode());
    EXPECT_EQ(node->setSurfaceOrientation(true), kSuccess);
    // The block holds 6 * 4 * 2 = 48 and the drill takes pi * 1 * 2. Of the six faces' area two
    // discs of pi are lost, and the wall of the hole adds 2 * pi * 1 * 2.
    const double volume = 48 - 2 * pi, area = 2 * (24 + 12 + 8) - 2 * pi + 4 * pi;
    expectBody(shell, volume, area);

    // Taken apart, the faces keep their openings and their outer sides.
    const std::unique_ptr<VoGroupNode> group(shell.unstitchShell());
    double sum = 0;
    // The faces are open meshes, but all are measured from the same origin, so their signed parts
    // still add up to the volume of the block. One face turned the wrong way would spoil the sum.
    // reset() gets the next node before it frees the current one.
    for (std::unique_ptr<VoDagNode> face(group->childNode()); face; face.reset(face->nextNode()))
        sum += volumeOf(VoMeshExt::getCompactMesh(trianglesOf(*face).get()));
    EXPECT_NEAR(sum, volume, kTolerance * area);

    // Mirrored and stored, it stays closed and keeps its outer side.
    EXPECT_EQ(node->setRotation(30, 40, 50), kSuccess);
    // A scale of -1 reverses the sense of the triangles but not the size, so the volume must come
    // out the same and positive.
    EXPECT_EQ(node->setScale(-1, 1, 1), kSuccess);
    expectBody(*node, volume, area);
    const std::string file = testing::TempDir() + "drilled block.wire";
    EXPECT_EQ(VoUniverse::store(file.c_str(), node.get()), kSuccess);
    // With the scene emptied, the first node after reading the file can come from nowhere else.
    // The old wrappers are invalid from here on.
    EXPECT_EQ(VoUniverse::deleteAll(), kSuccess);
    EXPECT_EQ(VoUniverse::retrieve(file.c_str()), kSuccess);
    // Removed before the ASSERT below, which could otherwise leave the test with the file still
    // there.
    std::filesystem::remove(file);
    const std::unique_ptr<VoDagNode> back(VoUniverse::firstDagNode());
    ASSERT_TRUE(back);
    EXPECT_EQ(back->type(), kShellNodeType);
    expectBody(*back, volume, area);
}

TEST_F(Bodies, HolesThroughABlockMayTouchEachOtherAndItsSides) {
    using Holes = std::vector<std::pair<double, double>>;
    // The block reaches from -3 to 3 and the holes have radius 1. Two at -1 and 1 touch in the
    // middle; one at 2 touches a side, and at (2, 2) two sides; three in a row touch each other
    // and both sides.
    for (const Holes& holes : {Holes{{-1, 0}, {1, 0}}, {{2, 0}}, {{2, 2}}, {{0, -2}, {0, 0}, {0, 2}}}) {
        SCOPED_TRACE(testing::Message() << holes.size() << " from " << holes[0].first);
        VoShell shell;
        for (const auto& [axis, end] : {std::pair(2, 0), {0, 0}, {0, 1}, {1, 0}, {1, 1}, {2, 1}}) {
            double from[] = {-3, -3, -1}, to[] = {3, 3, 1}, normal[3] = {};
            // Moves both corners to the same end of the axis: for axis 0 and end 1 both become 3,
            // for end 0 both become -3.
            from[axis] = to[axis] = end ? to[axis] : from[axis];
            normal[axis] = 1;
            VoSurface& side =
                *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createPlane(from, normal, from, to)));
            std::vector<Outline> outlines;
            outlines.push_back(rectangle(domainOf(side)));
            if (axis == 2)
                for (const auto& [u, v] : holes) outlines.push_back(circle(side, 1, u, v));
            std::vector<const VoCurveOnSurface*> curves;
            for (const Outline& outline : outlines) curves.push_back(outline.get());
            EXPECT_EQ(VoSurfaceExt::trim3D(&side, int(curves.size()), curves.data(), 1e-6), kSuccess);
            stitch(shell, side);
            // The walls run from bottom to top, so they are added once, with the bottom face, and
            // not again with the top.
            if (axis != 2 || end) continue;
            const auto d = domainOf(side);
            for (const auto& [u, v] : holes) {
                double low[3];
                // Asks the plane where the hole's centre lies in space, since its u and v need not
                // run along x and y. The wall then stands exactly where the outline was cut.
                side.eval((d[0] + d[2]) / 2 + u, (d[1] + d[3]) / 2 + v, false, low, nullptr, nullptr,
                          nullptr);
                const double high[] = {low[0], low[1], 1};
                VoSurface& wall =
                    *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createCylinder(low, high, 1)));
                trim(wall, rectangle(domainOf(wall)));
                stitch(shell, wall);
            }
        }
        const std::unique_ptr<VoShellNode> node(shell.shellNode());
        qxDMA::StlShellExport printed{DagNodeInstance(VoFriend::getDagNode(node.get()))};
        ASSERT_TRUE(printed.prepare(kTolerance));
        EXPECT_TRUE(printed.boundaryPoints().empty());
        const double count = double(holes.size());
        // The outer side is not set here, so the sign is left out. The block holds 6 * 6 * 2 = 72
        // and each hole takes 2 * pi. Flat faces are met exactly, so the walls alone, 4 * pi each,
        // set the tolerance.
        EXPECT_NEAR(std::abs(volumeOf(printed.mesh())), 72 - 2 * pi * count, kTolerance * 4 * pi * count);

        const auto made = trianglesOf(*node);
        ASSERT_TRUE(made);
        EXPECT_EQ(std::unique_ptr<VoMesh>(made->mesh())->mergeVertices(1e-5f), kSuccess);
        EXPECT_TRUE(meshBoundaries(VoMeshExt::getCompactMesh(made.get())).empty());
    }
}

TEST_F(Bodies, ABallWithItsTopCutOffIsClosed) {
    const double centre[] = {0, 0, 0};
    VoSurface& ball = *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createSphere(centre, 5)));
    auto kept = domainOf(ball);
    // Keeps the lower three quarters of the v range, and with them the bottom of the ball.
    kept[3] = std::lerp(kept[1], kept[3], 0.75);
    trim(ball, rectangle(kept));
    double edge[3];
    ball.eval(kept[0], kept[3], false, edge, nullptr, nullptr, nullptr);
    // The cut is measured at a point on the surface instead of being worked out from the
    // parameter. The height counts from the ball's lowest point, at z = -5.
    const double radius = std::hypot(edge[0], edge[1]), height = 5 + edge[2];
    // Faces of other makers rarely meet exactly.
    for (const double gap : {0.0, 0.004}) {
        SCOPED_TRACE(gap);
        const double low[] = {-5, -5, edge[2] + gap}, high[] = {5, 5, edge[2] + gap};
        VoSurface& lid = *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createPlane(low, kZ, low, high)));
        // With a gap the lid lies 0.004 too high and is as much too wide, and the two faces still
        // have to be joined into a closed shell.
        trim(lid, circle(lid, radius + gap));
        VoShell shell;
        stitch(shell, ball);
        stitch(shell, lid);
        const double disc = pi * (radius + gap) * (radius + gap);
        // A ball of radius 5 filled to height h holds pi h² (3 * 5 - h) / 3, and its curved part
        // has the area 2 * pi * 5 * h. The lid adds its disc.
        expectBody(shell, pi * height * height * (15 - height) / 3, 10 * pi * height + disc);
    }
}

TEST_F(Bodies, TrimsMayRunOverASeam) {
    const double low[] = {0, 0, 0}, high[] = {0, 0, 6};
    for (const bool isHole : {false, true}) {
        SCOPED_TRACE(isHole);
        VoSurface& tube = *show(std::unique_ptr<VoSurface>(VoSurfaceExt::createCylinder(low, high, 2)));
        // A quarter of the way round, half of it on each side of the seam, and a third of the height
        const auto d = domainOf(tube);
        // The direction that is closed goes round the tube: if u is open, round is 1, which is v.
        // The other one runs along the axis.
        const int round = tube.uForm() == kOpen, along = 1 - round;
        std::array<double, 4> part{};
        for (const int end : {0, 1}) {
            // Ends at 1.125 of the way round, beyond the end of the domain, so the outline runs
            // over the seam. The index 2 * end + round picks the minimum or the maximum of that
            // direction.
            part[2 * end + round] = std::lerp(d[round], d[round + 2], end ? 1.125 : 0.875);
            part[2 * end + along] = std::lerp(d[along], d[along + 2], (1 + end) / 3.0);
        }
        trim(tube, rectangle(isHole ? d : part), isHole ? rectangle(part) : Outline());
        double area = 0;
        EXPECT_EQ(tube.area(area, false, 1), kSuccess);
        // The tube measures 2 * pi * 2 * 6 = 24 * pi. The part is pi wide, a quarter of 4 * pi,
        // and 2 high, so it has 2 * pi, which is either what is left or what is missing.
        EXPECT_NEAR(area, isHole ? 24 * pi - 2 * pi : 2 * pi, 1e-3);
    }
}

}  // namespace
