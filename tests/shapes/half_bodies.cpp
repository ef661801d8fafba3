// Halves of symmetric bodies: what is modelled once, and shown reflected as well.
#include <algorithm>
#include <array>

#include "profiled_networks.h"

using namespace shapes_test;

namespace {

/// Outlines are half circles, and only their ends have a profile.
TEST(HalfBodies, HalfDiscsHaveAllOfTheirWall) {
    constexpr double kRadius = 50, kRound = 10, kHeight = 25, kLip = 12;
    // Middle of the foot's quarter circle around (-10, 10): 10 * (1 - 0.707) = 2.93, so the arc
    // from (-10, 0) to (0, 10) passes through (-2.93, 2.93).
    const double halfway = kRound * (1 - std::sqrt(0.5));
    const Profile sharp{{{0, 0}, {0, kHeight}}, {{0, kHeight}, {kLip, kHeight}}},
        round{{{-kRound, 0}, {-halfway, halfway}, {0, kRound}},
              {{0, kRound}, {0, kHeight}},
              {{0, kHeight}, {kLip, kHeight}}};
    struct Case {
        const char* name;
        const Profile& profile;
        bool hasFlatEnd;  ///< its upper side runs on into the ends of the lip
    };
    for (const auto& [name, profile, hasFlatEnd] :
         {Case{"flat end", sharp, true}, {"round foot", round, false}}) {
        const auto half = [](double outside, double z) {
            const double r = kRadius + outside;
            return arc({r, 0, z}, {0, r, z}, {-r, 0, z});
        };
        Curves curves;
        // Where the profile begins sets the lowest half circle: its radius is 50 for the sharp
        // one, but 40 for the round one.
        const auto& [inside, floor] = profile[0][0];
        // No half circle is drawn at z = 10, where the round foot turns into the wall. Only the
        // profiles at the ends tell of that change.
        for (const auto& [outside, z] : {std::array{inside, floor}, {0, kHeight}, {kLip, kHeight}})
            curves.emplace_back(half(outside, z));
        // The half circles end at y = 0, at plus and minus their radius, so the same profile is
        // drawn there on both sides with x negated.
        for (const double side : {1., -1.})
            std::ranges::move(
                drawn(profile,
                      [&](double outside, double z) { return Point(side * (kRadius + outside), 0, z); }),
                std::back_inserter(curves));
        // These chords bound the flat end in the plane y = 0. The one at z = 25 meets the lip's
        // ends at x = 50 and -50 in a straight line.
        if (hasFlatEnd)
            for (const double z : {0., kHeight})
                curves.emplace_back(polyline({{kRadius, 0, z}, {-kRadius, 0, z}}));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (const double angle : {0.5, 1.5, 2.5}) {
            // At z = 15 this is above the round foot, which ends at 10, so the wall has radius 50
            // in both cases.
            const Point wall(kRadius * std::cos(angle), kRadius * std::sin(angle), 0.6 * kHeight);
            EXPECT_LT(distanceTo(faces, wall), 0.01) << name << ", " << angle;
        }
    }
}

/// Keel and stem lie in the mirror's plane. Between them nothing tells at the bow which side of the hull is up.
TEST(HalfBodies, HullsDontDependOnHowTheirSectionsRun) {
    const Point transom(0, 19, 14), side(50, 21, 15.5), bow(100, 0, 20), stem(100, 0, 0);
    const auto hull = [&](bool isTurned) {
        Curves curves;
        curves.emplace_back(bezier({{0, 0, 0}, {0, 12, 0}, {0, 19, 6}, transom}));
        curves.emplace_back(bezier({{50, 0, 0}, {50, 13, 0}, {50, 21, 7}, side}));
        // The middle section is the only curve that differs between the two hulls. This has to
        // come before the next curve is added, while back() is still that section.
        if (isTurned) zq_bs_dir_rev(curves.back().get());
        curves.emplace_back(polyline({stem, bow}));
        curves.emplace_back(polyline({{0, 0, 0}, stem}));
        // Both pieces have the same step between control points at side, (17, -0.5, 0.7), so the
        // edge passes the middle section without a kink.
        curves.emplace_back(joined({bezier({transom, {17, 20.5, 14.3}, {33, 21.5, 14.8}, side}),
                                    bezier({side, {67, 20.5, 16.2}, {85, 13, 18}, bow})}));
        curves.emplace_back(polyline({transom, {0, 0, 14}}));
        curves.emplace_back(polyline({{0, 0, 14}, bow}));
        return facesBetween(curves);
    };
    const std::vector<NetworkFace> other = hull(true);
    double most = 0;
    checkAll(hull(false), [&](const Point& p) { most = std::max(most, distanceTo(other, p)); });
    EXPECT_LT(most, 0.01);
}

}  // namespace
