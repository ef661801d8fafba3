// Surfaces that are cut along each other and put together again.
#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <vector>

#include "../surfaces.h"
#include "base/progress.h"
#include "files/stl/writer.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "shapes/faces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIntersect.h"
#include "vorel/VoNurbsPlaneIntersection.h"
#include "vorel/VoShader.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellExt.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoStitchExt.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimBoundaryExt.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimCurveExt.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUniverse.h"

namespace {

using std::numbers::pi;
using Nodes = std::list<VoDagNode*>;

/// -1 where the plane can't cut the object.
template <class Object>
double lengthOfSection(const Object* object, const double* point, const double* normal) {
    // The pieces are the caller's, so each is measured and then freed here. A plane that meets
    // nothing leaves the list empty and gives 0, which is a different answer from the -1 of a call
    // that fails.
    std::list<VoCurve*> pieces;
    if (VoNurbsPlaneIntersection::intersect(object, point, normal, 1e-4, pieces) != kSuccess) return -1;
    double whole = 0;
    for (VoCurve* piece : pieces) {
        double length = 0;
        EXPECT_EQ(piece->length(length, false, 1e-6), kSuccess);
        whole += length;
        piece->deleteObject();
        delete piece;
    }
    return whole;
}

// Builds the parts, joins them and measures what comes out. The nodes made by show() stay with the
// fixture until the test ends, even after stitching has used up the objects they stand for; the
// shells that stitch() returns belong to the test. Areas and bounding boxes show that nothing was
// lost, and a mesh shows whether the joins are tight.
class Stitched : public surface_tests::Surfaces {
 protected:
    Stitched() { VoUniverse::initialize(); }

    /// The node belongs to the fixture.
    VoDagNode* show(VoSurface* made) {
        // Takes over the surface that was made. Only this C++ object goes at the end of the
        // function: the surface itself stays in the node, and tests fetch it again through
        // asSurfaceNodePtr()->surface().
        const std::unique_ptr<VoSurface> surface(made);
        auto node = std::make_unique<VoSurfaceNode>();
        EXPECT_EQ(node->create(surface.get()), kSuccess);
        // The vector may move its unique_ptrs as it grows, but not the nodes they point to, so the
        // returned pointer holds until the fixture goes.
        return nodes.emplace_back(std::move(node)).get();
    }
    VoDagNode* plane(std::array<double, 3> point, std::array<double, 3> normal, std::array<double, 3> low,
                     std::array<double, 3> high) {
        return show(VoSurfaceExt::createPlane(point.data(), normal.data(), low.data(), high.data()));
    }
    /// 1 by 2 by 3, without its top where asked for.
    Nodes box(bool open = false) {
        const std::array<double, 3> low{0, 0, 0}, high{1, 2, 3};
        Nodes sides;
        // The order of the sides is x = 0, x = 1, y = 0, y = 2, z = 0, z = 3.
        // PlanesCutAlongEdgesAndBesideFlatParts picks a side by its place in this order.
        for (int c = 0; c < 3; ++c)
            for (const bool far : {false, true}) {
                if (open && c == 2 && far) continue;
                // Starts from the whole box and flattens it along axis c. For the far side of x,
                // from becomes (1, 0, 0) and to stays (1, 2, 3); for the near side, to becomes (0,
                // 2, 3) instead.
                std::array<double, 3> from = low, to = high, normal{};
                (far ? from : to)[c] = far ? high[c] : low[c];
                // Both sides of an axis get the same normal, so one of them points out of the box
                // and the other into it. Stitching has to cope with that mixture.
                normal[c] = c == 1 ? -1 : 1;  // some inwards, some outwards
                sides.push_back(plane(from, normal, from, to));
            }
        return sides;
    }
    std::vector<std::unique_ptr<VoShellNode>> stitch(const Nodes& given, bool keep = false) {
        Nodes result;
        VoStitchExt::stitchDagList(given, keep, false, false, false, 1e-4, result);
        std::vector<std::unique_ptr<VoShellNode>> shells;
        // The list holds bare pointers, and here each becomes the caller's to free.
        for (VoDagNode* node : result) shells.emplace_back(node->asShellNodePtr());
        return shells;
    }
    static double areaOf(const VoShellNode& node) {
        double area = 0;
        EXPECT_EQ(std::unique_ptr<VoShell>(node.shell())->area(area, true, 1e-6), kSuccess);
        return area;
    }
    // Judges the triangles and not the shell's own record of its edges, which is what
    // VoShellExt::isClosed is asked about. A mesh that can't be prepared counts as not watertight
    // too.
    static bool isWatertight(const VoShellNode& node) {
        qxDMA::StlShellExport mesh{DagNodeInstance(VoFriend::getDagNode(&node))};
        return mesh.prepare(0.01) && mesh.boundaryPoints().empty();
    }

