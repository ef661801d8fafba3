// The scene as a whole: its layers, its own data, and stages.
#include "vorel/VoUniverse.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

#include "../../scene/shapes.h"
#include "../wrappers.h"
#include "api/core/classes.h"
#include "base/os/files.h"
#include "scene/edits.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "vorel/VoCategory.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoLayer.h"
#include "vorel/VoList.h"
#include "vorel/VoNameItem.h"
#include "vorel/VoObjectTable.h"
#include "vorel/VoStatusHandler.h"

namespace {

using testing::ElementsAre;

// Drives one scene through its public wrappers and checks the status, the error number and what
// other wrappers see afterwards. The first fixture starts the library and puts the test's own
// universe in place, and its tests then work on layers, on emptying the scene and on data attached
// to it. The second fixture works with named stages instead: a new stage becomes the current one,
// and a null name stands for the current stage in the calls that take it. Wrappers follow their
// stage, so the order of creating, switching and merging decides which of them can be used at a
// given point.
class Universe : public Wrappers {
 protected:
    // The library has to run before a universe is put in place. From the second start in a process
    // on, initialize() answers kAlreadyCreated, so its result is not checked. Clearing the status
    // keeps an error of an earlier test out of the checks of statusErrorNumber().
    Universe() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
        VoStatusHandler::clear();
    }
};

struct Names final : VoIterator {
    // The comma operator appends the name first and then returns 0, with which the walk goes on to
    // the next object.
    int func(VoObject* object) override { return names.emplace_back(object->name()), 0; }
    std::vector<std::string> names;
};

TEST_F(Universe, HasLayersThatNodesGoTo) {
    VoLayer body, folder, glass;
    int number = 0;
    EXPECT_EQ(body.create(number, "body"), kSuccess);
    EXPECT_EQ(body.number(), number);
    // A wrapper that already stands for a layer refuses a second create, and its layer stays as it
    // was: the name "again" does not turn up in the lists below.
    EXPECT_EQ(body.create("again"), kAlreadyCreated);
    EXPECT_EQ(folder.createFolder("folder"), kSuccess);
    EXPECT_EQ(glass.create("glass"), kSuccess);
    EXPECT_EQ(folder.assignChild(glass.number()), kSuccess);
    EXPECT_EQ(body.assignChild(glass.number()), kFailure) << "it is no folder";
    EXPECT_EQ(folder.assignParent(folder.number()), kFailure) << "it would lie in itself";
    EXPECT_EQ(VoUniverse::setCreationLayer(&folder), kFailure) << "nothing lies on a folder";

    // The iterator visits folders too, while firstLayer() and nextLayerD() pass over them: four
    // names here, three in the loop below.
    Names all;
    int result = 0;
    VoUniverse::applyIteratorToLayers(&all, result);
    EXPECT_THAT(all.names, ElementsAre("DefaultLayer", "body", "folder", "glass"));
    std::vector<std::string> layers;
    // The wrapper belongs to the caller. nextLayerD() moves this same wrapper on to the next layer
    // instead of making a new one, so one unique_ptr is enough for the whole walk.
    const std::unique_ptr<VoLayer> each(VoUniverse::firstLayer());
    do layers.emplace_back(each->name());
    while (VoUniverse::nextLayerD(each.get()) == kSuccess);
    EXPECT_THAT(layers, ElementsAre("DefaultLayer", "body", "glass"));
    // Left behind by the call that ended the loop: running out of layers is reported as an error.
    // A null wrapper has a number of its own, 54013.
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 54014);

    VoGroupNode car, wheel;
    car.create();
    // The refused folder has not changed the creation layer, so a new node still goes to glass.
    // The temporary unique_ptr frees the returned wrapper at the end of the statement.
    EXPECT_EQ(std::unique_ptr<VoLayer>(car.layer())->number(), glass.number()) << "the last one made";
    EXPECT_EQ(VoUniverse::setCreationLayer(&body), kSuccess);
    wheel.create();
    car.addChildNode(&wheel);
    // The wheel was made while body was the creation layer. It is found on glass afterwards
    // because setLayer() takes the children along.
    EXPECT_EQ(car.setLayer(&glass), kSuccess);
    EXPECT_EQ(std::unique_ptr<VoLayer>(wheel.layer())->number(), glass.number());
    EXPECT_EQ(car.setLayer(999), kFailure);

    const std::unique_ptr<VoLayer> same(VoUniverse::layerByName("glass"));
    EXPECT_TRUE(VoAreEqual(same.get(), &glass));
    // Both wrappers stand for one layer, so deleting it through glass makes the other one invalid
    // as well. The nodes that lay on it fall back to layer 0, the default layer, which itself
    // cannot be deleted.
    EXPECT_EQ(glass.deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(same.get()));
    EXPECT_EQ(std::unique_ptr<VoLayer>(wheel.layer())->number(), 0);
    EXPECT_EQ(std::unique_ptr<VoLayer>(VoUniverse::layerByNumber(0))->deleteObject(), kFailure);
}

