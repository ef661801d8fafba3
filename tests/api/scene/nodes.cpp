// Nodes as programs make, move, copy and delete them.
#include <cstring>
#include <filesystem>
#include <functional>
#include <string>

#include "../nodes.h"
#include "animation/skeletons/handles.h"
#include "base/undo.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/leaf_nodes.h"
#include "scene/places/transform.h"
#include "scene/symmetry/symmetry.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoIterator.h"
#include "vorel/VoLayer.h"
#include "vorel/VoLightNode.h"
#include "vorel/VoPersistentID.h"
#include "vorel/VoPickList.h"
#include "vorel/VoSpotLight.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverseExt.h"

namespace {

using testing::ElementsAre;

TEST_F(Nodes, AreMadeMovedAndFound) {
    const Group car = make("car"), wheel = make("wheel", car.get()), nut = make("nut", wheel.get());
    const Group road = make("road");
    EXPECT_EQ(scene(), "road car(wheel(nut))");

    EXPECT_EQ(wheel->addSiblingNode(road.get()), kSuccess);
    EXPECT_EQ(scene(), "car(wheel(nut) road)");
    EXPECT_EQ(nut->addChildNode(car.get()), kFailure) << "it would lie in itself";
    EXPECT_EQ(nut->addSiblingNode(wheel.get()), kFailure);
    EXPECT_EQ(nut->addSiblingNode(nut.get()), kFailure);
    EXPECT_EQ(car->addChildNode(wheel.get()), kSuccess) << "it is there already";
    EXPECT_EQ(car->addChildNode(nullptr), kInvalidArgument);
    EXPECT_EQ(scene(), "car(wheel(nut) road)");

    const Node found(car->searchAcross("nut")), last(car->searchBelow("road"));
    EXPECT_TRUE(VoAreEqual(found.get(), nut.get()));
    EXPECT_TRUE(VoAreEqual(Node(last->prevNode()).get(), wheel.get()));
    EXPECT_TRUE(VoAreEqual(Group(nut->parentNode()).get(), wheel.get()));
    EXPECT_EQ(Node(car->searchBelow("car")), nullptr);
    EXPECT_EQ(Node(car->prevNode()), nullptr) << "the root isn't seen";
    EXPECT_EQ(Group(car->parentNode()), nullptr);
}

TEST_F(Nodes, AreFoundByWhatTheyAreCalledNow) {
    const Group car = make("car"), door = make("door", car.get()), knob = make("knob", door.get());
    const Group road = make("road");
    const auto finds = [](const VoDagNode& from, const char* name) {
        return Node(from.searchAcross(name)) != nullptr;
    };
    EXPECT_TRUE(finds(*road, "knob") && finds(*car, "knob"));
    EXPECT_FALSE(finds(*car, "road")) << "that lies in front of it";
    {
        const VoUndoStep step("rename and move");
        knob->setName("handle");
        road->addChildNode(door.get());
    }
    EXPECT_TRUE(finds(*road, "handle"));
    EXPECT_FALSE(finds(*road, "knob") || finds(*car, "handle"));
    VoUndo::undo();
    EXPECT_TRUE(finds(*car, "knob"));

    VoDagNode::VoCopyOptions asInstance;
    asInstance.setInstanceCopy(true);
    const Node second(door->copyObject(&asInstance));
    EXPECT_TRUE(VoAreEqual(Node(second->searchBelow("knob")).get(), knob.get()));
}

/// A leaf becomes a group around what instances share.
TEST_F(Nodes, FindWhatTheyShowAlsoOnceTheyWereInstanced) {
    const double centre[] = {0, 0, 0};
    VoSurface surface;
    surface.createSphere(centre, 1);
    VoSurfaceNode node;
    node.create(&surface);
    VoDagNode::VoCopyOptions asInstance;
    asInstance.setInstanceCopy(true);
    const Node second(node.copyObject(&asInstance));
    VoLayer layer;
    layer.create("half");
    node.setLayer(&layer);
    for (const bool isReflected : {false, true}) {
        layer.setSymmetric(isReflected);
        EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoSurface>(node.surface()).get(), &surface)) << isReflected;
    }
}

