// Rows of curves as designers draw them, and the surfaces through them: judged by area or volume, by how far they are from their curves,
// and by their edges.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/seams.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/reading/pinches.h"
#include "shapes/rebuild/unweighted.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/skin.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::circle, shapes_test::polyline;
using Spline = ZqOwned<zq_spline>;

namespace {

constexpr double kPi = std::numbers::pi;

// Runs counterclockwise seen from above and repeats its first corner to close, so it begins and
// ends in a corner. Three corners are left inside its range, which is why skins over two such
// squares are expected to show three edges and not four. Each side is 2 * half long: square(10, 0)
// measures 80 around.
zq_spline* square(double half, double z) {
    return polyline(
        {{half, -half, z}, {half, half, z}, {-half, half, z}, {-half, -half, z}, {half, -half, z}});
}

// The start point sets the radius as well as the place where the ring begins: centre {0, 0, 10}
// with start {4, 0, 10} gives radius 4, beginning on the x axis. Both points need the same z, as
// the circle lies across the z axis.
zq_spline* ringFrom(const Point& centre, const Point& start) {
    const double up[] = {0, 0, 1};
    return zq_bs_carc_ang(centre.data(), up, distance(centre, start), start.data(), 0, 2 * kPi);
}

// Width and depth are half axes, so oval(48, 28, 30) measures 96 by 56. It is fitted as a periodic
// curve and returned that way; a test that wants it with plain ends has to convert it first.
zq_spline* oval(double width, double depth, double z) {
    nurbs::FittedFunction f;
    f.periodic = true;
    // The lambda writes three coordinates and, through the comma operator, returns true to tell
    // the fit that the value is good.
    f.value = [=](double t, double* out) {
        const Point at(width * std::cos(2 * kPi * t), depth * std::sin(2 * kPi * t), z);
        return std::copy_n(at.data(), 3, out), true;
    };
    return nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-5)), true);
}

/// Where it begins it turns by less than anybody sees.
zq_spline* fittedRing(double radius, double start, double z) {
    // The periodic flag stays unset here, unlike in oval(), so the fit treats both ends as those
    // of an open curve, and their directions agree only as well as the fit does. The start angle
    // is in radians: 1 begins the ring about 57 degrees further round.
    nurbs::FittedFunction f;
    f.value = [=](double t, double* out) {
        const double angle = start + 2 * kPi * t;
        const Point at(radius * std::cos(angle), radius * std::sin(angle), z);
        return std::copy_n(at.data(), 3, out), true;
    };
    return nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-4)));
}

// One row of curves and what its skin must be like. The pointers own nothing; whoever takes a case
// must wrap each section in a Spline. The table fills the fields by position, so a new field in
// the middle would shift the values of all rows that go beyond the area.
struct Case {
    const char* name;
    std::vector<zq_spline*> sections;
    SkinOptions options;
    double area;        ///< -1: nobody knows
    size_t edges = 0;   ///< along the row
    size_t across = 0;  ///< where a section lies
    // Allowed error as a part of the area, not an absolute one: with 1e-3 an area of 400 may be
    // off by 0.4.
    double share = 1e-3;
    bool isExact = true;  ///< it passes the sections themselves, not what they were made into
};

