// Where copies stand, against closed forms.
#include <gmock/gmock.h>

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "shapes/arrays/grid_places.h"
#include "shapes/arrays/path_places.h"

namespace {

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

MATCHER_P(Near, expected, "") {
    return equivalent(arg, expected, 1e-6);
}

std::vector<Point> pointsOf(const std::vector<AffineMatrix>& places) {
    std::vector<Point> points;
    for (const AffineMatrix& place : places) points.push_back(place.translation());
    return points;
}
// Wants exactly one copy there, so a place that is taken twice fails just as a missing one does.
bool has(const std::vector<AffineMatrix>& places, const Point& point) {
    return std::ranges::count_if(pointsOf(places),
                                 [&](const Point& p) { return distance(p, point) < 1e-9; }) == 1;
}

TEST(GridPlaces, StandInRows) {
    GridPlaces grid{.count = {3, 2}};
    // Six places less that of the original, which is not in the list.
    EXPECT_EQ(MS_grid_places(grid).size(), 5u);
    for (const Point& p : {Point(20, 0, 0), Point(40, 0, 0), Point(0, 20, 0), Point(40, 20, 0)})
        EXPECT_TRUE(has(MS_grid_places(grid), p));
    grid.goesBothWays[0] = true;
    EXPECT_EQ(MS_grid_places(grid).size(), 9u);
    EXPECT_TRUE(has(MS_grid_places(grid), {-40, 20, 0}));
    // Row 1 now starts 5 further along the first axis. With YZ that is y, so its column -2 stands
    // at y = -2 * 20 + 5 = -35 and z = 20.
    grid.shift[0] = 5;
    grid.axes = GridPlaces::YZ;
    EXPECT_TRUE(has(MS_grid_places(grid), {0, -35, 20}));

    const GridPlaces shrinking{.count = {3, 1}, .endScale = {0.5, 1}};
    const auto places = MS_grid_places(shrinking);
    EXPECT_NEAR(places[0].axis(0).length(), 0.75, 1e-12);
    EXPECT_NEAR(places[1].axis(0).length(), 0.5, 1e-12);
    // The answer need not hold ten billion places, but its size has to exceed kMostCopies for the
    // request to show as too large.
    EXPECT_GT(MS_grid_places({.count = {100000, 100000}}).size(), kMostCopies) << "too many";
    EXPECT_TRUE(MS_grid_places({}).empty()) << "the original alone";
}

/// What users have done to a copy stays where it is when there are more.
TEST(GridPlaces, KeepTheirPlacesWhenOthersJoinThem) {
    GridPlaces grid{.count = {3, 2}};
    const std::vector<Point> before = pointsOf(MS_grid_places(grid));
    grid.goesBothWays[0] = grid.goesBothWays[1] = true;
    std::vector<Point> after = pointsOf(MS_grid_places(grid));
    ASSERT_EQ(after.size(), 14u);
    // The first five must match in order too, so new places may join only at the end of the list.
    after.resize(before.size());
    EXPECT_EQ(after, before);
}

TEST(GridPlaces, FollowSizesThatStartAgain) {
    // Distances shrink with the sizes: the last copy, at 0.5, stands at 3 * 20 times the mean of 1
    // and 0.5, which is 45.
    GridPlaces grid{.count = {4, 1}, .endScale = {0.5, 1}, .spacingFollowsSize = true, .isAtCentre = false};
    EXPECT_TRUE(has(MS_grid_places(grid), {45, 0, 0}));
    EXPECT_NEAR(MS_grid_places(grid)[2].axis(0).length(), 0.5, 1e-12) << "a grid has no centre";
    // Sizes start again after three, so the fourth in the row has its full distance, 3 * 20 = 60.
    grid.period[0] = 3;
    EXPECT_TRUE(has(MS_grid_places(grid), {60, 0, 0}));
}

TEST(GridPlaces, StandInRings) {
    // The first of the four rings is the centre, where the original stands, which leaves three
    // rings of six.
    GridPlaces rings{.type = GridPlaces::Polar, .count = {4, 6}, .turnsCopies = true};
    EXPECT_EQ(MS_grid_places(rings).size(), 18u);
    const double angle = 100 * M_PI / 180;
    EXPECT_TRUE(has(MS_grid_places(rings), {60 * std::cos(angle), 60 * std::sin(angle), 0}));
    for (const AffineMatrix& place : MS_grid_places(rings))
        EXPECT_THAT(place.axis(0), Near(Vector(qxLinear::Normal(Vector(place.translation()))))) << "outwards";
    rings.axes = GridPlaces::XZ;
    for (const AffineMatrix& place : MS_grid_places(rings))
        EXPECT_THAT(place.axis(0), Near(Vector(qxLinear::Normal(Vector(place.translation())))));

    // Now the original takes a place on the first ring, so 3 * 6 - 1 = 17 remain, and the centre
    // lies one spacing beside it.
    rings = {.type = GridPlaces::Polar, .count = {3, 6}, .spacing = {20, 60}, .isAtCentre = false};
    const auto places = MS_grid_places(rings);
    EXPECT_EQ(places.size(), 17u);
    for (const Point& p : pointsOf(places))
        EXPECT_NEAR(std::remainder(distance(p, Point(20, 0, 0)), 20), 0, 1e-9) << "round a centre beside it";
    // Rings that grow hold 6 and then 12 copies, so the second one, 40 out, has steps of 30
    // degrees instead of 60.
    rings = {.type = GridPlaces::Polar, .count = {3, 6}, .spacing = {20, 60}, .ringsGrow = true};
    EXPECT_EQ(MS_grid_places(rings).size(), 18u);
    EXPECT_TRUE(has(MS_grid_places(rings), {40 * std::cos(M_PI / 6), 40 * std::sin(M_PI / 6), 0}));
    // Sizes run anew round each ring: index 5 ends the ring of 6, index 17 that of 12.
    rings.endScale[1] = 0.25;
    for (const size_t last : {5, 17})
        EXPECT_NEAR(MS_grid_places(rings)[last].axis(0).length(), 0.25, 1e-12) << "of each ring";
}

ZqOwned<zq_spline> line(const Point& from, const Point& to) {
    return ZqOwned<zq_spline>(zq_bs_line_2pt(from.data(), to.data()));
}
ZqOwned<zq_spline> circle(double radius) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, x[] = {1, 0, 0};
    return ZqOwned<zq_spline>(zq_bs_carc_ang(centre, normal, radius, x, 0, 2 * M_PI));
}

