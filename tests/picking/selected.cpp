/*
 * Exercises the pick lists on a small scene, where one group holds a spline curve and a surface.
 * The fixture builds the scene anew for each test, and the tests pick nodes or vertices, then ask
 * what counts as selected, what may be picked and which list is active. One rule runs through
 * them: an item and something that holds it are not picked together, so a later pick displaces the
 * earlier one. The last test checks that rule under a long run of random operations.
 */
#include "picking/selected.h"

#include <random>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "nurbs/records.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Selected : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        group = make("group");
        DAG_insert_below(group, curve = DAG_new_spline_node(newSpline()));
        DAG_insert_below(group, surface = DAG_new_surface_node(newSurface()));
    }
    // Picks refer to nodes of the scene, so they are dropped before the base class takes its turn.
    void TearDown() override {
        PK_clear_picks();
        Scene::TearDown();
    }
    static bool isSelected(const Dag_node* node, int reach) {
        return PK_is_selected(ITEM_NODE, node, nullptr, reach);
    }
    Dag_node *group, *curve, *surface;
};

TEST_F(Selected, ByThemselvesOrThroughOthers) {
    zq_cnode* const cv = zq_cv_node(DAG_get_zq_spline(curve), 1);
    PK_pick_item(ITEM_CURVE_CV, cv, curve);
    // One picked vertex reaches upwards: the curve and the group above it both count as selected
    // by parts, though neither is picked itself.
    EXPECT_TRUE(isSelected(curve, PICKED_BY_PARTS) && isSelected(group, PICKED_BY_PARTS));
    EXPECT_FALSE(isSelected(curve, PICKED_ITSELF) || isSelected(surface, PICKED_BY_PARTS) ||
                 isSelected(curve, PICKED_BY_GROUPS));
    PK_pick_item(ITEM_NODE, group, group->parent);
    EXPECT_TRUE(isSelected(group, PICKED_ITSELF));
    EXPECT_TRUE(isSelected(surface, PICKED_BY_GROUPS));
    // Picking the group turned the relation round: the vertex now counts only through what holds
    // it.
    EXPECT_TRUE(PK_is_selected(ITEM_CURVE_CV, cv, curve, PICKED_BY_GROUPS));
    EXPECT_FALSE(PK_is_selected(ITEM_CURVE_CV, cv, curve, PICKED_BY_PARTS));
    EXPECT_FALSE(PK_is_selected(ITEM_NODE, nullptr, nullptr, 3));
}

TEST_F(Selected, AllPartsAtOnce) {
    const int vertices = DAG_get_zq_spline(curve)->cvCount();
    const zq_surface* patches = DAG_get_zq_surface(surface);
    PK_pick_item(ITEM_NODE, curve, group);
    // The result counts vertices over the whole subtree; a surface with 4 by 5 vertices would add
    // 20 to those of the curve.
    EXPECT_EQ(PK_pick_node_components(group, false), vertices + patches->u.cvCount() * patches->v.cvCount());
    EXPECT_FALSE(isSelected(curve, PICKED_ITSELF)) << "no whole beside its parts";
    // Nothing new is picked the second time, hence 0 and not the same total again.
    EXPECT_EQ(PK_pick_node_components(group, false), 0);
    EXPECT_EQ(PK_pick_node_components(nullptr, true), 0);
}

