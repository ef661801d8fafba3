// Sweeps between two rails that don't run alike: other corners, bends in place of corners, rings that begin elsewhere.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "drawn_curves.h"
#include "far_from.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::joined, shapes_test::polyline, shapes_test::rounded;
using Spline = ZqOwned<zq_spline>;

namespace {

// The message number that comes with a surface which folds or turns over. Tests of good shapes
// expect 0 instead, since a surface is returned along with a warning and its presence alone proves
// little.
constexpr uint32_t kMayFold = 202;

// The helpers of shapes_test return raw curves. Wrapping them at once gives them an owner, and the
// sweeps below only borrow them through get().
Spline line(const Point& from, const Point& to) {
    return Spline(polyline({from, to}));
}
Spline bend(double y, double x, double radius, double end) {
    return Spline(shapes_test::bend(y, x, radius, end));
}

/// Between two flat rails and what joins their ends.
double enclosed(const zq_spline& first, const zq_spline& second) {
    // Adds up the signed triangles between the origin and each short step of a closed path: along
    // the first rail, across to the end of the second, and back along that. For lines from (0, 0)
    // to (60, 0) and from (0, -10) to (60, -10) the sum is -600, and the result 600. Heights are
    // ignored, and parts that the path goes round in opposite ways would cancel, so rails must be
    // flat and mustn't cross.
    constexpr int kSteps = 3000;
    double sum = 0;
    // Starting on the second rail makes the first step the line that joins both starts; the path
    // ends here again, which closes it.
    Point last = nurbs::pointAt(second, second.start());
    for (const zq_spline* rail : {&first, &second})
        for (int i = 0; i <= kSteps; ++i) {
            // The second rail is walked backwards. Its first step, at share 1, also adds the line
            // that joins both ends.
            const double share = double(rail == &first ? i : kSteps - i) / kSteps;
            const Point next = nurbs::pointAt(*rail, std::lerp(rail->start(), rail->end(), share));
            sum += (last.x() * next.y() - next.x() * last.y()) / 2, last = next;
        }
    return std::abs(sum);
}

/// A polyline has no knot where the other rail goes on into an arc.
TEST(TwoRails, SharpFramesFollowRoundOnes) {
    // For the first case, the straight sides of the round rail end 300 from the middle, at 400 -
    // 100, while the sharp one goes on to its corner at 440. The joints of one rail therefore lie
    // within pieces of the other.
    for (const auto& [half, radius, width] :
         {std::tuple{400., 100., 40.}, {400., 160., 80.}, {200., 20., 20.}}) {
        const double out = half + width;
        const ZqOwned<zq_spline> sharp(shapes_test::polyline(
            {{0, -out, 0}, {out, -out, 0}, {out, out, 0}, {-out, out, 0}, {-out, -out, 0}, {0, -out, 0}})),
            round(shapes_test::roundSquare(half, radius, 0)),
            bow(shapes_test::arc({0, -half, 0}, {0, -half - width / 2, width / 4}, {0, -out, 0}));
        const Swept made = MO_sweep({.profiles = {{bow.get()}}, .rails = {sharp.get(), round.get()}},
                                    {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface) << radius;
        EXPECT_EQ(made.message.number, 0) << radius;
        // A sweep could also come close enough by piling up knots beside the corners. The limit
        // keeps the surface light while the checks above keep it whole.
        EXPECT_LT(made.surface->u.cvCount(), 135) << radius;
    }
}

}  // namespace

/// Rails that turn apart twist their sections, also those with few control points.
TEST(TwoRails, CurvesOfOneSpanFollowThemAsPolylinesDo) {
    // The sweep of the real profile may be 0.2 away from that of its polyline, a thousandth of the
    // rails' length.
    constexpr double kLength = 200, kHalf = 40, kSame = 1e-3 * kLength;
    // Three control points make a single span of degree 2, without an inner knot that would split
    // the sweep. In the middle y is 0.25 * 40 + 0.5 * 80 + 0.25 * 40 = 60 on either side, so the
    // rails open from 80 to 120 apart and close again, while only the second one rises, by 20.
    // This is what twists the sections.
    const auto rail = [](double side, double rise) {
        return Spline(shapes_test::bezier({{0, side * kHalf, 0},
                                           {kLength / 2, side * (kHalf + 40), rise / 2},
                                           {kLength, side * kHalf, rise}}));
    };
    const Spline first = rail(-1, 0), second = rail(1, 20);
    for (const std::vector<Point>& controls :
         {std::vector<Point>{{0, -kHalf, 0}, {0, -20, 20}, {0, 20, 20}, {0, kHalf, 0}},
          {{0, -kHalf, 0}, {0, -kHalf, 10}, {0, -20, 20}, {0, 20, 20}, {0, kHalf, 10}, {0, kHalf, 0}}}) {
        const Spline drawn(shapes_test::bezier(controls));
        std::vector<Point> places;
        // 201 points on the curve make a polyline so fine that it stands in for the curve itself,
        // but with control points enough to follow a twist. It serves as the measure for the
        // profile that has just four or six.
        for (int i = 0; i <= 200; ++i) places.push_back(nurbs::pointAt(*drawn, i / 200.));
        const Spline fine(polyline(places));
        const auto swept = [&](const Spline& profile) {
            return MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}},
                            {.mode = SweepMode::Lengths})
                .surface;
        };
        const auto made = swept(drawn), followed = swept(fine);
        ASSERT_TRUE(made && followed);
        // The twist has to be followed along the rails: the profile's own direction keeps the
        // control points it was drawn with.
        EXPECT_EQ(made->v.cvCount(), drawn->cvCount());
        for (const double u : {0.25, 0.5, 0.75, 1.}) {
            const Spline section(zq_bs_srf_u_v(0, u, made.get()));
            // Measured against the whole other surface, not at equal parameters, as the two
            // profiles needn't spread theirs alike across the section. The end at 1 is included,
            // where the rise is complete.
            EXPECT_LT(shapes_test::farFrom(*section, *followed), kSame) << u;
        }
    }
}

/// Over a crest, down a ramp that turns, or one above the other: rails that run alike carry a moulding that stays as high as it was drawn.
TEST(TwoRails, HeightsStayRoundBendsInSpace) {
    struct Case {
        const char* name;
        std::vector<Point> corners;
        Vector apart;
        double radius;
    };
    for (const auto& [name, corners, apart, radius] :
         {Case{"crest", {{0, 0, 0}, {50, 0, 0}, {100, 0, 40}}, {0, 10, 0}, 30},
          {"ramp", {{0, 0, 0}, {50, 0, 0}, {50, 40, -30}}, {0, 10, 10}, 8},
          {"ramp and back", {{0, 0, 0}, {50, 0, 0}, {50, 40, 30}, {90, 40, 30}}, {0, 0, 15}, 12},
          {"crest, then a turn", {{0, 0, 0}, {50, 0, 0}, {90, 0, 30}, {90, 40, 60}}, {0, 0, 15}, 8},
          {"climbing turn of a wall", {{0, 0, 0}, {50, 0, 0}, {90, 40, 30}, {130, 40, 60}}, {0, 0, 15}, 8},
          {"climbing turn", {{0, 0, 0}, {50, 0, 0}, {90, 40, 30}}, {0, -15, 5}, 12},
          {"turn of a tilted band", {{0, 0, 0}, {50, 0, 0}, {90, 40, 0}}, {0, 10, 10}, 12}}) {
        std::vector<Point> beside = corners;
        // The second rail is the first one moved, corner by corner, and both are rounded with the
        // same radius. They are equal but for their place, so the sheet between them has the same
        // width all along.
        for (Point& corner : beside) corner += apart;
        const Spline first(rounded(corners, radius)), second(rounded(beside, radius)),
            flat = line({0, 0, 0}, beside[0]);
        // Rails start along x and apart has no share of x, so this stands square to both and is as
        // long as apart. For (0, 10, 10) it is (0, -10, 10), and 0.3 of it lifts the bow by 0.3 of
        // the rails' distance, about 4.24 of 14.14.
        Vector up = cross(Vector(1, 0, 0), apart);
        const Spline bow(arc({0, 0, 0}, Point() + apart / 2 + up * 0.3, beside[0]));
        const auto between = [&](const Spline& profile) {
            return MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}},
                            {.mode = SweepMode::Lengths, .fit = SweepFit::ScaledAcross});
        };
        // The flat sweep gives the sheet to measure from. It has to be made with the same options,
        // or the heights would be taken from a surface whose sections run otherwise.
        const Swept made = between(bow), sheet = between(flat);
        ASSERT_TRUE(made.surface && sheet.surface) << name;
        EXPECT_EQ(made.message.number, 0) << name;
        const nurbs::SurfaceSearch search(sheet.surface.get());
        for (int i = 0; i <= 100; ++i) {
            nurbs::SurfacePoint below;
            ASSERT_TRUE(search.closest(nurbs::pointAt(*made.surface, i / 100., 0.5).data(), below));
            // The height is told in shares of the rails' distance, which makes one limit do for
            // each case: with rails 10 apart, the middle of the bow must be between 2.97 and 3.03
            // from the sheet.
            EXPECT_NEAR(below.distance / apart.length(), 0.3, 0.003) << name << " at " << i;
        }
    }
}

