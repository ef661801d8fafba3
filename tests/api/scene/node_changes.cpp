// What programs do to nodes as a whole: transforms that go into the geometry, reflections that become objects, joints,
// notes of tools, and how nodes are shown.
#include <functional>
#include <vector>

#include "../nodes.h"
#include "animation/skeletons/joints.h"
#include "base/undo.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "picking/pick_lists.h"
#include "scene/places/construction_plane.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "scene/symmetry/symmetry.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMessage.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoToolMetaData.h"
#include "vorel/VoUniverse.h"

namespace {

using qxLinear::Point;

// Changes whole nodes through the programming interface and checks what becomes of their geometry,
// reflections, joints, notes, display modes and picks. Many tests compare world positions or
// volumes before a change, after it and after its undo. Such changes run inside edit, which makes
// them one group that a single undo takes back; changes made outside it are there to show what an
// undo must leave alone. The undo list and the construction plane are shared by the whole process,
// so the fixture cleans up after each test.
class NodeChanges : public Nodes {
 protected:
    // The tests count on undo() finding their own last edit, so the list has to start empty.
    NodeChanges() { qxUndo::getInstalledManager()->clear(); }
    ~NodeChanges() override {
        MO_cplane_reset();
        qxUndo::getInstalledManager()->clear();
    }
    static void edit(const std::function<void()>& edits) {
        qxUndo::getInstalledManager()->openGroup("edit");
        edits();
        qxUndo::getInstalledManager()->closeGroup();
    }
};

/// The points of everything below a node, in the world.
std::vector<Point> points(Dag_node* top) {
    std::vector<Point> points;
    // Points are matched by index later on, so two results can be compared only while the nodes
    // below top keep their order and number.
    DAG_for_each_below(top, [&](Dag_node* node) {
        const qxLinear::AffineMatrix toWorld = MO_global_affine(node, true);
        const auto add = [&](const double* p) { points.push_back(Point(p) * toWorld); };
        if (const zq_spline* spline = DAG_get_zq_spline(node))
            for (int i = 0; i < spline->cvCount(); ++i) add(spline->cv(i));
        // A sample is enough for surfaces: one row of control points, with the second index held
        // at 1.
        if (const zq_surface* surface = DAG_get_zq_surface(node))
            for (int i = 0; i < surface->u.cvCount(); ++i) add(surface->cv(i, 1));
        if (const PS_Polyset* polyset = DAG_get_polyset(node))
            for (int i = 0; i < polyset->numVertices(); ++i) add(polyset->getVertexPtr(i)->position);
        if (const MO_Mesh* mesh = DAG_get_mesh(node))
            for (const auto& v : mesh->mesh.vertices) points.push_back(Point(v[0], v[1], v[2]) * toWorld);
        // The pivots are added for groups as well, so even a node without geometry, such as
        // "empty" below, must stay in its place.
        points.push_back(MO_get_world_rotate_pivot(node));
        points.push_back(MO_get_world_scale_pivot(node));
    });
    return points;
}

void expectNear(const std::vector<Point>& now, const std::vector<Point>& before, double tolerance) {
    // A failed ASSERT leaves this function but not the test that called it. It keeps the loop from
    // reading past the shorter list.
    ASSERT_EQ(now.size(), before.size());
    for (size_t i = 0; i < now.size(); ++i)
        EXPECT_LT((now[i] - before[i]).length(), tolerance) << "point " << i;
}

TEST_F(NodeChanges, TransformsGoIntoTheGeometry) {
    const Group car = make("car"), wheel = make("wheel", car.get()), empty = make("empty", wheel.get());
    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline()), wheel.get());
    const Node surface = wrap(DAG_new_surface_node(scene_test::newSurface()), wheel.get());
    auto* triangle = new PS_Polyset;
    // The corners (0, 0), (1, 1) and (2, 4) don't lie on a line, so the triangle has an area.
    for (const int corner : {0, 1, 2}) triangle->newVertex(corner, corner * corner, 1);
    const Node polyset = wrap(DAG_new_polyset(triangle), wheel.get());
    const float corners[9] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const int32_t order[3] = {0, 1, 2};
    const Node mesh = wrap(DAG_new_mesh(MO_meshCreateFromArrays(3, corners, 1, order)), car.get());

    car->setRotation(10, 20, 30);
    // The scale is uneven and mirrors, as 1 * 2 * -3 is negative. Above leaves that are rotated
    // themselves it also shears them, which takes a full matrix to carry into the points.
    car->setScale(1, 2, -3);
    car->setRotatePivot(1, 2, 3);
    wheel->setTranslation(5, 6, 7);
    wheel->setScalePivot(4, 4, 4);
    empty->setTranslation(1, 1, 1);
    for (const Node* leaf : {&curve, &surface, &polyset, &mesh}) (*leaf)->setRotation(0, 0, 40);
    MO_cplane_place(Point(1, 2, 3), {0, 0, 90});

    for (const bool inPlane : {false, true}) {
        SCOPED_TRACE(inPlane ? "in a construction plane" : "in the world");
        MO_cplane_set_active(inPlane);
        Dag_node* top = VoFriend::getDagNode(car.get());
        const std::vector<Point> before = points(top);
        // The curve and the mesh also lie below the car, which is listed last. Their transforms
        // must not go into the geometry twice.
        VoDagNode* listed[] = {curve.get(), mesh.get(), car.get()};
        edit([&] { EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(3, listed), kSuccess); });
        expectNear(points(top), before, 1e-5);

        double own[4][4];
        for (const Node* leaf : {&curve, &surface, &polyset, &mesh}) {
            (*leaf)->globalTransformationMatrix(own);
            // The points alone would also match if nothing had been done; the identity shows that
            // the transforms really went into the geometry.
            EXPECT_TRUE(equivalent(qxLinear::AffineMatrix(own), {}, 1e-12));
        }
        ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
        // Compared without tolerance: multiplying by an inverse matrix would leave rounding
        // errors, so the old values themselves must come back.
        EXPECT_EQ(points(top), before) << "exactly";
        ASSERT_TRUE(qxUndo::getInstalledManager()->redo());
        expectNear(points(top), before, 1e-5);
        // Undone once more, so that the second round starts with the transforms in place again.
        ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    }
}

