/*
 * Checks where windows may lie and what part of the scene they show. Windows in a layer cover one
 * another in order of creation, the newest on top, until one is hidden. Drags, resizing and saved
 * views all turn sizes in pixels into sizes that keep a ratio or a scale. Those tests write sizes
 * and boxes directly into the window, then call the function and read them back.
 */
#include "display/views/arrangement.h"

#include "../scene/scene.h"
#include "display/views/saved_views.h"
#include "display/views/views.h"

namespace {

using Arrangement = scene_test::Scene;

TEST_F(Arrangement, OfWindowsOnTheScreen) {
    Winlayer* const layer = WIN_new_layer(800, 600);
    ASSERT_TRUE(layer);
    EXPECT_EQ(layer->number, WIN_FIRST_FLOATING_LAYER);
    VO_Window* const behind = WIN_create(layer, WIN_FRONT, 100, 100, 200, 100);
    // One less in height than the window behind, which leaves a single line of that one uncovered.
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

    // The limits reach beyond the layer's own 800 by 600. On the low side a strip stays in reach:
    // -180 leaves 20 of the 200 in x, and -75 leaves 25 of the 100 in y.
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
    // The main layer can still be found after a call to free it, unlike the floating one.
    EXPECT_TRUE(WIN_find_by_view_type(WIN_MAIN_LAYER));
}

TEST(WindowDrags, KeepTheirRatioAndALeastSize) {
    VO_Window window;
    struct Case {
        int ratio[2], asked[2];
        WIN_Leads leads;
        int wanted[2];
    };
    using enum WIN_Leads;
    // Signs give the direction of the drag and survive, and 64 is the least size. With Either the
    // smaller fit wins: 400 by 150 at 4:3 becomes 200 by 150. For -10 by 900 the width would give
    // a height of 7.5, so the height is raised to 64 and the width follows as 85. A ratio with a
    // zero in it is ignored.
    const Case cases[] = {
        {{0, 0}, {0, -70}, Either, {64, -70}},      {{4, 3}, {400, 100}, Width, {400, 300}},
        {{4, 3}, {400, -150}, Height, {200, -150}}, {{4, 3}, {400, 150}, Either, {200, 150}},
        {{4, 3}, {-10, 900}, Either, {-85, 64}},    {{4, 0}, {300, 200}, Width, {300, 200}},
    };
    for (const Case& c : cases) {
        std::copy_n(c.ratio, 2, window.dragRatio);
        int width = c.asked[0], height = c.asked[1];
        WIN_constrain_drag(&window, width, height, c.leads);
        EXPECT_EQ(width, c.wanted[0]);
        EXPECT_EQ(height, c.wanted[1]);
    }
}

TEST_F(Arrangement, SavedViewsKeepTheirScaleAndTheirSettings) {
    VO_Window* const window = WIN_create(WIN_find_by_view_type(WIN_MAIN_LAYER), WIN_FRONT, 0, 0, 200, 100);
    ASSERT_TRUE(window);
    const double first[] = {0, 0, 0, 20, 10, 0}, second[] = {30, 0, 0, 70, 10, 0};
    std::ranges::copy(first, window->box);
    WIN_save_view(window);
    window->size[0] = 400;
    std::ranges::copy(second, window->box);
    // This reference is used after the next save, which therefore has to reuse the saved window.
    // The second box shows 40 units in 400 pixels; the saved 200 pixels at that scale hold 20, so
    // the box is 40 to 60 around the middle at 50.
    const VO_Window& saved = window->saved->window;
    WIN_save_view(window);
    EXPECT_EQ(saved.box[0], 40) << "half as wide, about the same middle";
    EXPECT_EQ(saved.box[3], 60);
    EXPECT_EQ(saved.size[0], 200);
    ASSERT_TRUE(window->saved->camera);
    EXPECT_EQ(window->saved->camera->eye[1], window->camera->eye[1]);
    WIN_save_settings(window);
    EXPECT_EQ(saved.size[0], 400);
    EXPECT_EQ(saved.box[0], 40);
    WIN_delete(window);
}

TEST(WindowSizes, KeepACornerWhereItIsAskedFor) {
    struct Case {
        WIN_Corner corner;
        double box[4];  ///< x and y from, then to
    };
    const Case cases[] = {{WIN_LOWER_LEFT, {0, 0, 40, 5}},
                          {WIN_LOWER_RIGHT, {-20, 0, 20, 5}},
                          {WIN_UPPER_LEFT, {0, 5, 40, 10}},
                          {WIN_UPPER_RIGHT, {-20, 5, 20, 10}}};
    for (const Case& c : cases) {
        VO_Window window;
        window.size[0] = 200, window.size[1] = 100, window.aspect = 2;
        window.box[0] = window.box[1] = 0, window.box[3] = 20, window.box[4] = 10;
        // The scale stays 0.1 units a pixel, so 400 by 50 shows 40 by 5, and the named corner of
        // the old box is the one that doesn't move.
        WIN_resize_view(&window, 400, 50, WIN_FIT_CORNER, c.corner);
        // The window's box has z at 2 and 5, which the expected four numbers leave out.
        for (const int i : {0, 1}) {
            EXPECT_EQ(window.box[i], c.box[i]) << c.corner;
            EXPECT_EQ(window.box[i + 3], c.box[i + 2]) << c.corner;
        }
    }
    VO_Window unsized;
    unsized.aspect = 0;
    WIN_resize_view(&unsized, 100, 100, WIN_FIT_WIDTH);
    EXPECT_EQ(unsized.box[4] - unsized.box[1], 1200);
}

}  // namespace
