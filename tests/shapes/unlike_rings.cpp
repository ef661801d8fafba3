// Skins through closed outlines that have other corners than their neighbours, as people pick them: wherever each begins, whichever way it
// runs, and from either end of the row.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/seams.h"
#include "shapes/sweeps/skin.h"

using qxLinear::Point;
using shapes_test::arc, shapes_test::circle, shapes_test::joined, shapes_test::polyline;
using Spline = ZqOwned<zq_spline>;

namespace {

using Outline = std::function<zq_spline*(double z)>;

// The corners are captured by value, so an outline can be called long after this function has
// returned. The first point is repeated at the end, so that four corners give five points and the
// polyline closes.
Outline polygon(std::vector<std::array<double, 2>> corners) {
    return [=](double z) {
        std::vector<Point> points;
        for (const auto& [x, y] : corners) points.emplace_back(x, y, z);
        points.push_back(points[0]);
        return polyline(points);
    };
}

// The polygons list their corners counter-clockwise seen from above, but begin in different
// places: the rectangle at its lower left, the diamond on the x axis. The diamond's corner at 90
// degrees falls midway between the rectangle's at about 31 and 149.
const Outline
    kRectangle = polygon({{-50, -30}, {50, -30}, {50, 30}, {-50, 30}}),
    kSquare = polygon({{-20, -20}, {20, -20}, {20, 20}, {-20, 20}}),
    kDiamond = polygon({{18, 0}, {0, 18}, {-18, 0}, {0, -18}}),
    kTriangle = polygon({{-40, -25}, {40, -25}, {0, 45}}),
    kTrapezium = polygon({{-50, -30}, {50, -30}, {30, 30}, {-30, 30}}),
    kHexagon = polygon({{20, 0}, {10, 17.32}, {-10, 17.32}, {-20, 0}, {-10, -17.32}, {10, -17.32}}),
    kCircle =
        [](double z) {
            return circle({0, 0, z}, 25, {0, 0, 1});
        },
    kRoundSquare = [](double z) { return shapes_test::roundSquare(40, 12, z); },
    kHalfDisc =
        [](double z) {
            return joined({polyline({{0, 40, z}, {0, -40, z}}), arc({0, -40, z}, {40, 0, z}, {0, 40, z})});
        },
    kArch = [](double z) {
        return joined({polyline({{-25, 5, z}, {-25, -15, z}, {25, -15, z}, {25, 5, z}}),
                       arc({25, 5, z}, {0, 30, z}, {-25, 5, z})});
    };

// Points come every 15 degrees, at radius 42 for even steps and 36 for odd ones. Step 24 repeats
// step 0 up to rounding, which closes the ring.
const Outline kGear = [](double z) {
    std::vector<Point> points;
    for (int i = 0; i <= 24; ++i) {
        const double angle = i * std::numbers::pi / 12, radius = i % 2 ? 36 : 42;
        points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), z);
    }
    return polyline(points);
};

// Scaling y of each control point scales the curve itself, since a NURBS curve follows affine maps
// of its control points. The parameters stay as they were on the circle, so equal steps no longer
// cover equal lengths.
const Outline kOval = [](double z) {
    zq_spline* ring = circle({0, 0, z}, 40, {0, 0, 1});
    for (int i = 0; i < ring->cvCount(); ++i) ring->cv(i)[1] *= 0.6;
    return ring;
};

struct Ring {
    Outline outline;
    double z;
};

// Any change is made before the rings are turned alike, so a test can spoil their starts and
// directions and see whether that step makes up for it.
ZqOwned<zq_surface> skinThrough(const std::vector<Ring>& row,
                                const std::function<void(zq_spline&, size_t)>& change = {},
                                const SkinOptions& options = {}) {
    std::vector<Spline> owned;
    std::vector<zq_spline*> sections;
    // The sections only borrow the curves; the owners must live until the skin has been made.
    for (const auto& [outline, z] : row) sections.push_back(owned.emplace_back(outline(z)).get());
    for (size_t i = 0; change && i < row.size(); ++i) change(*sections[i], i);
    MC_turn_alike(sections);
    return MO_skin_surface({sections.begin(), sections.end()}, options);
}

