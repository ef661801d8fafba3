#include "files/native/entry.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/files.h"
#include "base/report.h"
#include "events/events.h"
#include "files/native/messages.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "scene/node.h"
#include "universe/retrieve.h"
#include "universe/store.h"
#include "universe/universe.h"

namespace {

class Entry : public testing::Test {
 protected:
    ~Entry() override {
        VO_freeUniverse(&universe, false);
        std::filesystem::remove(path);
    }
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
    EXPECT_EQ(names(), "car#2 door#2 car ");
    EXPECT_EQ(DAG_get_next(DAG_get_next(VO_getWorld())), car);
    EXPECT_EQ(lastRetrievedFileName(), path);
    EXPECT_TRUE(std::is_sorted(percents.begin(), percents.end()));
    EXPECT_FALSE(percents.empty());
}

TEST_F(Entry, WhatCantBeReadChangesNothingAndIsTold) {
    DAG_insert_beside(VO_getWorld(), DAG_new_node("kept"));
    ASSERT_TRUE(storeSceneDriver(path.c_str(), StoreScope::All, false));
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 20);
    qx::ReportCapture report;
    EXPECT_FALSE(readSceneFileDriver(path.c_str()));
    EXPECT_NE(report.text().find("FILE NOT RETRIEVED."), std::string::npos);
    EXPECT_EQ(names(), "kept ");
    EXPECT_FALSE(readSceneFileDriver("/no/such/file.wire"));
    EXPECT_FALSE(HPF_retrieve("/no/such/file.wire", universe));
    EXPECT_NE(report.text().find("could not be opened"), std::string::npos);
    EXPECT_FALSE(storeSceneDriver("/no/such/folder/file.wire", StoreScope::All, false));
    EXPECT_NE(report.text().find("FILE NOT STORED."), std::string::npos);
    EXPECT_FALSE(storeSceneDriver(path.c_str(), StoreScope::Active, false));
}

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

}  // namespace