TEST_F(Nodes, TellWhatBecameOfTheirNames) {
    const Group car = make("car"), seat = make("seat#2"), node = make("node#7");
    const struct {
        const char* request;
        VoStatusCode status;
        const char* stored;
    } cases[] = {
        {"node#7", kSuccess, "node#7"},        {"wheel", kSuccess, "wheel"},
        {"seat#2", kNameMadeUnique, "seat#3"}, {"front seat#2", kFailure, "front_seat#2"},
        {"car", kNameMadeUnique, "car#2"},     {nullptr, kInvalidArgument, "car#2"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(node->setName(each.request), each.status) << each.stored;
        EXPECT_STREQ(node->name(), each.stored);
    }
    EXPECT_EQ(node->setName(node->name()), kSuccess);
}

TEST_F(Nodes, ThatProgramsDontSeeArePassedByAndStay) {
    const Group car = make("car"), first = make("first", car.get());
    IK_handle handle;
    const Node hidden = wrap(DAG_new_leaf_node(&handle, DAG_IK_HANDLE, "handle"), car.get());
    const Group last = make("last", car.get());
    EXPECT_EQ(scene(), "car(first last)");
    EXPECT_EQ(Node(car->searchBelow("handle")), nullptr);
    expectError(20001, hidden->deleteObject());
    EXPECT_EQ(Group(hidden->parentNode()), nullptr);

    Node root(VoFriend::constructNullDagNode(VO_getWorld()));
    expectError(20000, root->deleteObject());
    EXPECT_EQ(car->addChildNode(root.get()), kFailure);
    EXPECT_EQ(scene(), "car(first last)");
    DAG_set_down_raw(VoFriend::getDagNode(hidden.get()), nullptr);
}

TEST_F(Nodes, MirroredLeavesStandWhereTheirPairDoes) {
    const Group car = make("car"), first = make("first", car.get());
    Dag_node* leaf = DAG_new_spline_node(scene_test::newSpline());
    const Node curve = wrap(leaf, car.get());
    const Group last = make("last", car.get()), road = make("road");
    ASSERT_NE(DAG_instance_node_symmetry(leaf, true), nullptr);

    EXPECT_TRUE(VoAreEqual(Node(curve->nextNode()).get(), last.get()));
    EXPECT_TRUE(VoAreEqual(Node(curve->prevNode()).get(), first.get()));
    EXPECT_TRUE(VoAreEqual(Group(curve->parentNode()).get(), car.get()));
    EXPECT_EQ(road->addChildNode(curve.get()), kSuccess);
    EXPECT_TRUE(VoAreEqual(Group(curve->parentNode()).get(), road.get()));
    EXPECT_TRUE(VoDagNodeExt::isSymmetric(Group(VoFriend::constructGroupNode(DAG_get_parent(leaf))).get()));
    EXPECT_EQ(curve->deleteObject(), kSuccess);
    EXPECT_EQ(DAG_get_first_child(VoFriend::getDagNode(road.get())), nullptr) << "the pair goes with it";
}

TEST_F(Nodes, OnSymmetricLayersAreReflected) {
    Dag_node* leaf = DAG_new_spline_node(scene_test::newSpline());
    const Group car = make("car");
    const Node curve = wrap(leaf, car.get());
    VoLayer layer;
    layer.create("mirrored");
    curve->setLayer(&layer);
    const auto reflection = [&] { return DAG_get_next_instance(DAG_get_parent(leaf)); };
    EXPECT_EQ(layer.setSymmetric(true), kSuccess);
    ASSERT_TRUE(DAG_get_right_symmetric(reflection()));
    EXPECT_EQ(layer.setSymmetricOrigin(0, 3, 0), kSuccess);
    EXPECT_EQ(DAG_transform_get(reflection()).translation[1], 6);
    EXPECT_EQ(layer.setSymmetric(false), kSuccess);
    EXPECT_FALSE(DAG_get_symmetric(DAG_get_parent(leaf)));
}

// By its own layer, by that of its group, and as a new one on the current layer.
TEST_F(Nodes, ComeToSymmetricLayersReflected) {
    const Group car = make("car"), road = make("road");
    VoLayer layer, plain;
    layer.create("mirrored");
    plain.create("plain");
    ASSERT_EQ(layer.setSymmetric(true), kSuccess);
    ASSERT_EQ(layer.setSymmetricNormal(1, 0, 0), kSuccess);
    road->setLayer(&layer);
    Dag_node* leaves[] = {DAG_new_spline_node(scene_test::newSpline()),
                          DAG_new_spline_node(scene_test::newSpline()), nullptr};
    const Node assigned = wrap(leaves[0], car.get()), moved = wrap(leaves[1], car.get());
    const auto reflected = [&] {
        std::string shown;
        for (Dag_node* leaf : leaves) shown += DAG_get_symmetric(DAG_get_parent(leaf)) ? 'x' : '-';
        return shown;
    };
    {
        const VoUndoStep step("come");
        EXPECT_EQ(assigned->setLayer(&layer), kSuccess);
        EXPECT_EQ(road->addChildNode(moved.get()), kSuccess);
        LY_set_current(layer.number());
        leaves[2] = DAG_new_spline_node(scene_test::newSpline());
        DAG_insert_beside(VO_getWorld(), leaves[2]);
    }
    EXPECT_EQ(reflected(), "xxx");
    EXPECT_TRUE(VoAreEqual(Group(moved->parentNode()).get(), road.get()));
    VoUndo::undo();
    EXPECT_EQ(reflected(), "---");
    EXPECT_EQ(DAG_get_first_child(VoFriend::getDagNode(car.get())), leaves[0]);
    VoUndo::redo();
    EXPECT_EQ(reflected(), "xxx");

    const Group later = make("later", road.get());
    EXPECT_TRUE(VoAreEqual(Node(moved->searchAcross("later")).get(), later.get()))
        << "from the leaf of a pair";
    VoPersistentID* id = nullptr;
    ASSERT_EQ(later->persistentID(id, 1), kSuccess);
    int first, rest;
    id->id(first, rest, rest, rest);
    delete id;
    EXPECT_TRUE(
        VoAreEqual(Node(VoUniverseExt::findDagNodeWithPersistenID(moved.get(), first)).get(), later.get()));

    EXPECT_EQ(later->deleteObject(), kSuccess);
    EXPECT_EQ(assigned->setLayer(&plain), kSuccess);
    EXPECT_EQ(moved->deleteObject(), kSuccess);
    leaves[1] = nullptr;
    EXPECT_EQ(reflected(), "--x");
    EXPECT_EQ(DAG_get_first_child(VoFriend::getDagNode(road.get())), nullptr) << "the pair goes with it";
}

/// Collects the names, and stops at one of them.
struct Names final : VoIterator {
    int func(VoObject* object) override {
        names.emplace_back(object->name());
        if (names.back() == deleted) object->deleteObject();
        return names.back() == stop ? 7 : 0;
    }
    std::vector<std::string> names;
    std::string stop, deleted;
};

TEST_F(Nodes, AreWalkedUntilTheProgramHasEnough) {
    const Group c = make("c"), b = make("b"), a = make("a"), child = make("child", a.get());
    Names names;
    int result = -1;
    EXPECT_EQ(VoUniverse::applyIteratorToDagNodes(&names, result), kSuccess);
    EXPECT_THAT(names.names, ElementsAre("a", "b", "c"));
    EXPECT_EQ(result, 0);

    names = {};
    names.stop = "b";
    EXPECT_EQ(VoUniverse::applyIteratorToDagNodes(&names, result), kSuccess);
    EXPECT_THAT(names.names, ElementsAre("a", "b"));
    EXPECT_EQ(result, 7);

    names = {};
    names.deleted = "a";
    EXPECT_EQ(VoUniverse::applyIteratorToDagNodes(&names, result), kSuccess);
    EXPECT_FALSE(VoIsValid(a.get()));
    EXPECT_FALSE(VoIsValid(child.get()));
    EXPECT_EQ(VoUniverse::applyIteratorToDagNodes(nullptr, result), kInvalidArgument);
}

TEST_F(Nodes, SharedByInstancesAreMetOncePerInstanceOrOnce) {
    const Group car = make("car"), wheel = make("wheel", car.get()), nut = make("nut", wheel.get());
    VoDagNode::VoCopyOptions instances;
    instances.setInstanceCopy(true);
    instances.setNumCopies(2);
    const Node copy(wheel->copyObject(&instances));
    ASSERT_NE(copy, nullptr);
    EXPECT_TRUE(wheel->isInstanced());
    EXPECT_TRUE(nut->isAncestorAnInstance());

    static int nuts;
    const auto count = [](VoDagNode* node) { nuts += !std::strcmp(node->name(), "nut"); };
    nuts = 0;
    VoDagNodeExt::iteratorDagNode(*car, count);
    EXPECT_EQ(nuts, 3);
    nuts = 0;
    VoDagNodeExt::iteratorDagEachNodeOnce(*car, count);
    EXPECT_EQ(nuts, 1);

    const Group copyOfCar(static_cast<VoGroupNode*>(car->copyObject()));
    EXPECT_EQ(VoDagNodeExt::expandInstances(copyOfCar.get()), kSuccess);
    EXPECT_EQ(shown(Node(copyOfCar->childNode())), "wheel#4(nut#2) wheel#5(nut#4) wheel#6(nut#3)");

    const Node camera = wrap(newCameraEye(), car.get());
    EXPECT_FALSE(car->isInstanceable());
    EXPECT_EQ(nut->addChildNode(camera.get()), kFailure) << "it would be in three places";
    EXPECT_EQ(wheel->nextInstanceD(), kSuccess);
    EXPECT_EQ(wheel->nextInstanceD(), kSuccess);
    EXPECT_TRUE(VoAreEqual(wheel.get(), copy.get()));
    EXPECT_EQ(wheel->nextInstanceD(), kFailure);
    EXPECT_TRUE(VoAreEqual(wheel.get(), copy.get()));
}

TEST_F(Nodes, AreCopiedStepByStep) {
    const Group wheel = make("wheel"), nut = make("nut", wheel.get());
    nut->setBlindData(5, 4, "five");
    wheel->setBlindData(5, 4, "five");
    wheel->setBlindData(6, 3, "six");

    VoDagNode::VoCopyOptions options;
    options.setNumCopies(3);
    options.setTranslation(10, 0, 0);
    options.setRotation(0, 30, 0);
    EXPECT_EQ(options.setHierarchy(VoHierarchyType(4)), kInvalidArgument);
    EXPECT_EQ(options.hierarchy(), kHierarchyBoth);

    const int tag = 5;
    const Node last(wheel->copyObject(&options, 1, &tag));
    ASSERT_NE(last, nullptr);
    double x, y, z;
    last->translation(x, y, z);
    EXPECT_DOUBLE_EQ(x, 30);
    last->rotation(x, y, z);
    EXPECT_DOUBLE_EQ(y, 90);
    long size = -1;
    const char* data = nullptr;
    EXPECT_EQ(last->blindData(5, size, data), kSuccess);
    EXPECT_EQ(size, 4);
    EXPECT_EQ(last->blindData(6, size, data), kFailure);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(data, nullptr);
    EXPECT_EQ(Node(wheel->copyObject())->blindData(5, size, data), kFailure);

    options.setNumCopies(0);
    EXPECT_EQ(Node(wheel->copyObject(&options)), nullptr);
    EXPECT_EQ(Node(wheel->copyObject(&options, 0, &tag)), nullptr);
    EXPECT_EQ(Node(wrap(newCameraEye(), wheel.get())->copyObject()), nullptr);
}

TEST_F(Nodes, GoWithUndoAndTakeTheirWrappersAlong) {
    qxUndo::Manager& history = *qxUndo::getInstalledManager();
    const Group car = make("car");
    history.openGroup("edit");
    const Group wheel = make("wheel", car.get());
    car->setTranslation(1, 2, 3);
    history.closeGroup();
    const std::unique_ptr<VoObject> other(wheel->copyWrapper());

    ASSERT_TRUE(history.undo());
    EXPECT_FALSE(VoIsValid(wheel.get()));
    EXPECT_FALSE(VoIsValid(other.get()));
    EXPECT_EQ(wheel->setTranslation(1, 2, 3), kInvalidWrapper);
    double x, y, z;
    ASSERT_EQ(car->translation(x, y, z), kSuccess);
    EXPECT_EQ(x, 0);
    ASSERT_TRUE(history.redo());
    EXPECT_EQ(scene(), "car(wheel)");
}

// ---- What they carry

TEST_F(Nodes, MayLieVeryDeep) {
    constexpr int kDepth = 100'000;
    const Group top = make("top");
    Group inner(static_cast<VoGroupNode*>(top->copyWrapper()));
    for (int i = 0; i < kDepth; ++i) {
        auto next = std::make_unique<VoGroupNode>();
        next->create();
        inner->addChildNode(next.get());
        inner = std::move(next);
    }
    const Node leaf = wrap(DAG_new_spline_node(scene_test::newSpline(1, 1)), inner.get());
    leaf->setName("leaf");
    const auto isAt = [&](double x) {
        double matrix[4][4];
        EXPECT_EQ(leaf->globalTransformationMatrix(matrix), kSuccess);
        return matrix[3][0] == x;
    };
    inner->setTranslation(3, 0, 0);
    EXPECT_TRUE(isAt(3));
    EXPECT_EQ(VoPickList::pickByName("leaf"), kSuccess);
    EXPECT_EQ(VoUniverseExt::cleanupGeometryModel(leaf.get(), 0, 0, 0, 0, 0, 0, 1, 1, 0, 0, 0), 0);
    const std::string name = testing::TempDir() + "deep.igs";
    EXPECT_EQ(VoUniverse::store(name.c_str(), nullptr, false, false, kIgesFile), kSuccess);
    std::filesystem::remove(name);
    EXPECT_EQ(VoUniverseExt::zeroTransformTopLevel(), kSuccess);
    EXPECT_TRUE(isAt(0));
}

TEST_F(Nodes, ShowTheirOtherSideUntilThatIsUndone) {
    const Node surface = wrap(DAG_new_surface_node(scene_test::newSurface(), "surface"), make("group").get());
    const auto isTurned = [&] {
        bool turned = false;
        EXPECT_EQ(surface->getSurfaceOrientation(turned), kSuccess);
        return turned;
    };
    {
        const VoUndoStep step("Turn");
        surface->setSurfaceOrientation(true);
    }
    EXPECT_TRUE(isTurned());
    VoUndo::undo();
    EXPECT_FALSE(isTurned());
    VoUndo::redo();
    EXPECT_TRUE(isTurned());
}

TEST_F(Nodes, HaveDisplayModes) {
    const Group group = make("group");
    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline()), group.get());
    for (int mode = -1; mode <= 10; ++mode) {
        const auto type = static_cast<VoDisplayModeType>(mode);
        const bool known = (mode >= 0 && mode <= 3) || mode == 8 || mode == 9;
        EXPECT_EQ(curve->setDisplayMode(type, true), known ? kSuccess : kInvalidArgument) << mode;
        EXPECT_EQ(curve->isDisplayModeSet(type), known) << mode;
        EXPECT_EQ(curve->setDisplayMode(type, false), known ? kSuccess : kInvalidArgument) << mode;
        EXPECT_FALSE(curve->isDisplayModeSet(type)) << mode;
    }
    curve->setDisplayMode(kDisplayInvisible, true);
    expectError(20005, curve->setDisplayMode(kDisplayBoundingBox, true));

    EXPECT_EQ(group->setDisplayMode(kDisplayDashed, true), kSuccess);
    EXPECT_TRUE(curve->isDisplayModeSet(kDisplayDashed));
    const Node camera = wrap(newCameraEye(), group.get());
    EXPECT_EQ(group->setDisplayMode(kDisplayDashed, false), kFailure);
    EXPECT_FALSE(curve->isDisplayModeSet(kDisplayDashed));
}

