/*
 * Cuts faces by sets of curves drawn in their parameters and checks the regions that come out,
 * mostly by number and area. The curves are handed over as plain pointers, so the lists that own
 * them must outlive the call, and areas are measured by walking the regions' edges. On the flat 4
 * x 4 sheet they must add up to 16; spheres and a torus bring in seams, where curves run on from
 * one side to the other. Many curves miss each other by less than the gap, which must neither lose
 * a cut nor leave slivers.
 */
#include "shapes/regions/uv_regions.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "../nurbs/face_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/region.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/regions/bounded_faces.h"

using std::numbers::pi;

namespace {

using Spline = ZqOwned<zq_spline>;

Spline line(double u0, double v0, double u1, double v1) {
    const double from[] = {u0, v0}, to[] = {u1, v1};
    return Spline(zq_bs_line_2pt(from, to, 2));
}
/// The same with parameters over a range that short, as a piece of a long fillet's contact line has.
Spline inRange(double range, Spline line) {
    // Scaling is enough because the line's parameters begin at 0: the start stays there and the
    // end comes to range. The points don't move, only the parameters between them get denser.
    for (double& knot : line->knots) knot *= range / line->end();
    return line;
}
Spline polygon(std::initializer_list<std::array<double, 2>> points) {
    const int spans = static_cast<int>(points.size()) - 1;
    Spline made(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; const auto& point : points) std::ranges::copy(point, made->cv(i++));
    return made;
}
/// Between v = 1 and 3. Its level sides leave their lines by no more than fits do.
Spline fittedWindow(double left, double right, double off) {
    const double corners[][2] = {{left, 1}, {right, 1}, {right, 3}, {left, 3}};
    Spline made(zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 10, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < made->cvCount(); ++i) {
        const double *from = corners[i / 3 % 4], *to = corners[(i / 3 + 1) % 4];
        for (const int c : {0, 1}) made->cv(i)[c] = std::lerp(from[c], to[c], i % 3 / 3.);
        // On the two level sides the inner control points move by off and -3 * off. The side then
        // strays by 3t(1 - t)(1 - 4t) * off, at most some 1.1 times off, and crosses its true line
        // at t = 0.25.
        if (i / 3 % 2 == 0 && i < 12) made->cv(i)[1] += std::array{0., off, -3 * off}[i % 3];
    }
    // Each whole number comes three times, so the cubic falls into four pieces that meet in the
    // corners without rounding them.
    for (size_t i = 0; i < made->knots.size(); ++i) made->knots[i] = double(i / 3);
    return made;
}
Spline circle(double u, double v, double r) {
    const ZqOwned<zq_curve> curve(makeCircle(u, v, r));
    return Spline(zq_bs_copy(curve->first));
}

/// In the parameters, by Green's theorem along the edges.
double areaOf(const UvRegion& region) {
    // Holes run the other way round than outer boundaries, so their share comes out negative and
    // needs no case of its own. Each edge is taken as 500 chords: a full circle of radius 1 in one
    // edge then loses about 8e-5, still less than the 1e-4 by which areas may differ in the
    // table's test.
    double area = 0;
    zq_for_ring(region.get(), [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
            zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
                constexpr int kSteps = 500;
                double range[2], from[3], to[3];
                zq_domain(edge->pedge, range);
                zq_eval1_0(range[0], edge->pedge, from);
                for (int i = 1; i <= kSteps; ++i) {
                    zq_eval1_0(std::lerp(range[0], range[1], double(i) / kSteps), edge->pedge, to);
                    area += (from[0] * to[1] - from[1] * to[0]) / 2;
                    std::copy_n(to, 2, from);
                }
            });
        });
    });
    return area;
}

struct Case {
    const char* name;
    std::vector<Spline> curves;
    std::vector<double> areas;  ///< ascending
};