/// Sections that lean beside a round corner come to it, and leave it, without a crease: the rails have none there.
TEST(TwoRails, HeightsTurnSmoothlyIntoRoundCorners) {
    struct Case {
        const char* name;
        std::vector<Point> corners;
        Vector apart;
        double height;  // above the middle, in shares of the rails' distance
        SweepMode mode;
        SweepFit fit;
    };
    const std::vector<Point> ramp{{0, 0, 0}, {50, 0, 0}, {50, 40, -30}};
    for (const auto& [name, corners, apart, height, mode, fit] :
         {Case{"led outside", ramp, {0, -20, 0}, -0.3, SweepMode::Direction, SweepFit::ScaledAcross},
          {"led inside", ramp, {0, -20, 0}, 0.1, SweepMode::Direction, SweepFit::ScaledAcross},
          {"growing", ramp, {0, 0, 15}, 0.3, SweepMode::Direction, SweepFit::Scaled},
          {"turning on two bends",
           {{0, 0, 0}, {50, 0, 0}, {90, 40, 0}, {130, 40, 30}},
           {0, -20, 0},
           0.3,
           SweepMode::Parameters,
           SweepFit::Turned},
          {"turn, then a climb",
           {{0, 0, 0}, {50, 0, 0}, {50, 40, 0}, {90, 40, 30}},
           {0, 10, 10},
           -0.3,
           SweepMode::Parameters,
           SweepFit::Scaled}}) {
        std::vector<Point> beside = corners;
        // Equal rails again, a fixed step apart, so neither has a bend that the other one lacks. A
        // crease found below can't come from rails that differ.
        for (Point& corner : beside) corner += apart;
        const Spline first(rounded(corners, 8)), second(rounded(beside, 8));
        const Vector up = cross(Vector(1, 0, 0), apart);
        // The sign of the height chooses the side: up is as long as the rails' distance and square
        // to it, so -0.3 puts the bow's middle below the line between the starts, and 0.3 above
        // it.
        const Spline bow(arc({0, 0, 0}, Point() + apart / 2 + up * height, beside[0]));
        const Swept made = MO_sweep({.profiles = {{bow.get()}}, .rails = {first.get(), second.get()}},
                                    {.mode = mode, .fit = fit, .direction = {0, 0, 1}});
        ASSERT_TRUE(made.surface) << name;
        EXPECT_EQ(made.message.number, 0) << name;
        // The first is a step in the surface's parameter, the second about 0.57 degrees. Over 2e-6
        // of the way a round surface hardly turns, so what is left between the two normals is the
        // crease itself.
        constexpr double kBeside = 1e-6, kSeen = 0.01;  // radians
        for (const double knot : made.surface->u.knots) {
            // At its ends the surface has just one side, and a step beyond them would leave the
            // domain.
            if (knot == 0 || knot == 1) continue;
            for (const double v : {0.25, 0.5, 0.75})
                EXPECT_LT(angle(nurbs::normalAt(*made.surface, knot - kBeside, v),
                                nurbs::normalAt(*made.surface, knot + kBeside, v)),
                          kSeen)
                    << name << " at " << knot;
        }
    }
}

/// Inside of a narrow bend there is no room to stay as high all round: the moulding is mitred there, and doesn't fold.
TEST(TwoRails, HeightsLeanInsideOfNarrowBends) {
    // These two are square to each other, as -10 * -3 + 10 * -3 = 0. The line between the starts
    // has its middle at (0, -5, 5), so the bow passes through (0, -8, 2) or (0, -2, 8), about 4.24
    // from it.
    const Vector apart(0, -10, 10), inwards(0, -3, -3);
    const std::vector<Point> corners{{0, 0, 0}, {50, 0, 0}, {90, 40, 0}};
    std::vector<Point> beside = corners;
    for (Point& corner : beside) corner += apart;
    // The radii all stay below the bow's height of 4.24, so whichever side the bow takes, it
    // stands further out than the rails' bends are wide. Both sides are tried, as only one of them
    // can be the inner one.
    for (const double side : {-1, 1})
        for (const double radius : {0.5, 1., 2., 4.}) {
            const Spline first(rounded(corners, radius)), second(rounded(beside, radius)),
                bow(arc({0, 0, 0}, Point() + apart / 2 + inwards * side, beside[0]));
            const Swept made = MO_sweep({.profiles = {{bow.get()}}, .rails = {first.get(), second.get()}},
                                        {.mode = SweepMode::Lengths, .fit = SweepFit::ScaledAcross});
            ASSERT_TRUE(made.surface) << radius;
            // What matters here is the number: a surface that folded would still be returned, but
            // with a message.
            EXPECT_EQ(made.message.number, 0) << radius;
        }
}