TEST(PathPlaces, StandAtEvenWays) {
    // The path is 30 long. A spacing of 7 leaves the last 2 empty unless it is fitted, which makes
    // four gaps of 7.5. The shares 0.5 and 0.2 bound the stretch from 6 to 15 although they come
    // in reverse, and a third copy at 16 would pass its end.
    const struct {
        PathStretch stretch;
        std::vector<double> expected;
    } cases[] = {{{.isByCount = true, .count = 4}, {0, 10, 20, 30}},
                 {{.isByCount = true, .count = 1}, {0}},
                 {{.spacing = 10}, {0, 10, 20, 30}},
                 {{.spacing = 7}, {0, 7, 14, 21, 28}},
                 {{.spacing = 7, .isFitted = true}, {0, 7.5, 15, 22.5, 30}},
                 {{.spacing = 5, .from = 0.5, .to = 0.2}, {6, 11}}};
    const auto path = line({0, 0, 0}, {30, 0, 0});
    for (const auto& c : cases) {
        const auto places = MS_path_places(*path, MS_path_stations(*path, c.stretch), {});
        ASSERT_EQ(places.size(), c.expected.size());
        for (size_t i = 0; i < places.size(); ++i)
            EXPECT_THAT(places[i].translation(), Near(Point(c.expected[i], 0, 0)));
    }
    EXPECT_EQ(MS_path_stations(*path, {.spacing = 0.02}).size(), 500u);
    EXPECT_TRUE(MS_path_stations(*line({1, 1, 1}, {1, 1, 1 + 1e-12}), {}).empty());
    EXPECT_EQ(MS_path_stations(*circle(5), {.isByCount = true, .count = 4}).size(), 4u);
    EXPECT_EQ(MS_path_stations(*circle(5), {.spacing = 10 * M_PI / 8}).size(), 8u) << "none on the first";
    // Eight gaps leave a tenth of one here, so a ninth copy would nearly cover the first.
    EXPECT_EQ(MS_path_stations(*circle(5), {.spacing = 10 * M_PI / 8.1}).size(), 8u) << "nor next to it";
}