TEST_F(Universe, LayersHaveStates) {
    VoLayer layer;
    ASSERT_EQ(layer.create(7), kSuccess);
    // The number 7 is taken, so even a new wrapper gets kAlreadyCreated, the same answer as for a
    // wrapper that is in use.
    EXPECT_EQ(VoLayer().create(7), kAlreadyCreated);
    EXPECT_EQ(layer.setInvisible(true), kSuccess);
    // Setting the state that the layer already has counts as a failure, in both directions. A
    // caller must not take kFailure here to mean that the layer is in the wrong state.
    EXPECT_EQ(layer.setInvisible(true), kFailure);
    EXPECT_TRUE(layer.invisible());
    EXPECT_EQ(layer.setInvisible(false), kSuccess);
    EXPECT_EQ(layer.setInvisible(false), kFailure);

    VoLayer::VoLayerPickType type;
    for (const auto set : {VoLayer::kLayerNotPickable, VoLayer::kLayerReference, VoLayer::kLayerPickable}) {
        EXPECT_EQ(layer.setPickability(set), kSuccess);
        EXPECT_EQ(layer.pickability(type), kSuccess);
        EXPECT_EQ(type, set);
    }
    unsigned char red, green, blue, alpha;
    // There is no colour to read until one has been set, and the failing call tells so by its
    // status.
    EXPECT_EQ(layer.customColor(red, green, blue, alpha), kFailure);
    layer.setCustomColor(1, 2, 3, 4);
    EXPECT_EQ(layer.customColor(red, green, blue, alpha), kSuccess);
    EXPECT_EQ(alpha, 4);

    double x, y, z;
    // The wrapper itself is valid. kInvalidWrapper together with 31011 is the answer for a layer
    // that is not symmetric, and after setSymmetric(true) the same call succeeds.
    EXPECT_EQ(layer.symmetricNormal(x, y, z), kInvalidWrapper);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 31011);
    EXPECT_EQ(layer.setSymmetric(true), kSuccess);
    // The normal is brought to length 1 on the way in: (2, 0, 0) is read back with x = 1.
    EXPECT_EQ(layer.setSymmetricNormal(2, 0, 0), kSuccess);
    EXPECT_EQ(layer.symmetricNormal(x, y, z), kSuccess);
    EXPECT_EQ(x, 1);
}

TEST_F(Universe, IsEmptiedButStartedStill) {
    VoGroupNode car, wheel;
    car.create();
    wheel.create();
    car.addChildNode(&wheel);
    ST_findOrCreateSet("wheels", true);
    VoUniverse::setBlindData(1, 3, "abc");

    // Emptying reaches the nodes, the sets and the scene's own data, and makes the wrappers of
    // deleted nodes invalid. The library stays started, so a second call on the empty scene
    // succeeds too.
    EXPECT_EQ(VoUniverse::deleteAll(), kSuccess);
    EXPECT_FALSE(VoIsValid(&car));
    EXPECT_FALSE(VoIsValid(&wheel));
    EXPECT_EQ(VoUniverse::firstDagNode(), nullptr);
    EXPECT_EQ(ST_setCount(), 0);
    EXPECT_EQ(VoUniverse::removeBlindData(1), kFailure);
    EXPECT_EQ(VoUniverse::deleteAll(), kSuccess);
    // A wrapper whose object is gone can be used for a new one; kAlreadyCreated is for wrappers
    // that still have an object.
    EXPECT_EQ(car.create(), kSuccess);
}