std::vector<Case> cases() {
    std::vector<Case> all;
    const auto add = [&](const char* name, std::vector<double> areas, auto... curves) {
        Case made{name, {}, std::move(areas)};
        (made.curves.push_back(std::move(curves)), ...);
        all.push_back(std::move(made));
    };
    const double disc = pi / 4;  // of radius 0.5
    // Two circles of radius 0.5 with centres 0.5 apart share 2 * 0.25 * acos(0.5) - 0.25 *
    // sqrt(0.75), about 0.307.
    const double lens = pi / 6 - std::sqrt(3.0) / 8;
    add("nothing", {16});
    add("a line across", {4, 12}, line(1, 0, 1, 4));
    add("beyond both sides", {4, 12}, line(1, -3, 1, 9));
    // The line passes the side by 1e-6, and with its parameters squeezed into 0.01 that is only
    // 2.5e-9 in t. The crossing and the line's end are nearly the same number and still have to
    // give a cut.
    add("beyond a side by next to nothing", {4, 12}, inRange(0.01, line(1, 0, 1, 4 + 1e-6)));
    add("next to nothing before a side", {4, 12}, line(4e-8, 1, 4, 1));
    add("a dead end", {16}, line(1, 1, 1, 9));
    add("within the gap", {4, 12}, line(1, 0.005, 1, 3.995));
    // The first line stops 0.006 before the side. The second starts only 0.003 beside that end,
    // which is nearer, but leads to a dead end. The first must go on to the side for the areas to
    // be 4 and 12.
    add("straight ahead rather than aside", {4, 12}, line(1, 4, 1, 0.006), line(1.003, 0.006, 2, 1));
    // The way from the line's end down to the side is crossed by the polygon's first leg, which
    // nearly touches the side at u = 0.95. Beneath that leg a sliver of about 0.05 * 3e-4 / 2 =
    // 7.5e-6 remains, which the table gives as 0.
    add("to what runs across the way there", {0, 0.97, 15.03}, line(1, 2, 1, 6e-4),
        polygon({{1 + 1e-4, 3e-4}, {0.95, 1e-6}, {0.9, 3e-4}, {0.7, 0.1}, {0.5, 0.1}, {0.5, 2}, {1, 2}}));
    add("beside the end of a line along a side", {1, 15}, line(0, 0, 0, 2),
        polygon({{1e-6, 2 - 2e-4}, {1, 2 - 2e-4}, {1, 1 - 2e-4}, {0, 1 - 2e-4}}));
    add("a line that rests at its start", {16}, polygon({{1, 0}, {1, 0}, {4, 0}}));
    add("nearly closed", {1, 15}, polygon({{1, 1}, {2, 1}, {2, 2}, {1, 2}, {1, 1.005}}));
    add("a cross", {4, 4, 4, 4}, line(2, 0, 2, 4), line(0, 2, 4, 2));
    add("through a corner", {8, 8}, line(0, 0, 4, 4));
    add("along a side", {16}, line(0, 0, 0, 4));
    // The circle misses the side by 1e-5, far less than the gap, while the line lies on that same
    // side. The sheet around the disc must stay one region and not fall apart where they touch.
    add("along a side that another one touches", {disc, 16 - disc}, line(0, 1, 0, 4),
        circle(0.5 + 1e-5, 2, 0.5));
    add("along the other side that another one touches", {disc, 16 - disc}, line(4, 0, 4, 3),
        circle(3.5 - 1e-5, 2, 0.5));
    add("twice the same", {4, 12}, line(1, 0, 1, 4), line(1, -1, 1, 3));
    // The triangle has its base on the side from v = 1 to 2 and its tip 3 away, which makes 1.5.
    // The last leg runs up the side over both the base and the first leg and adds nothing.
    add("back over itself along a side", {1.5, 14.5}, polygon({{4, 3}, {4, 2}, {1, 1}, {4, 1}, {4, 3}}));
    const double rounding = 1e-8;  // turns a side a little, as where a sheet's corner was met
    add("windows side by side, but for rounding", {1, 1.5, 13.5},
        polygon({{2, 1}, {3, 1}, {3, 2.5}, {2, 2.5}, {2, 1}}),
        polygon({{1, 2}, {1, 3}, {2 + rounding, 3}, {2, 2}, {1, 2}}));
    // Each window is 1.5 by 2 and they share 0.5 by 2, hence 1, 2 and 2. Their level sides follow
    // the same lines to within about 1e-6, and the strips between them must not show up as
    // regions.
    add("windows that overlap between the same lines", {1, 2, 2, 11}, fittedWindow(1, 2.5, 1e-6),
        fittedWindow(2, 3.5, 0));
    add("a disc", {disc, 16 - disc}, circle(2, 2, 0.5));
    add("a disc in a ring", {disc, 4 * disc - disc, 16 - 4 * disc}, circle(2, 2, 1), circle(2, 2, 0.5));
    add("discs that touch", {disc, disc, 16 - 2 * disc}, circle(1.5, 2, 0.5), circle(2.5, 2, 0.5));
    add("discs that overlap", {lens, disc - lens, disc - lens, 16 - 2 * disc + lens}, circle(1.5, 2, 0.5),
        circle(2, 2, 0.5));
    add("a disc at a side", {disc / 2, 16 - disc / 2}, circle(0, 2, 0.5));
    const double fitted = 5e-6;  // so far off what it was drawn on
    add("a disc as wide as the face", {4 - pi, 4 - pi, 4 - pi, 4 - pi, 4 * pi}, circle(2, 2, 2 - fitted));
    add("a window in a disc through its corners",
        {2, pi / 4 - 0.5, pi / 4 - 0.5, pi / 4 - 0.5, pi / 4 - 0.5, 16 - pi},
        polygon({{1, 2}, {2, 1}, {3, 2}, {2, 3}, {1, 2}}), circle(2, 2, 1 + fitted));
    add("a line through a disc", {disc / 2, disc / 2, 8 - disc / 2, 8 - disc / 2}, circle(2, 2, 0.5),
        line(2, 0, 2, 4));
    add("a line that ends at a disc", {disc, 16 - disc}, circle(2, 2, 0.5), line(2, 0, 2, 1.5));
    add("a tangent", {disc, 6, 10 - disc}, circle(2, 2, 0.5), line(1.5, 0, 1.5, 4));
    add("a line through where a disc presses against a side",
        {disc / 2, disc / 2, 8 - disc / 2, 8 - disc / 2}, circle(2, 0.5 - fitted, 0.5), line(2, 0, 2, 4));
    return all;
}

}  // namespace