TEST_F(NodeChanges, ChangesForGoodOutliveTheUndoOfOthers) {
    VoPolyset polyset;
    ASSERT_EQ(polyset.create(3, 1), kSuccess);
    const Node node(polyset.polysetNode());
    node->setTranslation(5, 0, 0);
    VoDagNode* nodes[] = {node.get()};
    edit([&] { VoDagNodeExt::zeroTransformDagNode(1, nodes); });
    // Added outside edit while the node has no transform, so it lies at 8 in the world. The undo
    // brings back the translation of 5, and the vertex must then be at 3 in the node's own
    // coordinates to stay where it was. Putting back a saved list of the three old vertices would
    // lose it.
    polyset.newVertex(8, 0, 0);
    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    double x = 0, y = 0, z = 0;
    EXPECT_EQ(std::unique_ptr<VoPolysetVertex>(polyset.vertex(3))->worldPosition(x, y, z), kSuccess);
    EXPECT_EQ(x, 8);
}

/// Six times the volume inside the triangles that show a node, in the world; below 0 when their outer side lies inside.
double shownVolume(const VoDagNode* node) {
    VoDagNode* made = nullptr;
    // This makes a new node for the triangles, which is deleted again below so that measuring
    // leaves nothing in the scene.
    EXPECT_EQ(VoTesselate::chordHeightDeviationFast(made, node, 0.1), kSuccess);
    const Node triangles(made);
    const MO_Mesh* mesh = DAG_get_mesh(VoFriend::getDagNode(made));
    const qxLinear::AffineMatrix toWorld = MO_global_affine(VoFriend::getDagNode(made), true);
    const auto corner = [&](int i) {
        const auto& v = mesh->mesh.vertices[i];
        return qxLinear::Vector(Point(v[0], v[1], v[2]) * toWorld);
    };
    double volume = 0;
    // The triple products aren't divided by 6, so a unit sphere gives about 25 in size, somewhat
    // less with triangles this coarse. That does no harm, as callers only compare one result with
    // another.
    for (const auto& t : mesh->mesh.triangles) volume += dot(corner(t[0]), cross(corner(t[1]), corner(t[2])));
    if (toWorld.det3x3() < 0)
        volume = -volume;  // the triangles of a mirrored node are shown the other way round
    triangles->deleteObject();
    return volume;
}

