// Faces: closed curves that are drawn filled, several on a node.
#include <cmath>
#include <filesystem>
#include <memory>

#include "../surfaces.h"
#include "api/look/combined.h"
#include "base/linear/points.h"
#include "base/os/files.h"
#include "shading/assignment.h"
#include "vorel/VoChannel.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoRenderInfo.h"
#include "vorel/VoSet.h"
#include "vorel/VoTM.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoUniverse.h"

namespace {

// A face belongs to the program until a node takes it, and what may be done with it depends on
// that: deletion, shaders and render info answer differently for a free face, the first one on a
// node and a later one.
class Faces : public surface_tests::Surfaces {
 protected:
    Faces() { VoUniverse::initialize(); }

    /// A square at a height, from its corner.
    static std::unique_ptr<VoFace> square(double x, double y, double side, double height = 0) {
        // Up, right, down and back to the start is clockwise seen from above, so the normal points
        // down. The fifth point repeats the first to close the outline.
        const double corners[][4] = {{x, y, height, 1},
                                     {x, y + side, height, 1},
                                     {x + side, y + side, height, 1},
                                     {x + side, y, height, 1},
                                     {x, y, height, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        auto face = std::make_unique<VoFace>();
        // A refused open curve must leave the face uncreated, or the next call would not succeed.
        EXPECT_EQ(face->create(1, kOpen, 5, knots, 5, corners), kInvalidArgument);
        EXPECT_EQ(face->create(1, kClosed, 5, knots, 5, corners), kSuccess);
        return face;
    }
};

// Two edits, adding the hole and removing the outer square, are undone one by one, the later
// first. In between the program deletes its own outer square, which must not disturb the second
// undo.
TEST_F(Faces, LieOnANodeTogether) {
    const auto outer = square(0, 0, 4), hole = square(1, 1, 2), third = square(0, 0, 1);
    VoFaceNode node;
    ASSERT_EQ(node.create(outer.get()), kSuccess);
    EXPECT_EQ(node.create(outer.get()), kAlreadyCreated);
    EXPECT_EQ(outer->deleteObject(), kFailure) << "it is the only one";
    edit([&] { EXPECT_EQ(node.addFace(hole.get()), kSuccess); });
    EXPECT_EQ(node.addFace(hole.get()), kAlreadyCreated);
    EXPECT_EQ(node.addFace(nullptr), kInvalidArgument);

    // nextFaceD() moves the walker itself along the node instead of making another object, and it
    // fails past the last face.
    const std::unique_ptr<VoFace> walker(node.firstFace());
    EXPECT_EQ(walker->prevFaceD(), kFailure);
    EXPECT_EQ(walker->nextFaceD(), kSuccess);
    EXPECT_TRUE(VoFriend::areEqual(walker.get(), hole.get()));
    // Cleared first, so that the number read next comes from the failing step.
    VoStatusHandler::clear();
    EXPECT_EQ(walker->nextFaceD(), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 25001);
    EXPECT_EQ(node.removeFace(hole.get()), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 26003) << "only the first one can go";

    // The second face lies inside the first and is cut out of it as a hole.
    const std::unique_ptr<VoSurface> plate(node.convertToTrimmedSurface(false));
    ASSERT_TRUE(plate);
    double area = 0;
    EXPECT_EQ(plate->area(area, false, 1e-6), kSuccess);
    EXPECT_NEAR(area, 16 - 4, 1e-6);
    plate->deleteObject();

    edit([&] { EXPECT_EQ(node.removeFace(outer.get()), kSuccess); });
    EXPECT_EQ(std::unique_ptr<VoFaceNode>(outer->faceNode()), nullptr);
    EXPECT_EQ(std::unique_ptr<VoFace>(node.firstFace())->nextFace(), nullptr);
    undo();
    EXPECT_TRUE(std::unique_ptr<VoFace>(std::unique_ptr<VoFace>(node.firstFace())->nextFace()));
    EXPECT_EQ(outer->area(area, false, 1e-6), kSuccess) << "the program's goes on existing";
    EXPECT_EQ(outer->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(outer.get()));
    // The edit left to undo is the adding of the hole, so the node has one face again.
    undo();
    EXPECT_EQ(std::unique_ptr<VoFace>(node.firstFace())->nextFace(), nullptr);
    third->deleteObject();
}

TEST_F(Faces, ShareTheirLook) {
    const auto first = square(0, 0, 4), second = square(1, 1, 2), free = square(0, 0, 1);
    VoFaceNode node;
    node.create(first.get());
    node.addFace(second.get());
    VoShader red, blue;
    red.create();
    blue.create();
    // Blue is layered over red, so the walk goes from blue to red and then ends. Both faces answer
    // alike because the shaders are on their node.
    Ir_assign_shader_to_node(VoFriend::getDagNode(&node), api::infoOf(&red));
    Ir_layer_shader_on_node(VoFriend::getDagNode(&node), api::infoOf(&blue));
    for (const VoFace* face : {first.get(), second.get()}) {
        const std::unique_ptr<VoShader> shader(face->firstShader());
        EXPECT_TRUE(VoAreEqual(shader.get(), &blue));
        EXPECT_EQ(face->nextShaderD(shader.get()), kSuccess);
        EXPECT_TRUE(VoAreEqual(shader.get(), &red));
        EXPECT_EQ(face->nextShader(shader.get()), nullptr);
    }
    EXPECT_EQ(free->firstShader(), nullptr);

    VoRenderInfo info;
    // Render info is read and set through the first face of a node. A free face and a later one
    // are refused, with separate error numbers for reading and for setting.
    EXPECT_EQ(first->renderInfo(info), kSuccess);
    info.uniformU = 9;
    EXPECT_EQ(first->setRenderInfo(info), kSuccess);
    const auto expectError = [](int error, VoStatusCode status) {
        EXPECT_EQ(status, kFailure);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), error);
    };
    expectError(25002, free->renderInfo(info));
    expectError(25003, second->renderInfo(info));
    expectError(25004, free->setRenderInfo(info));
    expectError(25005, second->setRenderInfo(info));