    // In order of creation. Tests that need one particular side find it by its index.
    std::vector<std::unique_ptr<VoDagNode>> nodes;
};

TEST_F(Stitched, SidesBecomeABody) {
    const Nodes sides = box();
    const auto shells = stitch(sides);
    ASSERT_EQ(shells.size(), 1u);
    // The fixture still holds the C++ node, but the object behind it was used up, as stitch()
    // doesn't ask to keep the originals.
    EXPECT_FALSE(VoIsValid(sides.front())) << "the surfaces have gone";
    EXPECT_STREQ(shells[0]->name(), "shell");
    // Two each of 1 by 2, 1 by 3 and 2 by 3 make 2 * (2 + 3 + 6) = 22.
    EXPECT_NEAR(areaOf(*shells[0]), 22, 1e-6);
    EXPECT_TRUE(isWatertight(*shells[0]));
    const std::unique_ptr<VoShell> shell(shells[0]->shell());
    // Starts at a value that can't be right, so that the 0 expected below must come from the call.
    int poles = 7;
    EXPECT_TRUE(VoShellExt::isClosed(shell.get()));
    EXPECT_EQ(VoShellExt::numberOfOpenEdges(shell.get(), poles), 0);
    EXPECT_EQ(poles, 0);
    double low[3], high[3];
    ASSERT_EQ(VoShellExt::getBoundingBox(shell.get(), low, high), kSuccess);
    EXPECT_NEAR(high[1], 2, 1e-9);
}

TEST_F(Stitched, WhatLiesApartStaysApart) {
    // The open box has five sides, with an area of 22 - 2 = 20.
    Nodes given = box(true);
    VoCurve line;
    const double from[] = {0, 0, 0}, to[] = {1, 0, 0};
    line.createLine(from, to);
    VoCurveNode curve;
    curve.create(&line);
    // A curve can't be part of a shell. It goes in first and has to come out first, as the very
    // same node.
    given.push_front(&curve);
    VoDagNode* far = plane({9, 0, 0}, {0, 0, 1}, {9, 0, 0}, {10, 1, 0});
    // Lifted to z = 5 and lying from x = 9 on, this square touches no side of the box, so it has
    // to become a shell of its own, with an area of 1.
    far->setTranslation(0, 0, 5);
    given.push_back(far);
    // A node that was never created, and the null pointer after it, have to be passed over: the
    // three results are the curve, the box and the square.
    const VoSurfaceNode dead;
    given.push_back(const_cast<VoSurfaceNode*>(&dead));
    given.push_back(nullptr);

    // Starts with an entry that has no business there. The count of three shows that the call
    // replaces what the list held and doesn't add to it.
    Nodes result{far};
    edit([&] { VoStitchExt::stitchDagList(given, false, false, false, false, 1e-4, result); });
    ASSERT_EQ(result.size(), 3u);
    EXPECT_EQ(result.front(), &curve);
    // The curve's node lives on the stack and is no shell, so it has to leave the list before the
    // loop, which takes over each entry as a shell to be freed.
    result.pop_front();
    std::vector<double> areas;
    for (VoDagNode* node : result) {
        const std::unique_ptr<VoShellNode> shell(node->asShellNodePtr());
        EXPECT_FALSE(isWatertight(*shell));
        areas.push_back(areaOf(*shell));
    }
    EXPECT_NEAR(areas[0], 20, 1e-6);
    EXPECT_NEAR(areas[1], 1, 1e-6);
    undo();
    EXPECT_TRUE(std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode()));
    // The list still holds two pointers to nodes that the loop has freed. Stitching nothing has to
    // empty it all the same.
    VoStitchExt::stitchDagList({}, false, false, false, false, 1e-4, result);
    EXPECT_TRUE(result.empty());
}

TEST_F(Stitched, ShellsLookLikeTheirSurfaces) {
    const Nodes sides = box();
    VoShader shader;
    ASSERT_EQ(shader.create(), kSuccess);
    const std::unique_ptr<VoSurface> side(sides.front()->asSurfaceNodePtr()->surface());
    // Only one of the six sides wears the shader. The shell has to take it on as a whole, and
    // after unstitching each face has to show it.
    ASSERT_EQ(side->assignShader(&shader), kSuccess);
    const auto shells = stitch(sides);
    ASSERT_EQ(shells.size(), 1u);
    const std::unique_ptr<VoShell> shell(shells[0]->shell());
    const std::unique_ptr<VoShader> worn(shell->firstShader());
    ASSERT_TRUE(worn);
    // The two are separate C++ objects for what should be one shader, so their names are compared
    // and not their addresses.
    EXPECT_STREQ(worn->name(), shader.name());

    const std::unique_ptr<VoGroupNode> apart(shell->unstitchShell());
    ASSERT_TRUE(apart);
    // nextNode() is evaluated before reset() frees the current node, so the walk never reads from
    // a node that has gone.
    for (std::unique_ptr<VoDagNode> face(apart->childNode()); face; face.reset(face->nextNode())) {
        const std::unique_ptr<VoSurface> its(face->asSurfaceNodePtr()->surface());
        const std::unique_ptr<VoShader> left(its->firstShader());
        ASSERT_TRUE(left);
        EXPECT_STREQ(left->name(), shader.name());
    }
}

TEST_F(Stitched, EdgesBelowTheToleranceLeaveNoGap) {
    const Nodes sides = box();
    const std::unique_ptr<VoSurface> side(sides.front()->asSurfaceNodePtr()->surface());
    double d[4];
    ASSERT_EQ(VoSurfaceExt::domain(side.get(), d), kSuccess);
    const double tiny = 1e-5;  // a corner that is cut off
    // The outline is drawn in the side's parameters, with 0 as the third coordinate. The corner at
    // the largest u and smallest v is replaced by two points, joined by an edge of about 1.4e-5,
    // well under the 1e-4 that stitch() passes on.
    const double corners[][3] = {
        {d[0], d[1], 0}, {d[2] - tiny, d[1], 0}, {d[2], d[1] + tiny, 0}, {d[2], d[3], 0}, {d[0], d[3], 0}};
    VoCurve lines[5];
    const VoCurve* outline[5];
    for (int i = 0; i < 5; ++i) {
        // The remainder leads the last line back to the first corner, so the outline closes.
        ASSERT_EQ(lines[i].createLine(corners[i], corners[(i + 1) % 5]), kSuccess);
        outline[i] = &lines[i];
    }
    VoCurveOnSurface curve;
    ASSERT_EQ(curve.create(5, outline), kSuccess);
    const VoCurveOnSurface* const curves[] = {&curve};
    ASSERT_EQ(side->trim(1, curves), kSuccess);
    const auto shells = stitch(sides);
    ASSERT_EQ(shells.size(), 1u);
    // The temporary shell lives until the end of the whole statement, long enough for the call
    // that borrows it.
    EXPECT_TRUE(VoShellExt::isClosed(std::unique_ptr<VoShell>(shells[0]->shell()).get()));
    EXPECT_TRUE(isWatertight(*shells[0]));
    for (VoCurve& line : lines) line.deleteObject();
    curve.deleteObject();
}

