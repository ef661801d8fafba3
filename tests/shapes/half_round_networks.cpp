// Outlines of a straight side and a round one, whose walls meet in mitres that lie in no plane.
#include <array>

#include "profiled_networks.h"

using namespace shapes_test;

namespace {

constexpr double kRadius = 50;

/// So far outside of a half disc, which lies where y > 0.
double outsideHalfDisc(const Point& p) {
    return std::max(std::hypot(p[0], p[1]) - kRadius, -p[1]);
}
Curves halfDisc(double outside, double z) {
    const double r = kRadius + outside, x = std::sqrt(r * r - outside * outside);
    const Point left(-x, -outside, z), right(x, -outside, z);
    Curves sides;
    sides.emplace_back(polyline({left, right}));
    sides.emplace_back(arc(right, {0, r, z}, left));
    return sides;
}

}  // namespace

/// Drawn by rim, floor and a line on the middle of each side.
TEST(HalfRoundNetworks, TraysKeepTheirSectionUpToMitres) {
    struct Case {
        const char* name;
        std::array<double, 2> middle, rim;  ///< of the section, which begins at the floor: outside, z
        bool isRound;
        double allowed;
    };
    const double slope = std::sqrt(0.5);
    const Case cases[] = {{"round", {10 * slope, 10 - 10 * slope}, {10, 10}, true, 0.002},
                          {"wide", {30 * slope, 30 - 30 * slope}, {30, 30}, true, 0.005},
                          {"straight", {5, 15}, {10, 30}, false, 0.002}};
    for (const Case& its : cases) {
        Curves curves = halfDisc(0, 0);
        std::ranges::move(halfDisc(its.rim[0], its.rim[1]), std::back_inserter(curves));
        for (const double side : {-1., 1.}) {
            const auto at = [&](const std::array<double, 2>& place) {
                return Point(0, side * place[0] + (side > 0 ? kRadius : 0), place[1]);
            };
            curves.emplace_back(its.isRound ? arc(at({}), at(its.middle), at(its.rim))
                                            : polyline({at({}), at(its.rim)}));
        }
        double most = 0, highest = 0;
        const std::vector<NetworkFace> faces = facesBetween(curves);
        checkAll(faces, [&](const Point& p) {
            const double outside = std::max(0., outsideHalfDisc(p)), radius = its.rim[0];
            const double off = its.isRound ? std::hypot(outside, radius - p[2]) - radius
                                           : (its.rim[1] * outside - radius * p[2]) / its.rim[1];
            most = std::max(most, std::abs(off)), highest = std::max(highest, p[2]);
        });
        EXPECT_LT(most, its.allowed) << its.name;
        EXPECT_NEAR(highest, its.rim[1], 0.001) << its.name;
    }
}