TEST(UvRegions, CurvesCutAFaceIntoRegions) {
    const Surface plane = makePlane(7, 4);  // parameters are places
    const Face whole(zq_face_srf(plane.get()));
    for (const Case& each : cases()) {
        SCOPED_TRACE(each.name);
        std::vector<const zq_spline*> curves;
        for (const Spline& curve : each.curves) curves.push_back(curve.get());
        std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.01);
        std::vector<double> areas;
        for (const UvRegion& region : regions) areas.push_back(areaOf(region));
        std::ranges::sort(areas);
        std::vector<double> expected = each.areas;
        std::ranges::sort(expected);
        ASSERT_EQ(areas.size(), expected.size());
        for (size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], expected[i], 1e-4);
        for (const UvRegion& region : regions)
            zq_for_ring(region.get(), [](const zq_face* face) { EXPECT_EQ(zq_check(face), 0); });

        // The regions are used up here, so everything about them is checked before. One face with
        // one boundary must come back; a ring left over from a cut would show as a second
        // boundary.
        const ZqOwnedFaces joined = MO_join_uv_regions(std::move(regions));
        EXPECT_EQ(zq_ring_length(joined.get()), 1);
        EXPECT_NEAR(areaOf(joined), 16, 1e-4);
        EXPECT_EQ(zq_ring_length(joined->outer), 1);
    }
}

/// It was drawn to touch the side, so all of that still bounds what lies around it.
TEST(UvRegions, MeetASideInOnePlaceWhereACurvePressesAgainstIt) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    // At 1e-4 beyond the side the circle would cut a piece of 2 * sqrt(1e-4) = 0.02 out of it,
    // leaving 3.98. The full 4 is asked for, so the meeting has to be drawn together into one
    // point.
    for (const double off : {1e-6, 1e-5, 1e-4}) {
        const Spline disc = circle(2, 0.5 - off, 0.5);
        const zq_spline* const curves[] = {disc.get()};
        const std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.01);
        const auto around = std::ranges::max_element(regions, {}, areaOf);
        ASSERT_NE(around, regions.end());
        double alongSide = 0;
        zq_for_ring_edges(around->get(), [&](const zq_tedge* edge) {
            double ends[2][4];
            for (const int end : {0, 1}) zq_set_pt_soe_crv(edge->pedge, end, ends[end]);
            if (edge->mark == 0 && ends[0][1] == 0 && ends[1][1] == 0)
                alongSide += std::abs(ends[1][0] - ends[0][0]);
        });
        EXPECT_NEAR(alongSide, 4, 1e-6) << off;
    }
}