TEST_F(NodeChanges, TheOuterSideStaysOutsideInMirroredBranches) {
    const double centre[] = {0, 0, 0};
    VoSurface sphere;
    ASSERT_EQ(sphere.createSphere(centre, 1), kSuccess);
    VoSurfaceNode node;
    ASSERT_EQ(node.create(&sphere), kSuccess);
    const double before = shownVolume(&node);
    node.setScale(-1, 1, 1);
    EXPECT_NEAR(shownVolume(&node), before, 1e-3);
    VoDagNode* nodes[] = {&node};
    // The mirroring now goes into the control points, and the transform no longer tells that the
    // sides are turned. Unless the geometry keeps track of that, the volume comes out with the
    // opposite sign.
    edit([&] { EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(1, nodes), kSuccess); });
    EXPECT_NEAR(shownVolume(&node), before, 1e-3);
    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    EXPECT_NEAR(shownVolume(&node), before, 1e-3);
}

TEST_F(NodeChanges, FacesShowTheSameSideWhenTheyAreMirrored) {
    const double knots[] = {0, 1, 2, 3},
                 corners[][4] = {{0, 0, 0, 1}, {3, 0, 0, 1}, {0, 3, 0, 1}, {0, 0, 0, 1}};
    VoFace triangle;
    ASSERT_EQ(triangle.create(1, kClosed, 4, knots, 4, corners), kSuccess);
    VoFaceNode node;
    ASSERT_EQ(node.create(&triangle), kSuccess);
    // Tessellates the face afresh at every call and looks at the normal of one corner in the
    // world. One is enough, as the triangle is flat.
    const auto expectUpwards = [&] {
        VoDagNode* made = nullptr;
        ASSERT_EQ(VoTesselate::uniform(made, &node, kTriangles, 1, 1), kSuccess);
        const Node triangles(made);
        const std::unique_ptr<VoPolyset> polyset(triangles->asPolysetNodePtr()->polyset());
        VoTM toWorld;
        triangles->globalTransformationMatrix(toWorld);
        double x = 0, y = 0, z = 0;
        std::unique_ptr<VoPolysetVertex>(polyset->vertex(0))->normal(x, y, z);
        toWorld.transNormal(x, y, z);
        EXPECT_NEAR(z, 1, 1e-6);
        triangles->deleteObject();
    };
    expectUpwards();
    node.setScale(-1, 1, 1);
    expectUpwards();
    VoDagNode* nodes[] = {&node};
    edit([&] { EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(1, nodes), kSuccess); });
    expectUpwards();
    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    expectUpwards();
}

TEST_F(NodeChanges, BranchesWithInstancesKeepTheirTransforms) {
    const Group car = make("car"), wheel = make("wheel", car.get());
    car->setTranslation(1, 0, 0);
    VoDagNode::VoCopyOptions instance;
    instance.setInstanceCopy(true);
    // The wheel is now shown in two places. Geometry that both share can't take in the transform
    // of one without moving the other.
    const Node copy(wheel->copyObject(&instance));
    VoDagNode* nodes[] = {wheel.get()};
    EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(1, nodes), kFailure);
    double x, y, z;
    // The refusal must leave the group above as it was, too.
    car->translation(x, y, z);
    EXPECT_EQ(x, 1);
    EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(0, nodes), kInvalidWrapper);
    nodes[0] = nullptr;
    EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(1, nodes), kInvalidWrapper);
}