/// One that lies above the other turns with it round a corner, however sharp.
TEST(TwoRails, CrossNowhereIfTheyLieAboveEachOther) {
    // The first end gives a right angle. The second leads back from the corner by 50 while going
    // 80 aside, a turn of about 122 degrees, where sections that were set square to the rails
    // would run into each other.
    for (const Point& end : {Point(100, 80, 0), Point(50, 80, 0)}) {
        const Spline below(polyline({{0, 0, 0}, {100, 0, 0}, end})),
            above(polyline({{0, 0, 15}, {100, 0, 15}, end + Vector(0, 0, 15)})),
            wall = line({0, 0, 0}, {0, 0, 15});
        const Swept made = MO_sweep({.profiles = {{wall.get()}}, .rails = {below.get(), above.get()}},
                                    {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface) << end.x();
        EXPECT_EQ(made.message.number, 0) << end.x();
    }
}

/// Round corners that face each other belong together, also where the rails come nearer and the next end of an arc is less far away.
TEST(TwoRails, MirroredRoundCornersFaceEachOther) {
    const auto rail = [](double side) {
        // The arc rounds the corner at (60, 50), where the level line meets one that climbs by 1
        // in 2. From there (52, 46) is sqrt(8 * 8 + 4 * 4) = sqrt(80) away, so the arc must begin
        // equally far on the other side, at x = 60 + 8.94. The radius follows from that length and
        // half the turn, about 37.9.
        const double turn = std::atan(0.5), way = std::sqrt(80), radius = way / std::tan(turn / 2),
                     end = 60 + way;
        const auto at = [=](double x, double y) { return Point(x, side * y, 0); };
        // The arc's centre is straight below its start, at (end, 50 - radius), so half the turn
        // from there gives the point in its middle. Changing one of the three points alone would
        // spoil the smooth joints.
        const Point middle = at(end - radius * std::sin(turn / 2), 50 - radius * (1 - std::cos(turn / 2)));
        return Spline(joined({polyline({at(140, 50), at(end, 50)}), arc(at(end, 50), middle, at(52, 46)),
                              polyline({at(52, 46), at(0, 20)})}));
    };
    const Spline rails[] = {rail(1), rail(-1)}, roof(polyline({{140, 50, 0}, {140, 0, 50}, {140, -50, 0}}));
    for (const SweepMode mode : {SweepMode::Parameters, SweepMode::Lengths}) {
        const Swept made =
            MO_sweep({.profiles = {{roof.get()}}, .rails = {rails[0].get(), rails[1].get()}}, {.mode = mode});
        ASSERT_TRUE(made.surface);
        for (int i = 0; i <= 50; ++i) {
            double ends[2][4];
            for (const int v : {0, 1}) zq_eval2_0(i / 50., v, made.surface.get(), ends[v]);
            // The rails are mirrored in y and share their x, so places that belong together have
            // the same x. If an arc's start were paired with anything but its mirror image, the
            // two ends of a section would differ here.
            EXPECT_NEAR(ends[0][0], ends[1][0], 1e-3) << i;
        }
    }
}

/// Of short arcs, the far end on the other rail may be nearer than the one that belongs to it.
TEST(TwoRails, RoundCornersBelongTogetherFromEndToEnd) {
    const double turn = qxLinear::toRadians(25);
    // The way both rails go on after their corners, 25 degrees to the left. The corners themselves
    // lie (4, -19) apart and the radii differ, 20 against 7, so the two arcs are neither equally
    // long nor round the same centre.
    const Vector out(std::cos(turn), std::sin(turn), 0);
    const Point corners[] = {{70, 0, 0}, {74, -19, 0}};
    const Spline inner(rounded({{0, 0, 0}, corners[0], corners[0] + out * 120}, 20)),
        outer(rounded({{0, -19, 0}, corners[1], corners[1] + out * 120}, 7));
    for (const auto& [first, second] : {std::pair(&*inner, &*outer), std::pair(&*outer, &*inner)}) {
        // Tests the pairing by itself, without building a surface. The starts are given as the one
        // known pair; the rest has to come from the shape of the rails.
        const RailPairs pairs(*first, *second, {{first->start(), second->start()}},
                              {.mode = SweepMode::Lengths}, nullptr);
        // The arcs begin at parameter 1 and end at 2 on either rail, between a line before and a
        // line after. Pairing them from end to end thus means that 1 belongs to 1 and 2 to 2, in
        // both orders.
        for (const double joint : {1., 2.}) EXPECT_NEAR(pairs.secondAt(joint), joint, 1e-6);
    }
}

/// A flat strip that lies on itself has more area than its rails enclose.
TEST(TwoRails, UnlikeCornersBelongTogether) {
    const Spline cornered(polyline({{0, 0, 0}, {60, 0, 0}, {60, 50, 0}, {120, 50, 0}}));
    // The cornered rail turns at (60, 0) and (60, 50). The others run beside it but have a
    // different number of corners: a cut from (52, -10) to (70, 8), an extra one at (25, -16), or
    // an arc of radius 8 in place of the first. Corners can't be paired by counting them.
    const std::pair<const char*, Spline> others[] = {
        {"one is cut off",
         Spline(polyline({{0, -10, 0}, {52, -10, 0}, {70, 8, 0}, {70, 40, 0}, {120, 40, 0}}))},
        {"one more on a leg",
         Spline(polyline({{0, -10, 0}, {25, -16, 0}, {70, -10, 0}, {70, 40, 0}, {120, 40, 0}}))},
        {"one is rounded",
         Spline(joined({polyline({{0, -10, 0}, {62, -10, 0}}),
                        arc({62, -10, 0}, {70 - 8 * (1 - std::sqrt(0.5)), -10 + 8 * (1 - std::sqrt(0.5)), 0},
                            {70, -2, 0}),
                        polyline({{70, -2, 0}, {70, 40, 0}, {120, 40, 0}})}))}};
    for (const auto& [name, other] : others)
        for (const bool isSwapped : {false, true}) {
            SCOPED_TRACE(std::string(name) + (isSwapped ? " first" : ""));
            const Spline across = line({0, 0, 0}, {0, -10, 0});
            SweepCurves curves{.profiles = {{across.get()}}, .rails = {cornered.get(), other.get()}};
            // The profile isn't turned along with the rails: it then starts on the second one and
            // ends on the first, and the sweep has to cope with either.
            if (isSwapped) std::swap(curves.rails[0], curves.rails[1]);
            const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
            ASSERT_TRUE(made.surface);
            EXPECT_EQ(made.message.number, 0U);
            // Since all curves lie in one plane, a sheet without folds has just the area between
            // its rails. Where it doubles back, the strip is counted more than once and the area
            // grows, even if the outline still looks right.
            EXPECT_NEAR(zq_area_srf(made.surface.get(), 1e-7), enclosed(*cornered, *other), 0.1);
        }
}

/// There is no other shape where sections have to go by parameters.
TEST(TwoRails, FoldsBesideCornersAreTold) {
    // The rails are 5 apart, and the second one cuts its corner from (50, 5) to (55, 10), inside
    // of the first one's corner at (60, 0).
    const Spline first(polyline({{0, 0, 0}, {60, 0, 0}, {60, 60, 0}})),
        second(polyline({{0, 5, 0}, {50, 5, 0}, {55, 10, 0}, {55, 60, 0}})),
        flat = line({0, 0, 0}, {0, 5, 0}), round(arc({0, 0, 0}, {0, 2.5, 2.5}, {0, 5, 0}));
    // A flat and a round profile must both give the warning, so it can't depend on the surface
    // lying in a plane.
    for (const zq_spline* profile : {flat.get(), round.get()}) {
        const Swept made = MO_sweep({.profiles = {{profile}}, .rails = {first.get(), second.get()}},
                                    {.mode = SweepMode::Parameters});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, kMayFold);
    }
}

/// Where rails cross just before they meet, the surface turns over.
TEST(TwoRails, CrossingRailsAreTold) {
    // Both rails end at (114, 0), but the bent one comes to it from the other side. At 0.9 of its
    // way it is at about (106, 1.52), where the straight one has a y of only 1.05: they have
    // crossed by then, though the bent one began 30 below.
    const Spline straight = line({0, 15, 0}, {114, 0, 0}),
                 bent(shapes_test::bezier({{0, -15, 0}, {38, -15, 0}, {90, 8, 0}, {114, 0, 0}})),
                 across = line({0, 15, 0}, {0, -15, 0});
    for (const SweepMode mode : {SweepMode::Parameters, SweepMode::Lengths}) {
        const Swept made =
            MO_sweep({.profiles = {{across.get()}}, .rails = {straight.get(), bent.get()}}, {.mode = mode});
        EXPECT_EQ(made.message.number, kMayFold);
    }
}

/// Where a line of the second rail becomes an arc, the first one has no knot of its own.
TEST(TwoRails, CollarsLieOnBothRings) {
    // A quarter of the square's corner is an arc about (270, 270) with radius 30, and its middle
    // is at 270 + 21.2 = 291.2 in both directions. All parts must meet in these points for the
    // square to be one smooth ring.
    constexpr double kHalf = 300, kRadius = 30, kIn = kHalf - kRadius,
                     kOn = kIn + kRadius * std::numbers::sqrt2 / 2;
    Spline square(polyline({{kHalf, 0, 200}, {kHalf, kIn, 200}}));
    const auto add = [&](zq_spline* part) { zq_bs_merge(square.get(), &part); };
    for (int i = 0; i < 4; ++i) {
        const auto at = [i](double x, double y) {
            // Turns the place by a right angle about z, i times over: (300, 270) becomes (-270,
            // 300). One corner and one side are thus enough to describe the whole square.
            for (int k = 0; k < i; ++k) std::swap(x, y), x = -x;
            return Point(x, y, 200);
        };
        add(arc(at(kHalf, kIn), at(kOn, kOn), at(kIn, kHalf)));
        // The ring starts in the middle of a side, so the last side is just half as long: it stops
        // at 0 instead of -270, which after three turns is the start, (300, 0, 200), and closes
        // the ring.
        add(polyline({at(kIn, kHalf), at(i < 3 ? -kIn : 0, kHalf)}));
    }
    const Spline ring(shapes_test::circle({0, 0, 0}, 500, {0, 0, 1})),
        across = line({500, 0, 0}, {kHalf, 0, 200});
    // The circle has no corners or lines that would tell where the square's arcs begin, so the
    // sweep has to find these places on the second rail. The limit on spans keeps it from getting
    // there by sheer number.
    const Swept made =
        MO_sweep({.profiles = {{across.get()}}, .rails = {ring.get(), square.get()}, .tolerance = 0.01},
                 {.mode = SweepMode::Lengths, .maxSpans = 100});
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 0U);
    const nurbs::SurfaceSearch search(made.surface.get());
    for (int i = 0; i <= 500; ++i) {
        nurbs::SurfacePoint nearest;
        const Point place = nurbs::pointAt(*square, std::lerp(square->start(), square->end(), i / 500.));
        // Given a limit as its last argument, the search fails if nothing lies that near. The
        // check goes from the square to the surface, since a surface that cut across an arc would
        // miss the square there.
        EXPECT_TRUE(search.closest(place.data(), nearest, 0.01)) << i;
    }
}

/// Frames have their corners anywhere, and profiles may stand in them.
TEST(TwoRails, FramesAreFollowedTheSameWayRound) {
    const auto frame = [](double half, int begin) {
        const Point corners[] = {{-half, -half, 0}, {half, -half, 0}, {half, half, 0}, {-half, half, 0}};
        std::vector<Point> all;
        // Five corners are taken, with the index wrapped at four, so the frame comes back to where
        // it began. With begin = 2 the order is 2, 3, 0, 1, 2.
        for (int i = 0; i <= 4; ++i) all.push_back(corners[(begin + i) % 4]);
        return Spline(polyline(all));
    };
    // The first profile starts in a corner of the inner frame, but ends at (-50, -60), which is on
    // a side of the outer one and not in its corner at (-60, -60). The other one stands likewise
    // at the opposite corner.
    const Spline inner = frame(50, 0), start = line({-50, -50, 0}, {-50, -60, 0}),
                 end = line({50, 50, 0}, {50, 60, 0});
    for (const int begin : {0, 1, 2, 3})
        for (const bool isTurned : {false, true})
            for (const bool hasEnd : {false, true}) {
                SCOPED_TRACE(std::to_string(begin) + (isTurned ? " turned" : "") + (hasEnd ? " half" : ""));
                const Spline outer = frame(60, begin);
                // Turned, the outer frame runs against the inner one. Pairing them as they were
                // drawn would then stretch sections right across the opening.
                if (isTurned) zq_bs_dir_rev(outer.get());
                SweepCurves curves{.profiles = {{start.get()}}, .rails = {inner.get(), outer.get()}};
                if (hasEnd) curves.profiles.push_back({end.get()});
                const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
                ASSERT_TRUE(made.surface);
                // The whole strip has 120 * 120 - 100 * 100 = 4400. The profiles stand half way
                // round from each other, so a sweep that has both covers 2200, whichever way it
                // goes. The rails' wrong halves or a crossing of the opening would be off by far
                // more than 50.
                EXPECT_NEAR(zq_area_srf(made.surface.get(), 1e-7), hasEnd ? 2200 : 4400, 50);
            }
}

