/*
 * Checks the calls by which whole scenes and single parts are stored and read, and what the user
 * is told when that fails. The scene tests write a temporary file, read it into the scene that is
 * still standing and compare node names and the captured report. Messages are posted to a list
 * shared by the program and stay there until they are reported or cleared, so each test has to
 * leave it empty. A listener, where there is one, gets them instead of the report.
 */
#include "files/native/entry.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "../messages.h"
#include "base/os/files.h"
#include "base/report.h"
#include "clouds/clouds.h"
#include "events/events.h"
#include "files/native/messages.h"
#include "files/scenes/retrieve.h"
#include "files/scenes/store.h"
#include "fixture.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "scene/node.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"

namespace {

// Each test has an empty universe of its own and a temporary file, both gone afterwards. Removing
// the file is no error where a test never wrote it.
class Entry : public testing::Test {
 protected:
    ~Entry() override {
        VO_freeUniverse(&universe, false);
        std::filesystem::remove(path);
    }
    // Lists the first top node with all that is below it, then the other top nodes by their own
    // names only. A space follows each name, the last one included.
    static std::string names() {
        std::string text;
        DAG_for_each_below(VO_getWorld()->next, [&](Dag_node* node) { text += node->name + " "; });
        for (Dag_node* node = VO_getWorld()->next ? VO_getWorld()->next->next : nullptr; node;
             node = node->next)
            text += node->name + " ";
        return text;
    }
    const std::string path = qxOS::CreateTemporaryFileName();
    VO_Universe* universe = VO_createUniverse_nostage();
};

// Lies outside the test so that the callback needs no capture; the same one is handed in again to
// be removed.
std::vector<int> percents;

TEST_F(Entry, AStoredSceneJoinsTheOneThatStands) {
    Dag_node* car = DAG_new_node("car");
    DAG_insert_beside(VO_getWorld(), car);
    DAG_insert_below(car, DAG_new_node("door"));
    ASSERT_TRUE(storeSceneDriver(path.c_str(), StoreScope::All, false));
    EXPECT_EQ(HPF_queryFileType(path.c_str()), 450);

    percents.clear();
    const auto note = [](int percent) { percents.push_back(percent); };
    addRetrieveProgressCallback(note);
    EXPECT_TRUE(readSceneFileDriver(path.c_str()));
    removeRetrieveProgressCallback(note);
    // The copies come first and are renamed, as the old names are taken. The old car has a door
    // too, but names() doesn't go below later top nodes.
    EXPECT_EQ(names(), "car#2 door#2 car ");
    EXPECT_EQ(DAG_get_next(DAG_get_next(VO_getWorld())), car);
    EXPECT_EQ(lastRetrievedFileName(), path);
    // Progress may repeat a value but must not go back.
    EXPECT_TRUE(std::is_sorted(percents.begin(), percents.end()));
    EXPECT_FALSE(percents.empty());
}

TEST_F(Entry, WhatCantBeReadChangesNothingAndIsTold) {
    DAG_insert_beside(VO_getWorld(), DAG_new_node("kept"));
    ASSERT_TRUE(storeSceneDriver(path.c_str(), StoreScope::All, false));
    // Cutting 20 bytes off the end leaves a file that begins well and breaks off, so the failure
    // comes only after reading has started. The scene must still be as it was.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 20);
    qx::ReportCapture report;
    EXPECT_FALSE(readSceneFileDriver(path.c_str()));
    EXPECT_NE(report.text().find("FILE NOT RETRIEVED."), std::string::npos);
    EXPECT_EQ(names(), "kept ");
    std::ofstream(path) << "ISO-10303-21;";
    for (const auto& [file, why] :
         {std::pair(path.c_str(), "incorrect\nfile header"), {"/no/such/file.wire", "could not be opened"}}) {
        // A new listener for each file, so that the text expected for one can't come from the
        // other. While it lives, messages go to it.
        const Messages told;
        EXPECT_FALSE(readSceneFileDriver(file));
        EXPECT_TRUE(told.have(why)) << file;
    }
    {
        const Messages told;
        postStoreRetrieveMessage(SR_REFERENCE_MISSING, SR_WARNING, "wheel.wref");
        const std::string before = report.text();
        reportStoreRetrieveMessages(SR_WARNING);
        EXPECT_TRUE(told.have("wheel.wref"));
        EXPECT_EQ(report.text(), before) << "whoever listens is told alone";
    }
    EXPECT_FALSE(HPF_retrieve("/no/such/file.wire", universe));
    EXPECT_FALSE(storeSceneDriver("/no/such/folder/file.wire", StoreScope::All, false));
    EXPECT_NE(report.text().find("FILE NOT STORED."), std::string::npos);
    // Nothing is picked yet, so there is nothing active to store. The picked cloud below is enough
    // to change that.
    EXPECT_FALSE(storeSceneDriver(path.c_str(), StoreScope::Active, false));
    CD_set_picked(*CD_new_cloud(), true);
    EXPECT_TRUE(storeSceneDriver(path.c_str(), StoreScope::Active, false))
        << "clouds aren't in the pick list";
}

// Two equal messages count as one, and the mask leaves the error out of the text. After that
// report the newest is still the light; once the warnings are reported alone, the error is what
// remains.
TEST(Messages, AreReportedOnceNewestFirst) {
    postStoreRetrieveMessage(SR_IMAGE_PLANE_MISSING, SR_WARNING, "a.pix");
    postStoreRetrieveMessage(SR_IMAGE_PLANE_MISSING, SR_WARNING, "a.pix");
    postStoreRetrieveMessage(SR_SHADERS_FAILED, SR_ERROR);
    postStoreRetrieveMessage(SR_LIGHT_LEFT_OUT, SR_WARNING);
    qx::ReportCapture report;
    reportStoreRetrieveMessages(SR_NOTE | SR_WARNING);
    EXPECT_EQ(report.text(),
              "Warning: An orphaned light was not stored.\nWarning: Image plane file a.pix not found.\n");
    EXPECT_EQ(lastStoreRetrieveMessage(), SR_LIGHT_LEFT_OUT);
    reportStoreRetrieveMessages(SR_WARNING);
    EXPECT_EQ(lastStoreRetrieveMessage(), SR_SHADERS_FAILED) << "the warnings alone are done with";
    clearStoreRetrieveMessages();
    EXPECT_EQ(lastStoreRetrieveMessage(), 0);
}

// Messages of the same kind are both kept when their details differ, here packets 3 and 4. The
// newest is told first, so the write failure, posted first, comes last. Its address is only
// printed, never read.
TEST(Messages, TellWhatWasDamaged) {
    postStoreRetrieveMessage(SR_DATA_NOT_WRITTEN, SR_ERROR, {},
                             dumpWriteFailure({ENOSPC, {7, 40}, 24, reinterpret_cast<const void*>(0x1f0)}));
    postStoreRetrieveMessage(SR_PACKET_UNKNOWN, SR_ERROR, {}, dumpPacketHeader({3, 16}));
    postStoreRetrieveMessage(SR_PACKET_UNKNOWN, SR_ERROR, {}, dumpPacketHeader({4, 16}));
    qx::ReportCapture report;
    reportStoreRetrieveMessages(SR_ERROR);
    EXPECT_EQ(
        report.text(),
        "Error: Unknown data packet encountered.\n   packet   ID = 4\n   packet size = 16\n"
        "Error: Unknown data packet encountered.\n   packet   ID = 3\n   packet size = 16\n"
        "Error: Wire file write error (Packet Data).\n   Attempted to write 24 bytes starting from 0x1f0\n"
        "   Last packet header written:\n   packet   ID = 7\n   packet size = 40\n"
        "Write error is:No space left on device\n");
    EXPECT_EQ(lastStoreRetrieveMessage(), 0);
}

using Parts = SceneFiles;

// Stores one shader entry as each kind of part file. The entry is linked between two others, and
// storing must neither follow those links nor leave them changed.
TEST_F(Parts, AreFilesOfTheirOwnKind) {
    DAG_insert_beside(scene->world, DAG_new_node("not a part"));
    IR_ShaderEntry before, entry, after;
    before.next = after.prev = &entry;
    entry.prev = &before, entry.next = &after;
    using Store = bool (*)(IR_ShaderEntry*, const std::string&);
    const std::pair<Store, int32_t> kinds[] = {{hpf_storeShader, kShaderFile},
                                               {hpf_storeTexture, kTextureFile},
                                               {hpf_storeLight, kLightFile},
                                               {hpf_storeEnvironment, kEnvironmentFile},
                                               {hpf_storeLayeredShader, kLayeredShaderFile},
                                               {hpf_storeSwitchShader, kSwitchShaderFile},
                                               {HPF_storeVisualState, kVisualStateFile}};
    // Each kind starts without a file and with a new report, so neither the refusal of null nor
    // the check that it writes nothing can be met by what an earlier kind left behind.
    for (const auto& [store, kind] : kinds) {
        qx::ReportCapture report;
        EXPECT_FALSE(store(nullptr, path));
        EXPECT_NE(report.text().find("FILE NOT STORED."), std::string::npos);
        EXPECT_FALSE(std::filesystem::exists(path));
        EXPECT_TRUE(store(&entry, path));
        EXPECT_EQ(HPF_queryFileType(path.c_str()), kind);
        EXPECT_TRUE(HPF_retrieve(path.c_str(), scene));
        std::filesystem::remove(path);
    }
    EXPECT_TRUE(entry.prev == &before && entry.next == &after);
    // The only node was there beforehand. A second one would mean that a part file had carried the
    // scene along and that reading had added it.
    EXPECT_EQ(scene->world->next->next, nullptr) << "the scene graph is no part of them";
    EXPECT_FALSE(HPF_storeVariants({}, path));
    EXPECT_FALSE(HPF_storePreset(nullptr, path));
}

}  // namespace