/// A dish turned from a profile with corners, and holes in its wall: beside a corner, and touching one.
TEST_F(Stitched, TurnedProfilesWithHolesAreTessellated) {
    // Turned about z, this gives a flat foot from radius 5 to 8 and a sloping wall from radius 8
    // up to 6. The foot has 39 * pi, about 122.5, and the wall 14 * sqrt(13) * pi, about 158.6, so
    // the uncut dish has about 281.
    const double profile[][3] = {{5, 0, 0}, {6, 0, 0}, {8, 0, 0}, {6, 0, 3}}, foot[] = {0, 0, 0},
                 top[] = {0, 0, 1}, along[] = {0, 1, 0};
    const std::unique_ptr<VoCurve> outline(VoCurveExt::createPolyline(4, profile));
    // The ring's centre is 1 above the foot. With radius 0.5 the hole stays clear of the corner at
    // z = 0, and with radius 1 it just reaches it.
    for (const double radius : {0.5, 1.0}) {
        VoSurface dish;
        ASSERT_EQ(dish.createRevolvedSurface(foot, top, outline.get()), kSuccess);
        VoSurfaceNode node;
        VoCurveNode ringNode;
        ASSERT_EQ(node.create(&dish), kSuccess);
        const double centre[] = {0, -30, 1}, side[] = {radius, -30, 1};
        VoCurve ring;
        ASSERT_EQ(ring.createArc(centre, along, side, radius, 0, 2 * pi, 3, true), kSuccess);
        ASSERT_EQ(ringNode.create(&ring), kSuccess);
        ASSERT_EQ(dish.project(&ringNode, along), kSuccess);
        // The angle 1.5 * pi faces -y, where the ring is. Along the profile the parameter is the
        // length so far: 1 + 2 for the two flat pieces, then a third of the wall's sqrt(13), since
        // the wall rises by 3.
        const double u = 1.5 * pi, v = 3 + std::sqrt(13.0) / 3;  // on the wall, 1 above the foot
        // With false the part that holds the point is removed and the rest stays. Were it the
        // other way round, only the small disc would be left and the area would be far below 270.
        ASSERT_EQ(dish.trim(1, &u, &v, false), kSuccess);
        double area = 0;
        ASSERT_EQ(dish.area(area, true, 1e-6), kSuccess);
        EXPECT_GT(area, 270) << "only the hole has gone";
        qxDMA::StlBody body(DagNodeInstance(VoFriend::getDagNode(&node)), 0.01);
        qxGeom::CompactMesh mesh;
        ASSERT_TRUE(body.tessellate(mesh));
        double ofTriangles = 0;
        for (const auto& [a, b, c] : mesh.triangles) {
            double n[3];
            const auto &p = mesh.vertices[a], &q = mesh.vertices[b], &r = mesh.vertices[c];
            for (int k = 0; k < 3; ++k) {
                const int l = (k + 1) % 3, m = (k + 2) % 3;
                // One component of the cross product of two sides of the triangle, with k, l and m
                // in cyclic order. Half the length of that vector is the triangle's area.
                n[k] = double(q[l] - p[l]) * (r[m] - p[m]) - double(q[m] - p[m]) * (r[l] - p[l]);
            }
            ofTriangles += std::hypot(n[0], n[1], n[2]) / 2;
        }
        // Chords fall a little short of round walls, hence the wide margin. With radius 1,
        // triangles laid across the hole would add pi * sqrt(13) / 3, about 3.8, and be noticed.
        EXPECT_NEAR(ofTriangles, area, 2) << "radius " << radius;
        node.deleteObject();
        ringNode.deleteObject();
    }
    outline->deleteObject();
}

TEST_F(Stitched, RoundEdgesAreCutTogether) {
    // A ball with a bore: each of its two edges is one closed curve.
    const double centre[] = {0, 0, 0}, low[] = {0, 0, -10}, high[] = {0, 0, 10};
    VoSurface ball, bore;
    ASSERT_EQ(ball.createSphere(centre, 5), kSuccess);
    ASSERT_EQ(bore.createCylinder(low, high, 2), kSuccess);
    VoSurfaceNode ballNode, boreNode;
    ASSERT_TRUE(ballNode.create(&ball) == kSuccess && boreNode.create(&bore) == kSuccess);
    // Has to come before the trims: it draws the common curves on both surfaces, and these bound
    // the parts that the trims choose between.
    ASSERT_EQ(ball.intersect(&bore), kSuccess);
    double d[4];
    ASSERT_EQ(VoSurfaceExt::domain(&ball, d), kSuccess);
    // The middle of the ball's domain lies on the part outside the bore, and the middle of the
    // bore's domain on the part inside the ball. Without a third argument, trim keeps the part
    // that holds the point.
    const double ballU = (d[0] + d[2]) / 2, ballV = (d[1] + d[3]) / 2;
    ASSERT_EQ(ball.trim(1, &ballU, &ballV), kSuccess);
    ASSERT_EQ(VoSurfaceExt::domain(&bore, d), kSuccess);
    const double boreU = (d[0] + d[2]) / 2, boreV = (d[1] + d[3]) / 2;
    ASSERT_EQ(bore.trim(1, &boreU, &boreV), kSuccess);
    const auto shells = stitch({&ballNode, &boreNode});
    ASSERT_EQ(shells.size(), 1u);
    const std::unique_ptr<VoShell> shell(shells[0]->shell());
    EXPECT_TRUE(isWatertight(*shells[0]));
    // Each face closes on itself round the axis. Splitting cuts the shared edges as well, so the
    // neighbours have to stay joined through it.
    ASSERT_EQ(VoShellExt::splitShell(shell.get()), kSuccess);
    EXPECT_TRUE(VoShellExt::isClosed(shell.get()));
    EXPECT_TRUE(isWatertight(*shells[0]));
}

