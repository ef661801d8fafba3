/*
 * Checks how section settings recognise a plane they already contain. Axis sections are found by
 * arithmetic on a grid of steps, arbitrary ones by their index in a list. Settings can also be
 * built from a stored record and compared with it later.
 */
#include "construction/points/section_planes.h"

#include <gtest/gtest.h>

#include <cmath>

using qxLinear::Normal;
using qxLinear::Plane;

namespace {

TEST(SectionPlanes, LieOnTheGridOfTheirAxis) {
    XSectionData bounded, free;
    bounded.axes[0] = {true, 2.5, false, 0, 10};
    free.axes[0] = {true, 2.5, true, 0, 10};
    // With a step of 2.5, 2.4 is off the grid, while -5 and 12.5 are on it but outside 0 to 10, so
    // just the free axis accepts them.
    const struct {
        double x;
        bool isBounded, isFree;
    } kCases[] = {{0, true, true},   {2.5, true, true},   {10, true, true},   {2.4, false, false},
                  {-5, false, true}, {12.5, false, true}, {NAN, false, false}};
    for (const auto& each : kCases) {
        const Plane plane({each.x, 7, 7}, Normal(1, 0, 0));
        EXPECT_EQ(bounded.isOnAxis(0, plane), each.isBounded) << each.x;
        EXPECT_EQ(free.isOnAxis(0, plane), each.isFree) << each.x;
        EXPECT_FALSE(free.isOnAxis(1, plane)) << "switched off";
    }
    EXPECT_FALSE(free.isOnAxis(0, Plane({0, 0, 0}, Normal(0, 1, 0))));
    free.axes[0].step = 0;
    EXPECT_FALSE(free.isOnAxis(0, Plane({0, 0, 0}, Normal(1, 0, 0))));
}

TEST(SectionPlanes, CompareWithWhatProgramsKeep) {
    XSectionRecord record;
    // Each stored plane carries a list of offsets along its normal and unfolds into one plane per
    // offset: z = 0, z = 5 and y = -2 get the indices 0, 1 and 2.
    record.planes = {{{1, 0, 0}, Normal(0, 0, 1), {0, 5}}, {{0, 0, 0}, Normal(0, 1, 0), {-2}}};
    record.on[2] = true, record.step[2] = 10, record.mode = 1;
    XSectionData settings(record);
    EXPECT_TRUE(settings.anySection() && !settings.onlyAxisSections());
    EXPECT_EQ(settings.arbitraryIndex(Plane({1, 0, 5}, Normal(0, 0, 1))), 1u);
    EXPECT_EQ(settings.arbitraryIndex(Plane({0, -2, 0}, Normal(0, 1, 0))), 2u);
    EXPECT_FALSE(settings.radialIndex(Plane({1, 0, 5}, Normal(0, 0, 1))));
    EXPECT_TRUE(settings.matches(record));

    XSectionData other = settings;
    EXPECT_TRUE(other == settings);
    // The same planes in another order count as different settings.
    std::swap(other.arbitrary.back(), other.arbitrary.front());
    EXPECT_FALSE(other == settings || other.matches(record));
    settings.arbitraryOn = false;
    EXPECT_FALSE(settings.arbitraryIndex(Plane({1, 0, 5}, Normal(0, 0, 1))));
    EXPECT_TRUE(settings.onlyAxisSections());
}

}  // namespace