TEST_F(Universe, CarriesData) {
    long size = 7;
    const char* data = "";
    // A size of 0 is accepted, but reading then finds nothing. Since data pointed to a string
    // before, the null afterwards shows that the failing call has written to it.
    EXPECT_EQ(VoUniverse::setBlindData(7, 0, data), kSuccess);
    EXPECT_EQ(VoUniverse::blindData(7, size, data), kFailure);
    EXPECT_EQ(data, nullptr);
    const char* const bytes = "eight...";
    EXPECT_EQ(VoUniverse::setBlindData(7, 4, bytes), kSuccess);
    // Setting the same number again replaces the entry: the size read back is 8, not 4.
    EXPECT_EQ(VoUniverse::setBlindData(7, 8, bytes), kSuccess);
    EXPECT_EQ(VoUniverse::blindData(7, size, data), kSuccess);
    EXPECT_EQ(size, 8);
    // This compares addresses, not characters. The universe keeps the pointer it was given, so the
    // caller has to keep the bytes alive as long as the entry exists.
    EXPECT_EQ(data, bytes);
    EXPECT_EQ(VoUniverse::blindData(7, 1, size, data), kFailure);
    // A negative index is refused as an argument, while index 1, where nothing lies, is a plain
    // failure.
    EXPECT_EQ(VoUniverse::blindData(7, -1, size, data), kInvalidArgument);
    EXPECT_EQ(VoUniverse::removeBlindData(7, -1), kInvalidArgument);
}

/// Stages go by their names, so these tests start from one that has a name.
class Stages : public testing::Test {
 protected:
    Stages() {
        VoUniverse::initialize();
        VoUniverse::createNewStage("first", first);
    }
    // A stage named "first" that outlived its test would make the next constructor get a different
    // name for its own, and the tests that look for "first" would find the wrong stage.
    ~Stages() override { VoUniverse::deleteAllStages(); }

    static std::vector<std::string> names() {
        std::vector<std::string> names;
        const std::unique_ptr<VoList> list(VoUniverse::stageNames());
        // The cast is unchecked and relies on stageNames() filling its list with name items. The
        // names are copied into strings because the list is freed on return.
        for (auto* item = static_cast<VoNameItem*>(list->first()); item; item = item->nextItem())
            names.emplace_back(item->name());
        return names;
    }
    // Receives the name that the stage was really given, which can differ from the one asked for.
    const char* first = nullptr;
};

TEST_F(Stages, EachHaveWrappersOfTheirOwn) {
    VoGroupNode car;
    car.create();
    const char* second = nullptr;
    EXPECT_EQ(VoUniverse::createNewStage("second", second), kSuccess);
    EXPECT_STREQ(VoUniverse::currentStage(), "second");
    // The node still exists, but its stage is no longer the current one. Until that stage is
    // current again the wrapper counts as invalid and calls on it answer kInvalidWrapper.
    EXPECT_FALSE(VoIsValid(&car));
    EXPECT_EQ(car.setName("car"), kInvalidWrapper);
    EXPECT_EQ(VoUniverse::firstDagNode(), nullptr);

    EXPECT_EQ(VoUniverse::setCurrentStage("first"), kSuccess);
    EXPECT_TRUE(VoIsValid(&car));
    EXPECT_EQ(car.setName("car"), kSuccess);
    // Null means the current stage, here "first". Its nodes go with it, so this time the wrapper
    // does not come back to life.
    EXPECT_EQ(VoUniverse::deleteStage(nullptr), kSuccess);
    EXPECT_FALSE(VoIsValid(&car));
    EXPECT_EQ(VoUniverse::setCurrentStage("first"), kFailure);
}

