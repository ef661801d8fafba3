/*
 * Checks how nodes are put on layers and how the numbers on groups, contents and instances are
 * kept in step. The fixture builds a small tree of groups and nine layers, and the tests read the
 * result as a string of layer numbers or through flags on the nodes. Besides assigning, they
 * renumber, remap, delete and classify what lies on a layer. The end of the file adds edits of
 * layers to those that random scenes draw from, which happens when the program starts and not in a
 * test.
 */
#include "scene/layers/assignment.h"

#include <gmock/gmock.h>

#include "../answered.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

/// outer(part(a b) other), and layers 1 to 9, of which 9 is a folder
class LayerAssignment : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        // Numbers are given out in order, so these are 1 to 8 and the folder becomes 9.
        for (int i = 1; i <= 8; ++i) LY_create(false);
        LY_create_folder();
        outer = make("outer");
        part = make("part", outer);
        a = make("a", part);
        b = make("b", part);
        other = make("other", outer);
    }
    /// Of outer, part, a, b, other
    std::string layers() {
        std::string text;
        for (const Dag_node* node : {outer, part, a, b, other}) text += std::to_string(node->layer);
        return text;
    }
    static Dag_node* instanceOf(Dag_node* node) {
        Dag_node* instance = DAG_new_node("instance");
        DAG_insert_instance(node, instance);
        return instance;
    }

    Dag_node *outer, *part, *a, *b, *other;
};

TEST_F(LayerAssignment, HiddenLayersAndGroupsTakeNodesOutOfReach) {
    layer_assign_node(a, 7);
    LY_hide_of(7);
    EXPECT_TRUE(DU_is_unselectable(a));
    EXPECT_FALSE(DU_is_selectable(a));
    EXPECT_TRUE(DU_is_selectable(b));
    // DU_is_unselectable looks at the node alone, DU_is_selectable also at the groups around it,
    // so both are false for b.
    DU_hide_node(outer);
    EXPECT_FALSE(DU_is_unselectable(b)) << "itself it could be seen";
    EXPECT_FALSE(DU_is_selectable(b));
    EXPECT_FALSE(DU_is_selectable(nullptr));
}

TEST_F(LayerAssignment, KeepsGroupsInStepWithTheirContents) {
    EXPECT_TRUE(layer_assign_node(outer, 5));
    EXPECT_EQ(layers(), "55555");
    EXPECT_TRUE(layer_assign_node(a, 5));
    EXPECT_EQ(layers(), "55555");
    // a on 7 and b on 5 no longer agree, so part falls back to 0 and outer with it.
    EXPECT_TRUE(layer_assign_node(a, 7));
    EXPECT_EQ(layers(), "00755");
    // A folder is accepted but leaves the node on layer 0, while a number without a layer is
    // refused.
    EXPECT_TRUE(layer_assign_node(other, 9));
    EXPECT_EQ(layers(), "00750") << "nothing lies on a folder itself";
    EXPECT_FALSE(layer_assign_node(b, 10));
    EXPECT_FALSE(layer_assign_node(nullptr, 1));
    EXPECT_EQ(layers(), "00750");

    layer_group_from_children(outer);
    EXPECT_EQ(layers(), "00750");
    layer_assign_node(part, 7);
    layer_assign_node(other, 7);
    layer_group_from_children(outer);
    EXPECT_EQ(layers(), "77777");
}

TEST_F(LayerAssignment, TakesInstancesAlong) {
    Dag_node* instance = instanceOf(part);
    // Assigning the instance reaches the contents it shares with part; outer stays at 0 because
    // other does.
    layer_assign_node(instance, 3);
    EXPECT_EQ(layers(), "03330");
    layer_clear_subtree(part);
    EXPECT_EQ(layers(), "00000");
    EXPECT_EQ(instance->layer, 3);
}

TEST_F(LayerAssignment, RenumbersEachNodeOnce) {
    layer_assign_node(part, 3);
    layer_assign_node(other, 4);
    Dag_node* instance = instanceOf(other);
    Dag_node* top = make("top");
    DAG_prune_node(top);
    DAG_insert_beside(VO_getWorld(), top);
    DAG_group_general(top, outer, false, true);

    // Each node is looked up once by its old number: part goes from 3 to 4 and not on to 5. other
    // can be reached through its instance as well, and still ends at 5. The entry for 0 leaves
    // outer on the default layer.
    layer_renumber_nodes({{3, 4}, {4, 5}, {0, 8}});
    EXPECT_EQ(layers(), "04445");
    EXPECT_EQ(instance->layer, 5);
}