TEST_F(Stitched, PlanesCutAlongEdgesAndBesideFlatParts) {
    // Two halves of a box meet in the plane y = 0.
    Nodes halves = box();
    // The third side made by box() is the one at y = 0. It leaves the list only; the fixture keeps
    // the node.
    halves.remove_if([&](VoDagNode* side) { return side == nodes[2].get(); });  // the wall between them
    // The loop appends to the other list, so it has to run over a copy. Otherwise it would go on
    // to mirror the mirrored sides without end.
    const Nodes left = halves;
    for (VoDagNode* side : left) {
        VoDagNode::VoCopyOptions mirror;
        // Turns the range 0 to 2 in y into -2 to 0. The halves make one body of 1 by 4 by 3.
        mirror.setScale(1, -1, 1);
        halves.push_back(nodes.emplace_back(side->copyObject(&mirror)).get());
    }
    const auto shells = stitch(halves);
    ASSERT_EQ(shells.size(), 1u);
    const std::unique_ptr<VoShell> shell(shells[0]->shell());
    const double along[] = {0, 1, 0}, upright[] = {1, 0, 0};
    // The plane passes through the open inside at -1, along the edges where the halves meet at 0,
    // and through the flat end at 2. Each time the outline of 1 by 3 has to be counted once, which
    // gives 8.
    for (const double y : {-1.0, 0.0, 2.0}) {
        const double at[] = {0, y, 0};
        EXPECT_NEAR(lengthOfSection(shell.get(), at, along), 2 * (1 + 3), 1e-3) << "at y = " << y;
    }

    // A wall in the form of an L, drawn on a grid. Parts that lie in the plane have the lines where it leaves them.
    const double corners[][3] = {{0, 0, 0}, {9, 0, 0}, {9, 2, 0}, {2, 2, 0}, {2, 8, 0}, {0, 8, 0}, {0, 0, 0}};
    const std::unique_ptr<VoCurve> outline(VoCurveExt::createPolyline(7, corners));
    const double up[] = {0, 0, 1};
    VoSurface wall;
    ASSERT_EQ(wall.createLinearExtrusionSurface(up, 5, outline.get()), kSuccess);
    // Each line is as long as the wall is high, 5. The plane y = 2 holds the step from x = 9 to x
    // = 2, which gives a line at either end, and crosses the wall at x = 0 for a third. The plane
    // x = 2 likewise has lines at y = 2, 8 and 0.
    for (const auto& [place, lines] : {std::pair{0.0, 2}, {1.0, 2}, {2.0, 3}, {8.0, 2}}) {
        // One point on the diagonal serves for both directions, as the normal alone decides
        // whether x or y is held.
        const double at[] = {place, place, 0};
        EXPECT_NEAR(lengthOfSection(&wall, at, along), lines * 5, 1e-3) << "at y = " << place;
        EXPECT_NEAR(lengthOfSection(&wall, at, upright), lines * 5, 1e-3) << "at x = " << place;
    }
    wall.deleteObject();
    outline->deleteObject();
}

/// What a program does: draw on a surface, cut it there, and join the parts.
TEST_F(Stitched, PartsOfATrimmedSurfaceMeetAgain) {
    const double bottom[] = {0, 0, 0}, top[] = {0, 0, 4}, from[] = {5, -1, 1}, to[] = {5, 1, 3},
                 inwards[] = {-1, 0, 0};
    VoSurface tube;
    ASSERT_EQ(tube.createCylinder(bottom, top, 2), kSuccess);
    VoSurfaceNode node;
    ASSERT_EQ(node.create(&tube), kSuccess);
    const double whole = 2 * pi * 2 * 4;

    // Rings round the tube, drawn by planes
    for (const double height : {1.0, 2.5}) {
        // The normal leans, so the rings are ellipses that rise and fall by 0.4: one runs from 0.6
        // to 1.4 and the other from 2.1 to 2.9. Both lean alike, so they stay 1.5 apart in height
        // all the way round.
        VoDagNode* cut = plane({0, 0, height}, {0.2, 0, 1}, {-3, -3, 0}, {3, 3, 4});
        const std::unique_ptr<VoSurface> other(cut->asSurfaceNodePtr()->surface());
        ASSERT_EQ(tube.intersect(other.get()), kSuccess);
        cut->deleteObject();
    }
    VoCurve line;
    line.createLine(from, to);
    VoCurveNode above;
    above.create(&line);
    EXPECT_EQ(tube.project(&above, inwards), kSuccess) << "it ends on the surface and cuts nothing off";

    // The copy is taken after the curves are drawn and before anything is trimmed. Both tubes then
    // carry the same rings, and each can keep what the other drops.
    const std::unique_ptr<VoDagNode> others(node.copyObject());
    const std::unique_ptr<VoSurface> ends(others->asSurfaceNodePtr()->surface());
    double domain[4];
    ASSERT_EQ(VoSurfaceExt::domain(&tube, domain), kSuccess);
    // Height 1.8 of 4 lies above the highest point of the lower ring and below the lowest of the
    // upper one, so the point is in the band whatever the angle.
    const double u = (domain[0] + domain[2]) / 2, v = domain[1] + 1.8 / 4 * (domain[3] - domain[1]);
    ASSERT_EQ(tube.trim(1, &u, &v), kSuccess);
    ASSERT_EQ(ends->trim(1, &u, &v, false), kSuccess);
    double band = 0, rest = 0;
    tube.area(band, true, 1e-6);
    ends->area(rest, true, 1e-6);
    EXPECT_NEAR(band, 2 * pi * 2 * 1.5, 1e-3);
    EXPECT_NEAR(band + rest, whole, 1e-3);

    Nodes result;
    VoStitchExt::stitchDagList({&node, others.get()}, false, false, false, false, 1e-2, result);
    ASSERT_EQ(result.size(), 1u);
    const std::unique_ptr<VoShellNode> shellNode(result.front()->asShellNodePtr());
    const std::unique_ptr<VoShell> shell(shellNode->shell());
    EXPECT_NEAR(areaOf(*shellNode), whole, 1e-3);
    double around = 0;
    EXPECT_EQ(shell->circumference(around, true, 1e-6), kSuccess);
    // Just the open ends count, at 4 * pi each. If the band had not been joined to the rest, the
    // rings would add to this.
    EXPECT_NEAR(around, 2 * 2 * pi * 2, 5e-3) << "the two ends of the tube";

    // A plane cuts a circle out of whatever is left of the tube.
    const double middle[] = {0, 0, 2}, up[] = {0, 0, 1};
    EXPECT_NEAR(lengthOfSection(shell.get(), middle, up), 2 * pi * 2, 1e-3);
    const double beyond[] = {0, 0, 9};
    // The plane passes 5 above the tube. This is a success with no pieces, and not the -1 of a
    // failure.
    EXPECT_EQ(lengthOfSection(shell.get(), beyond, up), 0);
    const ZqOwned<zq_curve> section(
        VoNurbsPlaneIntersection::intersect(VoShellExt::getShellPtr(shell.get()), middle, up, 1e-4));
    ASSERT_TRUE(section);
    EXPECT_NEAR(zq_len_crv(section.get(), 1e-6), 2 * pi * 2, 1e-3);
}