    EXPECT_EQ(node.removeFace(first.get()), kSuccess);
    // Set to another value first, so that the 9 must come from what the node has kept.
    info.uniformU = 1;
    EXPECT_EQ(second->renderInfo(info), kSuccess) << "it is the first one now";
    EXPECT_EQ(info.uniformU, 9);
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoShader>(second->firstShader()).get(), &blue));
    for (VoFace* alone : {first.get(), free.get()}) EXPECT_EQ(alone->deleteObject(), kSuccess);
}

TEST_F(Faces, AreMeasuredInTheirPlane) {
    const auto face = square(0, 0, 3, 1), other = square(5, 5, 1, 2);
    VoFaceNode node;
    node.create(face.get());
    // Scaling by 2 makes areas in the world four times as large, 9 * 4 = 36, while the face's own
    // stays 3 * 3 = 9.
    node.setScale(2, 2, 2);
    double area = 0, normal[3], x, y, z;
    EXPECT_EQ(face->area(area, false, 0), kInvalidArgument);
    EXPECT_EQ(face->area(area, false, 1e-6), kSuccess);
    EXPECT_NEAR(area, 9, 1e-9);
    EXPECT_EQ(face->area(area, true, 1e-6), kSuccess);
    EXPECT_NEAR(area, 36, 1e-6);
    EXPECT_EQ(face->normal(normal), kSuccess);
    EXPECT_NEAR(normal[2], -1, 1e-9) << "it runs round clockwise, seen from above";
    EXPECT_EQ(node.normal(x, y, z), kSuccess);
    EXPECT_NEAR(std::abs(z), 1, 1e-9);

    const std::unique_ptr<VoSurface> inWorld(node.convertToTrimmedSurface(true));
    ASSERT_TRUE(inWorld);
    EXPECT_EQ(inWorld->area(area, false, 1e-6), kSuccess);
    EXPECT_NEAR(area, 36, 1e-6);
    inWorld->deleteObject();
    // A face at height 2 may join one at height 1, but then the node has no common plane, hence no
    // normal and no surface.
    EXPECT_EQ(node.addFace(other.get()), kSuccess);
    EXPECT_EQ(node.normal(x, y, z), kFailure) << "it lies higher";
    EXPECT_EQ(node.convertToTrimmedSurface(false), nullptr);
}