TEST_F(Stages, AreMergedWithTheirWrappers) {
    VoGroupNode car, other;
    car.create();
    car.setName("car");
    VoLayer wheels, roads;
    wheels.create("wheels");
    VoCategory cars, both, same;
    cars.create("cars");
    both.create("both");
    int data[2];
    VoObjectTable table;
    table.insert(&wheels, &data[0]);
    // The source is a stage that the merge will dissolve; afterwards the role has passed to
    // "second".
    VoUniverse::setStageWindowSource("first");
    const char* second = nullptr;
    VoUniverse::createNewStage("second", second);
    other.create();
    other.setName("car");
    roads.create("roads");
    same.create("both");
    EXPECT_EQ(table.find(&roads), kNotFound) << "both are the first layer of their stage";
    table.insert(&roads, &data[1]);
    // The current stage is the one merged into, so it cannot also be the one merged, whether it is
    // given by name or by null.
    EXPECT_EQ(VoUniverse::mergeStage("second"), kFailure);
    EXPECT_EQ(VoUniverse::mergeStage(nullptr), kFailure);

    EXPECT_EQ(VoUniverse::mergeStage("first"), kSuccess);
    ASSERT_TRUE(VoIsValid(&car));
    // Two nodes called "car" meet in one stage, and one of them has to take another name.
    EXPECT_STRNE(car.name(), other.name());
    EXPECT_STREQ(wheels.name(), "wheels");
    EXPECT_STREQ(roads.name(), "roads");
    for (const VoLayer* layer : {&wheels, &roads}) {
        void* found = nullptr;
        EXPECT_EQ(table.find(layer, found), kSuccess);
        // The comparison gives 0 for wheels and 1 for roads. Each layer still leads to the entry
        // made for it in its own stage, although merging may change what the entry is found by.
        EXPECT_EQ(found, &data[layer == &roads]);
    }
    EXPECT_STREQ(cars.name(), "cars");
    // Categories of the same name become one, and the wrappers from both stages now stand for it.
    EXPECT_TRUE(VoIsValid(&both) && VoAreEqual(&both, &same));
    // The merged nodes come before those that were already in the current stage.
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoDagNode>(car.nextNode()).get(), &other));
    EXPECT_STREQ(VoUniverse::stageWindowSource(), "second");
    EXPECT_EQ(VoUniverse::setCurrentStage("first"), kFailure);

    VoUniverse::createNewStage("third", second);
    EXPECT_EQ(VoUniverse::mergeAllStages(), kSuccess);
    EXPECT_TRUE(VoIsValid(&car));
    EXPECT_EQ(names().size(), 1U);
    // With a single stage left there is nothing to merge, and that is a failure.
    EXPECT_EQ(VoUniverse::mergeAllStages(), kFailure);
}

TEST_F(Stages, AreComparedWhicheverIsCurrent) {
    const std::string report = qxOS::CreateTemporaryFileName();
    // The comparison writes what it finds to a file and its status just tells whether it could
    // compare. Nodes that are alike give success and an empty report.
    const auto difference = [&](const VoDagNode& a, const VoDagNode& b) {
        EXPECT_EQ(VoDagNodeExt::compareDagNodes(&a, &b, "A", "B", report.c_str()), kSuccess);
        std::ifstream file(report);
        return std::string(std::istreambuf_iterator(file), {});
    };
    VoGroupNode car, other;
    car.create();
    car.setName("car");
    const char* second = nullptr;
    VoUniverse::createNewStage("second", second);
    other.create();
    other.setName("car");
    EXPECT_EQ(difference(car, other), "");
    other.setTranslation(1, 0, 0);
    // One of the two nodes is outside the current stage in either round, so its wrapper is invalid
    // for ordinary calls. The comparison has to work all the same. The loop ends with "second"
    // current, which the deletion of other below needs.
    for (const char* current : {"first", "second"}) {
        VoUniverse::setCurrentStage(current);
        EXPECT_EQ(difference(car, other), "[DAG]: Node 'car' differs in transformation.\n") << current;
    }
    other.deleteObject();
    EXPECT_EQ(VoDagNodeExt::compareDagNodes(&car, &other, "A", "B", report.c_str()), kFailure);
    std::filesystem::remove(report);
}