TEST_F(NodeChanges, ClustersThatMoveInPartKeepTheTransformsAroundThem) {
    const Group road = make("road"), car = make("car");
    const Node line = wrap(DAG_new_spline_node(scene_test::newSpline()), road.get());
    Dag_node* const moved = VoFriend::getDagNode(line.get());
    VoCluster cluster;
    cluster.create();
    line->addToCluster(&cluster, 0.5);
    const std::unique_ptr<VoClusterNode> handle(cluster.clusterNode());
    car->addChildNode(handle.get());
    handle->setTranslation(2, 0, 0);
    VoDagNode* nodes[] = {car.get()};
    // Zeroing the car fails only where it has a translation to give away and the points follow the
    // cluster by half. With the car at 0 there is nothing to carry over, and with the full share
    // the points can take it.
    const struct {
        double share, groupAt;
        VoStatusCode status;
    } cases[] = {{0.5, 0, kSuccess}, {0.5, 10, kFailure}, {1, 10, kSuccess}};
    for (const auto& [share, groupAt, status] : cases) {
        line->setPercentEffect(&cluster, share);
        car->setTranslation(groupAt, 0, 0);
        // The cases run one after another on the same nodes, so the points are taken anew once the
        // share and the place are set. They must stay put even when the call is refused.
        const std::vector<Point> before = points(moved);
        EXPECT_EQ(VoDagNodeExt::zeroTransformDagNode(1, nodes), status) << share << ' ' << groupAt;
        expectNear(points(moved), before, 1e-9);
    }
}

TEST_F(NodeChanges, ReflectionsBecomeObjects) {
    const Group car = make("car");
    Dag_node* leaf = DAG_new_spline_node(scene_test::newSpline(3, 2, 5), "line");
    const Node curve = wrap(leaf, car.get());
    car->setTranslation(0, 1, 0);
    curve->setRotation(0, 0, 20);
    // Starts out as a real node, so that the null expected below must have been written by the
    // failing call.
    VoDagNode* created = curve.get();
    expectError(20012, curve->createSymmetricGeometry(created));
    EXPECT_EQ(created, nullptr);

    VoLayer layer;
    layer.create("symmetric");
    EXPECT_EQ(layer.setSymmetric(true), kSuccess);
    EXPECT_EQ(layer.setSymmetricNormal(0, 1, 0), kSuccess);
    curve->setLayer(&layer);
    ASSERT_EQ(curve->createSymmetricGeometry(created), kSuccess);
    const Node reflection(created);
    EXPECT_THAT(reflection->name(), testing::StartsWith("line"));
    // The reflection stands at the top, not below the car, so it has to bring the car's
    // translation along itself.
    EXPECT_EQ(Group(reflection->parentNode()), nullptr);
    std::vector<Point> mirrored = points(leaf);
    // The layer's normal is y, so the world's plane y = 0 is the mirror: a point at y = 1 must
    // come out at y = -1.
    for (Point& p : mirrored) p = Point(p[0], -p[1], p[2]);
    expectNear(points(VoFriend::getDagNode(created)), mirrored, 1e-12);
}

TEST_F(NodeChanges, JointsComeAndGo) {
    const Group arm = make("arm"), hand = make("hand", arm.get());
    Dag_node* node = VoFriend::getDagNode(hand.get());
    edit([&] {
        EXPECT_EQ(hand->addJoint(), kSuccess);
        // Adding a joint where there is one already is no error.
        EXPECT_EQ(hand->addJoint(), kSuccess);
    });
    ASSERT_NE(AN_get_joint(node), nullptr);
    AN_get_joint(node)->limited = 5;
    AN_get_joint(node)->rotation.max[0] = 45;
    // Succeeds although it is cut short: 80 about x is held at the limit of 45, while 90 about y
    // goes through.
    EXPECT_EQ(hand->setRotation(80, 90, 0), kSuccess);
    double x, y, z;
    hand->rotation(x, y, z);
    EXPECT_EQ(x, 45) << "it turns as far as it may";
    EXPECT_EQ(y, 90);
    const Node copy(hand->copyObject());
    EXPECT_EQ(AN_get_joint(VoFriend::getDagNode(copy.get()))->limited, 5);
    EXPECT_EQ(hand->removeJoint(), kSuccess);
    EXPECT_EQ(AN_get_joint(node), nullptr);
    // The limits set before removeJoint are back, so removing a joint doesn't throw its settings
    // away.
    hand->addJoint();
    EXPECT_EQ(AN_get_joint(node)->limited, 5) << "as it was";
}