/// To where the triangles point that a node is shown by.
qxLinear::Vector shownSide(const VoDagNode* node) {
    qxLinear::Vector normal;
    VoDagNode* made = nullptr;
    if (VoTesselate::uniform(made, node, kTriangles, 1, 1) != kSuccess) return normal;
    const std::unique_ptr<VoDagNode> triangles(made);
    const std::unique_ptr<VoPolyset> polyset(triangles->asPolysetNodePtr()->polyset());
    // One normal is enough for a flat shape. It is in the triangles' own space and needs their
    // matrix before it can be compared with that of another node.
    std::unique_ptr<VoPolysetVertex>(polyset->vertex(0))->normal(normal[0], normal[1], normal[2]);
    VoTM toWorld;
    triangles->globalTransformationMatrix(toWorld);
    toWorld.transNormal(normal[0], normal[1], normal[2]);
    triangles->deleteObject();
    return normal;
}

/// Coordinates with few digits don't quite keep to a plane.
TEST_F(Faces, BecomeSurfacesInFilesThatShowTheirSide) {
    using surface_tests::Row;
    // The slope is z = 0.75 * x, rounded to three digits: 8.137 gives 6.10275, written as 6.103.
    // Corners are thus up to 0.00025 off the plane, and the face still has to count as flat.
    const std::vector<Row> hexagon = {{8.137, 0, 6.103, 1},      {4.2, 7.31, 3.15, 1},
                                      {-3.917, 8.11, -2.938, 1}, {-8.263, 0.4, -6.197, 1},
                                      {-4.1, -7.3, -3.075, 1},   {3.981, -6.93, 2.986, 1}};
    const auto square = [](double height) {
        // One corner is raised: by 0.1 the face still passes for flat, by 2 it does not. The order
        // is clockwise from above, so it looks down.
        return std::vector<Row>{{0, 0, 0, 1}, {0, 10, 0, 1}, {10, 10, height, 1}, {10, 0, 0, 1}};
    };
    const struct {
        const char* what;
        std::vector<Row> corners;
        bool isMirrored, isBent;
    } cases[] = {{"on a slope", hexagon, false, false},
                 {"mirrored", hexagon, true, false},
                 {"downwards, with a corner 1 mm off", square(0.1), false, false},
                 {"bent", square(2), false, true}};
    const std::string path = qxOS::CreateTemporaryFileName();
    for (const auto& c : cases) {
        std::vector<Row> corners = c.corners;
        // Closing the outline makes seven points of the hexagon and five of a square; the knots
        // below suffice for the longer one.
        corners.push_back(corners.front());
        const double knots[] = {0, 1, 2, 3, 4, 5, 6};
        const int count = static_cast<int>(corners.size());
        VoFace face;
        VoFaceNode node;
        ASSERT_EQ(face.create(1, kClosed, count, knots, count,
                              reinterpret_cast<const double(*)[4]>(corners.data())),
                  kSuccess);
        ASSERT_EQ(node.create(&face), kSuccess);
        if (c.isMirrored) node.setScale(1, 1, -1);
        // Taken while the face is still there, as the measure for what conversion and both file
        // formats make of it.
        const qxLinear::Vector side = shownSide(&node);
        const auto expectSurface = [&](const char* from, bool isThere) {
            SCOPED_TRACE(testing::Message() << c.what << ", " << from);
            const std::unique_ptr<VoDagNode> first(VoUniverse::firstDagNode());
            ASSERT_TRUE(first);
            // For a bent face both expectations are turned round: the first node must be no
            // surface, and its normal must differ.
            EXPECT_EQ(first->asSurfaceNodePtr() != nullptr, isThere);
            EXPECT_EQ((shownSide(first.get()) - side).length() < 1e-3, isThere);
            // Emptied for the next round, since the lambda looks at the first node alone.
            VoUniverse::deleteAll();
        };
        ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
        ASSERT_EQ(VoUniverse::store((path + ".igs").c_str(), nullptr, false, false, kIgesFile), kSuccess);
        const std::unique_ptr<VoSurface> made(node.convertToTrimmedSurface(true));
        EXPECT_EQ(made != nullptr, !c.isBent) << c.what;
        // The face has to go before the results are looked at, or it could be the first node
        // found.
        ASSERT_EQ(node.deleteObject(), kSuccess);
        if (made) VoSurfaceNode().create(made.get()), expectSurface("converted", true);
        for (const char* const suffix : {"", ".igs"}) {
            EXPECT_EQ(VoUniverse::retrieve((path + suffix).c_str()), kSuccess);
            expectSurface(suffix, !c.isBent);
            std::filesystem::remove(path + suffix);
        }
    }
}