TEST_F(Nodes, TellTheirBoundingBox) {
    const Group car = make("car"), wheel = make("wheel", car.get());
    Dag_node* leaf = DAG_new_spline_node(scene_test::newSpline());
    const Node curve = wrap(leaf, wheel.get());
    double own[6], box[6], corners[8][4];
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(curve.get(), own), kSuccess);
    ASSERT_LT(own[0], own[3]);

    curve->setRotation(0, 0, 90);
    wheel->setTranslation(10, 0, 0);
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(car.get(), box), kSuccess);
    EXPECT_NEAR(box[0], 10 - own[4], 1e-12);
    EXPECT_NEAR(box[4], own[3], 1e-12);

    expectError(20002, car->boundingBox(corners));
    car->setDisplayMode(kDisplayBoundingBox, true);
    car->setScale(1, 1, 2);
    car->setTranslation(0, 0, 5);
    ASSERT_EQ(car->boundingBox(corners), kSuccess);
    EXPECT_THAT(corners[6], ElementsAre(box[3], box[4], 2 * box[2] + 5, 1));
    EXPECT_THAT(corners[1], ElementsAre(box[0], box[1], 2 * box[5] + 5, 1));
    EXPECT_EQ(car->boundingBox(nullptr), kInvalidArgument);
}