// Measures one way only: parts of the second surface that lie far from the first go unnoticed. A
// search that fails counts as infinitely far, so the caller's comparison fails too. A mirror of -1
// flips x, which compares a surface with its own reflection.
double farthest(const zq_surface& from, const zq_surface& to, double mirror = 1) {
    const nurbs::SurfaceSearch search(&to);
    double most = 0;
    // The last sample lies at 96/97 of the range, so the end of u, which on a closed ring is its
    // start again, is not measured twice.
    for (int i = 0; i < 97; ++i)
        for (const double share : {0.1, 0.3, 0.5, 0.8}) {
            Point place = nurbs::pointAt(from, std::lerp(from.u.start(), from.u.end(), i / 97.),
                                         std::lerp(from.v.start(), from.v.end(), share));
            place[0] *= mirror;
            nurbs::SurfacePoint nearest;
            most = std::max(most, search.closest(place.data(), nearest) ? nearest.distance : HUGE_VAL);
        }
    return most;
}

// Each row is skinned as drawn, then with its rings begun elsewhere and partly reversed, then from
// its last ring to its first. All must give the first shape within the same tolerance.
TEST(UnlikeRings, MakeOneShapeHoweverTheyArePicked) {
    const struct {
        const char* name;
        std::vector<Ring> row;
        SkinOptions options = {};
    } cases[] = {
        {"a corner halfway between two others", {{kRectangle, 0}, {kDiamond, 60}, {kRectangle, 120}}},
        {"a circle between unlike corners", {{kTriangle, 0}, {kCircle, 40}, {kSquare, 100}}},
        {"corners that are beside others only just", {{kTrapezium, 0}, {kHexagon, 60}, {kTrapezium, 120}}},
        {"arcs that are cut where a ring begins", {{kRoundSquare, 0}, {kTrapezium, 60}, {kRoundSquare, 120}}},
        {"as many corners on other sides", {{kHalfDisc, 0}, {kArch, 60}, {kHalfDisc, 120}}},
        {"uneven steps", {{kSquare, 0}, {kHexagon, 10}, {kCircle, 90}, {kTriangle, 100}}},
        {"a gear, whose corners stand for a circle", {{kGear, 0}, {kCircle, 40}, {kSquare, 80}}},
        {"ovals, which run at uneven speeds", {{kOval, 0}, {kHexagon, 40}, {kOval, 80}}},
        {"by their lengths", {{kRectangle, 0}, {kTriangle, 40}, {kDiamond, 80}}, {.followsLength = true}},
    };
    constexpr double kSame = 2e-3;
    for (const auto& [name, row, options] : cases) {
        const auto skin = skinThrough(row, {}, options);
        ASSERT_TRUE(skin) << name;
        for (const double begin : {0.07, 0.5, 0.81}) {
            const auto other = skinThrough(
                row,
                [=](zq_spline& ring, size_t i) {
                    zq_set_form_bs_value(&ring, ZQ_FORM_CLOSED);
                    // Each ring begins 0.3 of its range further on than the one before, wrapped
                    // into 0 to 1: with 0.81, ring 2 gets 1.41 and so begins at 0.41.
                    const double share = begin + 0.3 * double(i);
                    MO_bs_move_seam(&ring, std::lerp(ring.start(), ring.end(), share - std::floor(share)));
                    // Neighbours end up running opposite ways. For 0.07 the odd rings are
                    // reversed, for 0.5 and 0.81 the even ones.
                    if ((i + (begin > 0.4)) % 2) zq_bs_dir_rev(&ring);
                },
                options);
            ASSERT_TRUE(other) << name;
            EXPECT_LT(farthest(*other, *skin), kSame) << name << ", from " << begin;
        }
        // Each ring keeps its own height, so only the order of the sections changes, not where
        // they lie.
        const auto back = skinThrough({row.rbegin(), row.rend()}, {}, options);
        ASSERT_TRUE(back) << name;
        EXPECT_LT(farthest(*back, *skin), kSame) << name << ", from the other end";
    }
}

/// A square leads into a circle as it does alone, whatever lies below it.
TEST(UnlikeRings, GoByTheirNeighbours) {
    const auto funnel = skinThrough({{kSquare, 50}, {kCircle, 100}}),
               duct = skinThrough({{kRectangle, 0}, {kSquare, 50}, {kCircle, 100}}, {}, {.isLinear = true});
    ASSERT_TRUE(funnel && duct);
    // Only the funnel is sampled, because the duct also reaches down to height 0, where the funnel
    // has nothing to compare.
    EXPECT_LT(farthest(*funnel, *duct), 2e-3);
    // All three outlines are symmetric about x = 0, so the skin has to match its own mirror image.
    EXPECT_LT(farthest(*duct, *duct, -1), 2e-3);
}

}  // namespace