/// A profile in a corner belongs to both sides of it, whichever way each rail was drawn. Frames come back to theirs, wherever it stands.
TEST(TwoRails, ProfilesStandInCorners) {
    const auto rail = [](double x, double y, double z, bool isFrame) {
        std::vector<Point> corners{{x, -y, z}, {-x, -y, z}, {-x, y, z}};
        // Without this the rail has three sides' corners and stays open; with it, it goes on round
        // the fourth corner and back to the first.
        if (isFrame) corners.insert(corners.end(), {{x, y, z}, {x, -y, z}});
        return Spline(polyline(corners));
    };
    const auto check = [&](double rise, bool isFrame, double side, int turned) {
        // With side = -1 the profile stands in the corner, from (-100, -60) to (-80, -40). With 0
        // it is in the middle of that side, from (0, -60) to (0, -40), so the frame doesn't start
        // at the profile but has to be swept from there and round.
        const Spline first = rail(100, 60, 0, isFrame), second = rail(80, 40, rise, isFrame),
                     round(arc({100 * side, -60, 0}, {90 * side, -50, rise / 2 + 8}, {80 * side, -40, rise}));
        // The two lowest bits choose which rails are turned: 0 none, 1 the first, 2 the second, 3
        // both.
        if (turned & 1) zq_bs_dir_rev(first.get());
        if (turned & 2) zq_bs_dir_rev(second.get());
        const Swept made = MO_sweep({.profiles = {{round.get()}}, .rails = {first.get(), second.get()}},
                                    {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        // What follows holds for frames alone: an open rail has ends that don't meet, and no
        // second half to compare with.
        if (!isFrame) return;
        const nurbs::SurfaceSearch search(made.surface.get());
        const auto at = [&](double along) { return nurbs::pointAt(*made.surface, along, 0.5); };
        EXPECT_LT(distance(at(0), at(1)), 1e-6);
        for (int i = 0; i <= 40; ++i) {
            // A frame looks the same after half a turn about z, so the middle of the moulding
            // must, too. A corner that was done wrongly has a good one opposite, and the two give
            // each other away without knowing the right shape.
            const Point place = at(i / 40.), opposite(-place.x(), -place.y(), place.z());
            nurbs::SurfacePoint nearest;
            EXPECT_TRUE(search.closest(opposite.data(), nearest, 0.01)) << i;
        }
    };
    for (const double rise : {0, 30})
        for (const bool isFrame : {false, true})
            for (const double side : {-1, 0})
                for (const int turned : {0, 1, 2, 3}) {
                    SCOPED_TRACE(testing::Message()
                                 << rise << ' ' << isFrame << ' ' << side << ' ' << turned);
                    check(rise, isFrame, side, turned);
                }
}

/// The sides of the corner aren't equally wide: sections change beside it, and still pass through what was drawn.
TEST(TwoRails, ProfilesBesideCornersAreMet) {
    // The strip is 26 wide along the first leg and 120 - 104 = 16 along the second one, so a
    // section can't keep its size round the corner.
    const Spline first(polyline({{0, 0, 0}, {104, 0, 0}, {104, 88, 0}})),
        second(polyline({{0, -26, 0}, {120, -26, 0}, {120, 92, 0}}));
    // What turns has to reach further than the second rail.
    const auto roof = [](const Point& from, const Point& to) {
        // The profile rises by 6 half way, comes down on the second rail, and goes on by twice the
        // width beyond it. Its second control point is a corner of the polyline and so lies on the
        // curve.
        const Vector across = to - from;
        return Spline(polyline({from, from + across / 2 + Vector(0, 0, 6), to, to + across * 2}));
    };
    const Spline start = roof({0, 0, 0}, {0, -26, 0}), upright = roof({104, 9, 0}, {120, 9, 0}),
                 aslant = roof({104, 26, 0}, {120, 9, 0}), end = roof({104, 88, 0}, {120, 92, 0});
    const struct {
        std::vector<const zq_spline*> profiles;
        SweepFit fit;
    } cases[] = {{{upright.get()}, SweepFit::Scaled},
                 {{aslant.get()}, SweepFit::Scaled},
                 {{start.get(), aslant.get(), end.get()}, SweepFit::Scaled},
                 {{aslant.get()}, SweepFit::Turned}};
    for (const auto& [profiles, fit] : cases) {
        SweepCurves curves{.rails = {first.get(), second.get()}};
        for (const zq_spline* its : profiles) curves.profiles.push_back({its});
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths, .fit = fit});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        const nurbs::SurfaceSearch search(made.surface.get());
        for (const zq_spline* its : profiles) {
            nurbs::SurfacePoint nearest;
            // The top of the roof touches neither rail, so only a sweep that really passes through
            // the drawn profile comes within 0.01 of it. The points on the rails would be met even
            // if the shape between them were lost.
            search.closest(nurbs::controlPoint(*its, 1).data(), nearest);
            EXPECT_LT(nearest.distance, 0.01) << profiles.size() << ' ' << int(fit);
        }
    }
}

/// A bottle from two silhouettes and a ring that begins on one of them: whichever of its ends a search finds there, the same half is made.
TEST(TwoRails, RingsThatBeginOnARailKeepTheirHalf) {
    const Spline ring(shapes_test::circle({0, 0, 0}, 30, {0, 0, 1}));
    const Point start = nurbs::pointAt(*ring, ring->start());
    // The second vector is the first one turned by a right angle about z. It points along the ring
    // at its start, and so tells the ring's two halves apart.
    const Vector out = start - Point(), beside(-out.y(), out.x(), 0);
    for (const bool isSwapped : {false, true})
        for (const double aside : {1e-11, -1e-11}) {
            // The rail misses the ring's start by a hair, on one side or the other. As the ring is
            // closed, start and end are the same place, and such a small step decides which of
            // them is found as the nearest.
            const Spline near = line(start + aside * beside, Point(0, 0, 80) + 0.5 * out),
                         far = line(Point() - out, Point(0, 0, 80) - 0.5 * out);
            SweepCurves curves{.profiles = {{ring.get()}}, .rails = {near.get(), far.get()}};
            if (isSwapped) std::swap(curves.rails[0], curves.rails[1]);
            const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
            ASSERT_TRUE(made.surface);
            // The middle of the first section has to lie on the positive side of the ring. With
            // the other half it would lie opposite, and the result would be negative though the
            // surface looks as good.
            EXPECT_GT(dot(nurbs::pointAt(*made.surface, 0, 0.5) - Point(), beside), 0) << isSwapped << aside;
        }
}