/// Both come from one surface, or have shared it in a file.
TEST_F(Stitched, ShellsStayAsTheyAreWhileOthersChange) {
    using Edit = void (*)(VoDagNode*);
    // Each edit is made to the first shell, and the second has to measure the same before and
    // after. One edit moves points in space and the other changes parameters, so a surface used by
    // both shells would carry either change across.
    const Edit edits[] = {
        [](VoDagNode* node) {
            node->setTranslation(0, 0, 5);
            EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(1, &node), kSuccess);
        },
        [](VoDagNode* node) {
            const std::unique_ptr<VoShell> shell(node->asShellNodePtr()->shell());
            EXPECT_EQ(VoShellExt::normalizeParameters(shell.get()), kSuccess);
        },
    };
    for (const Edit change : edits)
        for (const bool isRead : {false, true}) {
            VoDagNode* const sheet = plane({0, 0, 0}, {0, 0, 1}, {0, 0, 0}, {9, 4, 0});
            const std::unique_ptr<VoSurface> surface(sheet->asSurfaceNodePtr()->surface());
            for (const double x : {3., 5.}) {
                VoDagNode* const wall = plane({x, 0, 0}, {1, 0, 0}, {x, -1, -1}, {x, 5, 1});
                const std::unique_ptr<VoSurface> other(wall->asSurfaceNodePtr()->surface());
                ASSERT_EQ(surface->intersect(other.get()), kSuccess);
                wall->deleteObject();
            }
            double d[4];
            ASSERT_EQ(VoSurfaceExt::domain(surface.get(), d), kSuccess);
            const double u = (d[0] + d[2]) / 2, v = (d[1] + d[3]) / 2;
            // The middle strip from x = 3 to x = 5 holds the point and is taken out. The pieces
            // left, 0 to 3 and 5 to 9, don't touch, hence two shells from one sheet.
            ASSERT_EQ(surface->trim(1, &u, &v, false), kSuccess);
            auto shells = stitch({sheet});
            ASSERT_EQ(shells.size(), 2u);
            if (isRead) {
                const auto facesOf = [&](int i) {
                    return DAG_get_shell_first_face(VoFriend::getDagNode(shells[i].get()));
                };
                // Makes both faces use one surface before storing, so that the shells read back
                // come from a file in which it was shared.
                TR_setFaceSurface(facesOf(1), facesOf(0)->surface);
                const std::string path = testing::TempDir() + "shells.wire";
                ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
                ASSERT_EQ(VoUniverse::deleteAll(), kSuccess);
                ASSERT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
                // The earlier wrappers stand for objects that deleteAll has removed, so both are
                // replaced by the nodes just read.
                shells[0].reset(VoUniverse::firstDagNode()->asShellNodePtr());
                shells[1].reset(shells[0]->nextNode()->asShellNodePtr());
            }
            const auto sizes = [&] {
                const std::unique_ptr<VoShell> shell(shells[1]->shell());
                // The area goes first, then the low corner at 1 to 3 and the high corner at 4 to
                // 6.
                std::array<double, 7> all{areaOf(*shells[1])};
                EXPECT_EQ(VoShellExt::getBoundingBox(shell.get(), &all[1], &all[4]), kSuccess);
                return all;
            };
            const auto before = sizes();
            change(shells[0].get());
            // Compares exactly, with no margin: if nothing in the second shell was touched, the
            // same sums give the same numbers.
            EXPECT_EQ(sizes(), before) << isRead;
            // Empties the universe for the next round, where the first node found after reading
            // has to be that round's first shell.
            ASSERT_EQ(VoUniverse::deleteAll(), kSuccess);
        }
}