// Each call draws all curves afresh, so the result must be taken over once and its sections freed
// by the caller.
std::vector<Case> cases() {
    // Circles of radius 10 whose centres lie on a circle of radius 50 in the ground plane, each
    // facing along that circle. Their skin is a piece of a torus, with an area of the ring's
    // length times the way of its centre: five rings at steps of pi / 8 span a quarter turn, so 2
    // * pi * 10 times 50 * pi / 2.
    const auto rings = [](int count, double turn) {
        std::vector<zq_spline*> all;
        for (int i = 0; i < count; ++i) {
            const double angle = turn * i;
            all.push_back(circle({50 * std::cos(angle), 50 * std::sin(angle), 0}, 10,
                                 {-std::sin(angle), std::cos(angle), 0}));
        }
        return all;
    };
    std::vector<zq_spline*> hull, vase, gutter;
    // Each section is a half circle of radius 14 that hangs between 63 and 91 from the axis, with
    // its centre at 77. Eight of them at steps of 0.55 radians span 7 * 0.55 = 3.85 radians, so
    // the area is the arc length pi * 14 times the way 77 * 3.85.
    for (int i = 0; i < 8; ++i) {
        const Vector out(std::cos(0.55 * i), std::sin(0.55 * i), 0);
        gutter.push_back(arc(Point() + out * 63, Point() + out * 77 - Vector(0, 0, 14), Point() + out * 91));
    }
    // The shifts by 10 and 20 keep both sines above zero from x = 0 to x = 80, so the first and
    // last frames are still real arcs with three distinct points and do not shrink to a line or a
    // point.
    for (const double x : {0., 20., 40., 60., 80.}) {
        const double beam = 12 * std::sin(kPi * (x + 10) / 110), draft = 8 * std::sin(kPi * (x + 20) / 130);
        hull.push_back(arc({x, -beam, 0}, {x, 0, -draft}, {x, beam, 0}));
    }
    // The radii go 10, 13.8, 12.4, 7.7 and 6.2, so the wall swells and narrows again, and no ring
    // comes near a point.
    for (const double z : {0., 10., 20., 30., 40.})
        vase.push_back(circle({0, 0, z}, 10 + 4 * std::sin(z / 8), {0, 0, 1}));
    // Areas come from plain geometry where there is some. The lampshade is a cone's frustum: pi *
    // (20 + 12) times its slant, which is 17 because the radius changes by 8 over a height of 15.
    // The roof has two slopes, each 40 by sqrt(10 * 10 + 10 * 10), and its ridge is the one edge
    // across the row. Closed outlines count one edge less than they have corners, as one corner
    // lies where the ring begins.
    return {
        {"lampshade",
         {circle({0, 0, 0}, 20, {0, 0, 1}), circle({0, 0, 15}, 12, {0, 0, 1})},
         {},
         kPi * 32 * 17},
        {"lampshade from rings that run against each other",
         {circle({0, 0, 0}, 20, {0, 0, 1}), circle({0, 0, 15}, 12, {0, 0, -1})},
         {},
         kPi * 32 * 17},
        {"lampshade from fitted rings that begin elsewhere",
         {fittedRing(20, 0, 0), fittedRing(12, 1, 15)},
         {},
         kPi * 32 * 17},
        {"plank", {polyline({{0, 0, 0}, {40, 0, 0}}), polyline({{0, 10, 0}, {40, 10, 0}})}, {}, 400},
        {"plank from three lines",
         {polyline({{0, 0, 0}, {40, 0, 0}}), polyline({{0, 3, 0}, {40, 3, 0}}),
          polyline({{0, 10, 0}, {40, 10, 0}})},
         {},
         400},
        {"nose from a point to rings that begin on other sides",
         {polyline({{0, 0, 0}, {0, 0, 0}}), ringFrom({0, 0, 10}, {4, 0, 10}),
          ringFrom({0, 0, 20}, {-5, 0, 20})},
         {},
         -1},
        {"bottle from a point over round squares to a round neck",
         {polyline({{0, 0, -5}, {0, 0, -5}}), shapes_test::roundSquare(20, 5, 0),
          shapes_test::roundSquare(22, 8, 60), ringFrom({0, 0, 90}, {0, -8, 90})},
         {},
         -1,
         0,
         0,
         1e-3,
         false},
        {"sleeve whose outlines begin at other corners",
         {square(10, 0),
          polyline({{-10, 10, 30}, {-10, -10, 30}, {10, -10, 30}, {10, 10, 30}, {-10, 10, 30}})},
         {},
         4 * 20 * 30,
         3},
        {"box without ends", {square(10, 0), square(10, 30)}, {}, 4 * 20 * 30, 3},
        {"from a square to a round end",
         {square(10, 0), circle({0, 0, 30}, 10, {0, 0, 1})},
         {.followsLength = true},
         -1,
         3,
         0,
         1e-3,
         false},
        {"roof with a ridge",
         {polyline({{0, 0, 0}, {40, 0, 0}}), polyline({{0, 10, 10}, {40, 10, 10}}),
          polyline({{0, 20, 0}, {40, 20, 0}})},
         {.isLinear = true},
         2 * 40 * std::sqrt(200),
         0,
         1},
        {"wall from a straight sill to a line that bends at its end",
         {polyline({{0, 0, 0}, {100, 10, 0}}),
          shapes_test::joined({polyline({{0, 0, 20}, {70, 0, 20}}),
                               shapes_test::bezier({{70, 0, 20}, {85, 0, 20}, {100, 30, 20}})})},
         {.isLinear = true},
         -1,
         0,
         0,
         1e-3,
         false},
        {"gutter from sharp corners to round ones",
         {polyline({{0, 0, 0}, {-15, 20, 0}, {55, 20, 0}, {40, 0, 0}}),
          shapes_test::rounded({{0, 0, 30}, {0, 25, 30}, {45, 25, 30}, {45, 0, 30}}, 8)},
         {},
         -1,
         2,
         0,
         1e-3,
         false},
        {"duct from a rounded outline to one with an arched side and two corners",
         {shapes_test::roundSquare(20, 5, 0),
          shapes_test::joined({arc({0, -20, 50}, {20, 0, 50}, {0, 20, 50}),
                               polyline({{0, 20, 50}, {-20, 20, 50}, {-20, -20, 50}, {0, -20, 50}})})},
         {},
         -1,
         1,  // and one where it begins
         0,
         1e-3,
         false},
        {"hull", hull, {}, -1, 0, 0, 1e-3, false},
        {"vase", vase, {}, -1},
        {"bent pipe", rings(5, kPi / 8), {}, 2 * kPi * 10 * 50 * kPi / 2, 0, 0, 2e-3},
        {"gutter round a tower, by length",
         gutter,
         {.followsLength = true},
         kPi * 14 * 77 * 7 * 0.55,
         0,
         0,
         1e-3,
         false},
        {"arch of three rings across the axes, two drawn on the ground",
         {circle({-50, 0, 0}, 5, {0, 0, 1}), circle({0, 0, 50}, 5, {1, 0, 0}),
          circle({50, 0, 0}, 5, {0, 0, 1})},
         {},
         2 * kPi * 5 * kPi * 50,
         0,
         0,
         0.15},  // three rings tell little of an arch; twisted it would be half as large
        {"tyre", rings(8, kPi / 4), {.isClosed = true}, 2 * kPi * 10 * 2 * kPi * 50, 0, 0, 2e-3},
    };
}

/// An outline with an inner corner, which lies near its middle: whichever way each runs, and wherever it begins, the sleeve is the same.
TEST(SkinnedDrawings, MayBeginAtAnyCornerOrBetween) {
    // An L of six corners, the inner one at (4, 4) times size. The curve is marked as closed
    // before its seam moves, as is done wherever these tests move one. Start is a share of the
    // parameter range, so most values land between corners. Reversing comes last, so that the
    // share counts in the direction drawn.
    const auto outline = [](double z, double size, double start, bool isTurned) {
        zq_spline* s = polyline({{0, 0, z},
                                 {10 * size, 0, z},
                                 {10 * size, 4 * size, z},
                                 {4 * size, 4 * size, z},
                                 {4 * size, 10 * size, z},
                                 {0, 10 * size, z},
                                 {0, 0, z}});
        zq_set_form_bs_value(s, ZQ_FORM_CLOSED);
        MO_bs_move_seam(s, std::lerp(s->start(), s->end(), start));
        if (isTurned) zq_bs_dir_rev(s);
        return s;
    };
    // Zero means not measured yet: the first start sets the area that the others are compared
    // with. No true value is needed, since the test asks only that the start makes no difference.
    double area = 0;
    for (const double start : {0., 0.25, 1 / 3., 0.5, 0.9}) {
        // The middle ring is reversed for the starts 1/3, 0.5 and 0.9 but not for 0 and 0.25,
        // while the last one is reversed throughout. So the first two rings meet running alike as
        // well as against each other.
        zq_spline* const sections[] = {outline(0, 1, start, false), outline(10, 1.2, 0.5, start > 0.3),
                                       outline(20, 1, 0.7, true)};
        const Spline owned[] = {Spline(sections[0]), Spline(sections[1]), Spline(sections[2])};
        // Has to come before the skin, which is built from the curves as this leaves them. The
        // array holds constant pointers, so the curves are changed in place and those in owned
        // remain the right ones to free.
        MC_turn_alike(sections);
        const auto made = MO_skin_surface(sections, {});
        ASSERT_TRUE(made);
        // Five of the six corners show as creases. The sixth has to lie where the aligned rings
        // begin, at the border of the surface, even for outlines that were drawn to begin between
        // corners.
        EXPECT_EQ(MS_creases(*made, false, 1e-3).size(), 5u) << start;
        if (area == 0) area = zq_area_srf(made.get(), 1e-4);
        EXPECT_NEAR(zq_area_srf(made.get(), 1e-4), area, 1e-3) << start;
    }
}

