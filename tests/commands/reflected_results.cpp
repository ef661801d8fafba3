// Commands whose results lie in a group, on a layer that shows everything reflected, too.
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "commands/commands.h"
#include "events/events.h"
#include "geometry/world_copies.h"
#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/symmetry/symmetry_view.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

/// A copy of each curve.
struct Copies final : CommandOf<Copies> {
    static constexpr int kNumber = 123;
    std::vector<Input<Dag_node*>> curves;
    bool areShownIn = false;
    Output<Dag_node*> group;
    std::vector<Output<Dag_node*>> results;
    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("areShownIn", areShownIn);
        io("group", group);
        io("results", results);
    }
    // Both ways start from copies in world space and differ in how the group is filled: showIn()
    // gets it together with the results, while showAll() fills only the results and gather() has
    // to put them into the group afterwards. Answers 0 on success and 1 if showing failed.
    int run() override {
        std::vector<ZqOwned<zq_spline>> shapes;
        for (Dag_node* curve : curves) shapes.push_back(MO_copy_world_spline(curve));
        if (areShownIn) return showIn(group, "copies", results, std::move(shapes), "copy") ? 0 : 1;
        if (!showAll(results, std::move(shapes))) return 1;
        gather(group, {results.begin(), results.end()}, "copies");
        return 0;
    }
};
const CommandRow row(Copies::kNumber, "Copies", kPlainCommand, makeCommand<Copies>);

struct ReflectedResults : Scene, testing::WithParamInterface<bool> {
    static Copies& makeCopies() {
        auto made = std::make_unique<Copies>();
        // Taken before the pointer is moved away, and good for as long as the command keeps the
        // object. The tests read the outputs through it.
        Copies& copies = *made;
        for (int i = 0; i < 2; ++i) {
            Dag_node* curve = DAG_new_spline_node(newSpline());
            DAG_insert_below(VO_getWorld(), curve);
            copies.curves.push_back(curve);
        }
        copies.areShownIn = GetParam();
        MO_Command* command = MO_cmd_add(Copies::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        EXPECT_EQ(MO_cmd_execute(command), 0);
        return copies;
    }
    static int symmetricLayer(bool isCurrent) {
        const int layer = LY_create(isCurrent);
        LY_set_symmetric_of(layer, true);
        return layer;
    }
    static void assign(Dag_node* node, int layer) {
        // Both steps share one edit, so that the single undo() in the test below takes back the
        // assignment together with its upkeep.
        edit([=] {
            ASSERT_TRUE(layer_assign_node(node, layer));
            MO_symm_assign_layer(node);
        });
    }
    /// The command still has its two results in its group, and they follow.
    static void expectAlive(const Copies& copies, bool areReflected) {
        ASSERT_FALSE(copies.command()->isDeleted);
        // Two heights in turn, so a result that was right once but no longer follows fails on the
        // second. As a call ends on 5 and the next one begins with 3, each pass of a later call is
        // a real move, too.
        for (const double y : {3., 5.}) {
            DagTransform transform;
            transform.translation[1] = y;
            DAG_transform_set(copies.curves[1], transform);
            MSG_send_dag_modified(copies.curves[1]);
            MSG_send_update();
            ASSERT_EQ(copies.results.size(), 2u);
            const auto place = MO_copy_world_spline(copies.results[1]),
                       original = MO_copy_world_spline(copies.curves[1]);
            EXPECT_EQ(place->cv(0)[1], original->cv(0)[1]);
        }
        // The walk goes by the symmetry view, where the group must have exactly two children
        // whether they are reflected or not. A reflection that counted as a child of its own would
        // make it more.
        int count = 0;
        for (Dag_node* node = MO_symm_first_child(copies.group); node; node = MO_symm_next_sibling(node)) {
            EXPECT_EQ(MO_symm_wrapper(node) != nullptr, areReflected);
            ++count;
        }
        EXPECT_EQ(count, 2);
    }
};
INSTANTIATE_TEST_SUITE_P(GatheredAndShownInIt, ReflectedResults, testing::Bool());

TEST_P(ReflectedResults, StayWithTheirCommandWhenTheyComeToTheLayerAndLeaveIt) {
    const Copies& copies = makeCopies();
    const int layer = symmetricLayer(false);
    assign(copies.group, layer);
    expectAlive(copies, true);
    assign(copies.group, 0);
    expectAlive(copies, false);
    // Takes back the assignment to layer 0, so the group is on the symmetric layer again.
    undo();
    expectAlive(copies, true);
}

TEST_P(ReflectedResults, LieInTheirGroupFromTheStart) {
    // Has to come before makeCopies(), as the layer must be current while the command makes its
    // nodes.
    symmetricLayer(true);
    expectAlive(makeCopies(), true);
}

}  // namespace