/// Between a line and its offset, a moulding is the same as along the one of them.
TEST(TwoRails, MouldingsStayEvenBesideOffsets) {
    constexpr double kWide = 10;
    // Waves with even bends, as fitted curves have them
    const auto wave = [](double out) {
        // The rail is given as a function and fitted, so its knots fall where the fit needs them,
        // and those of a wave and of its offset don't match.
        nurbs::FittedFunction f;
        f.value = [out](double t, double* at) {
            // The slope is that of y against x in space: y changes by 50 * pi * cos(x) while the
            // place moves 120 along, which makes cos(x) * 25 / 60 * pi. Without the 120 the offset
            // wouldn't stand square to the wave.
            const double x = 2 * std::numbers::pi * t, slope = std::cos(x) * 25 / 60 * std::numbers::pi,
                         length = std::hypot(1, slope);
            // Moves the place by out along the unit normal (slope, -1) / length. At t = 0 the
            // slope is 1.31 and the length 1.65, so an offset of 10 goes by about (7.95, -6.07).
            const double place[] = {120 * t + out * slope / length, 25 * std::sin(x) - out / length, 0};
            std::copy_n(place, 3, at);
            return true;
        };
        return Spline(nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-4)), false));
    };
    // A sharp corner, then a round one
    const auto hook = [](double out) {
        // The arcs for different offsets share their centre at (45, 15), and the radius is 15 +
        // out. Lines move out by the same amount, so hook(10) is a true offset of hook(0), with
        // the sharp corner kept sharp.
        return Spline(joined(
            {polyline({{-60 - out, 80, 0}, {-60 - out, -out, 0}, {45, -out, 0}}),
             arc({45, -out, 0}, {45 + (15 + out) * std::sqrt(0.5), 15 - (15 + out) * std::sqrt(0.5), 0},
                 {60 + out, 15, 0}),
             polyline({{60 + out, 15, 0}, {60 + out, 80, 0}})}));
    };
    const struct {
        const char* name;
        Spline first, second;
    } cases[] = {{"round a corner", bend(0, 60, 15, 80), bend(-kWide, 60 + kWide, 15 + kWide, 80)},
                 {"round unlike corners", hook(0), hook(kWide)},
                 {"in waves", wave(0), wave(kWide)}};
    for (const auto& [name, first, level] : cases)
        for (const double rise : {0., kWide}) {
            const Spline second(zq_bs_copy(level.get()));
            // Rational control points hold their coordinates multiplied by the weight, so a lift
            // has to be multiplied as well: at a weight of 0.7, rising by 10 adds 7 to what is
            // stored. A plain 10 would raise the arc unevenly.
            for (int i = 0; i < second->cvCount(); ++i) second->cv(i)[2] += rise * second->weight(i);
            const Point from = nurbs::pointAt(*first, first->start()),
                        to = nurbs::pointAt(*second, second->start());
            const Spline round(arc(from, from + (to - from) / 2 + Vector(0, 0, kWide / 2), to));
            // The same profile along the first rail alone gives the measure. As the second rail
            // keeps its distance, it shouldn't change anything.
            const Swept alone = MO_sweep({.profiles = {{round.get()}}, .rails = {first.get()}}, {});
            ASSERT_TRUE(alone.surface);
            const nurbs::SurfaceSearch search(alone.surface.get());
            for (const SweepFit fit : {SweepFit::Scaled, SweepFit::ScaledAcross})
                for (const bool isSwapped : {false, true}) {
                    SCOPED_TRACE(std::string(name) + (isSwapped ? " swapped" : "") + ", fit " +
                                 std::to_string(int(fit)) + ", rises by " + std::to_string(rise));
                    SweepCurves curves{.profiles = {{round.get()}}, .rails = {first.get(), second.get()}};
                    // The profile still runs from the first to the second rail as drawn; just the
                    // order of the picks changes.
                    if (isSwapped) std::swap(curves.rails[0], curves.rails[1]);
                    const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths, .fit = fit});
                    ASSERT_TRUE(made.surface);
                    EXPECT_EQ(made.message.number, 0U);
                    for (int i = 0; i <= 100; ++i)
                        for (const double v : {0., 0.2, 0.5, 0.8, 1.}) {
                            nurbs::SurfacePoint nearest;
                            const Point place = nurbs::pointAt(*made.surface, i / 100., v);
                            // The limit of 2e-3 is well above the 1e-4 to which the waves were
                            // fitted, so the fit of the rails doesn't count as an error of the
                            // sweep.
                            EXPECT_TRUE(search.closest(place.data(), nearest, 2e-3)) << i << ' ' << v;
                        }
                }
        }
}

/// Mouldings on one side of a frame, or all round it, stay the same between equal profiles: in its corners, close to these, at middles, or
/// several of them.
TEST(TwoRails, MitresStayEvenBetweenSeveralProfiles) {
    constexpr double kWide = 3;
    for (const double rise : {0., kWide}) {
        const auto rail = [&](double out, double z) {
            // The frame is moved out by the same amount on all sides, so the strip is equally wide
            // along each of them, and its corners lie on the diagonals.
            const double x = 20 + out, y = 10 + out;
            return Spline(polyline({{x, y, z}, {-x, y, z}, {-x, -y, z}, {x, -y, z}, {x, y, z}}));
        };
        const Spline first = rail(0, 0), second = rail(kWide, rise);
        // Across a side of the frame, or aslant where two of them meet
        const auto profile = [&](double x, double y, double toX, double toY) {
            // Both factors at 1 lead from corner to corner, from (20, 10) to (23, 13). With one of
            // them at 0 the profile goes square across a side. The top is 1 above the middle in
            // either case, so these are cuts through the same moulding, not different shapes.
            const Point from(x, y, 0), to = from + Vector(toX * kWide, toY * kWide, rise);
            return Spline(polyline({from, from + (to - from) / 2 + Vector(0, 0, 1), to}));
        };
        const Spline corner = profile(20, 10, 1, 1), next = profile(-20, 10, -1, 1),
                     top = profile(0, 10, 0, 1), side = profile(-20, 0, -1, 0),
                     close = profile(-18, 10, 0, 1);
        // The rows cover a corner with a middle, two corners, a profile 2 away from a corner
        // between two others, and a whole round that begins and ends with the same profile. The
        // search below compares them all with one moulding.
        const std::vector<const zq_spline*> rows[] = {{corner.get(), top.get()},
                                                      {corner.get(), next.get()},
                                                      {top.get(), close.get(), side.get()},
                                                      {corner.get(), top.get(), side.get(), corner.get()}};
        // One profile along the inner rail gives the even moulding. The profiles in the rows are
        // cuts through it, so going from one to the next has nothing to change.
        const Swept alone = MO_sweep({.profiles = {{top.get()}}, .rails = {first.get()}}, {});
        ASSERT_TRUE(alone.surface);
        const nurbs::SurfaceSearch search(alone.surface.get());
        for (const auto& row : rows)
            for (const SweepFit fit : {SweepFit::Scaled, SweepFit::ScaledAcross}) {
                SCOPED_TRACE(testing::Message()
                             << row.size() << " profiles, fit " << int(fit) << ", " << rise);
                SweepCurves curves{.rails = {first.get(), second.get()}};
                for (const zq_spline* its : row) curves.profiles.push_back({its});
                const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths, .fit = fit});
                ASSERT_TRUE(made.surface);
                for (int i = 0; i <= 100; ++i) {
                    nurbs::SurfacePoint nearest;
                    const Point place = nurbs::pointAt(*made.surface, i / 100., 0.5);
                    EXPECT_TRUE(search.closest(place.data(), nearest, 2e-3)) << i;
                }
            }
    }
}

/// The outer one lies higher up, perhaps in a plane that leans as glass does, and the profile was drawn straight across or aslant.
TEST(TwoRails, FramesGoRoundTheirCornersWithoutCreases) {
    // The second value is 0.05 degrees, told in radians. It is far finer than the limit for a
    // fold, as a crease shows in reflections long before.
    constexpr double kWide = 10, kSeen = 0.05 * std::numbers::pi / 180;
    const Spline inner = bend(0, 60, 10, 80);
    const struct {
        double slope, aslant;
        SweepFit fit = SweepFit::ScaledAcross;
    } cases[] = {{0, 0}, {0, 0, SweepFit::Turned}, {0, 3}, {0.03, 0}, {0.03, 3}};
    for (const auto& [slope, aslant, fit] : cases) {
        SCOPED_TRACE(::testing::Message()
                     << "slope " << slope << ", aslant " << aslant << ", fit " << int(fit));
        const Spline outer = bend(-kWide, 60 + kWide, 10 + kWide, 80);
        for (int i = 0; i < outer->cvCount(); ++i) {
            double* const cv = outer->cv(i);
            // Puts the rail in the plane z = 10 + slope * x. The constant has to be multiplied by
            // the weight, which is there only in rational curves, but cv[0] holds it already. With
            // a slope of 0.03, the place at x = 70 comes to 12.1.
            cv[2] = (outer->rational ? cv[3] : 1) * kWide + slope * cv[0];
        }
        const Point from = nurbs::pointAt(*inner, inner->start()),
                    to = nurbs::pointAt(*outer, outer->start());
        // The arc's middle hangs 2 below the line between its ends, and aslant moves it by 3 along
        // the rail, so the profile bulges forwards though its ends lie straight across.
        const Spline round(arc(from, from + (to - from) / 2 + Vector(aslant, 0, -2), to));
        const Swept made = MO_sweep({.profiles = {{round.get()}}, .rails = {inner.get(), outer.get()}},
                                    {.mode = SweepMode::Lengths, .fit = fit});
        ASSERT_TRUE(made.surface);
        EXPECT_EQ(made.message.number, 0U);
        EXPECT_TRUE(MS_creases(*made.surface, false, kSeen).empty());
        // On a slope, or with a bulging profile, the outer rail changes the shape, and a sweep
        // along the inner one alone is no measure any more.
        if (slope > 0 || aslant > 0) continue;
        const Swept alone = MO_sweep({.profiles = {{round.get()}}, .rails = {inner.get()}}, {});
        ASSERT_TRUE(alone.surface);
        const nurbs::SurfaceSearch search(alone.surface.get());
        for (int i = 0; i <= 100; ++i) {
            nurbs::SurfacePoint nearest;
            EXPECT_TRUE(search.closest(nurbs::pointAt(*made.surface, i / 100., 0.5).data(), nearest, 1e-4));
        }
    }
}