/// Wherever outlines begin, and whichever way a square stands on another one, their mirror images make the same duct.
TEST(SkinnedDrawings, SymmetricOutlinesMakeSymmetricDucts) {
    // A square standing on its corner, beginning in the corner on the x axis. Between it and
    // square() no corner lies above another: each is 45 degrees from the nearest two, so there are
    // two equally good ways to pair them.
    const auto diamond = [](double half, double z) {
        return polyline({{half, 0, z}, {0, half, z}, {-half, 0, z}, {0, -half, z}, {half, 0, z}});
    };
    // The same square as square() draws, but it begins halfway up its right side. That start is a
    // sixth point on a straight stretch and no corner.
    const auto squareFromSide = [](double half, double z) {
        return polyline({{half, 0, z},
                         {half, half, z},
                         {-half, half, z},
                         {-half, -half, z},
                         {half, -half, z},
                         {half, 0, z}});
    };
    // It begins in the middle of a round corner, so that this one is drawn in two pieces.
    const auto fromRoundCorner = [](double half, double corner, double z) {
        // All points of a corner arc are measured from its centre at (in, in). Bow is the point at
        // 45 degrees, where the outline begins; near and far give the middle of each half arc,
        // 22.5 degrees from its end. For half 20 and corner 8: in = 12, bow = 17.66, near = 15.06,
        // far = 19.39.
        const double in = half - corner, bow = in + corner * std::sqrt(0.5),
                     near = in + corner * std::sin(kPi / 8), far = in + corner * std::cos(kPi / 8);
        return shapes_test::joined(
            {arc({bow, bow, z}, {near, far, z}, {in, half, z}), polyline({{in, half, z}, {-in, half, z}}),
             arc({-in, half, z}, {-bow, bow, z}, {-half, in, z}), polyline({{-half, in, z}, {-half, -in, z}}),
             arc({-half, -in, z}, {-bow, -bow, z}, {-in, -half, z}),
             polyline({{-in, -half, z}, {in, -half, z}}), arc({in, -half, z}, {bow, -bow, z}, {half, -in, z}),
             polyline({{half, -in, z}, {half, in, z}}), arc({half, in, z}, {far, near, z}, {bow, bow, z})});
    };
    const struct {
        const char* name;
        std::vector<zq_spline*> sections;
    } cases[] = {
        {"a round corner in two pieces",
         {fromRoundCorner(20, 8, 0), square(10, 30), shapes_test::roundSquare(20, 8, 60)}},
        {"a square on its corner", {square(20, 0), diamond(12, 30)}},
        {"two of them", {square(20, 0), diamond(16, 30), diamond(12, 60)}},
        {"both begin between their corners", {squareFromSide(20, 0), squareFromSide(12, 30)}},
    };
    for (const auto& [name, sections] : cases) {
        // Takes over the raw curves of this case before anything can leave the test, so they are
        // freed even when an assertion fails.
        const std::vector<Spline> owned(sections.begin(), sections.end());
        MC_turn_alike(sections);
        const auto made = MO_skin_surface(sections, {});
        ASSERT_TRUE(made) << name;
        // The search works on the surface it is given, so that has to outlive it. It is built once
        // and asked for all 123 points of the grid.
        const nurbs::SurfaceSearch search(made.get());
        for (int i = 0; i <= 40; ++i)
            for (const double v : {0.2, 0.5, 0.8}) {
                double place[4];
                zq_eval2_0(std::lerp(made->u.start(), made->u.end(), i / 40.), v, made.get(), place);
                // Mirrors the point in x and then looks for it on the same surface. The distance
                // is zero if the duct is its own mirror image, however its parameters are spread,
                // so nothing is asked of matching u values.
                place[0] = -place[0];
                nurbs::SurfacePoint nearest;
                ASSERT_TRUE(search.closest(place, nearest)) << name;
                EXPECT_LT(nearest.distance, 2e-3) << name << ' ' << i << ' ' << v;
            }
    }
}