TEST_F(Faces, StayClosedWhoeverMovesTheirVertices) {
    const auto expectArea = [](const VoFace& face, double wanted) {
        double area = 0;
        EXPECT_EQ(face.area(area, false, 1e-6), kSuccess);
        EXPECT_NEAR(area, wanted, 1e-6);
    };
    // The cluster moves its corners by -2 along x. Corner 0 goes from (0, 0) to (-2, 0) and adds a
    // triangle of 2 * 4 / 2 = 4; corner 2 goes from (4, 4) to (2, 4) and takes away as much; all
    // four together merely shift the square.
    const struct {
        std::vector<int> corners;  ///< in a cluster
        double area;
    } rows[] = {{{0}, 16 + 4}, {{2}, 16 - 4}, {{0, 1, 2, 3}, 16}};
    for (const auto& [corners, area] : rows) {
        SCOPED_TRACE(testing::PrintToString(corners));
        const auto face = square(0, 0, 4);
        VoFaceNode node;
        ASSERT_EQ(node.create(face.get()), kSuccess);
        edit([&] {
            VoCluster cluster;
            cluster.create();
            // The closing point, number 4, is in none of the rows. It has to follow corner 0, or
            // the outline would come open.
            for (const int i : corners) std::unique_ptr<VoCurveCV>(face->getCV(i))->addToCluster(&cluster, 1);
            std::unique_ptr<VoClusterNode>(cluster.clusterNode())->setTranslation(-2, 0, 0);
        });
        expectArea(*face, area);
        undo();
        expectArea(*face, 16);
    }
    const auto animated = square(0, 0, 4);
    VoFaceNode node;
    ASSERT_EQ(node.create(animated.get()), kSuccess);
    // The expression puts the first corner at x = -2, as the cluster did, so the area is 20 again.
    VoChannel().create(std::unique_ptr<VoCurveCV>(animated->firstCV()).get(), 0, "0-2");
    expectArea(*animated, 16 + 4);
}

// A corner can't stay a member once its face leaves the node: cluster and set are both emptied,
// and a single undo has to restore the face and both memberships.
TEST_F(Faces, LeaveClustersAndSetsWithTheirNode) {
    const auto first = square(0, 0, 4), second = square(1, 1, 2);
    VoFaceNode node;
    ASSERT_EQ(node.create(first.get()), kSuccess);
    ASSERT_EQ(node.addFace(second.get()), kSuccess);
    VoCluster cluster;
    VoSet set;
    cluster.create();
    set.create();
    const std::unique_ptr<VoCurveCV> corner(first->getCV(1));
    corner->addToCluster(&cluster, 1);
    corner->addToSet(&set);
    edit([&] { EXPECT_EQ(node.removeFace(first.get()), kSuccess); });
    EXPECT_TRUE(cluster.numberOfMembers() == 0 && set.isEmpty());
    undo();
    EXPECT_TRUE(cluster.numberOfMembers() == 1 && !set.isEmpty());
    first->deleteObject();  // the program's own since then
}

}  // namespace