/// Bores in a row touch each other there, but for a hair by which they were fitted.
TEST(UvRegions, MayBeginWhereTheyTouchAHole) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    for (const double off : {-1e-7, 4e-8, 1e-7, 1e-6})
        for (const double aside : {0., 1e-7, -1e-7}) {
            // The centres are 1 - off apart, so with a positive off the circles overlap and with a
            // negative one they leave a slit. For 1e-6 the overlap is a lens some 1.4e-3 high but
            // only 1e-6 wide, which must not become a third region.
            const Spline hole = circle(3 - off, 2 + aside, 0.5), next = circle(2, 2, 0.5);
            const zq_spline *const first[] = {hole.get()}, *const second[] = {next.get()};
            const std::vector<UvRegion> before = MO_uv_regions(whole.get(), first, 0.001);
            const auto around = std::ranges::max_element(before, {}, areaOf);
            ASSERT_NE(around, before.end());
            const std::vector<UvRegion> regions = MO_uv_regions(around->get(), second, 0.001);
            ASSERT_EQ(regions.size(), 2u) << off << ' ' << aside;
            EXPECT_NEAR(std::min(areaOf(regions[0]), areaOf(regions[1])), pi / 4, 1e-4);
        }
}

/// The hole begins there as well, and nothing says that both do so in quite the same place.
TEST(UvRegions, MayTouchAHoleFromWithoutAndAroundIt) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    for (const bool isAround : {false, true})
        for (const double off : {0., 1e-6, -1e-6})
            for (const double aside : {0., 1e-7, 1e-5}) {
                SCOPED_TRACE(testing::Message() << isAround << ' ' << off << ' ' << aside);
                // From without, the next circle touches the hole at u = 2.5. Around it, the circle
                // spans u from 1.5 to 3.5 and meets the hole at 3.5, which leaves pi * (1 - 0.25)
                // between the two.
                const Spline hole = circle(3 + off, 2, 0.5),
                             next = circle(isAround ? 2.5 : 2, 2 + aside, isAround ? 1 : 0.5);
                const zq_spline *const first[] = {hole.get()}, *const second[] = {next.get()};
                const std::vector<UvRegion> before = MO_uv_regions(whole.get(), first, 0.001);
                const auto around = std::ranges::max_element(before, {}, areaOf);
                ASSERT_NE(around, before.end());
                const std::vector<UvRegion> regions = MO_uv_regions(around->get(), second, 0.001);
                ASSERT_EQ(regions.size(), 2u);
                EXPECT_NEAR(std::min(areaOf(regions[0]), areaOf(regions[1])), pi * (isAround ? 0.75 : 0.25),
                            1e-3);
            }
}

TEST(UvRegions, StayWhereACurveCrossesOneSideNextToACornerAndTouchesTheOther) {
    const Surface plane = makePlane(7, 4);
    const Face face = makeRegion(plane.get(), {{1, 1}, {2, 1}, {2, 2}, {1, 2}});
    for (const double off : {1e-5, 5e-5, 1e-4})
        for (const double lean : {0., -1e-3}) {  // along the touched side
            const double bend = 0.3, from = -0.5, to = 1.2;
            Spline curve(zq_bld_bs_kn(2, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1));
            const std::array heights{from, (from + to) / 2, to};
            const std::array ways{from * from, from * to, to * to};
            // These are the control points of u = 1 + off + lean * h + bend * h * h at v = 1 + h.
            // For h the middle one is the mean of both ends, for h * h it is their product, which
            // makes the parabola exact.
            for (const int i : {0, 1, 2}) {
                curve->cv(i)[0] = 1 + off + lean * heights[i] + bend * ways[i];
                curve->cv(i)[1] = 1 + heights[i];
            }
            const zq_spline* const curves[] = {curve.get()};
            const std::vector<UvRegion> regions = MO_uv_regions(face.get(), curves, 0.001);
            ASSERT_EQ(regions.size(), 2u) << off << ' ' << lean;
            // The curve enters beside the corner (1, 1) at h = 0 and leaves at h = 1, so the
            // smaller region is the integral of bend * h * h, that is 0.1. What off and lean
            // change is at most 5e-4.
            EXPECT_NEAR(std::min(areaOf(regions[0]), areaOf(regions[1])), bend / 3, 1e-3);
        }
}

