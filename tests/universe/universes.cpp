/*
 * Exercises the life of universes and the stages that carry them: creation, switching, renaming,
 * loading, undo and deletion. Much of the state is global, such as the current universe, the
 * window and environment roles, the undo history and the load options. The tests therefore depend
 * on the order in which universes are made, and they undo by hand what the fixture does not clean
 * up. Results are read back through the same global getters or through listeners that record what
 * they are told.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "../answered.h"
#include "../messages.h"
#include "base/os/files.h"
#include "base/signals.h"
#include "base/undo.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "files/native/entry.h"
#include "files/native/interfaces.h"
#include "files/scenes/retrieve.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/viewing/cameras.h"
#include "shading/shader_entries.h"
#include "universe/asks.h"
#include "universe/blind_data.h"
#include "universe/managers.h"
#include "universe/names.h"
#include "universe/stages.h"
#include "universe/universe.h"
#include "universe/windows.h"

using testing::ElementsAre;

namespace {

// Empties the global lists after each test, so that the next one again starts without a universe
// and its first creation takes every role. Both loops fetch the head anew on each pass, because
// the one before has just been destroyed.
class Universes : public testing::Test {
 protected:
    ~Universes() override {
        while (VO_getFirstUniverse()) {
            VO_Universe* universe = VO_getFirstUniverse();
            VO_freeUniverse(&universe, false);
        }
        while (VO_Stage::topStage()) delete VO_Stage::topStage();
    }
};

// Kept at file scope because the listener is a plain function without captures, which lets the
// same pointer be used to connect and to disconnect.
std::vector<int> heard;
void hear(int code, VO_Universe*) {
    heard.push_back(code);
}

TEST_F(Universes, StagesTellOfThemselves) {
    std::string told;
    qxRTB::SignalClient client;
    VO_Stage::sigStageCreated.connect(&client, [&](VO_Stage* stage) { told += "+" + stage->name(); });
    VO_Stage::sigStageRenamed.connect(&client, [&](VO_Stage* stage) { told += "=" + stage->name(); });
    VO_Stage::sigStageDeleted.connect(&client, [&](VO_Stage* stage) { told += "-" + stage->name(); });
    auto* stage = new VO_Stage("A", nullptr, false);
    // Setting the name it already has sends no signal, so only the change to "B" shows up in the
    // record.
    stage->setName("A");
    stage->setName("B");
    delete stage;
    EXPECT_EQ(told, "+A=B-B");
}

TEST_F(Universes, TheFirstOneTakesEveryRole) {
    VO_Universe* first = VO_createUniverse(false);
    EXPECT_EQ(first->name, "Stage");
    EXPECT_EQ(VO_getUniverse(), first);
    EXPECT_EQ(VO_getWindowUniverse(), first);
    EXPECT_EQ(VO_Stage::activeStage()->universe(), first);
    VO_Universe* second = VO_createUniverse(false);
    EXPECT_NE(second->name, "Stage");
    // A later universe becomes the current one but leaves the window and environment roles with
    // the first.
    EXPECT_EQ(VO_getUniverse(), second);
    EXPECT_EQ(VO_getWindowUniverse(), first);
    EXPECT_EQ(VO_getEnvironmentUniverse(), first);
}

// Counts activations minus deactivations. The count is static because the instance is made inside
// the factory lambda, out of the test's reach.
struct Watcher : qxDMD::PerUniverseManager {
    void onActivate() override { ++active; }
    void onDeactivate() override { --active; }
    inline static int active = 0;
};

TEST_F(Universes, OnlyTheFullSwitchIsAnnounced) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false);
    getPerUniverseManager(PerUniverseSlot::Categories,
                          [] { return std::unique_ptr<qxDMD::PerUniverseManager>(new Watcher); });
    EXPECT_EQ(Watcher::active, 1);
    MSG_connect_universe_active(hear);
    MSG_connect_universe_modified_pre(hear);
    heard.clear();
    // These two calls swap the current universe silently and end on b, where they began, so the
    // full switches below start from an unchanged state.
    VO_setUniverse(a);
    VO_setUniverse(b);
    EXPECT_TRUE(heard.empty());
    VO_changeUniverse(b);
    VO_changeUniverse(a);
    // Two full switches give three messages, the first of them asking for the universe that is
    // already current. Moving to a also deactivates the manager made under b, which brings the
    // count from 1 to 0.
    EXPECT_THAT(heard, ElementsAre(44, 44, 43));
    EXPECT_EQ(Watcher::active, 0);
    MSG_disconnect_universe_active(hear);
    MSG_disconnect_universe_modified_pre(hear);
}

TEST_F(Universes, DeletingTheLastStageLeavesAFreshOne) {
    VO_createUniverse(false);
    VO_Universe* kept = VO_createUniverse(false);
    VO_Universe* first = VO_getFirstUniverse();
    EXPECT_EQ(VO_deleteUniverse(&first), kept);
    EXPECT_EQ(first, nullptr);
    EXPECT_EQ(VO_Stage::topStage()->universe(), kept);
    EXPECT_EQ(VO_Stage::windowStage()->universe(), kept);

    // A null result does not mean that nothing is current: a fresh universe has taken over, and it
    // has to be fetched with VO_getUniverse().
    EXPECT_EQ(VO_deleteUniverse(&kept), nullptr);
    ASSERT_NE(VO_getUniverse(), nullptr);
    EXPECT_EQ(VO_getUniverse()->name, "DefaultStage");
    EXPECT_EQ(VO_Stage::activeStage()->universe(), VO_getUniverse());
    EXPECT_EQ(VO_getEnvironmentUniverse(), VO_getUniverse());
    const Messages told;
    EXPECT_TRUE(VO_StageAPI_deleteAll());
    EXPECT_EQ(told.text(), "Deleting...\n");
    EXPECT_NE(VO_getUniverse(), nullptr);
}

TEST_F(Universes, RolesGoToTheNeighbourOfADeletedStageOnly) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false), *c = VO_createUniverse(false);
    VO_Stage::setBackgroundStage(VO_Stage::find(b->name.c_str()));
    EXPECT_EQ(VO_deleteUniverse(&c), b) << "the stage before it";
    EXPECT_EQ(VO_getUniverse(), b);
    EXPECT_EQ(VO_Stage::activeStage()->universe(), b);

    VO_Universe* other = VO_createUniverse(false);
    VO_changeUniverse(a);
    // Here a is current, so deleting another stage just returns a, and b keeps the background
    // role. Deleting c above was different: c was current, so its place went to b, the stage
    // before it.
    EXPECT_EQ(VO_deleteUniverse(&other), a);
    EXPECT_EQ(VO_getEnvironmentUniverse(), b);
    EXPECT_EQ(VO_Stage::backgroundStage()->universe(), b);
    EXPECT_EQ(VO_getWindowUniverse(), a);
}

TEST_F(Universes, ReservedNamesAreNobodys) {
    // The answer is installed before the universe is made, so that it is in place when the names
    // are asked for. "surface" arrives by this route and "chrome" by the direct call, and both
    // must be refused alike.
    const Answered shading(universeAsks.seedReservedNames,
                           [](NameSpace* names) { Ar_Seed_Name_Space(names, "surface"); });
    VO_createUniverse(false);
    VO_seedShaderNameSpace(std::vector<std::string>{"chrome"});
    for (const char* reserved : {"surface", "chrome"}) {
        std::string name;
        EXPECT_TRUE(VO_makeUniqueShaderName(reserved, &name));
        EXPECT_NE(name, reserved);
    }
}

TEST_F(Universes, ANewBackgroundIsAnnounced) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false);
    int record = 0;
    auto entry = std::make_shared<IR_ShaderEntry>();
    entry->kind = IR_RenderInfoType::Environment;
    entry->record = &record;
    b->shaders = entry;
    // Static, so that the lambda below can reach it without a capture and be passed as a plain
    // function.
    static std::vector<IR_ShaderEntry*> told;
    const auto note = [](int, IR_ShaderEntry* modified) { told.push_back(modified); };
    MSG_connect_environment_shader_modified(note);
    // Three calls give one message. The background starts at a, so the first call brings in b's
    // environment shader, the second changes nothing, and the third goes to a, which was given no
    // such shader.
    for (const VO_Universe* each : {b, b, a}) VO_StageAPI_setBackgroundSource(each->name.c_str());
    MSG_disconnect_environment_shader_modified(note);
    EXPECT_THAT(told, ElementsAre(entry.get()));
}

TEST_F(Universes, WindowsAreFoundWhereTheyAre) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false);
    VO_Universe* bare = VO_insertUniverse();
    VO_setWindowUniverse(bare);
    // VO_setWindowUniverse() declines a universe without windows, and the role stays with a.
    // VO_assignWindowUniverse() below makes no such check.
    EXPECT_EQ(VO_getWindowUniverse(), a) << "there are no windows to show";
    VO_assignWindowUniverse(bare);
    EXPECT_NE(VO_getMainWindowLayer(), nullptr) << "but place for some, as soon as it is asked for";
    VO_setWindowUniverse(b);
    Winlayer* main = VO_getMainWindowLayer();
    EXPECT_EQ(main, WIN_find_layer(b, WIN_MAIN_LAYER));

    AR_camera_info* camera = DAG_new_camera_record();
    DAG_insert_beside(b->world, DAG_new_camera_eye(camera));
    for (const uint32_t flags : {0, 0, int(WIN_CHILD)}) {
        main->windows.push_back(std::make_unique<VO_Window>());
        main->windows.back()->flags = flags;
    }
    EXPECT_EQ(VO_getCurrentMainWindow(), main->windows[0].get());
    // A null camera must find nothing, even though no window has been given a camera yet.
    EXPECT_EQ(VO_findWindowOfCamera(nullptr), nullptr);
    main->windows[1]->camera = main->windows[2]->camera = camera;
    VO_changeUniverse(a);
    EXPECT_EQ(VO_getCurrentMainWindow(), nullptr);
    // Two windows share the camera. The plain search returns the first of them, the marked search
    // the one flagged WIN_CHILD. Both still find b's windows while a is current.
    EXPECT_EQ(VO_findWindowOfCamera(camera), main->windows[1].get());
    EXPECT_EQ(VO_findMarkedWindowOfCamera(camera), main->windows[2].get());
    EXPECT_EQ(VO_findUniverseOfCamera(camera), b);
    EXPECT_EQ(VO_findWindowLayerOf(main->windows[0].get()), main);
    EXPECT_TRUE(VO_anyUniverseHasWindows(main));
    VO_freeUniverse(&b, false);
    EXPECT_FALSE(VO_anyUniverseHasWindows(main));
}

TEST_F(Universes, AnimatedWindowsNameTheirCamerasNewNumber) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false);
    for (const uint32_t flags : {0u, uint32_t(WIN_PERSPECTIVE), uint32_t(WIN_PERSPECTIVE | WIN_CHILD)}) {
        a->windowLayers->layers.front()->windows.push_back(std::make_unique<VO_Window>());
        a->windowLayers->layers.front()->windows.back()->flags = flags;
    }
    EXPECT_FALSE(VO_remapWindowKeyframes(a, 1, 2)) << "nothing is animated";
    static std::vector<VO_Universe*> asked;
    const Answered animation(universeAsks.replaceKeyframes,
                             [](int, void* window, int channel, double from, double to) {
                                 // Notes which universe is current during the call. It must be a,
                                 // although b is current before and after, so the remapping
                                 // switches over and back. The single entry, together with the
                                 // true result, means that the middle window was the one asked
                                 // about.
                                 asked.push_back(VO_getUniverse());
                                 return static_cast<VO_Window*>(window)->flags == WIN_PERSPECTIVE &&
                                        channel == 0 && from == 1 && to == 2;
                             });
    EXPECT_TRUE(VO_remapWindowKeyframes(a, 1, 2));
    EXPECT_THAT(asked, ElementsAre(a)) << "one window, in its own scene";
    EXPECT_EQ(VO_getUniverse(), b);
    EXPECT_FALSE(VO_remapWindowKeyframes(nullptr, 1, 2));
}

TEST_F(Universes, StagesAreMadeFoundRenamedAndHidden) {
    VO_Universe* first = VO_StageAPI_create("Body");
    VO_Universe* second = VO_StageAPI_create("Body");
    EXPECT_EQ(first->name, "Body");
    EXPECT_NE(second->name, "Body");
    EXPECT_EQ(VO_Stage::find(second->name.c_str())->universe(), second);
    EXPECT_EQ(VO_getUniverse(), second);

    EXPECT_TRUE(VO_StageAPI_rename("Body", "Door"));
    EXPECT_EQ(VO_Stage::topStage()->name(), "Door");
    EXPECT_TRUE(VO_StageAPI_setActive("Door"));
    EXPECT_EQ(VO_getUniverse(), first);
    // The old name finds nothing: the first stage is now "Door", and the second never got plain
    // "Body".
    EXPECT_FALSE(VO_StageAPI_setActive("Body"));

    bool visible = false;
    EXPECT_TRUE(VO_StageAPI_setVisibility("Door", false));
    EXPECT_TRUE(VO_StageAPI_visibility("Door", &visible));
    EXPECT_FALSE(visible);
    EXPECT_TRUE(DAG_get_disp_invisible(first->world));

    VO_StageAPI_setActiveWireFile("/a/Door.wire");
    // The lookup ignores case in the file name and its extension.
    EXPECT_EQ(VO_Stage::findByWireFile("/a/door.WIRE"), VO_Stage::activeStage());
}

TEST_F(Universes, AFileThatCantBeReadOpensNoStage) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false);
    // Going back to a, which is not the last in the list, lets the checks tell a return to the
    // previous stage from a move to a neighbour.
    VO_StageAPI_setActive(a->name.c_str());
    const std::string path = qxOS::CreateTemporaryFileName();
    ASSERT_TRUE(hpf_store(path, false, false));
    hpf_retrieveOptions.newStage = true;
    EXPECT_TRUE(readSceneFileDriver(path.c_str()));
    EXPECT_EQ(VO_getUniverse()->name, qxOS::Filename(path).basename());
    EXPECT_EQ(VO_getUniverse()->prev, b);

    // Cutting off the last 20 bytes makes the read fail. The stage from the good read remains as
    // b->next, and nothing may follow it, so the failed read has left no universe behind.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 20);
    VO_StageAPI_setActive(a->name.c_str());
    EXPECT_FALSE(readSceneFileDriver(path.c_str()));
    // The options are global, and newStage left on would affect later reads.
    hpf_retrieveOptions = {};
    EXPECT_EQ(VO_getUniverse(), a);
    EXPECT_EQ(VO_Stage::activeStage()->universe(), a);
    EXPECT_EQ(b->next->next, nullptr);
    std::filesystem::remove(path);
}

TEST_F(Universes, ChangesAreUndoneWhereTheyWereMade) {
    VO_Universe *a = VO_createUniverse(false), *b = VO_createUniverse(false);
    VO_changeUniverse(a);
    qxUndo::Manager* history = qxUndo::getInstalledManager();
    history->openGroup("new");
    DAG_insert_beside(a->world, DAG_new_node("same"));
    history->closeGroup();
    VO_changeUniverse(b);
    DAG_insert_beside(b->world, DAG_new_node("same"));
    // Undo is called while b is current but must act on a, where the group was recorded. The
    // equally named node in b shows whether it hit the wrong universe: "same" has to survive there
    // and be gone from a.
    history->undo();
    EXPECT_EQ(VO_getUniverse(), b);
    EXPECT_TRUE(VO_lookupShaderName("same"));
    VO_changeUniverse(a);
    EXPECT_FALSE(VO_lookupShaderName("same"));
    history->redo();
    EXPECT_TRUE(VO_lookupShaderName("same"));
    // The history is shared, so it is emptied before the fixture frees the universes its records
    // refer to.
    history->clear();
}

TEST_F(Universes, BlindDataHangsOnTheSceneAsAWhole) {
    int32_t size = -1;
    void* data = &size;
    // Without a universe the call still reports success, yet reading back gives size 0. Starting
    // size at -1 proves that it gets written.
    EXPECT_TRUE(VO_setUniverseHanger(50000, 3, 4, &size));
    VO_getUniverseBlindData(3, &size, &data);
    EXPECT_EQ(size, 0);

    VO_createUniverse(false);
    char first[2], second[5];
    VO_setUniverseHanger(50000, 3, sizeof first, first);
    VO_setUniverseHanger(50000, 3, sizeof second, second);
    VO_getUniverseBlindData(3, &size, &data);
    EXPECT_EQ(size, 5);
    // The second call under the same numbers replaces the first, and the caller's own pointer
    // comes back, not a copy.
    EXPECT_EQ(data, second);
    VO_getUniverseHanger(50000, 3, 1, &size, &data);
    EXPECT_EQ(data, nullptr);
    EXPECT_FALSE(VO_removeUniverseHanger(50000, 4, 0));
    EXPECT_TRUE(VO_removeUniverseHanger(50000, 3, 0));
    // Fails because replacing left a single entry; had the two been stacked, this would still find
    // the first.
    EXPECT_FALSE(VO_removeUniverseHanger(50000, 3, 0));
    // One entry is left attached, so the teardown also frees a universe that carries blind data.
    VO_setUniverseHanger(50000, 3, sizeof first, first);
}

}  // namespace
