/*
 * Checks that RailWays turns a length along a curve into a parameter and back without loss, at
 * evenly spaced lengths including both ends.
 */
#include "shapes/curves/rail_ways.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/curves.h"

/// Also where it hardly moves at first, or stands still at a double point.
TEST(RailWays, LeadThereAndBackToTheLastDigits) {
    const double steady[][3] = {{0, 0, 0}, {10, 0, 0}, {20, 8, 0}, {30, 8, 5}, {40, 0, 5}},
                 slow[][3] = {{0, 0, 0}, {0.01, 0, 0}, {20, 8, 0}, {21, 8, 5}, {40, 0, 5}},
                 still[][3] = {{0, 0, 0}, {0, 0, 0}, {20, 8, 0}, {40, 0, 5}, {40, 0, 5}};
    for (const auto& points : {steady, slow, still}) {
        const Spline curve(zq_bld_bs(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN));
        curve->knots = {0, 0, 0, 0.3, 1, 1, 1};
        for (int i = 0; i < 5; ++i) std::copy_n(points[i], 3, curve->cv(i));
        const RailWays ways(*curve);
        constexpr int kPlaces = 997;
        for (int k = 0; k <= kPlaces; ++k) {
            const double way = ways.length() * k / kPlaces;
            ASSERT_NEAR(ways.wayTo(ways.parameterAt(way)), way, 1e-14 * ways.length()) << k;
        }
    }
}
