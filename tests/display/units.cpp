#include "display/views/units.h"

#include <gtest/gtest.h>

TEST(Units, GoToTheUsersAndBack) {
    const UNITS_Choice linear = UNITS_linear_choice(), angular = UNITS_angular_choice();
    UNITS_choose({{2, 6, 6}}, {{1, 1, 3}});  // inches and minutes
    double length = 2.54, angle = 2, plain = 7;
    int whole = 7;
    UNITS_to_display(0, &length), UNITS_to_display(1, &angle), UNITS_to_display(2, &plain);
    UNITS_to_display(0, &whole);
    EXPECT_DOUBLE_EQ(length, 1);
    EXPECT_DOUBLE_EQ(angle, 120);
    EXPECT_EQ(plain, 7);
    EXPECT_EQ(whole, 2);
    EXPECT_STREQ(UNITS_main_label(0), "in");
    EXPECT_STREQ(UNITS_main_label(-1), "");
    double triple[3] = {1, 2, 3};
    UNITS_triple_from_display(0, triple);
    EXPECT_DOUBLE_EQ(triple[2], 7.62);

    UNITS_choose({{0, 6, 6}, {2, 1, 1}, true}, {{0, 1, 3}});
    length = 10;
    UNITS_to_display(0, &length);
    EXPECT_EQ(length, 5);
    EXPECT_STREQ(UNITS_main_label(0), "");
    UNITS_choose(linear, angular);
}