TEST_F(Nodes, HaveLightsClustersAndCagesInTheirBox) {
    const Group car = make("car");
    const Node curve = wrap(DAG_new_spline_node(scene_test::newSpline()), car.get());
    double own[6], box[6], corners[8][4];
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(curve.get(), own), kSuccess);
    VoSpotLight light;
    ASSERT_EQ(light.create(), kSuccess);
    const std::unique_ptr<VoLightNode> lamp(light.lightNode()), target(light.lookAtNode());
    ASSERT_EQ(car->addChildNode(lamp.get()), kSuccess);
    lamp->setTranslation(100, 0, 0);
    target->setWorldTranslation(100, 0, -8);
    light.setSpreadAngle(90);
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(car.get(), box), kSuccess);
    EXPECT_NEAR(box[3], 106, 1e-6) << "three quarters of the way, half a right angle to each side";
    EXPECT_NEAR(box[2], -6, 1e-6);
    target->setWorldTranslation(100, 0, -80);
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(car.get(), box), kSuccess);
    EXPECT_NEAR(box[2], -60, 1e-6);
    expectError(20007, lamp->setDisplayMode(kDisplayBoundingBox, true));

    VoCluster cluster;
    ASSERT_EQ(cluster.create(), kSuccess);
    const std::unique_ptr<VoClusterNode> mover(cluster.clusterNode());
    EXPECT_EQ(mover->setDisplayMode(kDisplayBoundingBox, true), kFailure) << "it moves nothing";
    ASSERT_EQ(curve->addToCluster(&cluster, 1), kSuccess);
    EXPECT_EQ(mover->setDisplayMode(kDisplayBoundingBox, true), kSuccess);
    curve->setTranslation(0, 7, 0);
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(mover.get(), box), kSuccess);
    EXPECT_NEAR(box[4], own[4] + 7, 1e-6);
    ASSERT_EQ(mover->boundingBox(corners), kSuccess);
    curve->removeFromCluster(&cluster);
    expectError(20003, mover->boundingBox(corners));
}