/// A sharp corner follows the round one closely, and the profile wasn't drawn across: sections still go from corner to corner.
TEST(TwoRails, SharpCornersStayTogetherBesideRoundOnes) {
    constexpr double kWide = 5, kTop = 22;
    const auto rail = [](double out) {
        // The arcs of both rails have their centre at (50, 10). Beyond them the upright line goes
        // to top, 22 for the inner rail and 17 for the outer one, which leaves 12 and 7 before the
        // sharp corner.
        const double r = 10 + out, s = r * std::sqrt(0.5), x = 60 + out, top = kTop - out;
        Spline made(joined({polyline({{0, -out, 0}, {50, -out, 0}}),
                            arc({50, -out, 0}, {50 + s, 10 - s, 0}, {x, 10, 0}),
                            polyline({{x, 10, 0}, {x, top, 0}, {120, top, 0}})}));
        // Lifts the rail by as much as it lies outside, so the strip climbs at 45 degrees. The
        // weight belongs to the stored coordinate of the arc's control points.
        for (int i = 0; i < made->cvCount(); ++i) made->cv(i)[2] = out * made->weight(i);
        return made;
    };
    const Spline inner = rail(0), outer = rail(kWide),
                 aslant(arc({0, 0, 0}, {3, -kWide / 2, kWide / 2 - 2}, {0, -kWide, kWide}));
    // The sharp corners, (60, 22, 0) of the inner rail and (65, 17, 5) of the outer one. They face
    // each other over the corner's diagonal.
    const Point corners[] = {{60, kTop, 0}, {60 + kWide, kTop - kWide, kWide}};
    for (const int first : {0, 1}) {
        SCOPED_TRACE(first);
        SweepCurves curves{.profiles = {{aslant.get()}}, .rails = {inner.get(), outer.get()}};
        if (first) std::swap(curves.rails[0], curves.rails[1]);
        const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
        ASSERT_TRUE(made.surface);
        constexpr double kSeen = 0.001;  // radians
        const std::vector<double> creases = MS_creases(*made.surface, false, kSeen);
        // The sharp corner has to show as one crease. More of them would mean that the round
        // corner isn't smooth or that the sharp one was split into two, one for each rail.
        ASSERT_EQ(creases.size(), 1U);
        for (const int side : {0, 1})
            EXPECT_LT(distance(nurbs::pointAt(*made.surface, creases[0], side), corners[first ^ side]), 1e-4);
    }
}

/// Both rails begin in a section that leans, as one side of a frame does.
TEST(TwoRails, HeightsDontLeapWhereOneRailTurnsAlone) {
    // Only the bent rail has a corner, at (40, 0), where it turns by about 32 degrees away from
    // the straight one. The profile goes from (0, 0) to (-5, -10), so it leans backwards by 5 from
    // the very start.
    const Spline bent(polyline({{0, 0, 0}, {40, 0, 0}, {80, 25, 0}})),
        straight = line({-5, -10, 0}, {90, -10, 0}), round(arc({0, 0, 0}, {-2.5, -5, 5}, {-5, -10, 0}));
    const Swept made = MO_sweep({.profiles = {{round.get()}}, .rails = {bent.get(), straight.get()}},
                                {.mode = SweepMode::Lengths});
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 0U);
}

/// Where frames are wider on one side, sections still go from corner to corner, and hardly grow in them.
TEST(TwoRails, UnevenFramesHaveEvenCorners) {
    constexpr double kWide = 10;
    const Spline inner = bend(0, 60, 10, 80);
    for (const double more : {-2., 1., 2.}) {
        SCOPED_TRACE(more);
        // Along the first leg the strip is 10 + more wide, along the second one 10. The corners'
        // centres are then no longer the same, but lie more apart.
        const Spline outer = bend(-kWide - more, 60 + kWide, 10 + kWide, 80);
        const Spline across = line({0, 0, 0}, {0, -kWide - more, 0});
        const Swept made = MO_sweep({.profiles = {{across.get()}}, .rails = {inner.get(), outer.get()}}, {});
        ASSERT_TRUE(made.surface);
        // The greatest width a section should have: the wider of both legs, with a lean of more
        // along the rail. For 2 that is hypot(12, 2) = 12.17, for -2 it is hypot(10, 2) = 10.2.
        // The 3 percent below are what it may grow in the corner.
        const double most = std::hypot(std::max(kWide, kWide + more), more);
        for (int i = 0; i <= 100; ++i)
            EXPECT_LT(distance(nurbs::pointAt(*made.surface, i / 100., 0.),
                               nurbs::pointAt(*made.surface, i / 100., 1.)),
                      1.03 * most);
    }
}

/// Frames on a panel that leans, drawn upright: whichever rail is picked first and however both run, they are the same.
TEST(TwoRails, LeaningFramesDontDependOnTheOrderOfPicks) {
    constexpr double kSlope = 0.7, kSame = 0.01;
    const auto frame = [](double out, double radius) {
        // The frame starts in the middle of a side, away from its corners, and comes back there. A
        // radius of 0 stands for sharp corners.
        const double x = 200 + out, y = 100 + out;
        const std::vector<Point> corners{{100, -out, 0}, {x, -out, 0},    {x, y, 0},
                                         {-out, y, 0},   {-out, -out, 0}, {100, -out, 0}};
        return radius > 0 ? rounded(corners, radius) : polyline(corners);
    };
    const auto slot = [] {
        return joined({polyline({{100, 0, 0}, {150, 0, 0}}), arc({150, 0, 0}, {200, 50, 0}, {150, 100, 0}),
                       polyline({{150, 100, 0}, {50, 100, 0}}), arc({50, 100, 0}, {0, 50, 0}, {50, 0, 0}),
                       polyline({{50, 0, 0}, {100, 0, 0}})});
    };
    // Takes the raw curve over and bends it in place into the plane z + 0.7 * x. As elsewhere, z
    // needs the weight and the stored x has it already. At x = 200 the outer frame reaches 50 +
    // 140 = 190.
    const auto lean = [](zq_spline* flat, double z) {
        for (int i = 0; i < flat->cvCount(); ++i)
            flat->cv(i)[2] = z * flat->weight(i) + kSlope * flat->cv(i)[0];
        return Spline(flat);
    };
    // The curves are plain pointers until lean takes them over, each of them once. In the first
    // case both arcs end at x = 20: the inner at 0 + 20 and the outer at -30 + 50. With equal
    // radii the outer one ends at -30 + 20 = -10, so a profile at 20 meets the end of one arc
    // alone.
    const struct {
        const char* what;
        zq_spline *inner, *outer;
        double at;
    } cases[] = {{"an offset, profile where an arc ends", frame(0, 20), frame(30, 50), 20},
                 {"equal radii", frame(0, 20), frame(30, 20), 100},
                 {"equal radii, profile where only one arc ends", frame(0, 20), frame(30, 20), 20},
                 {"a slot in a sharp frame", slot(), frame(30, 0), 100}};
    for (const auto& [what, flatInner, flatOuter, at] : cases) {
        SCOPED_TRACE(what);
        // The profile starts on the leaning inner frame and ends on the outer one, 50 higher. It
        // stands upright in the plane x = at, and not square to the panel.
        const Spline inner = lean(flatInner, 0), outer = lean(flatOuter, 50),
                     bow(arc({at, 0, kSlope * at}, {at, -5, kSlope * at + 35}, {at, -30, kSlope * at + 50}));
        for (const SweepMode mode : {SweepMode::Lengths, SweepMode::Direction, SweepMode::Spine}) {
            SCOPED_TRACE(int(mode));
            // The spine is the inner frame in either order, so the swap changes the picks and
            // nothing else.
            const auto sweep = [&](const Spline& first, const Spline& second) {
                Swept made = MO_sweep(
                    {.profiles = {{bow.get()}}, .rails = {first.get(), second.get()}, .spine = inner.get()},
                    {.mode = mode, .direction = {0, 0, 1}});
                EXPECT_EQ(made.message.number, 0U);
                return std::move(made.surface);
            };
            const auto drawn = sweep(inner, outer), swapped = sweep(outer, inner);
            // Turns both rails in place, and the spine with the inner one. The sweeps of the rails
            // as they were drawn must be finished by then; afterwards the curves no longer run as
            // in those.
            zq_bs_dir_rev(inner.get()), zq_bs_dir_rev(outer.get());
            const auto turned = sweep(inner, outer);
            ASSERT_TRUE(drawn && swapped && turned);
            const nurbs::SurfaceSearch search(drawn.get());
            int off = 0;
            for (const zq_surface* other : {swapped.get(), turned.get()})
                for (int i = 0; i <= 100; ++i) {
                    nurbs::SurfacePoint nearest;
                    // Counts the places that lie off, so a failure gives one number out of 202
                    // instead of a message for each place.
                    off += !search.closest(nurbs::pointAt(*other, i / 100., 0.4).data(), nearest, kSame);
                }
            EXPECT_EQ(off, 0);
        }
    }
}