TEST_F(NodeChanges, ToolsLeaveNotes) {
    const Group car = make("car");
    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline()), car.get());
    EXPECT_EQ(car->createToolMetaData("tool"), nullptr) << "it holds no geometry";
    const std::unique_ptr<VoToolMetaData> notes(curve->createToolMetaData("tool"));
    ASSERT_NE(notes, nullptr);
    // The curve has notes under "tool" by now, and a second set under another name is refused.
    EXPECT_EQ(curve->createToolMetaData("other"), nullptr);
    EXPECT_EQ(curve->getToolMetaData("other"), nullptr);

    EXPECT_EQ(notes->add("a", "1"), kSuccess);
    EXPECT_EQ(notes->add("b", "2"), kSuccess);
    // A label that exists gets the new value and keeps its place, so "a" is still item 0, now with
    // "3". Replacing the unknown "c" reports success but adds nothing, which leaves two items.
    EXPECT_EQ(notes->add("a", "3"), kSuccess);
    EXPECT_EQ(notes->replace("c", "4"), kSuccess);
    EXPECT_EQ(notes->numItems(), 2);
    const std::unique_ptr<VoToolMetaData> same(curve->getToolMetaData("tool"));
    EXPECT_STREQ(same->itemLabel(0), "a");
    EXPECT_STREQ(same->itemValue(0), "3");
    EXPECT_EQ(same->itemValue(2), nullptr);
    // This reports success, but the notes can still be read afterwards; they go when the curve is
    // deleted.
    EXPECT_EQ(same->deleteObject(), kSuccess);
    EXPECT_EQ(same->numItems(), 2);

    curve->deleteObject();
    // Both wrappers outlive the curve and have to notice it: the count turns to -1, and adding is
    // refused.
    EXPECT_EQ(same->numItems(), -1);
    EXPECT_EQ(notes->add("a", "1"), kInvalidWrapper);
}

TEST_F(NodeChanges, LooksAreSharedByWhatLiesBelow) {
    const Group car = make("car"), seat = make("seat", car.get());
    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline()), seat.get());
    const Node camera = wrap(newCameraEye(), car.get());
    EXPECT_EQ(car->setDisplayMode(kDisplayTemplate, true), kSuccess);
    // The mode is set on the car alone; the curve two levels down reports it as its own.
    EXPECT_TRUE(curve->isDisplayModeSet(kDisplayTemplate));
    curve->setDisplayMode(kDisplayBoundingBox, true);
    // Clearing a mode on the group reaches down as well and overrules what was set on the curve
    // itself.
    car->setDisplayMode(kDisplayBoundingBox, false);
    EXPECT_FALSE(curve->isDisplayModeSet(kDisplayBoundingBox));
    expectError(20007, camera->setDisplayMode(kDisplayBoundingBox, true));
    EXPECT_FALSE(camera->isDisplayModeSet(kDisplayBoundingBox));

    // The handler must turn into a plain function pointer, so it can't capture anything and counts
    // in a static. That outlives the test, hence the reset when it is run again.
    static int heard;
    heard = 0;
    void (*const handler)(int, VoDagNode*) = [](int, VoDagNode* node) {
        heard += node->name() == std::string("seat");
    };
    VoMessage::addMessageHandler(kDagVisibleMessage, reinterpret_cast<void*>(handler));
    edit([&] {
        seat->setDisplayMode(kDisplayInvisible, true);
        // Setting the mode a second time changes nothing and must send no message. The count is 1
        // after the edit and 2 after the undo, which sends one of its own.
        seat->setDisplayMode(kDisplayInvisible, true);
    });
    EXPECT_EQ(heard, 1);
    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    EXPECT_EQ(heard, 2);
    EXPECT_FALSE(seat->isDisplayModeSet(kDisplayInvisible));
    // Without this, later tests would go on calling the handler.
    VoMessage::removeMessageHandler(kDagVisibleMessage, reinterpret_cast<void*>(handler));
}