TEST_F(Nodes, KeepDataTextsAndIdentifiers) {
    const Group node = make("node");
    const std::string text = "made by hand";
    long size = -1;
    const char* data = text.data();
    EXPECT_EQ(node->comment(size, data), kSuccess);
    EXPECT_EQ(data, nullptr);
    EXPECT_EQ(node->setComment(static_cast<long>(text.size()), text.data()), kSuccess);
    EXPECT_EQ(node->setBlindData(1, 4, text.data()), kSuccess);
    EXPECT_EQ(node->setBlindData(1, 8, text.data()), kSuccess);
    EXPECT_EQ(node->comment(size, data), kSuccess);
    EXPECT_EQ(data, text.data());
    EXPECT_EQ(node->blindData(1, size, data), kSuccess);
    EXPECT_EQ(size, 8);
    EXPECT_EQ(node->removeBlindData(1), kSuccess);
    EXPECT_EQ(node->removeBlindData(1), kFailure);
    EXPECT_EQ(node->removeComment(), kSuccess);
    EXPECT_EQ(node->removeComment(), kFailure);
    EXPECT_EQ(node->setBlindData(1, 1L << 40, text.data()), kInvalidArgument);

    VoPersistentID* id = nullptr;
    EXPECT_EQ(node->persistentID(id, 2), kFailure);
    EXPECT_EQ(node->hasPersistentID(1), kFailure);
    EXPECT_EQ(node->persistentID(id, 1), kSuccess);
    const std::unique_ptr<VoPersistentID> own(id);
    EXPECT_EQ(node->hasPersistentID(1), kSuccess);
    const VoPersistentID mine(1, 2, 3, 4);
    EXPECT_EQ(node->setPersistentID(mine, 1), kInvalidArgument);
    EXPECT_EQ(node->setPersistentID(*own, 2), kSuccess);
    EXPECT_EQ(node->setPersistentID(mine, 2), kSuccess);
    EXPECT_EQ(node->persistentID(id, 2), kSuccess);
    EXPECT_TRUE(*std::unique_ptr<VoPersistentID>(id) == mine);

    char uuid[37];
    unsigned int words[4] = {0x0123abcd, 1, 2, 3};
    EXPECT_EQ(VoDagNodeExt::setUniqueIdentifier(node.get(), words), kSuccess);
    EXPECT_EQ(VoDagNodeExt::getUniqueIdentifier(node.get(), uuid), kSuccess);
    EXPECT_EQ(std::string(uuid).substr(0, 9), "0123abcd-");
    words[0] = words[1] = words[2] = words[3] = 0;
    VoDagNodeExt::setUniqueIdentifier(node.get(), words);
    EXPECT_EQ(VoDagNodeExt::getUniqueIdentifier(node.get(), uuid), kFailure);

    EXPECT_EQ(VoDagNodeExt::setDiagColor(node.get(), 0.5F, 0.5F, 1.5F, 1), kInvalidArgument);
    EXPECT_EQ(VoDagNodeExt::setDiagSpecular(node.get(), 0.5F), kSuccess);
    float specularity = 0;
    EXPECT_EQ(VoDagNodeExt::getDiagSpecular(node.get(), specularity), kSuccess);
    EXPECT_EQ(specularity, 0.5F);
}

