// What lies within the outlines of faces in curve networks.
#include "shapes/networks/plans.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

using qxLinear::Point;

/// Many places are level with corners, and with sides that run on beside them.
TEST(Plans, KnowWhatTheirOutlineSurrounds) {
    // A U of 9 by 6, with a notch that is open at the top, from x = 3 to 6 and down to y = 3.
    const std::vector<Point> channel{{0, 0, 0}, {9, 0, 0}, {9, 6, 0}, {6, 6, 0},
                                     {6, 3, 0}, {3, 3, 0}, {3, 6, 0}, {0, 6, 0}};
    const auto isIn = [](double x, double y) {
        return x > 0 && x < 9 && y > 0 && y < 6 && !(x >= 3 && x <= 6 && y >= 3);
    };
    const auto isOn = [&](double x, double y) {
        constexpr double kBeside = 0.1;
        int around = 0;
        // Of four places close around, all lie inside or none does, unless the point is on the
        // outline: about the corner (3, 3) three do, and 3 % 4 isn't 0.
        for (const double dx : {-kBeside, kBeside})
            for (const double dy : {-kBeside, kBeside}) around += isIn(x + dx, y + dy);
        return around % 4 != 0;
    };
    for (size_t first = 0; first < channel.size(); ++first) {
        std::vector<Point> outline = channel;
        // Starting from each corner in turn makes another side the closing one every time.
        std::ranges::rotate(outline, outline.begin() + static_cast<std::ptrdiff_t>(first));
        const curvenet::Plan plan(outline);
        for (double x = -1; x <= 10; x += 0.5)
            for (double y = -1; y <= 7; y += 0.5) {
                if (isOn(x, y)) continue;
                EXPECT_EQ(plan.surrounds({x, y, 0}), isIn(x, y)) << x << ' ' << y << " from " << first;
            }
    }
}

}  // namespace
