#include "picking/shown_axes.h"

#include "../scene/scene.h"
#include "base/linear.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/places/local_axes.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class ShownAxes : public Scene {};

TEST_F(ShownAxes, PickedNodesShowThemUntilAllAreHidden) {
    Dag_node *const a = make("a"), *const b = make("b");
    PK_pick_item(ITEM_NODE, a, DAG_get_parent(a));
    mo_lcl_axes_show_active();
    ASSERT_TRUE(mo_lcl_axes_get(a));
    EXPECT_TRUE(mo_lcl_axes_get(a)->shown);
    EXPECT_FALSE(mo_lcl_axes_get(b));
    mo_lcl_axes_hide_all();
    EXPECT_FALSE(mo_lcl_axes_get(a)->shown);
    EXPECT_TRUE(mo_lcl_axes_remove(a));
    EXPECT_FALSE(mo_lcl_axes_remove(a));
    PK_clear_picks();
}

TEST_F(ShownAxes, ThoseOfJointsLeadAlongTheirBones) {
    Dag_node *const root = make("root"), *const between = make("between", root),
                    *const end = make("end", between);
    DagTransform transform = DAG_transform_get(end);
    transform.translation[1] = 3, transform.rotation[2] = 20;
    DAG_transform_set(end, transform);
    for (Dag_node* node : {root, end}) {
        DAG_set_joint(node, true);
        mo_lcl_axes_reset(node);
    }
    EXPECT_LT((mo_lcl_axes_compute(end).axis(0) - qxLinear::Vector(0, 1, 0)).length(), 1e-9);
    EXPECT_LT((mo_lcl_axes_compute(root).axis(0) - qxLinear::Vector(1, 0, 0)).length(), 1e-9);
}

}  // namespace
