#include "nurbs/numbers/polygon.h"

#include <gmock/gmock.h>

/// The sanitizers see whether anybody looks for spans behind the last one.
TEST(Polygon, MayHaveMoreKnotsInOnePlaceThanItsPointsReachOver) {
    const nurbs::Polygon line{3, 1, 1, {0, 0, 0, 1, 1, 1}, {0, 1, 2, 3}};
    EXPECT_THAT(nurbs::onKnots(line, 3, {0, 0, 0, 1, 1, 1, 1, 1}).cvs,
                testing::ElementsAre(0, 1, 2, 3, 3, 3));
    EXPECT_THAT(nurbs::onKnots(line, 3, {0, 0, 0, 0, 0, 1, 1, 1}).cvs,
                testing::ElementsAre(0, 0, 0, 1, 2, 3));
}