TEST_F(Stitched, PlanesCutWhatTrimsLeave) {
    const double u[] = {0, 100}, v[] = {0, 120};
    // The points run along v first. With these knots u equals x and v equals z, so curves drawn in
    // parameters can be read as places on the door.
    const double points[][4] = {{0, 0, 0, 1}, {0, 0, 120, 1}, {100, 0, 0, 1}, {100, 0, 120, 1}};
    VoSurface door;
    VoSurfaceNode node;
    ASSERT_EQ(door.create(1, 1, kOpen, kOpen, 2, 2, u, v, 2, 2, points), kSuccess);
    ASSERT_EQ(node.create(&door), kSuccess);
    VoCurveOnSurface loops[2];  // the outline and a window
    const double middle[] = {50, 80, 0}, wide[] = {35, 0, 0}, high[] = {0, 25, 0}, start[] = {85, 80, 0};
    VoCurve window, sides[4];
    // Start and end are the same point, which gives the whole ellipse and not an arc.
    ASSERT_EQ(window.createEllipse(middle, wide, high, start, start), kSuccess);
    const double corners[][3] = {{0, 0, 0}, {100, 0, 0}, {100, 120, 0}, {0, 120, 0}};
    const VoCurve* outline[4];
    for (int i = 0; i < 4; ++i) {
        ASSERT_EQ(sides[i].createLine(corners[i], corners[(i + 1) % 4]), kSuccess);
        outline[i] = &sides[i];
    }
    ASSERT_EQ(loops[0].create(4, outline), kSuccess);
    ASSERT_EQ(loops[1].create(&window), kSuccess);
    const VoCurveOnSurface* const both[] = {&loops[0], &loops[1]};
    ASSERT_EQ(VoSurfaceExt::trim3D(&door, 2, both, 0.001), kSuccess);

    const double across[] = {1, 0, 0};
    // The window spans 15 to 85 in u, so x = 10 misses it and the cut has the full 120. At x = 50
    // it takes out its whole height, 2 * 25, and leaves 70.
    for (const auto& [x, length] : {std::pair(10., 120.), {50., 70.}}) {
        const double place[] = {x, 0, 0};
        EXPECT_NEAR(lengthOfSection(&door, place, across), length, 1e-2) << x;
    }
    for (VoCurve& side : sides) side.deleteObject();
    window.deleteObject(), loops[0].deleteObject(), loops[1].deleteObject();
}

/// The seams of a ball and of the hole through it lie next to each other: the piece of the common edge between them is shorter than
/// some tolerances, and has to be there all the same.
TEST_F(Stitched, SeamsMayNearlyMeet) {
    const double middle[] = {0, 0, 0}, low[] = {0, 0, -20}, high[] = {0, 0, 20}, u = 0.5, v = 0;
    // All of these distances are below the 1e-2 given to stitchDagList, so the short piece of edge
    // is one that joining by distance alone could swallow.
    for (const double apart : {1e-7, 1e-5, 3e-4, 1.5e-3, 2.1e-3, 9e-3}) {
        VoSurface ball, hole;
        VoSurfaceNode ballNode, holeNode;
        ASSERT_EQ(ball.createSphere(middle, 10), kSuccess);
        ASSERT_EQ(hole.createCylinder(low, high, 6), kSuccess);
        ASSERT_EQ(ballNode.create(&ball), kSuccess);
        ASSERT_EQ(holeNode.create(&hole), kSuccess);
        // An arc of this length on a radius of 6 spans apart / 6 radians, given here in degrees.
        // The turn has to come before the intersection, so that the curves are drawn with the
        // seams already in place.
        ASSERT_EQ(holeNode.setRotation(0, 0, apart / 6 * 180 / pi), kSuccess);
        double domain[4];
        ASSERT_EQ(VoSurfaceExt::domain(&hole, domain), kSuccess);
        const double s = domain[0] + 0.3 * (domain[2] - domain[0]), t = (domain[1] + domain[3]) / 2;
        ASSERT_EQ(ball.intersect(&hole), kSuccess);
        ASSERT_EQ(ball.trim(1, &u, &v), kSuccess) << apart;
        ASSERT_EQ(hole.trim(1, &s, &t), kSuccess) << apart;

        Nodes result;
        VoStitchExt::stitchDagList({&ballNode, &holeNode}, false, false, false, false, 1e-2, result);
        ASSERT_EQ(result.size(), 1u) << apart;
        const std::unique_ptr<VoShellNode> node(result.front()->asShellNodePtr());
        const std::unique_ptr<VoShell> ring(node->shell());
        EXPECT_TRUE(VoShellExt::isClosed(ring.get())) << apart;
        // The hole meets the ball at z = ±sqrt(100 - 36) = ±8, so it is 16 high. The ball's zone
        // has 2 * pi * 10 * 16 and the hole's wall 2 * pi * 6 * 16.
        EXPECT_NEAR(areaOf(*node), 2 * pi * 16 * (10 + 6), 1e-2) << apart;
        node->deleteObject();
    }
}

/// The two sides of the wall lie closer together than edges may.
TEST_F(Stitched, ThinWallsAreJoinedWhereTheyMeet) {
    constexpr double kWall = 0.005, kGap = 0.01;
    const double low[] = {0, 0, 0}, high[] = {0, 0, 10};
    // A narrow rectangle beside the axis, turned side by side into bottom, outer wall, top and
    // inner wall. The two rims of the bottom are only 0.005 apart and the gap allowed is 0.01, so
    // an edge has a wrong partner within reach as well as the right one.
    const double corners[][3] = {{4, 0, 0}, {4 + kWall, 0, 0}, {4 + kWall, 0, 10}, {4, 0, 10}};
    Nodes sides;
    for (int i = 0; i < 4; ++i) {
        VoCurve line;
        ASSERT_EQ(line.createLine(corners[i], corners[(i + 1) % 4]), kSuccess);
        sides.push_back(show(VoSurfaceExt::createSurfaceOfRevolution(low, high, &line)));
        line.deleteObject();
    }
    Nodes result;
    VoStitchExt::stitchDagList(sides, false, false, false, false, kGap, result);
    ASSERT_EQ(result.size(), 1u);
    const std::unique_ptr<VoShellNode> node(result.front()->asShellNodePtr());
    const std::unique_ptr<VoShell> shell(node->shell());
    EXPECT_TRUE(VoShellExt::isClosed(shell.get()));
    EXPECT_TRUE(isWatertight(*node));
}