/// In how many pieces a side was drawn, nobody sees in the surface.
TEST(SkinnedDrawings, PairCornersHoweverTheirSidesAreDrawn) {
    using Cuts = std::vector<double>;
    const std::vector<Point> outlines[] = {
        {{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}},
        {{0, 0, 0}, {3, 0, 0}, {3, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}}};
    // Draws the outline scaled by size at height z, beginning at corner number begin. Side counts
    // in the outline itself and not from the beginning: for the square with begin 1 and side 2,
    // the cuts come into the second side drawn, from (1, 1) to (-1, 1), and a cut of 0.5 adds the
    // point (0, size). Added points lie on the straight side, so the shape stays the same.
    const auto ring = [](const std::vector<Point>& outline, double size, double z, size_t begin, size_t side,
                         const Cuts& cuts) {
        std::vector<Point> points;
        const size_t count = outline.size();
        for (size_t i = 0; i < count; ++i) {
            const Point a = outline[(begin + i) % count], b = outline[(begin + i + 1) % count];
            const Vector way = b - a;
            points.emplace_back(size * a.x(), size * a.y(), z);
            // The conditional yields a temporary copy, which the range loop keeps alive until it
            // ends.
            for (const double cut : (begin + i) % count == side ? cuts : Cuts())
                points.emplace_back(size * (a.x() + cut * way.x()), size * (a.y() + cut * way.y()), z);
        }
        points.push_back(points[0]);
        return Spline(polyline(points));
    };
    const Cuts kWhole, kHalves{0.5}, kMany{0.1, 0.2, 0.3, 0.7};
    for (const std::vector<Point>& outline : outlines)
        for (const size_t count : {2, 3, 4}) {
            // Starts anew for each outline and number of rings. The uncut rings come first in the
            // loop below, so theirs is the area that the cut ones must repeat.
            double area = 0;
            for (const Cuts& cuts : {kWhole, kHalves, kMany}) {
                // Sections keeps the addresses of the curves, not of the Spline objects, so they
                // stay valid when this vector grows. Without cuts each ring begins at corner 0;
                // with cuts, ring i begins at corner i, and the second and fourth are the ones
                // handed the cuts. Sizes go 50, 40, 30, 50 at steps of 50 in height.
                std::vector<Spline> owned;
                std::vector<zq_spline*> sections;
                for (const size_t i : {0, 1, 2, 3})
                    if (i < count)
                        sections.push_back(
                            owned
                                .emplace_back(ring(outline, 50 - 10. * double(i % 3), 50. * double(i),
                                                   cuts.empty() ? 0 : i, i + 1, i % 2 ? cuts : kWhole))
                                .get());
                MC_turn_alike(sections);
                const auto skin = MO_skin_surface({sections.begin(), sections.end()}, {});
                ASSERT_TRUE(skin);
                // Three for the square and five for the L. A crease at a cut would raise the
                // number, and corners paired wrongly would change the area below.
                EXPECT_EQ(MS_creases(*skin, false, 1e-3).size(), outline.size() - 1) << count << " rings";
                if (area == 0) area = zq_area_srf(skin.get(), 1e-4);
                EXPECT_NEAR(zq_area_srf(skin.get(), 1e-4), area, 1e-5 * area) << count << " rings";
            }
        }
}

/// Also where others have none.
TEST(SkinnedDrawings, LeadEvenlyFromSharpRingsToRoundOnes) {
    double area = 0;
    // A cut of 0 stands for the plain square. The others put a point on its right side without
    // bending it: 25 splits the side into 75 and 25, -40 into 10 and 90. As the shape is the same,
    // the three areas must agree to a millionth.
    for (const double cut : {0., 25., -40.}) {
        const Spline owned[] = {Spline(cut == 0 ? square(50, 0)
                                                : polyline({{50, -50, 0},
                                                            {50, cut, 0},
                                                            {50, 50, 0},
                                                            {-50, 50, 0},
                                                            {-50, -50, 0},
                                                            {50, -50, 0}})),
                                Spline(circle({0, 0, 50}, 40, {0, 0, 1})),
                                Spline(circle({0, 0, 100}, 30, {0, 0, 1}))};
        zq_spline* const sections[] = {owned[0].get(), owned[1].get(), owned[2].get()};
        MC_turn_alike(sections);
        const auto skin = MO_skin_surface(sections, {});
        ASSERT_TRUE(skin);
        if (area == 0) area = zq_area_srf(skin.get(), 1e-4);
        EXPECT_NEAR(zq_area_srf(skin.get(), 1e-4), area, 1e-6 * area) << cut;
    }
}

/// Ducts between outlines with other corners, or none: all of these are their own image in y.
TEST(SkinnedDrawings, AreAsSymmetricAsTheirSections) {
    // Works like a running sum: the first piece becomes the whole, and each later one is merged
    // into it. The order of the two ifs matters, for the other way round the first piece would be
    // merged with itself.
    const auto joined = [](std::initializer_list<zq_spline*> pieces) {
        zq_spline* whole = nullptr;
        for (zq_spline* piece : pieces) {
            if (whole) zq_bs_merge(whole, &piece);
            if (!whole) whole = piece;
        }
        return whole;
    };
    // Functions and not curves, because each pair needs fresh ones: aligning changes them in
    // place. The outlines begin at corners, in the middle of a side, on an arc's end or on a
    // smooth ring, so corners have to find partners of quite different kinds.
    const struct {
        const char* name;
        std::function<zq_spline*(double)> draw;
    } outlines[] = {
        {"rectangle",
         [](double z) {
             return polyline({{30, -15, z}, {30, 15, z}, {-30, 15, z}, {-30, -15, z}, {30, -15, z}});
         }},
        {"square from the middle of a side",
         [](double z) {
             return polyline(
                 {{20, 0, z}, {20, 20, z}, {-20, 20, z}, {-20, -20, z}, {20, -20, z}, {20, 0, z}});
         }},
        {"triangle",
         [](double z) {
             return polyline({{30, 0, z}, {-15, 26, z}, {-15, -26, z}, {30, 0, z}});
         }},
        {"D",
         [&](double z) {
             return joined({arc({0, -25, z}, {25, 0, z}, {0, 25, z}), polyline({{0, 25, z}, {0, -25, z}})});
         }},
        {"arch",
         [&](double z) {
             return joined({polyline({{-20, -20, z}, {15, -20, z}}),
                            arc({15, -20, z}, {35, 0, z}, {15, 20, z}),
                            polyline({{15, 20, z}, {-20, 20, z}, {-20, -20, z}})});
         }},
        {"circle", [](double z) {
             return circle({0, 0, z}, 30, {0, 0, 1});
         }}};
    const auto& between = outlines[1];
    for (const size_t count : {2, 3})
        for (size_t pair = 0; pair < std::size(outlines) * std::size(outlines); ++pair) {
            const auto &low = outlines[pair / std::size(outlines)],
                       &high = outlines[pair % std::size(outlines)];
            SCOPED_TRACE(std::string(low.name) + " to " + high.name + ", sections: " + std::to_string(count));
            const Spline owned[] = {Spline(low.draw(0)), Spline(high.draw(50)), Spline(between.draw(25))};
            std::vector<zq_spline*> sections{owned[0].get(), owned[1].get()};
            // The square at height 25 goes between the two others, since the row must climb 0, 25,
            // 50. It is drawn and owned for two sections too, but then stays out of the row.
            if (count == 3) sections.insert(sections.begin() + 1, owned[2].get());
            const Spline rail(polyline({{0, 0, 0}, {0, 0, 50}}));
            SweepCurves curves{.rails = {rail.get()}};
            for (const zq_spline* section : sections) curves.profiles.push_back({section});
            // The sweep must run before the curves are turned alike: its profiles point to the
            // same curves, and here it is to deal with them as they were drawn. The skin below
            // gets them aligned.
            const Swept swept = MO_sweep(curves, {.fit = SweepFit::Turned});
            MC_turn_alike(sections);
            const auto skin = MO_skin_surface({sections.begin(), sections.end()}, {});
            for (const zq_surface* duct : {skin.get(), swept.surface.get()}) {
                ASSERT_TRUE(duct);
                const nurbs::SurfaceSearch search(duct);
                // The points climb the duct in a spiral: u goes round once in 20 steps while v
                // rises by 1/400 in each. Step 30 lies at half of u and 0.075 of v. That covers
                // 400 different heights without a full grid.
                for (int i = 0; i < 400; ++i) {
                    const Point at =
                        nurbs::pointAt(*duct, std::lerp(duct->u.start(), duct->u.end(), i % 20 / 20.),
                                       std::lerp(duct->v.start(), duct->v.end(), i / 400.));
                    nurbs::SurfacePoint nearest;
                    ASSERT_TRUE(search.closest(Point(at.x(), -at.y(), at.z()).data(), nearest));
                    ASSERT_LT(nearest.distance, 3e-3);
                }
            }
        }
}

