/*
 * Holds one small tree of nodes against others with DU_dag_matching, in both directions, and reads
 * the log it writes. The trees come from door() and differ in the last thing below the door. Two
 * environment variables turn the log on and name its file, which is removed after each case so
 * that the next one starts without old text.
 */
#include "scene/walks/same_structure.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "animation/skeletons/joints.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes.h"

using namespace scene_test;

namespace {

class SameStructure : public Scene {
 protected:
    /// A door with a frame in it, which has an edge, and something beside that.
    static Dag_node* door(Dag_node* last) {
        Dag_node* const door = make("door");
        DAG_insert_below(make("frame", door), DAG_new_spline_node(newSpline(), "edge"));
        if (last) DAG_insert_below(door, last);
        return door;
    }
};

TEST_F(SameStructure, IsThatOfNodesAndNotOfShapes) {
    Dag_node* const first = door(DAG_new_spline_node(newSpline(3, 2), "handle"));
    const struct {
        const char* name;
        Dag_node* second;
        bool areAlike;
        const char* told;
    } cases[] = {
        {"another curve", door(DAG_new_spline_node(newSpline(1, 9), "knob")), true, ""},
        {"a surface", door(DAG_new_surface_node(newSurface(), "plate")), false,
         "....handle-------------plate   FAIL: Node type miss-match 2 vs 3\n"},
        {"nothing", door(nullptr), false, "handle-------------NULL   FAIL: Missing node\n"},
    };
    // The process id keeps test processes that run at the same time out of each other's log.
    const std::filesystem::path log =
        std::filesystem::temp_directory_path() / ("same_structure" + std::to_string(getpid()));
    setenv("VOREL_WANT_DAG_MATCHING_DUMP", "", 1);
    setenv("VOREL_WANT_DAG_MATCHING_DUMP_LOG", log.c_str(), 1);
    for (const auto& [name, second, areAlike, told] : cases) {
        EXPECT_EQ(DU_dag_matching(first, second), areAlike) << name;
        EXPECT_EQ(DU_dag_matching(second, first), areAlike) << name;
        std::stringstream text;
        text << std::ifstream(log).rdbuf();
        // Both comparisons have run by now, and it is enough that the text turns up somewhere in
        // the log.
        EXPECT_NE(text.str().find(told), std::string::npos) << name << '\n' << text.str();
        EXPECT_EQ(text.str().find("FAIL") == std::string::npos, areAlike) << name;
        std::filesystem::remove(log);
    }
    // The environment belongs to the whole process, so later tests would otherwise go on logging.
    unsetenv("VOREL_WANT_DAG_MATCHING_DUMP");
    unsetenv("VOREL_WANT_DAG_MATCHING_DUMP_LOG");
    // Making the frame a joint must not change the answer, though the door it is compared with has
    // none.
    AN_make_joint(DAG_get_first_child(first));
    EXPECT_TRUE(DU_dag_matching(first, cases[0].second)) << "it bends otherwise";
    EXPECT_FALSE(DU_dag_matching(first, nullptr));
}

}  // namespace