TEST_F(LayerAssignment, RemapsPastedNodes) {
    // Marking and remapping cover what stands after the world, so both groups are moved there and
    // outer is left out.
    for (Dag_node* node : {part, other}) {
        DAG_prune_node(node);
        DAG_insert_beside(VO_getWorld(), node);
    }
    Dag_node* lost = make("lost", part);
    layer_assign_node(part, 0);
    layer_assign_node(a, 3);
    layer_assign_node(b, 4);
    layer_assign_node(lost, 2);
    layer_assign_node(other, 5);

    LayerRemapping remapping;
    // Indexed by the old layer: a goes from 3 to 6, b from 4 to 100, which doesn't exist, and
    // other stays on 5.
    remapping.to = {0, LY_NONE, LY_NONE, 6, 100, 5};
    remapping.marked = {false, false, false, true, false, false};
    layer_mark_nodes_after(VO_getWorld());
    layer_remap_nodes_after(VO_getWorld(), remapping);
    EXPECT_EQ(layers(), "00605") << "a layer that isn't there is replaced by the default layer";
    EXPECT_TRUE(DAG_get_xflag_4000(a) && !DAG_get_xflag_4000(b) && DAG_get_xflag_8000(b));
    layer_clear_marks();
    EXPECT_FALSE(DAG_get_xflag_4000(a) || DAG_get_xflag_8000(b) || DAG_get_xflag_8000(outer));
}

TEST_F(LayerAssignment, DeletesWhatIsOnLayers) {
    DAG_prune_node(outer);
    DAG_insert_beside(VO_getWorld(), outer);
    layer_assign_node(a, 5);
    layer_assign_node(b, 5);
    instanceOf(b);
    Dag_node* inside = make("inside", other);
    layer_assign_node(other, 6);
    // Sets the number of inside alone, where layer_assign_node would adjust the group around it
    // too.
    DAG_set_layer_id(inside, 5);

    // a goes. b, which has an instance, and inside, whose group lies on 6, stay although they are
    // on 5.
    layer_delete_nodes_on_layers(std::vector{5});
    EXPECT_EQ(children(outer), "part(b instance) other(inside)");
}

TEST_F(LayerAssignment, KnowsWhatCanBePickedInAGroup) {
    layer_assign_node(part, 5);
    layer_assign_node(other, 5);
    DAG_set_layer_id(outer, 5);
    EXPECT_TRUE(DAG_get_xflag_1000(outer));
    LY_make_unpickable_of(5);
    EXPECT_FALSE(DAG_get_xflag_1000(outer));
    // b can be picked on 6, which is enough for the groups above it; other still holds nothing
    // pickable.
    DAG_set_layer_id(b, 6);
    EXPECT_TRUE(DAG_get_xflag_1000(outer) && DAG_get_xflag_1000(part) && !DAG_get_xflag_1000(other));
    // An unpickable folder counts for the layers in it, so b is lost again through 9.
    LY_set_parent(9, 6);
    LY_make_unpickable_of(9);
    EXPECT_FALSE(DAG_get_xflag_1000(outer));
}

TEST_F(LayerAssignment, TellsWhatLiesOnALayer) {
    const auto kind = [] { return LY_layer_content_kind(3); };
    // a is a bare group: it is no content, yet it keeps the layer from being unused.
    layer_assign_node(a, 3);
    EXPECT_EQ(kind(), LayerContent::Nothing);
    EXPECT_FALSE(layer_is_unused(3));
    EXPECT_TRUE(layer_is_unused(4) && !layer_is_unused(0));

    const uint32_t empty = a->typeWord;
    {
        // Answers for layer 3 until the end of the block, so the kind goes from construction
        // entities to mixed, and to surfaces alone once the answer is gone.
        const Answered displayables(sceneAsks.displayablesOn, [](int layer, const VO_Universe*) {
            return DAG_DisplayablesOnLayer{.constructionEntities = layer == 3};
        });
        EXPECT_EQ(kind(), LayerContent::ConstructionEntities);
        a->typeWord = DAG_SURFACE_TRIMMED;
        EXPECT_EQ(kind(), LayerContent::Mixed);
    }
    EXPECT_EQ(kind(), LayerContent::Surfaces);
    a->typeWord = empty;

    LY_set_parent(9, 3);
    EXPECT_TRUE(layer_node_in_layer(a, LY_get_layer(9)) && layer_node_in_layer(a, LY_get_layer(3)));
    EXPECT_FALSE(layer_node_in_layer(a, LY_get_layer(4)));
}

// ---- Random edits

int anyLayer(RandomScene& scene) {
    // The default layer can't be deleted, so the list isn't empty and below() gets a range of at
    // least 1.
    std::vector<int> numbers;
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next())
        numbers.push_back(walk.currentNumber());
    return numbers[static_cast<size_t>(scene.below(static_cast<int>(numbers.size())))];
}

// Initialising this constant is what registers the edits; its value means nothing.
const bool added = [] {
    addRandomEdit([](RandomScene& scene) { layer_assign_node(scene.node(), anyLayer(scene)); });
    addRandomEdit(
        [](RandomScene& scene) { scene.below(2) ? LY_create(scene.below(2)) : LY_create_folder(); });
    addRandomEdit([](RandomScene& scene) {
        // LY_set_parent stands twice and so is drawn half the time. It takes the folder first,
        // whereas the other two begin with the layer that moves; moves that can't be made leave
        // the tree as it is.
        constexpr void (*kMoves[])(int, int) = {LY_set_parent, LY_set_parent, LY_place_after,
                                                LY_place_left_of};
        const int layer = anyLayer(scene);
        kMoves[scene.below(4)](layer, anyLayer(scene));
    });
    addRandomEdit(
        [](RandomScene& scene) { LY_delete_layer_tree(LY_get_layer(anyLayer(scene)), scene.below(2)); });
    return true;
}();

}  // namespace