/// A drop's only corner has nothing to go with in a circle. The circle's arcs leave no edges for that.
TEST(SkinnedDrawings, HaveNoEdgesBesideTheCornerWhereARingBegins) {
    const auto drop = [](double z) {
        // The arc has radius 30 about the origin, and the tip is 60 away. A tangent from there
        // touches at x = 30 * 30 / 60 = 15, so y = sqrt(900 - 225). As the lines touch the arc
        // without a bend, the tip is the only corner.
        const double x = 15, y = std::sqrt(675);  // where lines from the tip meet the arc
        return shapes_test::joined({polyline({{60, 0, z}, {x, y, z}}),
                                    arc({x, y, z}, {-30, 0, z}, {x, -y, z}),
                                    polyline({{x, -y, z}, {60, 0, z}})});
    };
    for (const bool isFirst : {true, false}) {
        // The conditional draws just the curve it chooses, so no other one is left without an
        // owner.
        const Spline owned[] = {Spline(isFirst ? drop(0) : circle({0, 0, 0}, 15, {0, 0, 1})),
                                Spline(circle({0, 0, 50}, 25, {0, 0, 1})),
                                Spline(isFirst ? circle({0, 0, 80}, 15, {0, 0, 1}) : drop(80))};
        zq_spline* const sections[] = {owned[0].get(), owned[1].get(), owned[2].get()};
        MC_turn_alike(sections);
        const auto skin = MO_skin_surface(sections, {});
        ASSERT_TRUE(skin);
        // The tip does make an edge, but it lies where the surface begins and ends in u, which is
        // not counted. Any crease found here would have spread from a joint of an arc.
        EXPECT_TRUE(MS_creases(*skin, false, 1e-3).empty()) << (isFirst ? "drop first" : "drop last");
    }
}

/// Where smooth rings begin, nobody sees it in the surface.
TEST(SkinnedDrawings, AreSmoothWhereTheirRingsBegin) {
    for (const double width : {10., 12., 15.})
        for (const bool isPeriodic : {false, true}) {
            const Spline owned[] = {Spline(ringFrom({0, 0, 0}, {10, 0, 0})), Spline(oval(width, 8, 10)),
                                    Spline(ringFrom({0, 0, 20}, {10, 0, 20}))};
            // The oval comes as a periodic curve. Half of the runs give it plain ends first, and
            // the skin has to close smoothly over either form.
            if (!isPeriodic) zq_bs_mek(owned[1].get(), 0);
            // These need no turning alike: all three begin on the positive x axis and run the same
            // way round.
            const zq_spline* const rings[] = {owned[0].get(), owned[1].get(), owned[2].get()};
            const ZqOwned<zq_surface> skin = MO_skin_surface(rings, {});
            ASSERT_TRUE(skin);
            for (int i = 0; i <= 20; ++i) {
                const double v = std::lerp(skin->v.start(), skin->v.end(), i / 20.);
                double place[2][4], normal[2][4];
                // Compares both borders of the surface at the same v. Places must coincide, and
                // the cross product of the normals must nearly vanish; for unit normals its length
                // is the sine of the angle between them, so 1e-3 is about 0.06 degrees.
                zq_eval2_0normal(skin->u.start(), v, skin.get(), place[0], normal[0]);
                zq_eval2_0normal(skin->u.end(), v, skin.get(), place[1], normal[1]);
                EXPECT_LT(distance(Point(place[0]), Point(place[1])), 1e-6);
                EXPECT_LT(cross(Vector(normal[0]), Vector(normal[1])).length(), 1e-3) << width << " " << v;
            }
        }
}