TEST_F(Selected, OnlyWhatUsersCanGetHoldOf) {
    zq_cnode* const cv = zq_cv_node(DAG_get_zq_spline(curve), 1);
    // Asks afresh at each call and gives the node's answer first, the vertex's second.
    const auto curveAndVertex = [&] {
        return std::pair(PK_item_is_pickable(ITEM_NODE, curve, group),
                         PK_item_is_pickable(ITEM_CURVE_CV, cv, curve));
    };
    EXPECT_EQ(curveAndVertex(), std::pair(true, true));
    DAG_set_templated(curve, true);
    EXPECT_EQ(curveAndVertex(), std::pair(true, false));
    DAG_set_templated(curve, false);
    DAG_set_disp_bounding_box(group, true);
    EXPECT_EQ(curveAndVertex(), std::pair(false, false));
    DAG_set_disp_bounding_box(group, false);
    const int layer = LY_create(false);
    curve->layer = layer;
    for (const auto keepBack : {LY_make_unpickable_of, LY_hide_of}) {
        keepBack(layer);
        EXPECT_EQ(curveAndVertex(), std::pair(false, false));
        // The pick succeeds although the layer holds the curve back, so pickability is a question
        // for the caller to ask beforehand.
        PK_pick_item(ITEM_CURVE_CV, cv, curve);
        EXPECT_EQ(curveAndVertex(), std::pair(false, true)) << "what is picked may be picked again";
        // The curve displaces its vertex here, yet the vertex stays pickable because the curve
        // holding it is picked.
        PK_pick_item(ITEM_NODE, curve, group);
        EXPECT_EQ(curveAndVertex(), std::pair(true, true));
        PK_clear_picks();
    }
    PK_pick_item(ITEM_NODE, curve, group);
    // Invisibility outweighs the exception for picked items: the curve is picked, but neither it
    // nor its vertex may be picked again.
    DAG_set_disp_invisible(group, true);
    EXPECT_EQ(curveAndVertex(), std::pair(false, false));
}

TEST_F(Selected, OnAnotherListOfTheStack) {
    PK_pick_item(ITEM_NODE, curve, group);
    PK_push_pick_list(PickContents::None);
    PK_pick_item(ITEM_NODE, surface, group);
    // Positions count from 1 at the active list, so this brings the curve's list forward; 0 and 3
    // lie outside the two lists and are refused.
    EXPECT_TRUE(PK_swap_pick_lists(1, 2));
    EXPECT_EQ(PK_active_nodes(), std::vector{curve});
    EXPECT_TRUE(PK_swap_pick_lists(2, 1));
    EXPECT_EQ(PK_active_nodes(), std::vector{surface});
    EXPECT_FALSE(PK_swap_pick_lists(1, 3) || PK_swap_pick_lists(0, 1));
    PK_pop_pick_list();
    EXPECT_EQ(PK_active_nodes(), std::vector{curve});
}

TEST_F(Selected, NeverWithWhatHoldsThem) {
    // The fixed seed repeats the same sequence in each run, so a step number reported by a failure
    // can be reached again.
    std::mt19937 random(7);
    std::vector<Dag_node*> nodes = {group, curve, surface};
    for (int i = 0; i < 12; ++i) {
        Dag_node* const parent = nodes[random() % nodes.size()];
        nodes.push_back(make("node", DAG_get_type(parent) == DAG_GROUP ? parent : group));
    }
    // Tracks how many lists are stacked, so that the first is never popped; at 3, the closing loop
    // pops twice and leaves one.
    int depth = 1;
    for (int step = 0; step < 2000; ++step) {
        Dag_node* const node = nodes[random() % nodes.size()];
        // Values 5 to 7 fall to the default, so plain picks come up about three times in eight.
        switch (random() % 8) {
            case 0:
                PK_pick_node_components(node, true);
                break;
            case 1:
                PK_unpick_item(ITEM_NODE, node, node->parent);
                break;
            case 2:
                depth += PK_push_pick_list(PickContents::Copied) && depth < 8;
                break;
            case 3:
                if (depth > 1) PK_pop_pick_list(), --depth;
                break;
            case 4:
                if (depth > 1) PK_swap_pick_lists(1, depth);
                break;
            default:
                PK_pick_item(ITEM_NODE, node, node->parent);
        }
        // For a picked node the walk starts at its parent, for a component at the node that owns
        // it, and it goes up to the root.
        for (const Pick_item* item = PK_active_list(); item; item = item->next)
            for (const Dag_node* above = item->kind() == ITEM_NODE ? item->dagNode()->parent
                                                                   : item->dagNode();
                 above; above = above->parent)
                ASSERT_FALSE(PK_is_picked(ITEM_NODE, above, above->parent)) << step;
    }
    while (depth-- > 1) PK_pop_pick_list();
}

}  // namespace