// The layers meet by their names, and those of the current stage stay as they are.
TEST_F(Stages, AreReflectedAsTheLayersTheyMeet) {
    // Makes a layer with one line on it and returns the bare node, whose symmetry state can be
    // read whichever stage is current. The layer becomes symmetric before the line joins it, so
    // the line has to take its state from the layer at that moment.
    const auto addLayer = [](const char* name, bool symmetric) {
        VoLayer layer;
        layer.create(name);
        layer.setSymmetric(symmetric);
        Dag_node* line = DAG_new_spline_node(scene_test::newSpline(), name);
        DAG_insert_beside(VO_getWorld(), line);
        std::unique_ptr<VoDagNode>(VoFriend::constructDagNode(line))->setLayer(&layer);
        EXPECT_EQ(MO_symm_state(line) == SymmetryState::Whole, symmetric);
        return line;
    };
    Dag_node* const door = addLayer("doors", true);
    Dag_node* const roof = addLayer("roofs", false);
    Dag_node* const sill = addLayer("sills", true);
    const char* second = nullptr;
    VoUniverse::createNewStage("second", second);
    addLayer("roofs", true);
    addLayer("doors", false);
    // The doors become plain and the roofs symmetric, as their namesakes in "second" are. The
    // sills meet no layer of their name and keep their own state.
    EXPECT_EQ(VoUniverse::mergeStage("first"), kSuccess);
    EXPECT_EQ(MO_symm_state(door), SymmetryState::None);
    EXPECT_EQ(MO_symm_state(roof), SymmetryState::Whole);
    EXPECT_EQ(MO_symm_state(sill), SymmetryState::Whole);
}

TEST_F(Stages, AreNamedUniquely) {
    const char* other = nullptr;
    // kNameMadeUnique is a success with a remark: the stage exists, and other holds the name it
    // got.
    EXPECT_EQ(VoUniverse::createNewStage("first", other), kNameMadeUnique);
    EXPECT_STRNE(other, "first");
    EXPECT_EQ(VoUniverse::renameStage(nullptr, "first"), kNameMadeUnique);
    EXPECT_EQ(VoUniverse::renameStage(nullptr, "A"), kSuccess);
    EXPECT_STREQ(VoUniverse::currentStage(), "A");
    // There is no stage "X", yet the answer is kInvalidArgument: the missing new name is noticed
    // before the stage is looked for.
    EXPECT_EQ(VoUniverse::renameStage("X", nullptr), kInvalidArgument);
    EXPECT_EQ(VoUniverse::renameStage("X", "B"), kFailure);
    // Stages from before the fixture may be in the list as well, so the check leaves room for more
    // names.
    EXPECT_THAT(names(), testing::IsSupersetOf({"first", "A"}));
}

TEST_F(Stages, PlayRoles) {
    const char* second = nullptr;
    VoUniverse::createNewStage("second", second);
    bool visible = false;
    EXPECT_EQ(VoUniverse::setStageVisibility("first", false), kSuccess);
    EXPECT_EQ(VoUniverse::stageVisibility("first", visible), kSuccess);
    EXPECT_FALSE(visible);
    // Null asks for the current stage, "second", which hiding "first" has not touched.
    EXPECT_EQ(VoUniverse::stageVisibility(nullptr, visible), kSuccess);
    EXPECT_TRUE(visible);
    EXPECT_EQ(VoUniverse::stageVisibility("missing", visible), kFailure);

    EXPECT_EQ(VoUniverse::setStageWindowSource("first"), kSuccess);
    EXPECT_STREQ(VoUniverse::stageWindowSource(), "first");
    EXPECT_EQ(VoUniverse::setStageBackgroundSource(nullptr), kSuccess);
    EXPECT_STREQ(VoUniverse::stageBackgroundSource(), "second");

    EXPECT_EQ(VoUniverse::stageWireFileName("first"), nullptr);
    EXPECT_EQ(VoUniverse::setStageWireFileName("first", "car.wire"), kSuccess);
    EXPECT_STREQ(VoUniverse::stageWireFileName("first"), "car.wire");
    EXPECT_EQ(VoUniverse::setStageWireFileName("first", nullptr), kInvalidArgument);
    EXPECT_EQ(VoUniverse::setStageWireFileName("missing", "f"), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 54009);
}

}  // namespace