TEST_F(Stitched, RepairsKeepABodyWhole) {
    const double centre[] = {0, 0, 0}, axis[] = {0, 0, 1};
    struct Repair {
        const char* name;
        VoStatusCode (*run)(VoShell*);
        int faces[3];  ///< of a box, a ball and a ring afterwards; 0 where there is nothing to do
    };
    using Ext = VoShellExt;
    // The lambdas capture nothing, so they convert to plain function pointers, and they fill in
    // the extra arguments. A ring closes in both directions and so falls into four faces where a
    // ball falls into two.
    const Repair repairs[] = {
        {"cleanup", [](VoShell* s) { return Ext::cleanup(s); }, {6, 1, 1}},
        {"parameters", [](VoShell* s) { return Ext::normalizeParameters(s); }, {6, 1, 1}},
        {"knots", [](VoShell* s) { return Ext::addKnotsToEdgesAtSurfaceIsoParms(s); }, {6, 1, 1}},
        {"weights", [](VoShell* s) { return Ext::convertEdgesToNonRational(s); }, {6, 1, 1}},
        {"handles", [](VoShell* s) { return Ext::removeHandles(s, 1e-4); }, {6, 1, 1}},
        {"micro rows", [](VoShell* s) { return Ext::removeMicroPatches(s, 1e-4); }, {0, 0, 0}},
        {"closed faces", [](VoShell* s) { return Ext::splitShell(s); }, {6, 2, 4}},
        {"closed surfaces", [](VoShell* s) { return Ext::splitClosedBasis(s, 1, 1e-4); }, {6, 2, 4}},
        {"seams", [](VoShell* s) { return Ext::splitClosedBasis(s, 0, 1e-4); }, {6, 1, 1}},
        {"poles", [](VoShell* s) { return Ext::splitDoublePoles(s, 1); }, {0, 2, 0}},
    };
    for (const Repair& repair : repairs)
        for (int body = 0; body < 3; ++body) {
            SCOPED_TRACE(repair.name + std::to_string(body));
            // Each repair changes its shell, so every round builds its body anew.
            const auto shells =
                stitch(body == 0   ? box()
                       : body == 1 ? Nodes{show(VoSurfaceExt::createSphere(centre, 1))}
                                   : Nodes{show(VoSurfaceExt::createTorus(centre, axis, 3, 1))});
            ASSERT_EQ(shells.size(), 1u);
            const std::unique_ptr<VoShell> shell(shells[0]->shell());
            const double area = areaOf(*shells[0]);
            // A 0 in the table stands for an expected failure. The checks of area and tightness
            // below still run then, as a repair with nothing to do has to leave the body as it
            // was.
            EXPECT_EQ(repair.run(shell.get()), repair.faces[body] ? kSuccess : kFailure);
            const zq_shell* own = Ext::getShellPtr(shell.get());
            if (const int faces = repair.faces[body]) {
                EXPECT_EQ(zq_ring_length(own->first), faces);
            }
            EXPECT_NEAR(areaOf(*shells[0]), area, 1e-3);
            EXPECT_TRUE(Ext::isClosed(shell.get()));
            EXPECT_TRUE(isWatertight(*shells[0]));
        }
}

TEST_F(Stitched, CuttingLeavesNoPeriodicSurface) {
    const double around[] = {0, 1, 2, 3, 4}, along[] = {0, 1};
    std::vector<std::array<double, 4>> points;
    // Four points round a square, each at z = 0 and z = 1, with the direction round the tube as
    // the outer one. The first point isn't repeated, because the periodic form closes the surface
    // by itself.
    for (const auto& [x, y] : {std::pair(1, 0), {0, 1}, {-1, 0}, {0, -1}})
        for (const int z : {0, 1}) points.push_back({1. * x, 1. * y, 1. * z, 1});
    // The number is how many faces the cut should leave. The last one opens the tube at its seam
    // only, so a single face remains.
    const std::pair<VoStatusCode (*)(VoShell*), int> cuts[] = {
        {[](VoShell* s) { return VoShellExt::splitShell(s); }, 2},
        {[](VoShell* s) { return VoShellExt::splitClosedBasis(s, 1, 1e-4); }, 2},
        {[](VoShell* s) { return VoShellExt::splitClosedBasis(s, 0, 1e-4); }, 1},
    };
    for (const auto& [cut, parts] : cuts) {
        auto tube = std::make_unique<VoSurface>();
        ASSERT_EQ(tube->create(3, 1, kPeriodic, kOpen, 5, 2, around, along, 4, 2,
                               reinterpret_cast<double(*)[4]>(points.data())),
                  kSuccess);
        const auto shells = stitch({show(tube.release())});
        const double area = areaOf(*shells.at(0));
        const std::unique_ptr<VoShell> shell(shells[0]->shell());
        EXPECT_EQ(cut(shell.get()), kSuccess);
        int count = 0;
        zq_for_ring(VoShellExt::getShellPtr(shell.get())->first, [&](const zq_face* face) {
            // Counting faces wouldn't be enough, as a single face could still lie on a periodic
            // surface; the form is checked for each.
            EXPECT_NE(face->surface->u.form, ZQ_FORM_PERIODIC);
            ++count;
        });
        EXPECT_EQ(count, parts);
        EXPECT_NEAR(areaOf(*shells[0]), area, 1e-3);
    }
}