/// Rails that are fitted side by side turn a little wherever a side ends, and on a slope sections lean that are straight in plan.
TEST(TwoRails, FramesOnPanelsDontDependOnTheOrderOfPicks) {
    using Panel = double (*)(double x, double y);
    const Panel bent = [](double x, double y) { return 0.3 * (y - x) + 0.0015 * y * y; },
                slope = [](double x, double y) { return -0.32 * x - 0.24 * y; };
    // Takes flat pieces over, lifts each onto the panel and joins them into one rail. Every piece
    // is fitted by itself, so a joint in the plan stays a joint in space.
    const auto onPanel = [](Panel panel, std::initializer_list<zq_spline*> pieces) {
        zq_spline* whole = nullptr;
        for (zq_spline* const piece : pieces) {
            // The piece gets its owner here and is freed at the end of the round. The function
            // below refers to it, but is used up by the fit before that.
            const Spline flat(piece);
            nurbs::FittedFunction lifted;
            lifted.value = [&](double t, double* out) {
                const Point at = nurbs::pointAt(*flat, std::lerp(flat->start(), flat->end(), t));
                out[0] = at.x(), out[1] = at.y(), out[2] = panel(at.x(), at.y());
                return true;
            };
            zq_spline* const side = nurbs::asSpline(std::move(*nurbs::fitFunction(lifted, 1e-4)));
            // The first side has nothing to be joined to and becomes the rail as it is.
            whole = whole ? joined({whole, side}) : side;
        }
        return Spline(whole);
    };
    const auto frame = [&](double in) {
        const double x = 115 - in, y = 135 - in, r = 9;
        // How far the middle of an arc of radius 9 stays away from both sides of its corner, about
        // 2.64. The radius doesn't change with in, so the frames aren't offsets of each other.
        const double half = r * (1 - std::sqrt(0.5));
        return onPanel(bent, {polyline({{in + r, in, 0}, {x - r, in, 0}}),
                              arc({x - r, in, 0}, {x - half, in + half, 0}, {x, in + r, 0}),
                              polyline({{x, in + r, 0}, {x, y - r, 0}}),
                              arc({x, y - r, 0}, {x - half, y - half, 0}, {x - r, y, 0}),
                              polyline({{x - r, y, 0}, {in + r, y, 0}}),
                              arc({in + r, y, 0}, {in + half, y - half, 0}, {in, y - r, 0}),
                              polyline({{in, y - r, 0}, {in, in + r, 0}}),
                              arc({in, in + r, 0}, {in + half, in + half, 0}, {in + r, in, 0})});
    };
    const auto sides = [&](double out) {
        return onPanel(slope, {polyline({{0, -out, 0}, {93 + out, -out, 0}}),
                               polyline({{93 + out, -out, 0}, {93 + out, 140 + out, 0}}),
                               polyline({{93 + out, 140 + out, 0}, {0, 140 + out, 0}})});
    };
    const struct {
        const char* what;
        Spline first, second;
        double at;
        // At 21 the profile ends where the second frame begins, at x = 12 + 9, just at the end of
        // an arc; on the first frame the arc has ended at 9 already.
        SweepMode mode;
    } cases[] = {{"a profile where an arc ends on a bent panel", frame(0), frame(12), 21, SweepMode::Lengths},
                 {"sides on a slope, led by one rail", sides(0), sides(-22), 0, SweepMode::Spine}};
    for (const auto& [what, first, second, at, mode] : cases) {
        SCOPED_TRACE(what);
        // The mode also tells which case this is, and so which panel and width go with it: 22 from
        // sides(0) to sides(-22), 12 between the frames. A further case needs its own values here.
        const double width = mode == SweepMode::Spine ? 22 : 12;
        const Panel panel = mode == SweepMode::Spine ? slope : bent;
        const Spline bow(arc({at, 0, panel(at, 0)}, {at, width / 2, panel(at, width / 2) + 6},
                             {at, width, panel(at, width)}));
        std::vector<ZqOwned<zq_surface>> made;
        // The spine stays the same curve in both rounds, though it is the first rail in one and
        // the second in the other. Both surfaces should then be equal.
        for (const auto& rails : {std::pair(first.get(), second.get()), {second.get(), first.get()}}) {
            Swept swept = MO_sweep(
                {.profiles = {{bow.get()}}, .rails = {rails.first, rails.second}, .spine = first.get()},
                {.mode = mode});
            ASSERT_TRUE(swept.surface);
            EXPECT_EQ(swept.message.number, 0U);
            made.push_back(std::move(swept.surface));
        }
        const nurbs::SurfaceSearch search(made[0].get());
        double most = 0;
        for (int i = 0; i <= 100; ++i) {
            nurbs::SurfacePoint nearest;
            search.closest(nurbs::pointAt(*made[1], i / 100., 0.4).data(), nearest);
            most = std::max(most, nearest.distance);
        }
        EXPECT_LT(most, 0.02);
    }
}

/// What closes a ring may be a copy of the first profile that was drawn the other way.
TEST(TwoRails, RingsCloseWithTheirFirstProfileWhicheverWayItRuns) {
    const Spline inner(shapes_test::circle({0, 0, 0}, 50, {0, 0, 1})),
        outer(shapes_test::circle({0, 0, 0}, 60, {0, 0, 1})), low(arc({50, 0, 0}, {55, 0, 4}, {60, 0, 0})),
        high(arc({-50, 0, 0}, {-55, 0, 9}, {-60, 0, 0})), turned(zq_bs_copy(low.get()));
    zq_bs_dir_rev(turned.get());
    for (const std::vector<const zq_spline*>& rails :
         {std::vector<const zq_spline*>{inner.get()}, {inner.get(), outer.get()}}) {
        double areas[2];
        // The third profile stands where the first one does, as the same curve or as its turned
        // copy. If the turned one were taken as it runs, the surface would twist on its way back
        // from the high profile, and its area would change.
        for (const bool isTurned : {false, true}) {
            const Swept made =
                MO_sweep({.profiles = {{low.get()}, {high.get()}, {isTurned ? turned.get() : low.get()}},
                          .rails = rails},
                         {.mode = rails.size() == 1 ? SweepMode::Rail : SweepMode::Lengths});
            // Areas are compared, as both surfaces should be the same whatever way the last
            // profile runs. The flag serves as the index: 0 for the plain copy, 1 for the turned
            // one.
            ASSERT_TRUE(made.surface);
            areas[isTurned] = zq_area_srf(made.surface.get(), 1e-6);
        }
        EXPECT_NEAR(areas[1], areas[0], 1e-3) << rails.size();
    }
}

/// Sections across a spine end with the shorter rail.
TEST(TwoRails, ARestOfTheSecondOneIsToldToo) {
    // The spine ends at x = 60, and so do the sections across it. The second rail goes on to 100,
    // which leaves 40 of it unused. The surface is made all the same, and message 41 comes with
    // it.
    const Spline first = line({0, 0, 0}, {60, 0, 0}), second = line({0, 10, 0}, {100, 10, 0}),
                 profile = line({0, 0, 0}, {0, 10, 0});
    const Swept made =
        MO_sweep({.profiles = {{profile.get()}}, .rails = {first.get(), second.get()}, .spine = first.get()},
                 {.mode = SweepMode::Spine});
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 41U);
}