/// The sections of a ball by two boxes that end on one plane are fitted one by one.
TEST(UvRegions, HaveNoHairsBetweenCurvesThatWereFittedToOneLine) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    const Spline ring = circle(2, 2, 1);
    const zq_spline* const first[] = {ring.get()};
    const std::vector<UvRegion> cut = MO_uv_regions(whole.get(), first, 0.001);
    ASSERT_EQ(cut.size(), 2u);
    const UvRegion& disc = *std::ranges::min_element(cut, {}, areaOf);
    for (const double off : {-1e-4, 1e-4}) {
        const Spline fitted = circle(2, 2, 1 + off);
        // Runs from the start to the middle of the circle, which is where the chord begins, so the
        // merge below closes it into the outline of a half disc.
        Spline half(zq_bs_trim(fitted->start(), std::midpoint(fitted->start(), fitted->end()), fitted.get()));
        const Spline chord = line(1 - off, 2, 3 + off, 2);
        ASSERT_EQ(zq_bs_tmerge(half.get(), chord.get()), 0);
        const auto areHalves = [](const std::vector<UvRegion>& regions) {
            return std::ranges::count_if(regions, [](const UvRegion& region) {
                       return std::abs(areaOf(region) - pi / 2) < 1e-3;
                   }) == 2;
        };
        const zq_spline *const together[] = {ring.get(), half.get()}, *const alone[] = {half.get()};
        const std::vector<UvRegion> all = MO_uv_regions(whole.get(), together, 0.001),
                                    halves = MO_uv_regions(disc.get(), alone, 0.001);
        // Two halves and the sheet around them. The arcs lie 1e-4 apart, less than the gap of
        // 0.001, and the hair between them must not count as a fourth region.
        EXPECT_EQ(all.size(), 3u) << off;
        EXPECT_EQ(halves.size(), 2u) << off;
        EXPECT_TRUE(areHalves(all) && areHalves(halves)) << off;
    }
}

TEST(UvRegions, NothingIsLostWhateverCrosses) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    std::mt19937 random(7);
    std::uniform_real_distribution<double> place(-0.5, 4.5), radius(0.1, 2);
    std::uniform_int_distribution<int> tenth(0, 8), kind(0, 3);
    for (int round = 0; round < 150; ++round) {
        SCOPED_TRACE(round);
        std::vector<Spline> made;
        std::vector<const zq_spline*> curves;
        for (int i = 0; i < 8; ++i) {
            switch (kind(random)) {
                case 0:
                    made.push_back(circle(place(random), place(random), radius(random)));
                    break;
                case 1:
                    made.push_back(line(place(random), place(random), place(random), place(random)));
                    break;
                case 2:  // many of these touch, or lie on each other
                    made.push_back(
                        circle(0.5 * tenth(random), 0.5 * tenth(random), 0.5 + 0.5 * (tenth(random) % 3)));
                    break;
                default: {
                    const double from[] = {0.5 * tenth(random), 0.5 * tenth(random)},
                                 to[] = {0.5 * tenth(random), 0.5 * tenth(random)};
                    // Such a line would have no length. Going on with the loop also skips the push
                    // below, which would otherwise hand in the curve before it again, or find no
                    // curve at all.
                    if (from[0] == to[0] && from[1] == to[1]) continue;
                    made.push_back(line(from[0], from[1], to[0], to[1]));
                }
            }
            curves.push_back(made.back().get());
        }
        double all = 0;
        std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 1e-6);
        for (const UvRegion& region : regions) {
            const double area = areaOf(region);
            EXPECT_GT(area, 0);
            all += area;
        }
        // Lost pieces would make the sum fall short of 16 and pieces counted twice would make it
        // exceed that, so the regions themselves needn't be known.
        EXPECT_NEAR(all, 16, 1e-4);
        EXPECT_NEAR(areaOf(MO_join_uv_regions(std::move(regions))), 16, 1e-4);
    }
}

