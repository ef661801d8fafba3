// Networks of which all lines meet at a top.
#include "nurbs/closest/closest.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

/// Two corners are sharp, and their lines are folds; beside the round ones lines are none. What lies below may have to be cut.
TEST(TipsOfCurves, RoofsOverSharpAndRoundCornersLeadStraightToTheirTips) {
    const Point corners[] = {{-60, -40, 0}, {60, -40, 0}, {60, 20, 0},
                             {40, 40, 0},   {-40, 40, 0}, {-60, 20, 0}};
    for (const Point& tip : {Point(0, 0, 80), Point(25, 0, 80), Point(0, 0, 15)}) {
        Curves curves;
        for (int i = 0; i < 6; ++i) {
            const Point &from = corners[i], &to = corners[(i + 1) % 6];
            const double side = from[0] > 0 ? 1 : -1, bow = 20 * std::sqrt(0.5);
            curves.emplace_back(i == 2 || i == 4 ? arc(from, Point(side * (40 + bow), 20 + bow, 0), to)
                                                 : polyline({from, to}));
            curves.emplace_back(polyline({from, tip}));
        }
        double most = 0, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            highest = std::max(highest, p[2]);
            if (p[2] > 0.99 * tip[2]) return;
            const Point foot = tip + (p - tip) * (tip[2] / (tip[2] - p[2]));
            const double x = std::abs(foot[0]) - 40, y = foot[1] - 20;
            const double outside =
                x > 0 && y > 0 ? std::hypot(x, y) - 20 : std::max(x - 20, std::abs(foot[1]) - 40);
            most = std::max(most, std::min(std::abs(p[2]), std::abs(outside)));  // its foot may be closed
        });
        EXPECT_LT(most, 0.01) << tip[0] << ", " << tip[2];
        EXPECT_NEAR(highest, tip[2], 1e-6);
    }
}

/// Two ribs with flat tops over a rim: nothing tells how soon its corners fade. Where that leaves a dent, it is told.
TEST(TipsOfCurves, DomesTellOfDents) {
    constexpr double kHeight = 12;
    for (const bool isRound : {false, true}) {
        const Outline outline = isRound ? Outline{50, 50, 50} : Outline{60, 40, 10};
        Curves curves;
        curves.push_back(outline.wholeRing(0, 0));
        for (const Point& end : {Point(outline.width, 0, 0), Point(0, outline.depth, 0)}) {
            const Point other(-end[0], -end[1], 0), up(0, 0, kHeight);
            const Point points[] = {end, {end[0], end[1], kHeight}, up, {other[0], other[1], kHeight}, other};
            curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 4, 1, 0, ZQ_FORM_OPEN, 1));
            for (int i = 0; i < 5; ++i) std::copy_n(points[i].data(), 3, curves.back()->cv(i));
        }
        EXPECT_EQ(std::ranges::any_of(facesBetween(curves), &NetworkFace::hasDent), !isRound);
    }
}

/// Above the straight parts of a round outline there are no hips, so faces run on into each other.
TEST(TipsOfCurves, BowlsOverRoundedRectanglesAreAlikeOnBothSides) {
    constexpr double kHeight = 50;
    const Outline outline{50, 30, 12};
    Curves curves;
    curves.push_back(outline.wholeRing(0, 0));
    for (const Point& end : {Point(50, 0, 0), Point(30, 30, 0), Point(0, 30, 0), Point(-30, 30, 0)}) {
        zq_spline* halves[2];
        for (const int half : {0, 1}) {
            halves[half] = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
            for (int i = 0; i < 4; ++i) {
                const double out = half ? i / 3. : i / 3. - 1;
                const Point at(out * end[0], out * end[1], out * out < 1 ? kHeight : 0);
                std::copy_n(at.data(), 3, halves[half]->cv(i));
            }
        }
        curves.emplace_back(halves[0]);
        zq_bs_merge(halves[0], &halves[1]);
    }
    const std::vector<NetworkFace> faces = facesBetween(curves);
    double most = 0;
    checkAll(faces, [&](const Point& p) {
        const Point image(-p[0], p[1], p[2]);
        double apart = HUGE_VAL;
        for (const NetworkFace& face : faces)
            if (nurbs::SurfacePoint found;
                nurbs::SurfaceSearch(face.surface.get()).closest(image.data(), found))
                apart = std::min(apart, found.distance);
        most = std::max(most, apart);
    });
    EXPECT_LT(most, 0.01);
}

}  // namespace