TEST_F(NodeChanges, PolygonsAreFollowedToTheirInstances) {
    VoPolyset polyset;
    ASSERT_EQ(polyset.create(3, 1), kSuccess);
    const std::unique_ptr<VoPolysetVertex> vertex(polyset.vertex(0));
    const Node node(polyset.polysetNode());
    VoDagNode::VoCopyOptions instance;
    instance.setInstanceCopy(true);
    instance.setTranslation(5, 0, 0);
    // The instance has to exist before the first node is deleted, so that the polygons are still
    // shown somewhere.
    const Node other(node->copyObject(&instance));
    ASSERT_EQ(node->deleteObject(), kSuccess);
    double x = 0, y = 0, z = 0;
    // The vertex was taken while the deleted node was still there. It must now find the remaining
    // instance, five units along x.
    ASSERT_EQ(vertex->worldPosition(x, y, z), kSuccess);
    EXPECT_EQ(x, 5);
    const Node shown(polyset.polysetNode());
    EXPECT_TRUE(VoAreEqual(Group(shown->parentNode()).get(), other.get()));
}

TEST_F(NodeChanges, DataOfAnInstancedNodeOutlivesItsInstances) {
    const Group car = make("car");
    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline()), car.get());
    VoDagNode::VoCopyOptions instance;
    instance.setInstanceCopy(true);
    edit([&] { const Node copy(curve->copyObject(&instance)); });
    // Set after the edit, while the curve has two instances. The undo takes back the instance
    // alone, and the data must still be found on the curve that is left.
    curve->setBlindData(5, 4, "five");
    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    long size = 0;
    const char* data = nullptr;
    EXPECT_EQ(curve->blindData(5, size, data), kSuccess);
}

TEST_F(NodeChanges, MovesKeepWhatIsPicked) {
    const Group car = make("car"), wheel = make("wheel"), road = make("road");
    wheel->pick();
    ASSERT_EQ(car->addChildNode(wheel.get()), kSuccess);
    EXPECT_TRUE(wheel->isPicked());
    // The pick list names the parent of what is picked as its owner, so it has to follow the move:
    // first to the car, then to none when the wheel goes to the top level beside the road.
    EXPECT_EQ(PK_active_list()->owner(), VoFriend::getDagNode(car.get()));
    ASSERT_EQ(road->addSiblingNode(wheel.get()), kSuccess);
    EXPECT_EQ(PK_active_list()->owner(), nullptr);
    // A node can't go below itself; that would close a loop.
    EXPECT_EQ(wheel->addChildNode(wheel.get()), kFailure);
    EXPECT_EQ(wheel->unpick(), kSuccess);
    EXPECT_FALSE(car->isPicked());
}

/// An instance makes a group of the node, with the curve below; and then there is a ball in the curve's place.
TEST_F(NodeChanges, WhatTookThePlaceOfACurveIsNone) {
    const double knots[] = {0, 1}, ends[][4] = {{0, 0, 0, 1}, {1, 0, 0, 1}}, centre[] = {0, 0, 0};
    VoCurve line;
    ASSERT_EQ(line.create(1, kOpen, 2, knots, 2, ends), kSuccess);
    VoCurveNode node;
    ASSERT_EQ(node.create(&line), kSuccess);
    VoDagNode::VoCopyOptions options;
    options.setInstanceCopy(true);
    const std::unique_ptr<VoDagNode> copy(node.copyObject(&options));
    // With an instance made, the node still leads to its curve, now one level further down.
    ASSERT_TRUE(std::unique_ptr<VoCurve>(node.curve()));

    // Walks along the top level to the first group, which stands for one of the two instances.
    std::unique_ptr<VoDagNode> group(VoUniverse::firstDagNode());
    while (group && !group->asGroupNodePtr()) group.reset(group->nextNode());
    ASSERT_TRUE(group);
    const std::unique_ptr<VoDagNode> leaf(group->asGroupNodePtr()->childNode());
    VoSurface ball;
    ASSERT_EQ(ball.createSphere(centre, 1), kSuccess);
    VoSurfaceNode other;
    ASSERT_EQ(other.create(&ball), kSuccess);
    // The ball goes in before the curve is deleted, so the group never stands empty and a surface
    // is what the old curve node now leads to.
    EXPECT_EQ(group->asGroupNodePtr()->addChildNode(&other), kSuccess);
    EXPECT_EQ(leaf->deleteObject(), kSuccess);
    // No curve may come back here: reading the ball as one would misinterpret its data.
    EXPECT_FALSE(std::unique_ptr<VoCurve>(node.curve()));
}

}  // namespace