/// They leave both sides with their curvature, and touch them all along their first bit.
TEST(UvRegions, SoftCornersAreCutOff) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    for (int i = 1; i <= 200; ++i) {
        SCOPED_TRACE(i);
        const double a = 0.01 * i, b = 0.01 * (7 * i % 200 + 1), x = i % 4 < 2 ? 4 : 0, y = i % 2 ? 4 : 0;
        const double toX = x > 0 ? -a : a, toY = y > 0 ? -b : b;
        Spline corner(zq_bld_bs_kn(2, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
        constexpr double kShares[] = {1, 0.7, 0.4, 0, 0, 0};
        // The first three control points lie on one side and the last three on the other. With
        // degree 5 the curve therefore starts and ends without curvature along the sides, and near
        // its ends is hard to tell from them.
        for (int k = 0; k < 6; ++k)
            corner->cv(k)[0] = x + toX * kShares[k], corner->cv(k)[1] = y + toY * kShares[5 - k];
        const zq_spline* const curves[] = {corner.get()};
        EXPECT_EQ(MO_uv_regions(whole.get(), curves, 1e-4).size(), 2u);
    }
}

/// A wall that a fillet's end cuts a narrow strip off, or that a projected line runs along.
TEST(UvRegions, StripsBesideASideCountByTheirWidthInSpace) {
    for (const double length : {100., 1000., 4000.}) {
        constexpr double kHeight = 50, kLong = 0.6;
        const Surface wall(zq_bld_srf_Bez(3, 1, 1, 0));
        for (const int i : {0, 1})
            for (const int j : {0, 1}) {
                const double corner[] = {i * length, j * kHeight, 0};
                std::ranges::copy(corner, wall->cv(i, j));
            }
        const Face whole(zq_face_srf(wall.get()));
        const auto regionsBeside = [&](double width) {
            // Cuts a triangle off the corner, 0.6 long on the side and as wide as asked at its
            // end. At length 4000 a width of 0.015 is only 3.75e-6 in u, so a limit in parameters
            // would treat the three walls differently.
            const Spline cut = line(0, 1 - kLong / kHeight, width / length, 1);
            const zq_spline* const curves[] = {cut.get()};
            return MO_uv_regions(whole.get(), curves, 0.1).size();
        };
        // Both widths are below the gap of 0.1, so the gap alone can't be the measure: 0.015 still
        // makes a region, 0.0005 doesn't.
        EXPECT_EQ(regionsBeside(0.015), 2u) << length;
        EXPECT_EQ(regionsBeside(0.0005), 1u) << length;
    }
}

TEST(UvRegions, RunOnAcrossSeams) {
    const Surface sphere = makeSphere(2);  // u from 0 to 4, v from 0 to 2
    const Face whole(zq_face_srf(sphere.get()));
    // Half of the circle lies beyond u = 4 and shows at u from 0 to 0.5. With the equator it makes
    // four regions: two half discs of pi / 8, each in two faces because of the seam, and two
    // halves of the sphere that lack one each.
    const Spline atSeam = circle(4, 1, 0.5), equator = line(0, 1, 4, 1);
    const zq_spline* curves[] = {atSeam.get(), equator.get()};

    std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.01);
    ASSERT_EQ(regions.size(), 4);
    for (const UvRegion& region : regions) {
        const bool isHalfDisc = areaOf(region) < 1;
        EXPECT_NEAR(areaOf(region), isHalfDisc ? pi / 8 : 4 - pi / 8, 1e-4);
        EXPECT_EQ(zq_ring_length(region.get()), isHalfDisc ? 2 : 1);
    }
    // What is left without the half discs' cut is the whole.
    const ZqOwnedFaces joined = MO_join_uv_regions(std::move(regions));
    EXPECT_NEAR(areaOf(joined), 8, 1e-4);
    EXPECT_EQ(zq_ring_length(joined.get()), 1);

    // Two that come to the seam from both sides may miss each other by the gap.
    for (const double apart : {0., 0.002, -0.002, 0.1}) {
        const Spline east = line(0, 1, 2, 1), west = line(2, 1, 4, 1 + apart);
        const zq_spline* const halves[] = {east.get(), west.get()};
        EXPECT_EQ(MO_uv_regions(whole.get(), halves, 0.01).size(), apart < 0.1 ? 2 : 1) << apart;
    }
}