/// More knots, a higher degree or another start describe the same sections, so the skin is the same.
TEST(SkinnedDrawings, GoByShapesAlone) {
    // Four sections at heights 0, 25, 50 and 75 with sizes of about 40, 49.1, 32.4 and 37.2. The
    // uneven sizes make the skin curve along the row, where a different treatment of one section
    // would show.
    const auto up = [](auto section) {
        std::vector<Spline> all;
        for (const int i : {0, 1, 2, 3})
            all.emplace_back(section(40 * (1 + 0.25 * std::sin(2. * i)), 25. * i));
        return all;
    };
    // A quarter circle with open ends. Its start point lies at distance 1 from the axis and gives
    // only the direction, while size is the radius.
    const auto bulge = [](double size, double z) {
        const double place[] = {0, 0, z}, normal[] = {0, 0, 1}, start[] = {1, 0, z};
        return zq_bs_carc_ang(place, normal, size, start, 0, kPi / 2);
    };
    const auto addKnots = [](zq_spline* s) {
        for (const double share : {0.37, 0.61})
            zq_bs_add_kn_eps(std::lerp(s->start(), s->end(), share), 1, s, 1e-9);
    };
    const auto raise = [](zq_spline* s) { zq_set_deg_bs(s, s->degree + 1); };
    const auto beginElsewhere = [](zq_spline* s) {
        zq_set_form_bs_value(s, ZQ_FORM_CLOSED);
        MO_bs_move_seam(s, std::lerp(s->start(), s->end(), 0.3));
    };
    // Picks one circle by its height. The exact comparison relies on up() placing its second
    // section at 25; with another spacing no circle would match, and the test would compare two
    // equal skins.
    const auto beginOneElsewhere = [&](zq_spline* s) {
        if (nurbs::pointAt(*s, s->start())[2] == 25) beginElsewhere(s);
    };
    const auto rings = [&] {
        std::vector<Spline> all;
        all.emplace_back(circle({0, 0, 0}, 40, {0, 0, 1})), all.emplace_back(oval(48, 28, 30));
        zq_bs_mek(all[1].get(), 0);
        return all;
    };
    const auto squares = [] {
        std::vector<Spline> all;
        all.emplace_back(shapes_test::roundSquare(50, 25, 0)),
            all.emplace_back(shapes_test::roundSquare(40, 8, 25));
        return all;
    };
    const auto circles = [&] {
        return up([](double size, double z) { return circle({0, 0, z}, size, {0, 0, 1}); });
    };
    const auto bulges = [&] { return up(bulge); };
    // Draw makes new curves at each call, so the plain and the changed skin start from equal ones.
    // Describe must change how a curve is written and not its shape, or the comparison means
    // nothing.
    struct {
        const char* name;
        std::function<std::vector<Spline>()> draw;
        std::function<void(zq_spline*)> describe;
    } const table[] = {{"circles with more knots", circles, addKnots},
                       {"circles of a higher degree", circles, raise},
                       {"circles of which one begins elsewhere", circles, beginOneElsewhere},
                       {"arcs with more knots", bulges, addKnots},
                       {"arcs of a higher degree", bulges, raise},
                       {"a circle and an oval that begin elsewhere", rings, beginElsewhere},
                       {"squares with unlike round corners that begin elsewhere", squares, beginElsewhere}};
    for (const auto& [name, draw, describe] : table) {
        SCOPED_TRACE(name);
        // The plain skin is at index false and the changed one at true. Both outlive the curves
        // they were made from, which are freed at the end of each round.
        ZqOwned<zq_surface> skins[2];
        for (const bool isOther : {false, true}) {
            const std::vector<Spline> owned = draw();
            std::vector<zq_spline*> sections;
            for (const Spline& section : owned) sections.push_back(section.get());
            if (isOther) std::ranges::for_each(sections, describe);
            MC_turn_alike(sections);
            skins[isOther] = MO_skin_surface({sections.begin(), sections.end()}, {});
            ASSERT_TRUE(skins[isOther]);
        }
        const nurbs::SurfaceSearch search(skins[0].get());
        for (int i = 0; i < 20; ++i)
            for (const double v : {0.15, 0.5, 0.85}) {
                // The two skins may have different parameters, so points of the changed one are
                // looked up by distance on the plain one. The last share is 19/20, as on the
                // closed shapes u's end is its start again.
                const double u = std::lerp(skins[1]->u.start(), skins[1]->u.end(), i / 20.);
                nurbs::SurfacePoint nearest;
                ASSERT_TRUE(search.closest(nurbs::pointAt(*skins[1], u, v).data(), nearest));
                EXPECT_LT(nearest.distance, 5e-3) << u << " " << v;
            }
    }
}

/// A tray's wall between rounded rectangles is flat beside its sides, and round in its corners, wherever these begin, in however many
/// pieces they were drawn, and also where one has arcs and the other was fitted to some.
TEST(SkinnedDrawings, LeadRoundCornersIntoRoundOnes) {
    constexpr double kCorner = 5, kHigh = 50, kLean = 10;
    const auto outline = [](double half, double z, double begin, bool hasMoreKnots) {
        Spline ring(shapes_test::roundSquare(half, kCorner, z));
        // Knots as often as the degree cut the curve into separate pieces without changing its
        // shape. They go in before the seam moves, so the shares count from the original start.
        if (hasMoreKnots)
            for (const double share : {0.03, 7 / 18., 0.5}) {
                const double t = std::lerp(ring->start(), ring->end(), share);
                zq_bs_add_kn(t, ring->degree, ring.get());
            }
        zq_set_form_bs_value(ring.get(), ZQ_FORM_CLOSED);
        MO_bs_move_seam(ring.get(), std::lerp(ring->start(), ring->end(), begin));
        return ring;
    };
    // Half is where the centres of the corner arcs lie at this height: at z = 25 it is 60 - 5 - 5
    // = 50. Beyond it in both directions the distance counts from the arc's centre, elsewhere from
    // the nearer side. The point (55, 0) gives x = 5 and y = -50, so 5 - 5 = 0; (53, 54) gives
    // hypot(3, 4) - 5 = 0.
    const auto off = [](const Point& p) {  // from the outline at that height
        const double half = 60 - kLean * p.z() / kHigh - kCorner;
        const double x = std::abs(p.x()) - half, y = std::abs(p.y()) - half;
        return std::abs((x > 0 && y > 0 ? std::hypot(x, y) : std::max(x, y)) - kCorner);
    };
    for (const double begin : {0., 0.25, 1 / 3.})
        for (const double other : {0., 1 / 9., 0.7})
            for (const bool isTurned : {false, true})
                for (const bool isFitted : {false, true}) {
                    // The turned flag does two things: it reverses the upper ring, and it decides
                    // which ring is in more pieces, the lower one if set and the upper one
                    // otherwise.
                    const Spline owned[] = {outline(60, 0, begin, isTurned),
                                            outline(50, kHigh, other, !isTurned)};
                    if (isTurned) zq_bs_dir_rev(owned[1].get());
                    if (isFitted) {
                        // The index picks the ring without the added knots, so one side is fitted
                        // and the other keeps its arcs in many pieces. The wall then cannot rely
                        // on both having the same joints.
                        ASSERT_TRUE(MO_make_curve_nonrational(owned[isTurned].get(), 1e-4));
                    }
                    zq_spline* const sections[] = {owned[0].get(), owned[1].get()};
                    MC_turn_alike(sections);
                    const auto wall = MO_skin_surface(sections, {});
                    ASSERT_TRUE(wall);
                    double most = 0;
                    for (int i = 0; i < 400; ++i) {
                        const double u = std::lerp(wall->u.start(), wall->u.end(), i / 400.);
                        // Measured halfway up, where the wall is furthest from both outlines.
                        // Corners paired a little wrongly would cut across the arc or dent a flat
                        // side there.
                        most = std::max(most, off(nurbs::pointAt(*wall, u, 0.5)));
                    }
                    EXPECT_LT(most, isFitted ? 1e-3 : 1e-6)
                        << begin << " " << other << " " << isTurned << " " << isFitted;
                }
}

