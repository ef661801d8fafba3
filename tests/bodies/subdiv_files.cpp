#include "bodies/subdiv_files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "../modelling/cages.h"
#include "../scene/scene.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

namespace {

using namespace scene_test;

class SubdivFiles : public Scene {
 protected:
    SubdivFiles() : path(testing::TempDir() + "vorel_subdiv_files.obj") {}
    ~SubdivFiles() override { std::filesystem::remove(path); }

    bool read(const std::string& text) {
        std::ofstream(path) << text;
        message.clear();
        return qxDMD::importObjAsSubdiv(path, 1, message);
    }
    static int bodyCount() {
        int count = 0;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) { count += qxDMD::Subdiv::isSubdiv(node); });
        return count;
    }
    const std::string path;
    std::string message;
};

const std::string kCube =
    "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0 0 1\nv 1 0 1\nv 1 1 1\nv 0 1 1\n"
    "f 4 3 2 1\nf 5 6 7 8\nf 1 2 6 5\nf 2 3 7 6\nf 3 4 8 7\nf 4 1 5 8\n";

TEST_F(SubdivFiles, EachPartBecomesABody) {
    EXPECT_TRUE(read(kCube + "v 5 0 0\nv 6 0 0\nv 6 1 0\nv 5 1 0\nf 9 10 11 12\n"));
    EXPECT_EQ(message, "");
    EXPECT_EQ(bodyCount(), 2);
    // Back to back, and one part that touches itself in a corner
    EXPECT_TRUE(read(kCube + "v 5 0 0\nv 6 0 0\nv 6 1 0\nf 9 10 11\nf 11 10 9\n"));
    EXPECT_EQ(message, "Some invalid geometry was detected and removed (Lamina faces)");
    EXPECT_EQ(bodyCount(), 4);
}

TEST_F(SubdivFiles, DoubledFacesTearNothing) {
    for (const char* more :
         {"f 4 3 2 1", "f 6 7 8 5", "f 1 2 3 4\nf 8 7 6 5\nf 5 6 2 1\nf 6 7 3 2\nf 7 8 4 3\nf 8 5 1 4"}) {
        const int before = bodyCount();
        EXPECT_TRUE(read(kCube + more));
        EXPECT_EQ(message, "Some invalid geometry was detected and removed (Lamina faces)");
        EXPECT_EQ(bodyCount(), before + 1) << more;
    }
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        if (const qxDMD::Subdiv* body = qxDMD::Subdiv::get(node)) {
            EXPECT_EQ(body->getControlCage().faceCount(), 6);
        }
    });
}

TEST_F(SubdivFiles, BodiesThatTouchStayWhole) {
    // Another cube at the edge from vertex 3 to 7
    EXPECT_TRUE(read(kCube +
                     "v 2 1 0\nv 2 2 0\nv 1 2 0\nv 2 1 1\nv 2 2 1\nv 1 2 1\nf 11 10 9 3\nf 7 12 13 14\n"
                     "f 3 9 12 7\nf 9 10 13 12\nf 10 11 14 13\nf 11 3 7 14\n"));
    EXPECT_EQ(message,
              "File contained non-manifold geometry, some geometry has been modified to repair issues");
    ASSERT_EQ(bodyCount(), 2);
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        if (const qxDMD::Subdiv* body = qxDMD::Subdiv::get(node)) {
            EXPECT_EQ(body->getControlCage().faceCount(), 6);
        }
    });
}

TEST_F(SubdivFiles, TellWhyTheyCantBeRead) {
    EXPECT_FALSE(qxDMD::importObjAsSubdiv("", 1, message));
    EXPECT_EQ(message, "");
    EXPECT_FALSE(qxDMD::importObjAsSubdiv(path + "/none", 1, message));
    EXPECT_EQ(message, "File can't be opened");
    EXPECT_FALSE(read("v 0 0 0\nf 1 2 3\n"));
    EXPECT_EQ(message, "File failed to load: mesh is empty");
    std::string apart;
    for (int i = 0; i < 1001; ++i) {
        const std::string x = std::to_string(3 * i);
        apart += "v " + x + " 0 0\nv " + x + " 1 0\nv " + x + " 1 1\nf -3 -2 -1\n";
    }
    EXPECT_FALSE(read(apart));
    EXPECT_EQ(message, "File failed to load: mesh is unwelded");
    EXPECT_EQ(bodyCount(), 0);
}

TEST_F(SubdivFiles, TextsOfOurOwnComeBack) {
    ASSERT_TRUE(read(kCube));
    std::vector<Dag_node*> nodes;
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) { nodes.push_back(node); });
    const size_t before = nodes.size();
    nodes.insert(nodes.end(), nodes.begin(), nodes.begin() + before);
    const std::string own = path + ".zuz";
    ASSERT_TRUE(qxDMD::exportSubdivs(own, nodes));
    EXPECT_TRUE(qxDMD::importSubdivFile(own, message));
    EXPECT_EQ(bodyCount(), 2);
    // A mirrored body is written with its outside outside.
    DagTransform transform;
    transform.scale[1] = -2;
    for (Dag_node* node : nodes) DAG_transform_set(node, transform);
    ASSERT_TRUE(qxDMD::exportSubdivs(own, nodes));
    EXPECT_TRUE(qxDMD::importSubdivFile(own, message));
    EXPECT_EQ(bodyCount(), 3);
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        const qxDMD::Subdiv* body = qxDMD::Subdiv::get(node);
        if (!body || std::ranges::count(nodes, node)) return;
        const double volume = cages::volume(body->getControlCage());
        EXPECT_NEAR(volume, volume > 1.5 ? 2 : 1, 1e-12);
    });
    std::filesystem::remove(own);
    EXPECT_FALSE(qxDMD::importSubdivFile(path + ".stl", message));
}

}  // namespace
