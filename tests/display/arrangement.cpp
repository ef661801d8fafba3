#include "display/views/arrangement.h"

#include "../scene/scene.h"
#include "display/views/views.h"

namespace {

using Arrangement = scene_test::Scene;

TEST_F(Arrangement, OfWindowsOnTheScreen) {
    Winlayer* const layer = WIN_new_layer(800, 600);
    ASSERT_TRUE(layer);
    EXPECT_EQ(layer->number, WIN_FIRST_FLOATING_LAYER);
    VO_Window* const behind = WIN_create(layer, WIN_FRONT, 100, 100, 200, 100);
    VO_Window* const front = WIN_create(layer, WIN_PERSP, 100, 100, 200, 99);
    WIN_set_shown(behind, true);
    WIN_set_shown(front, true);
    EXPECT_TRUE(WIN_is_unobscured(behind)) << "a line of it is seen";
    front->size[1] = 100;
    EXPECT_FALSE(WIN_is_unobscured(behind));
    EXPECT_TRUE(WIN_is_unobscured(front));
    WIN_set_shown(front, false);
    EXPECT_TRUE(WIN_is_unobscured(behind));
    EXPECT_FALSE(WIN_is_unobscured(front) || WIN_is_unobscured(nullptr));

    EXPECT_EQ(WIN_title(behind), "Front");
    behind->flags |= WIN_CHILD;
    EXPECT_EQ(WIN_title(behind), "FRONT");
    behind->flags &= ~WIN_CHILD;

    behind->position[0] = 2000, behind->position[1] = 790;
    WIN_clamp_position(behind);
    EXPECT_EQ(behind->position[0], 1180);
    EXPECT_EQ(behind->position[1], 700);
    behind->position[0] = -500, behind->position[1] = -500;
    WIN_clamp_position(behind);
    EXPECT_EQ(behind->position[0], -180);
    EXPECT_EQ(behind->position[1], -75);

    WIN_layer_free(layer);
    EXPECT_FALSE(WIN_find_by_view_type(WIN_FIRST_FLOATING_LAYER));
    WIN_layer_free(WIN_find_by_view_type(WIN_MAIN_LAYER));
    EXPECT_TRUE(WIN_find_by_view_type(WIN_MAIN_LAYER));
}

}  // namespace