/// Where a side goes on into a round corner, one knot lets the skin bend otherwise, and flat sides stay flat.
TEST(SkinnedDrawings, HaveFewKnotsBesideRoundCorners) {
    const Spline square(shapes_test::roundSquare(30, 6, 0)), ring(ringFrom({0, 0, 50}, {0, -15, 50}));
    const zq_spline* const sections[] = {square.get(), ring.get()};
    const auto funnel = MO_skin_surface(sections, {});
    ASSERT_TRUE(funnel);
    EXPECT_TRUE(MS_creases(*funnel, false, 1e-3).empty());
    // Counts the control points around the funnel, which grow with each knot added. The bound
    // fails when the joints of the round corners bring in many knots instead of one each.
    EXPECT_LE(funnel->u.cvCount(), 50);
}

/// Turned by a little, one outline's joints come to lie right beside the other's. With a span between them the edge would bend there
/// hundreds of times as much as the corners do.
TEST(SkinnedDrawings, BendNoMoreThanOutlinesWhoseJointsLieBesideEachOther) {
    constexpr double kCorner = 6;
    const Spline low(shapes_test::roundSquare(30, kCorner, 0));
    for (const double degrees : {1.8, 1.9, 1.92, 1.95, 2., 2.1}) {
        const Spline high(shapes_test::roundSquare(33, 8, 40));
        const double x = std::cos(degrees * kPi / 180), y = std::sin(degrees * kPi / 180);
        for (int i = 0; i < high->cvCount(); ++i) {
            // Turns the control point about the z axis in place. The new y is computed from the
            // old x and y before exchange stores it and hands back the old y, and x is assigned
            // last, so neither needs a copy. Height and whatever follows it stay as they are.
            double* const cv = high->cv(i);
            cv[0] = x * cv[0] - y * std::exchange(cv[1], y * cv[0] + x * cv[1]);
        }
        const zq_spline* const sections[] = {low.get(), high.get()};
        const auto skin = MO_skin_surface(sections, {});
        ASSERT_TRUE(skin);
        const auto& knots = skin->u.knots;
        double most = 0;
        // Samples inside each span and not at even steps, for the spans between neighbouring
        // joints are so narrow that even steps would miss them. Repeated knots have no span
        // between them and are skipped.
        for (size_t i = 1; i < knots.size(); ++i)
            for (const double share : {0.1, 0.5, 0.9}) {
                double P[4], Pu[4], Pv[4], Puu[4], Puv[4], Pvv[4];
                if (!(knots[i] > knots[i - 1])) continue;
                zq_eval2_2(std::lerp(knots[i - 1], knots[i], share), skin->v.start(), skin.get(), P, Pu, Pv,
                           Puu, Puv, Pvv);
                // The curvature along the lower outline, |Pu x Puu| / |Pu|^3. Its corners have
                // radius 6 and so curvature 1/6; multiplied by the radius that is 1, and the bound
                // lets the skin's edge bend at most 30 percent more.
                most = std::max(most,
                                cross(Vector(Pu), Vector(Puu)).length() / std::pow(Vector(Pu).length(), 3));
            }
        EXPECT_LT(most * kCorner, 1.3) << degrees;
    }
}

/// Whichever way its sections run, each part is smooth.
TEST(SkinnedDrawings, ComeApartAtAllTheirEdges) {
    for (const bool isTurned : {false, true}) {
        std::vector<Spline> owned;
        std::vector<const zq_spline*> sections;
        for (const double size : {40., 50., 35.}) {
            // Read before the new section is added, so the heights are 0, 20 and 40.
            const double z = 20. * static_cast<double>(owned.size());
            owned.emplace_back(polyline({{0, 0, z}, {size, 0, z}, {size, 20, z}}));
            if (isTurned) zq_bs_dir_rev(owned.back().get());
            sections.push_back(owned.back().get());
        }
        // The linear skin has an edge along the row at the corner of the sections and one across
        // it at the middle section. Cutting along both leaves two by two parts.
        const auto parts = MS_parts_between_creases(MO_skin_surface(sections, {.isLinear = true}), 1e-3);
        EXPECT_EQ(parts.size(), 4u);
        for (const auto& part : parts)
            EXPECT_TRUE(MS_creases(*part, false, 1e-3).empty() && MS_creases(*part, true, 1e-3).empty());
    }
}

/// Wherever their sections begin, each side is one part.
TEST(SkinnedDrawings, RingsComeApartInTheirCornersAlone) {
    // With 0 the rings begin in a corner. With 15 they begin on the lower side, which the first
    // point then splits, and the closing point is added after the corner at the origin. Four parts
    // in both cases mean that this side is not left in two.
    for (const double start : {0., 15.}) {
        std::vector<Spline> rings;
        std::vector<const zq_spline*> sections;
        for (const double z : {0., 20.}) {
            std::vector<Point> corners{{start, 0, z}, {40, 0, z}, {40, 30, z}, {0, 30, z}, {0, 0, z}};
            if (start > 0) corners.push_back(corners[0]);
            sections.push_back(rings.emplace_back(polyline(corners)).get());
        }
        const auto parts = MS_parts_between_creases(MO_skin_surface(sections, {}), 1e-3);
        EXPECT_EQ(parts.size(), 4u) << start;
        for (const auto& part : parts) EXPECT_TRUE(MS_creases(*part, false, 1e-3).empty()) << start;
    }
}

