// Networks of two skins that only meet along a flat rim.
#include <gtest/gtest.h>

#include "profiled_networks.h"

using namespace shapes_test;

/// Ribs above the rim and below it end in the same places: they enclose no walls inside, and a corner of the rim belongs to both skins.
TEST(CushionNetworks, HaveASkinOnEitherSideOfTheirRim) {
    constexpr double kHalf = 50, kOff = 0.4;
    struct {
        double rise;
        int across, along;
    } const cushions[] = {{8, 2, 0}, {8, 3, 0}, {20, 2, 1}, {8, 2, 2}, {20, 3, 3}};
    for (const auto& [rise, across, along] : cushions) {
        SCOPED_TRACE(testing::Message() << rise << " high, ribs: " << across << " and " << along);
        const auto heightAt = [=](double x, double y) {
            return rise * (1 - x * x / kHalf / kHalf) * (1 - y * y / kHalf / kHalf);
        };
        const Point corners[] = {
            {-kHalf, -kHalf, 0}, {kHalf, -kHalf, 0}, {kHalf, kHalf, 0}, {-kHalf, kHalf, 0}};
        Curves curves;
        for (int i = 0; i < 4; ++i) curves.emplace_back(polyline({corners[i], corners[(i + 1) % 4]}));
        for (const double side : {1., -1.}) {
            const auto addRibs = [&](int count, const std::function<Point(double, double, double)>& at) {
                for (int i = 1; i <= count; ++i) {
                    const double aside = kHalf * (2. * i / (count + 1) - 1);
                    curves.emplace_back(
                        bezier({at(aside, -kHalf, 0), at(aside, 0, 2 * side * heightAt(aside, 0)),
                                at(aside, kHalf, 0)}));
                }
            };
            addRibs(across, [](double aside, double way, double z) { return Point(aside, way, z); });
            addRibs(along, [](double aside, double way, double z) { return Point(way, aside, z); });
        }
        int openEnds = 0, open = 0;
        const std::vector<NetworkFace> faces = facesBetween(curves, &openEnds, &open);
        EXPECT_EQ(openEnds + open, 0);
        EXPECT_EQ(std::ssize(faces), 2 * (across + 1) * (along + 1));
        checkAll(faces, [&](const Point& p) { EXPECT_NEAR(std::abs(p[2]), heightAt(p[0], p[1]), kOff); });
    }
}