TEST_F(Nodes, FollowTheirChangesAtOnceOrWhenAsked) {
    const Group node = make("node"), other = make("other");
    static int cycles;
    void (*const handler)(int, int) = [](int, int) { ++cycles; };
    MSG_connect_update(handler);
    const auto cyclesOf = [](const std::function<void()>& changes) {
        cycles = 0;
        changes();
        return cycles;
    };
    EXPECT_EQ(cyclesOf([&] { node->setTranslation(1, 0, 0); }), 1);
    VoUniverse::doUpdates(false);
    EXPECT_EQ(cyclesOf([&] {
                  node->setTranslation(2, 0, 0);
                  other->sendGeometryModifiedMessage();
              }),
              0);
    EXPECT_EQ(cyclesOf([&] { VoUniverse::doUpdates(true); }), 1);
    EXPECT_EQ(cyclesOf([&] { VoUniverse::doUpdates(true); }), 0);

    node->doUpdates(false);
    EXPECT_EQ(cyclesOf([&] { node->setScale(2, 2, 2); }), 0);
    EXPECT_EQ(cyclesOf([&] { node->doUpdates(true); }), 1);
    EXPECT_EQ(cyclesOf([&] { node->doUpdates(true); }), 0);
    MSG_disconnect_update(handler);
}

}  // namespace