/// Corners that were drawn are no folds. Where the plain skin turns over, a calmer one may not.
TEST(SkinnedDrawings, TurnOverOnlyWhereTheirSectionsCross) {
    // Returns points and no curve, so that the same shape can be drawn with sharp corners or with
    // rounded ones.
    const auto gutter = [](double width, double depth, double z) -> std::vector<Point> {
        return {{-width / 2, 0, z}, {-width / 2, -depth, z}, {width / 2, -depth, z}, {width / 2, 0, z}};
    };
    const auto angle = [](double width, double depth, double z) {
        return polyline(
            {{-width / 2, depth / 2, z}, {-width / 2, -depth / 2, z}, {width / 2, -depth / 2, z}});
    };
    // A line of no length: the row ends in a tip there.
    const auto point = [](double z) { return polyline({{0, 0, z}, {0, 0, z}}); };
    // Two expectations for each row: whether the plain skin folds, and whether the calmer one
    // does. The wide gutter among narrow angles is the case that tells them apart. The crossing
    // lines meet at (10, 0), and the tilted ring shares centre and radius with the flat one, so
    // these sections really pass through each other and no skin can avoid turning over.
    const struct {
        const char* name;
        std::vector<zq_spline*> sections;
        bool isPlainFolded, isFolded;
    } cases[] = {
        {"sharp and round gutter between points",
         {point(0), polyline(gutter(49, 21, 36.5)), shapes_test::rounded(gutter(32, 22, 73), 8.5),
          point(109.5)},
         false,
         false},
        {"from a square to a round end", {square(10, 0), circle({0, 0, 30}, 10, {0, 0, 1})}, false, false},
        {"wide gutter among narrow angles",
         {angle(67.5, 12.5, 0),
          shapes_test::rounded({{-41, 8, 40.5}, {-41, -8, 40.5}, {41, -8, 40.5}, {41, 8, 40.5}}, 4.24),
          angle(47, 8.5, 81), angle(83, 13, 121.5)},
         true,
         false},
        {"lines that cross",
         {polyline({{0, 0, 0}, {40, 0, 0}}), polyline({{0, -10, 0}, {40, 30, 0}})},
         true,
         true},
        {"rings that cross",
         {circle({0, 0, 0}, 20, {0, 0, 1}), circle({0, 0, 0}, 20, {0, 0.6, 0.8})},
         true,
         true},
    };
    for (const auto& [name, sections, isPlainFolded, isFolded] : cases) {
        const std::vector<Spline> owned(sections.begin(), sections.end());
        MC_turn_alike(sections);
        const std::vector<const zq_spline*> row(sections.begin(), sections.end());
        const auto plain = MO_skin_surface(row, {});
        const CalmSkin calm = MO_calm_skin(row, {});
        // Both surfaces are dereferenced below, so both are checked first. The calm skin's own
        // report is then compared with the same expectation as a measurement of its surface, so
        // the two cannot drift apart.
        ASSERT_TRUE(plain && calm.surface) << name;
        EXPECT_EQ(MS_is_pinched(*plain), isPlainFolded) << name;
        EXPECT_EQ(calm.turnsOver, isFolded) << name;
        EXPECT_EQ(MS_is_pinched(*calm.surface), isFolded) << name;
    }
}

// Runs the whole table through one path: own the curves, turn them alike, make the skin, then
// judge area, knots, edges and distance. Checks that fail without a fatal assertion let the
// remaining rows run.
TEST(SkinnedDrawings, HaveTheirAreasAndEdgesAndPassTheirSections) {
    for (Case& its : cases()) {
        SCOPED_TRACE(its.name);
        std::vector<Spline> owned;
        std::vector<const zq_spline*> sections;
        for (zq_spline* section : its.sections) owned.emplace_back(section);
        MC_turn_alike(its.sections);
        for (const zq_spline* section : its.sections) sections.push_back(section);
        const auto made = MO_skin_surface(sections, its.options);
        if (!made) {
            ADD_FAILURE() << "no surface";
            continue;
        }
        // A row whose area nobody knows holds -1 and is still judged by all the other checks.
        if (its.area > 0) {
            EXPECT_NEAR(zq_area_srf(made.get(), 1e-4), its.area, its.share * its.area);
        }
        const std::vector<double>& knots = made->u.knots;
        // Neighbouring knots must be either equal or clearly apart. Sections with almost the same
        // joints could otherwise leave spans of almost no width; for a range of 1, anything
        // between 0 and 1e-5 fails.
        for (size_t i = 1; i < knots.size(); ++i)
            EXPECT_TRUE(knots[i] == knots[i - 1] ||
                        knots[i] - knots[i - 1] > 1e-5 * (knots.back() - knots[0]))
                << "a sliver";
        // The flag chooses the direction: false finds edges that run along the row, from corners
        // of the sections, and true finds those across it, where a section makes the skin bend.
        EXPECT_EQ(MS_creases(*made, false, 1e-3).size(), its.edges);
        EXPECT_EQ(MS_creases(*made, true, 1e-3).size(), its.across);
        const nurbs::SurfaceSearch search(made.get());
        for (const zq_spline* section : sections)
            for (int i = 0; i <= 40; ++i) {
                const Point at =
                    nurbs::pointAt(*section, std::lerp(section->start(), section->end(), i / 40.));
                nurbs::SurfacePoint nearest;
                ASSERT_TRUE(search.closest(at.data(), nearest));
                // Points are taken from the sections after they were turned alike. Where a row
                // says the skin passes something made from them, the bound is 1e-3 instead of
                // 1e-6.
                ASSERT_LT(nearest.distance, its.isExact ? 1e-6 : 1e-3);
            }
    }
}

}  // namespace