TEST(UvRegions, RingsMayBeginAHairBesideTheSeam) {
    const Surface sphere = makeSphere(2);  // u from 0 to 4, v from 0 to 2
    const Face whole(zq_face_srf(sphere.get()));
    for (const double beside : {0., 2e-8, -2e-8, 9e-8, -9e-8, 1e-6, 1e-4})
        for (const double apart : {0., 8e-9, -8e-8}) {
            // Goes once round, so a start beside 0 puts the end about as far beside 4, and what
            // lies beyond the domain belongs on the other side of the seam. The part below v = 0.5
            // is 4 * 0.5 = 2.
            const Spline ring = line(beside, 0.5, 4 + beside + apart, 0.5);
            const zq_spline* const curves[] = {ring.get()};
            const std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.001);
            ASSERT_EQ(regions.size(), 2u) << beside << ' ' << apart;
            EXPECT_NEAR(std::min(areaOf(regions[0]), areaOf(regions[1])), 2, 1e-6) << beside << ' ' << apart;
        }
}

/// A triangle over the seam, in the pieces that a projection draws. One of them is shorter than the gap.
TEST(UvRegions, CornersMayLieBesideASeam) {
    const Surface sphere = makeSphere(2);  // u from 0 to 4, v from 0 to 2
    const Face whole(zq_face_srf(sphere.get()));
    for (const double beside : {1e-3, 2e-3, 4e-3}) {
        // The v at which the side from (-0.8, 1.5) to (beside, 0.5) crosses the seam. For 4e-3 it
        // is about 0.505, so the last piece is only some 0.0064 long.
        const double low = std::lerp(0.5, 1.5, beside / (beside + 0.8));
        const Spline sides[] = {line(beside, 0.5, 0.8, 1.5), line(0.8, 1.5, 0, 1.5), line(4, 1.5, 3.2, 1.5),
                                line(3.2, 1.5, 4, low), line(0, low, beside, 0.5)};
        std::vector<const zq_spline*> curves;
        for (const Spline& side : sides) curves.push_back(side.get());
        const std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.01);
        ASSERT_EQ(regions.size(), 2u) << beside;
        for (const UvRegion& region : regions)
            zq_for_ring_edges(region.get(), [&](zq_tedge* edge) {
                // On sides 1 and 3 an edge must have a twin, or the triangle would be left open at
                // the seam; elsewhere it may go without.
                const int side = zq_te_on_srf_e(edge);
                EXPECT_TRUE(edge->twin || (side != 1 && side != 3)) << beside;
            });
    }
}

/// Each of them was fitted for itself. They bound the half of a ring's tube that lies above its middle, on one side.
TEST(UvRegions, LinesMayEndAHairApartOnASeam) {
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
    const Surface ring(zq_srf_tor(middle, up, 15, 5));  // both parameters go round
    const Face whole(zq_face_srf(ring.get()));
    for (const double apart : {0., 1.4e-7, 3e-6, -1.4e-7, -3e-6}) {
        // Together they bound v from 0 to pi across the seam in u. That strip is 2 * pi - 4 long
        // at v = 0, from 5 round to 1, and 2 * pi - 2 at v = pi, from 4 round to 2. The mean, 2 *
        // pi - 3, gives the area below.
        const Spline sides[] = {
            line(1 + apart, 0, 2 + apart, pi), line(4, pi, 5, 0),  line(1, 0, 0, 0),
            line(2 * pi, 0, 5 + apart, 0),     line(0, pi, 2, pi), line(4 - apart, pi, 2 * pi, pi)};
        std::vector<const zq_spline*> curves;
        for (const Spline& side : sides) curves.push_back(side.get());
        const std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.01);
        ASSERT_EQ(regions.size(), 2u) << apart;
        EXPECT_NEAR(std::min(areaOf(regions[0]), areaOf(regions[1])), pi * (2 * pi - 3), 1e-3) << apart;
    }
}