/// Sections that lean against their spine would lie elsewhere if they were told along the other rail.
TEST(TwoRails, AreLedByASpineInEitherOrder) {
    const Spline flat = line({0, 0, 0}, {130, 0, 0}), bow(arc({0, 0, 0}, {65, -12, 0}, {130, 0, 0}));
    // The profiles lean along the rails: the first one forwards by 10, the last one backwards by
    // 20 with an end at 110, or forwards by 15 with 145. Sections between them have to change
    // their lean on the way.
    for (const auto& [inner, end] : {std::pair(flat.get(), 110.), {bow.get(), 145.}}) {
        SCOPED_TRACE(end);
        const Spline outer(arc({10, 20, 0}, {65, 35, 0}, {end, 20, 0})),
            first(polyline({{0, 0, 0}, {0, 0, 10}, {10, 20, 0}})),
            last(polyline({{130, 0, 0}, {130, 0, 10}, {end, 20, 0}}));
        Swept made[2];
        for (const bool isTurned : {false, true}) {
            made[isTurned] =
                MO_sweep({.profiles = {{first.get()}, {last.get()}},
                          .rails = {isTurned ? outer.get() : inner, isTurned ? inner : outer.get()},
                          .spine = inner},
                         {.mode = SweepMode::Spine});
            ASSERT_TRUE(made[isTurned].surface);
            EXPECT_EQ(made[isTurned].message.number, 0U);
        }
        for (const double u : {0.1, 0.3, 0.5, 0.7, 0.9}) {
            const Spline section(zq_bs_srf_u(u, made[0].surface.get()));
            // Whole sections of one surface are measured against the other, so it doesn't matter
            // which rail lies on which side of it.
            EXPECT_LT(shapes_test::farFrom(*section, *made[1].surface), 2e-3) << u;
        }
    }

    // Texts name the rails as they were picked.
    const Spline other = line({0, 10, 0}, {130, 10, 0}),
                 loop(polyline({{0, 0, 0}, {0, 10, 0}, {0, 20, 0}, {0, 20, 10}, {0, 10, 0}}));
    const auto toldOf = [&](const Spline& one, const Spline& two) {
        return MO_sweep({.profiles = {{loop.get()}}, .rails = {one.get(), two.get()}, .spine = flat.get()},
                        {.mode = SweepMode::Spine})
            .message.number;
    };
    constexpr uint32_t kMeetsFirstOften = 10, kMeetsSecondOften = 13;
    EXPECT_EQ(toldOf(flat, other), kMeetsSecondOften);
    EXPECT_EQ(toldOf(other, flat), kMeetsFirstOften);
}

/// Outside of a bend that is as round as the inner one, nothing that stands across the outer rail there reaches the other one.
TEST(TwoRails, AreLedByADirectionRoundSharperBendsInEitherOrder) {
    // Both bends have a radius of 6, though the rails are 18 apart; a true offset would need 24.
    // The centres are (94, 6) and (112, -12), so the rails are further from each other in the
    // corner than along the legs.
    const Spline inner = bend(0, 100, 6, 80), outer = bend(-18, 118, 6, 80),
                 profile(polyline({{0, 0, 0}, {0, 0, 5}, {0, -18, 0}}));
    const SweepOptions upright{.mode = SweepMode::Direction, .direction = {0, 0, 1}};
    std::vector<double> areas;
    for (const bool isTurned : {false, true}) {
        // Done once, before the second round, and kept for it: both orders then see an outer rail
        // that ends at the profile instead of starting there.
        if (isTurned) zq_bs_dir_rev(outer.get());
        for (const auto& [first, second] :
             {std::pair(inner.get(), outer.get()), {outer.get(), inner.get()}}) {
            const Swept made = MO_sweep({.profiles = {{profile.get()}}, .rails = {first, second}}, upright);
            ASSERT_TRUE(made.surface);
            EXPECT_EQ(made.message.number, 0U);
            // The surface runs as its first rail does. If the rails run against each other, it
            // ends at the start of the second one, whichever of them was picked first.
            const double end = isTurned ? second->start() : second->end();
            EXPECT_LT(distance(nurbs::pointAt(*made.surface, 1, 0), nurbs::pointAt(*first, first->end())),
                      1e-6);
            EXPECT_LT(distance(nurbs::pointAt(*made.surface, 1, 1), nurbs::pointAt(*second, end)), 1e-6);
            areas.push_back(zq_area_srf(made.surface.get(), 1e-5));
            // Four sweeps, with two orders and two ways, should give one surface, so their areas
            // are held against that of the first.
            EXPECT_NEAR(areas.back(), areas.front(), 0.01);
        }
    }
}

/// What stands upright across one of them leans to the other one, or doesn't even reach it.
TEST(TwoRails, UprightSectionsLieBetweenUnlikeRails) {
    const struct {
        const char* what;
        Spline first, second;
        bool hasEnd;  ///< a profile there as well
    } cases[] = {{"two lines", line({0, 0, 0}, {64, 0, 0}), line({0, 11, 0}, {80, 23, 0}), true},
                 {"a line and an arc", line({0, 0, 0}, {147, 0, 0}),
                  Spline(arc({0, 10, 9}, {73, 30, 9}, {140, 10, 9})), false},
                 {"arcs that lead apart", Spline(arc({0, 0, 0}, {45, -20, 0}, {90, 0, 0})),
                  Spline(arc({0, 8, 7}, {45, 30, 7}, {90, 8, 7})), true},
                 {"none reaches the end of the other one", Spline(arc({0, 0, 0}, {41, -3, 0}, {83, 0, 0})),
                  Spline(arc({-14, 9, -5}, {25, 34, -5}, {64, 9, -5})), true},
                 {"one turns back just before its end", Spline(arc({0, 0, 0}, {43, -24.5, 0}, {86, 0, 0})),
                  Spline(arc({0, 29.5, 1}, {43, 46.5, 1}, {104.5, 29.5, 1})), true}};
    for (const auto& [what, first, second, hasEnd] : cases) {
        SCOPED_TRACE(what);
        // Draws a profile between the places at the same share of both rails, with its middle
        // raised by 8. At 0 and 1 it joins their ends: for the two lines, the last one goes from
        // (64, 0) to (80, 23) and leans forwards by 16.
        const auto bow = [&](double t) {
            const Point from = nurbs::pointAt(*first, std::lerp(first->start(), first->end(), t)),
                        to = nurbs::pointAt(*second, std::lerp(second->start(), second->end(), t));
            return Spline(arc(from, from + (to - from) / 2 + Vector(0, 0, 8), to));
        };
        const Spline start = bow(0), end = bow(1);
        std::vector<SweepCurves::Profile> profiles{{start.get()}};
        if (hasEnd) profiles.push_back({end.get()});
        const auto sweep = [&](const Spline& one, const Spline& other) {
            Swept made = MO_sweep({.profiles = profiles, .rails = {one.get(), other.get()}},
                                  {.mode = SweepMode::Direction, .direction = {0, 0, 1}});
            EXPECT_EQ(made.message.number, 0U);
            return std::move(made.surface);
        };
        const auto drawn = sweep(first, second), swapped = sweep(second, first);
        // The sweep below sees the new order, since the lambda refers to the vector and holds no
        // copy. With a single profile nothing changes, and the third surface is made just like the
        // first.
        std::ranges::reverse(profiles);
        const auto turned = sweep(first, second);
        ASSERT_TRUE(drawn && swapped && turned);
        const nurbs::SurfaceSearch search(drawn.get());
        double most = 0;
        for (const zq_surface* other : {swapped.get(), turned.get()})
            for (int i = 0; i <= 100; ++i) {
                nurbs::SurfacePoint nearest;
                search.closest(nurbs::pointAt(*other, i / 100., 0.4).data(), nearest);
                // Keeps the greatest distance of both other surfaces, 202 places in all, so the
                // test says how far off a sweep is and not just that it is.
                most = std::max(most, nearest.distance);
            }
        EXPECT_LT(most, 0.05);
    }
}

/// Where round corners belong together, sections between such profiles would lie on each other.
TEST(TwoRails, StayUprightBetweenProfilesThatLeanFar) {
    const Spline inner(rounded({{0, 0, 0}, {69, 0, 0}, {69, 98.5, 0}, {0, 98.5, 0}}, 3.5)),
        outer(rounded({{0, -10, 5}, {98, -10, 5}, {98, 121, 5}, {7.5, 121, 5}}, 12.5));
    std::vector<Spline> bows;
    SweepCurves curves{.rails = {inner.get(), outer.get()}, .tolerance = 0.01, .reach = 0.01};
    // The profiles lean in different ways. The one from (69, 64) ends 11 further on along its
    // side, while the next one, on a side that runs towards smaller x, ends 16.1 behind its start.
    // In between lies a corner with radii of 3.5 and 12.5.
    for (const auto& [from, to] : {std::pair(Point(0, 0, 0), Point(0, -10, 5)),
                                   {{69, 64, 0}, {98, 75, 5}},
                                   {{27.6, 98.5, 0}, {43.7, 121, 5}},
                                   {{0, 98.5, 0}, {7.5, 121, 5}}}) {
        bows.emplace_back(arc(from, from + (to - from) / 2 + Vector(0, 0, 10.5), to));
        // The list borrows the curve itself. When the vector grows, its owners move but the curves
        // stay where they are, so pointers taken earlier remain good as long as bows lives.
        curves.profiles.push_back({bows.back().get()});
    }
    const Swept made = MO_sweep(curves, {.mode = SweepMode::Direction, .direction = {0, 0, 1}});
    ASSERT_TRUE(made.surface);
    EXPECT_EQ(made.message.number, 0U);
}
