// A scene to a file and back.
#include <gtest/gtest.h>

#include <filesystem>

#include "base/files.h"
#include "files/native/packet_file.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/transform.h"
#include "universe/universe.h"

namespace {

class Road : public testing::Test {
 protected:
    Road() { VO_createUniverse_nostage(); }
    ~Road() override {
        VO_freeUniverse(&m_universe, false);
        std::filesystem::remove(path);
    }
    const std::string path = qxOS::CreateTemporaryFileName() + ".wire";

 private:
    VO_Universe* m_universe = VO_getUniverse();
};

/// The shape of a scene in one line: "a(b c(d))", with "=" for further instances.
std::string shapeOf(const Dag_node* node) {
    std::string text;
    for (; node; node = node->next) {
        if (!text.empty()) text += ' ';
        text += node->prevInstance ? "=" : "";
        text += node->name;
        if (!node->prevInstance && DAG_get_first_child(node))
            text += "(" + shapeOf(DAG_get_first_child(node)) + ")";
    }
    return text;
}

TEST_F(Road, GroupsAndInstances) {
    Dag_node* wheel = DAG_new_node("wheel");
    DAG_insert_beside(VO_getWorld(), wheel);
    DAG_insert_below(wheel, DAG_new_node("rim"));
    DAG_insert_below(DAG_get_first_child(wheel), DAG_new_node("bolt"));
    DAG_insert_instance(wheel, DAG_new_node("spare"));
    DAG_insert_beside(wheel, DAG_new_node("body"));
    const std::string shape = shapeOf(VO_getWorld());

    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true)) << out.getStatus();
    hearthPacketFile in;
    VO_Universe* read = in.readSceneStream(path.c_str());
    ASSERT_TRUE(read) << in.getStatus();
    EXPECT_EQ(shapeOf(read->world), shape);
    VO_freeUniverse(&read, false);
}

}  // namespace