TEST(BoundedFaces, HolesMayOverlapOnASeam) {
    const Surface sphere = makeSphere(2);
    const auto rectangle = [](double u0, double v0, double u1, double v1) {
        return zq_crv_bs(polygon({{u0, v0}, {u1, v0}, {u1, v1}, {u0, v1}, {u0, v0}}).release());
    };
    std::vector<zq_curve*> boundaries = {rectangle(3, 0.25, 5, 1.75), rectangle(3.5, 0.5, 4.25, 1),
                                         rectangle(3.75, 0.75, 4.5, 1.25)};
    const ZqOwnedFaces faces(facesWithin(sphere.get(), boundaries, 1e-6));
    ASSERT_TRUE(faces);
    EXPECT_EQ(zq_ring_length(faces.get()), 2);
    // The holes take 0.375 each and share 0.125, so 0.625 goes off the 3 of the large rectangle.
    // Straight edges lose nothing to the chords, which allows 1e-9.
    EXPECT_NEAR(areaOf(faces), 3 - 0.625, 1e-9);
}

TEST(UvRegions, ManyHolesAreCutAtOnce) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    constexpr int kSide = 40;
    std::vector<Spline> holes;
    std::vector<const zq_spline*> curves;
    for (int i = 0; i < kSide * kSide; ++i) {
        // The circles stand 0.04 apart and 0.02 from the sides, well beyond the gap, so none may
        // join another and the sheet keeps one boundary for each.
        holes.push_back(circle(0.1 * (i % kSide) + 0.05, 0.1 * (i / kSide) + 0.05, 0.03));
        curves.push_back(holes.back().get());
    }
    const std::vector<UvRegion> regions = MO_uv_regions(whole.get(), curves, 0.001);
    ASSERT_EQ(regions.size(), kSide * kSide + 1);
    const auto sheet = std::ranges::max_element(regions, {}, areaOf);
    EXPECT_EQ(zq_ring_length((*sheet)->outer), kSide * kSide + 1);
}

TEST(UvRegions, TellWhichCurvesRunAlongEachOther) {
    const Surface plane = makePlane(7, 4);
    const Face whole(zq_face_srf(plane.get()));
    const auto isAt = [](const zq_spline& curve, double t, double u, double v) {
        double at[4] = {};
        zq_eval_bs_0(t, &curve, at);
        return std::hypot(at[0] - u, at[1] - v) < 1e-6;
    };
    const Spline window = polygon({{1, 1}, {2, 1}, {2, 3}, {1, 3}, {1, 1}});
    for (const bool isTurned : {false, true}) {
        // The shared bit is u = 2 from v = 2 to 3, which the window runs up. The second outline
        // runs down it, or up when turned.
        const Spline beside = isTurned ? polygon({{2, 2}, {2, 4}, {3, 4}, {3, 2}, {2, 2}})
                                       : polygon({{2, 2}, {3, 2}, {3, 4}, {2, 4}, {2, 2}});
        const zq_spline* const curves[] = {window.get(), beside.get()};
        std::vector<UvOverlap> overlaps;
        EXPECT_EQ(MO_uv_regions(whole.get(), curves, 0.001, &overlaps).size(), 3u);
        ASSERT_EQ(overlaps.size(), 1u);
        const auto& [first, second, firstAt, secondAt, runOpposite] = overlaps[0];
        // Curves are numbered from 1 here, in the order they were given.
        EXPECT_EQ(std::pair(first, second), std::pair(1, 2));
        EXPECT_EQ(runOpposite, !isTurned);
        for (const int end : {0, 1}) {
            EXPECT_TRUE(isAt(*window, firstAt[end], 2, 2 + end));
            // Each pair of parameters follows its own curve, so where the two run opposite, the
            // second's first entry belongs to the upper end, v = 3.
            EXPECT_TRUE(isAt(*beside, secondAt[runOpposite != (end == 1)], 2, 2 + end));
        }
    }
}