TEST(PathPlaces, TurnWithThePath) {
    const auto ring = circle(5);
    const auto stations = MS_path_stations(*ring, {.isByCount = true, .count = 12});
    // By default x follows the path and z points outwards. WithPath leaves the first copy unturned
    // and turns the others as far as the path has turned since.
    const auto along = MS_path_places(*ring, stations, {});
    const auto with = MS_path_places(*ring, stations, {.turn = CopyTurn::WithPath});
    for (size_t i = 0; i < along.size(); ++i) {
        const double angle = 2 * M_PI * i / 12;
        const Vector outwards(std::cos(angle), std::sin(angle), 0);
        EXPECT_THAT(along[i].axis(2), Near(outwards));
        EXPECT_THAT(along[i].axis(0), Near(Vector(-std::sin(angle), std::cos(angle), 0)));
        EXPECT_THAT(with[i].axis(0), Near(outwards)) << "as the first one, turned";
        EXPECT_THAT(with[i].axis(2), Near(Vector(0, 0, 1)));
    }
    const auto straight = line({0, 0, 0}, {30, 0, 0});
    // The steps neither turn nor scale the offset: the middle copy stays 2 above the path, though
    // it is turned by 90 degrees and has size 0.75.
    const auto turned =
        MS_path_places(*straight, MS_path_stations(*straight, {.isByCount = true, .count = 3}),
                       {.offset = {0, 0, 2}, .rotationStep = {90, 0, 0}, .endScale = 0.5});
    EXPECT_THAT(turned[1].translation(), Near(Point(15, 0, 2)));
    EXPECT_THAT(turned[1].axis(1), Near(Vector(0, 0, 0.75)));
    EXPECT_THAT(turned[2].axis(1), Near(Vector(0, -0.5, 0)));
}

TEST(PathPlaces, LookBehindCorners) {
    constexpr int kSides = 7;
    // All sides are equally long, so kSides even stations fall on the corners, where the direction
    // jumps.
    ZqOwned<zq_spline> path(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, kSides, 0, ZQ_FORM_CLOSED, 1));
    const auto corner = [](int i) {
        return Point(90 * std::cos(2 * M_PI * i / kSides), 90 * std::sin(2 * M_PI * i / kSides), 0);
    };
    for (int i = 0; i <= kSides; ++i) std::copy_n(corner(i).data(), 3, path->cv(i));
    const auto places =
        MS_path_places(*path, MS_path_stations(*path, {.isByCount = true, .count = kSides}), {});
    ASSERT_EQ(places.size(), size_t{kSides});
    for (int i = 0; i < kSides; ++i) {
        Vector ahead = corner(i + 1) - corner(i);
        ahead.normalize();
        EXPECT_THAT(places[i].axis(0), Near(ahead)) << i;
    }
}

/// Neither straight stretches nor inflections turn copies over.
TEST(PathPlaces, NeverTurnOver) {
    ZqOwned<zq_spline> wave(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 9, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < wave->cvCount(); ++i) {
        wave->cv(i)[0] = i;
        // Six control points in a row give a stretch without curvature, the zigzag after them
        // inflections. A normal taken from the curvature would be undefined on the former and flip
        // at the latter.
        wave->cv(i)[1] = i < 6 ? 0 : i % 3;
    }
    const auto places = MS_path_places(*wave, MS_path_stations(*wave, {.isByCount = true, .count = 200}), {});
    for (size_t i = 1; i < places.size(); ++i)
        EXPECT_GT(dot(places[i].axis(2), places[i - 1].axis(2)), 0.9) << i;
}

}  // namespace