/// One curve in space serves both sides of an edge, and they run along it in opposite directions.
TEST_F(Stitched, NeighboursTellTheDirectionOfTheirEdgeAlike) {
    const auto shells = stitch(box());
    const std::unique_ptr<VoShell> shell(shells.at(0)->shell());
    // Takes over the curve it is given. The start has to be evaluated before deleteObject, since
    // the spline is borrowed from that curve.
    const auto startOf = [](VoCurve* made) {
        const std::unique_ptr<VoCurve> curve(made);
        qxLinear::Point start;
        const zq_spline* spline = VoCurveExt::getSplinePtr(curve.get());
        zq_eval_bs_0(spline->start(), spline, start.data());
        curve->deleteObject();
        return start;
    };
    int count = 0;
    for (std::unique_ptr<VoTrimRegion> region(shell->firstTrimRegion()); region;
         region.reset(region->nextRegion())) {
        const std::unique_ptr<VoTrimBoundary> boundary(region->firstBoundary());
        for (std::unique_ptr<VoTrimCurve> edge(boundary->firstCurve()); edge; edge.reset(edge->nextCurve())) {
            const std::unique_ptr<VoTrimCurve> twin(edge->getTwinCurve());
            ASSERT_TRUE(twin);
            int own = -1, its = -1;
            VoTrimCurveExt::curveReversed(edge.get(), own);
            VoTrimCurveExt::curveReversed(twin.get(), its);
            // The starting values of -1 can't satisfy this, so it also shows that the flags were
            // written.
            EXPECT_EQ(own, !its);
            EXPECT_EQ(edge->isReversed(), own == 1);
            // Both copies leave out the reversal, so they have to begin at the same corner. If one
            // were turned round, the starts would lie a whole side of the box apart.
            EXPECT_LT(distance(startOf(edge->unaffected3DCopyNoReverse(1e-4)),
                               startOf(VoTrimCurveExt::unaffected3DCopyNoReverse(twin.get(), 1e-4))),
                      1e-4);
            ++count;
        }
    }
    // Six faces with four edges each: every edge in space is visited from both of its sides.
    EXPECT_EQ(count, 24);
}

TEST_F(Stitched, EdgesKnowTheirNeighbours) {
    const auto shells = stitch(box());
    const std::unique_ptr<VoShell> shell(shells.at(0)->shell());
    const std::unique_ptr<VoTrimRegion> region(shell->firstTrimRegion());
    const std::unique_ptr<VoTrimBoundary> boundary(region->firstBoundary());
    const std::unique_ptr<VoTrimCurve> curve(boundary->firstCurve());
    using Ext = VoTrimCurveExt;

    // The distance starts at -1, so the 0 expected below has to come from the call, which also
    // allocates the two arrays freed here.
    double *uvs = nullptr, *twinUVs = nullptr, apart = -1;
    int count = 0;
    ASSERT_EQ(Ext::getTwinUVs(curve.get(), 3, uvs, twinUVs, count, apart, 1e-4), kSuccess);
    EXPECT_EQ(count, 2 * 5);
    EXPECT_NEAR(apart, 0, 1e-6);
    delete[] uvs;
    delete[] twinUVs;

    int number = 0, direction = 0;
    EXPECT_EQ(VoTrimBoundaryExt::numberOfTrimCurves(boundary.get(), number), kSuccess);
    EXPECT_EQ(number, 4);
    EXPECT_EQ(VoTrimBoundaryExt::boundaryOrientation(boundary.get(), direction), kSuccess);
    EXPECT_EQ(direction, 1);
    double range[2], points[4], length = 0;
    ASSERT_EQ(Ext::domain(curve.get(), range), kSuccess);
    const std::unique_ptr<VoCurve> inSpace(Ext::unaffected3DCopyNoReverse(curve.get(), 1e-4));
    ASSERT_TRUE(inSpace);
    EXPECT_EQ(inSpace->length(length, false, 1e-6), kSuccess);
    EXPECT_EQ(length, std::round(length)) << "a side of the box";
    EXPECT_EQ(Ext::cvVector(Ext::getSplinePtr(curve.get()), points, 5), kInvalidArgument);
    // The start of the range is no place to cut, as one part would be empty. A cut in the middle
    // hands back the same curve as one of the halves, and the boundary goes from 4 curves to 5.
    EXPECT_EQ(Ext::divide(curve.get(), range[0]), nullptr);
    EXPECT_EQ(Ext::divide(curve.get(), (range[0] + range[1]) / 2), curve.get());
    EXPECT_EQ(VoTrimBoundaryExt::numberOfTrimCurves(boundary.get(), number), kSuccess);
    EXPECT_EQ(number, 5);
    EXPECT_TRUE(VoShellExt::isClosed(shell.get())) << "the neighbour's edge is cut too";
    EXPECT_EQ(Ext::raiseDegree(curve.get(), 3), kSuccess);
    EXPECT_EQ(curve->degree(), 3);

    double* corners = nullptr;
    // From here on the number is that of the corners, no longer that of the curves.
    ASSERT_EQ(boundary->convertToUVPolyline(number, corners), kSuccess);
    double inside = 0;
    // Adds up the signed area under the polyline. No step leads from the last corner to the first,
    // so the sum relies on the last one repeating the first. The boundary counted as direction 1
    // and the area has to be positive, equal to the whole domain.
    for (int i = 0; i + 1 < number; ++i)
        inside += (corners[2 * i] * corners[2 * i + 3] - corners[2 * i + 2] * corners[2 * i + 1]) / 2;
    delete[] corners;
    double d[4];
    ASSERT_EQ(zq_domain(VoTrimCurveExt::getzqSurface(curve.get()), d), 0);
    EXPECT_NEAR(inside, (d[2] - d[0]) * (d[3] - d[1]), 1e-9);

    // The order matters: mode 0 turns the boundary from 1 to -1, and mode 1 then brings it back.
    for (const int mode : {0, 1}) {
        EXPECT_EQ(VoTrimBoundaryExt::reverseBoundary(boundary.get(), mode), kSuccess);
        EXPECT_EQ(VoTrimBoundaryExt::boundaryOrientation(boundary.get(), direction), kSuccess);
        EXPECT_EQ(direction, mode ? 1 : -1);
    }
}

}  // namespace
