/*
 * Tests sets whose members are picked, copied, moved to a layer and checked for visibility as a
 * unit. The fixture's set mixes a whole node with a single curve vertex, since the two behave
 * differently in several operations. User messages are diverted into a list, so that the tests can
 * count them after each call.
 */
#include "scene/sets/sets.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "picking/picked_sets.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/sets/memberships.h"
#include "scene/shapes/geometry.h"
#include "system/user_messages.h"

using namespace scene_test;

namespace {

std::vector<std::string> said;
// Keeps the bare format and ignores the arguments, which is enough for counting messages.
void hear(const char* format, ...) {
    said.emplace_back(format);
}

class PickedSets : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        api_set_message_function(hear);
        said.clear();
        curve = DAG_new_spline_node(newSpline());
        DAG_insert_below(group = make("group"), curve);
        other = make("other");
        set = ST_findOrCreateSet("set", true);
        ST_addItem(set, ST_NODE, other, nullptr);
        ST_addItem(set, ST_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), 1), curve);
    }
    void TearDown() override {
        api_set_message_function(nullptr);
        PK_clear_picks();
        Scene::TearDown();
    }
    Dag_node *group, *curve, *other;
    Set* set;
};

TEST_F(PickedSets, ArePickedAsOneOrNotAtAll) {
    EXPECT_FALSE(ST_allMembersPicked(set));
    EXPECT_TRUE(ST_setActive(set, true));
    EXPECT_TRUE(ST_allMembersPicked(set));
    EXPECT_TRUE(said.empty());

    Set* const copy = ST_duplicateSet(set);
    // The other node stays picked; losing the vertex alone is enough for the set to count as not
    // fully picked.
    PK_pick_item(ITEM_NODE, curve, group);
    dag_send_pick_flags_modified();
    EXPECT_FALSE(ST_allMembersPicked(set)) << "its vertex gave way to the curve";
    EXPECT_TRUE(ST_setActive(set, true));
    EXPECT_EQ(said.size(), 1U);
    EXPECT_TRUE(ST_setActive(set, false));
    EXPECT_TRUE(PK_lists_empty());
    EXPECT_EQ(said.size(), 2U) << "the copy was picked, too";
    // Unpicking the first set already took the copy's members, so there is nothing left to do and
    // no further message.
    EXPECT_FALSE(ST_setActive(copy, false));
    EXPECT_EQ(said.size(), 2U);

    DAG_set_disp_invisible(group, true);
    // One unpickable member stops the whole set: the other node is visible, yet it isn't picked
    // either.
    EXPECT_FALSE(ST_setActive(set, true)) << "the vertex can't be seen";
    EXPECT_TRUE(PK_lists_empty());
    EXPECT_EQ(said.size(), 3U);
    // An empty set does not count as picked, although no member of it is missing.
    EXPECT_FALSE(ST_allMembersPicked(ST_findOrCreateSet("empty", true)));
}

TEST_F(PickedSets, PassOnTheirMemberships) {
    Set* const copy = ST_duplicateSet(set);
    Dag_node* const successor = make("successor");
    // The receiving item comes first, the source second; the successor joins both sets that hold
    // the other node.
    edit([&] { EXPECT_TRUE(ST_copyMemberships(ST_NODE, successor, nullptr, ST_NODE, other, nullptr)); });
    EXPECT_EQ(ST_setsContainingItem(ST_NODE, successor, nullptr), (std::vector{set, copy}));
    undo();
    EXPECT_TRUE(ST_setsContainingItem(ST_NODE, successor, nullptr).empty());
    EXPECT_FALSE(ST_copyMemberships(ST_NODE, other, nullptr, ST_NODE, successor, nullptr));

    const int layer = LY_create(false);
    // Only whole nodes take a layer, so the vertex leaves the set, the count falls from 2 to 1 and
    // its curve stays on layer 0.
    edit([&] { EXPECT_TRUE(ST_assignMembersToLayer(set, layer, true)); });
    EXPECT_EQ(other->layer, layer);
    EXPECT_EQ(curve->layer, 0);
    EXPECT_EQ(ST_memberCount(set), 1);
    undo();
    EXPECT_EQ(other->layer, 0);
    EXPECT_EQ(ST_memberCount(set), 2);
    EXPECT_FALSE(ST_assignMembersToLayer(set, 99, true));

    EXPECT_TRUE(ST_setMembersAreVisible(set));
    DAG_set_disp_invisible(other, true);
    DAG_set_disp_invisible(curve, true);
    EXPECT_FALSE(ST_setMembersAreVisible(set));
}

}  // namespace
