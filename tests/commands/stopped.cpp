// Commands that tell how far they are, and what becomes of those that users stop: see edited_inputs.h for the kinds.
#include "commands/progress.h"

#include <regex>
#include <set>
#include <sstream>

#include "commands/construction/arrays.h"
#include "commands/deform/deform.h"
#include "commands/editors/analyses.h"
#include "commands/editors/feature_modifier.h"
#include "commands/meshes/find_sharp_edge.h"
#include "commands/meshes/intersect_mesh.h"
#include "edited_inputs.h"

namespace commands_test {

namespace {

// Runs commands that report progress, cancels them partway and compares the scene before and
// after. The fixture listens to two signals: one hands over the progress object of a run, the
// other counts the nodes inserted during it and cancels at the chosen number. The first test takes
// its commands from the tables of edited inputs and stops a first run and a later one of each; the
// second stops an array halfway, then a step that undo and redo pass over. goOn() has to remove
// the listeners before a run that is meant to finish.
const std::set<int> kTelling = {
    FeatureModifier::kNumber, IntersectMeshes::kNumber, IntersectMeshSurface::kNumber, FindSharpEdge::kNumber,
    GridArray::kNumber,       PathArray::kNumber,       SurfaceArray::kNumber,         Deform::kNumber,
    DeviationMap::kNumber,    ContactAnalysis::kNumber};

class Stopped : public scene_test::WithCommands {
 protected:
    /// The user wants runs stopped when so many nodes have come to the scene in them.
    void stopAfter(int nodes) {
        // `nodes` is captured by value because the signals come after this function has returned.
        // Each run that reports progress starts the count anew.
        MO_signal_cmd_progress().connect(&m_user, [=, this](qxUtil::Progress* progress) {
            m_progress = progress, m_left = nodes;
            if (nodes == 0) progress->cancel();
        });
        MSG_signal_dag_inserted().connect(&m_user, [this](int, Dag_node*) {
            // Nodes that the test itself draws arrive outside a run. They don't count, and
            // m_progress may not point to a live object then.
            if (!MO_cmd_current()) return;
            furthest = std::max(furthest, m_progress->fraction());
            // With 0 nodes the count goes to -1 at the first insertion and never hits 0 here,
            // hence the cancel at the start above.
            if (--m_left == 0) m_progress->cancel();
        });
    }
    void goOn() { m_user.disconnectAll(); }
    double furthest = 0;

 private:
    qxRTB::SignalClient m_user;
    qxUtil::Progress* m_progress = nullptr;
    int m_left = 0;
};

/// With its shapes, and without the marks on what a command hasn't brought up to date.
std::string sceneAsSeen() {
    // Without `ate` the coordinates below would be written over the start of the dump instead of
    // after it.
    std::ostringstream out(
        std::regex_replace(scene_test::dumpScene(), std::regex("shown 80000 "), "shown 0 "), std::ios::ate);
    const auto add = [&](Dag_node* node) {
        if (const zq_surface* surface = DAG_get_zq_surface(node))
            for (const double each : surface->cvs) out << each << ' ';
        if (const zq_spline* curve = DAG_get_zq_spline(node))
            for (const double each : curve->cvs) out << each << ' ';
    };
    DAG_for_each_below(VO_getWorld(), add);
    DAG_for_each_behind(VO_getWorld(), add);
    return out.str();
}

}  // namespace

TEST_F(Stopped, LeaveTheSceneAsItWas) {
    std::set<int> found;
    for (const auto& table : {kEditedCurves, kEditedFaces, kEditedBodies})
        for (const EditedInputs& kind : table) {
            if (!kTelling.contains(kind.number)) continue;
            SCOPED_TRACE(kind.name);
            found.insert(kind.number);
            // Each kind gets a scene of its own within this one test. The framework's last
            // TearDown belongs to the last SetUp made here.
            TearDown(), SetUp();
            std::vector<Dag_node*> nodes;
            for (int i = 0; i < kind.count; ++i) nodes.push_back(kind.draw(i));
            MSG_send_update();  // cages get their surfaces
            MO_Command* const command = MO_cmd_add(kind.number, kind.make(nodes));
            ASSERT_TRUE(MO_cmd_install(command));

            std::string before = sceneAsSeen();
            stopAfter(0);
            EXPECT_EQ(MO_cmd_execute(command), kStopped);
            EXPECT_EQ(sceneAsSeen(), before);
            goOn();
            EXPECT_TRUE(isShownWith(kind, MO_cmd_execute(command))) << command->status;
            EXPECT_EQ(MO_cmd_progress(), nullptr);

            // Now the command has a result, and a changed input makes it run again. Stopping that
            // run must leave the former result in place.
            DagTransform transform = DAG_transform_get(nodes.back());
            transform.translation[0] += 0.25;
            DAG_transform_set(nodes.back(), transform);
            MSG_send_dag_modified(nodes.back());
            before = sceneAsSeen();
            stopAfter(0);
            EXPECT_EQ(MO_cmd_execute(command), kStopped);
            EXPECT_EQ(sceneAsSeen(), before);
            goOn();
            EXPECT_TRUE(isShownWith(kind, MO_cmd_execute(command))) << command->status;
        }
    // Fails as well if a number in kTelling has no kind in the tables, so that none is passed over
    // silently.
    EXPECT_EQ(found, kTelling);
}

TEST_F(Stopped, ArraysTakeBackTheirFirstCopies) {
    Dag_node* const source = line({{0, 0, 0}, {1, 0, 0}});
    auto made = std::make_unique<GridArray>();
    made->sources = {source};
    made->count[0] = 50;
    const std::string before = scene_test::dumpScene();
    // 50 places make 49 copies beside the source, and 20 of them are about 0.4 of the work, hence
    // the limits 0.1 and 0.5.
    stopAfter(20);
    GridArray& array = install(std::move(made), kStopped);
    EXPECT_GT(furthest, 0.1);
    EXPECT_LT(furthest, 0.5);
    EXPECT_EQ(scene_test::dumpScene(), before);
    goOn();
    EXPECT_EQ(MO_cmd_execute(array.command()), 0);
    EXPECT_EQ(array.copies.size(), 49U);

    // A step with a run that was stopped comes back whole.
    const auto places = [&] {
        std::vector<qxLinear::Point> all;
        for (Dag_node* copy : array.copies)
            all.push_back(qxLinear::Point() * DagNodeInstance(copy).worldMatrix());
        return all;
    };
    const auto first = places();
    stopAfter(0);
    scene_test::edit([&] { lift(source, 5); });
    EXPECT_EQ(places(), first);
    goOn();
    scene_test::undo();
    EXPECT_EQ(places(), first);
    EXPECT_EQ(array.command()->status, 0);
    scene_test::redo();
    EXPECT_EQ(array.command()->status, kStopped);
    // Redo brings back the stopped state, not a finished one, so it takes another run for the
    // copies to follow the source up to 5.
    EXPECT_EQ(MO_cmd_execute(array.command()), 0);
    EXPECT_NEAR(places()[0][2], 5, 1e-9);
}

}  // namespace commands_test
