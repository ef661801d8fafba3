// Networks of curves on boxes, trays and lids with all edges rounded alike: a ball that rolls inside touches them everywhere.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "drawn_curves.h"
#include "nurbs/evaluate/places.h"
#include "shapes/networks/curve_network.h"

using namespace shapes_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Curves = std::vector<ZqOwned<zq_spline>>;

constexpr double kRadius = 10, kHeight = 40;

/// Where the ball's centre goes: an outline with sharp corners, anticlockwise, at all heights from the radius on.
struct Core {
    std::vector<Point> corners;

    // The index wraps round, so that the last side leads back to the first corner.
    const Point& corner(size_t i) const { return corners[i % corners.size()]; }
    // Outside is to the right of an anticlockwise outline: the side from (-60, -40) to (60, -40)
    // gives (0, -1).
    Vector outside(size_t side) const {
        Vector way = corner(side + 1) - corner(side);
        way.normalize();
        return {way[1], -way[0], 0};
    }
    // Zero inside the core, otherwise the shortest way to it, put together from a part in the
    // plane and an upright one. For (0, 0, 0) these are 0 and 10, so a point on the floor is one
    // radius away. Being inside is judged by the half planes of all sides, which works only for
    // convex outlines.
    double distanceTo(const Point& p, double top) const {
        double inPlane = HUGE_VAL;
        bool isInside = true;
        for (size_t i = 0; i < corners.size(); ++i) {
            const Vector way = corner(i + 1) - corner(i), from = Point(p[0], p[1], 0) - corner(i);
            isInside &= dot(from, outside(i)) <= 0;
            inPlane =
                std::min(inPlane, (from - std::clamp(dot(from, way) / way.length2(), 0., 1.) * way).length());
        }
        return std::hypot(isInside ? 0 : inPlane, std::max({0., kRadius - p[2], p[2] - top}));
    }
};

struct Drawing {
    const char* name;
    Core core;
    bool isClosed, isAtMiddles;
    size_t faces;  ///< those in the corners have three surfaces
};

/// In any order and direction.
Curves curvesOf(const Drawing& its, unsigned order) {
    const Core& core = its.core;
    const size_t count = core.corners.size();
    Curves curves;
    // Draws the outline moved outwards, with an arc about each corner. At a distance of 0 the arcs
    // would have no radius, so they are left out and the lines meet in sharp corners.
    const auto addRing = [&](double outside, double z) {
        const Vector up(0, 0, z);
        for (size_t i = 0; i < count; ++i) {
            // The count is added first because the index is unsigned. At corner 0 a plain i - 1
            // would wrap to a huge number, which with three corners comes out as side 0 instead of
            // side 2.
            const Vector before = core.outside(i + count - 1), behind = core.outside(i);
            Vector middle = before + behind;
            middle.normalize();
            const Point at = core.corner(i) + up;
            if (outside > 0)
                curves.emplace_back(arc(at + outside * before, at + outside * middle, at + outside * behind));
            curves.emplace_back(
                polyline({at + outside * behind, core.corner(i + 1) + up + outside * behind}));
        }
    };
    // A section through the wall: a quarter arc up from the floor, an upright line from 10 to 30
    // and, when closed, another arc to the top. The middle point of the lower arc lies at 45
    // degrees, 7.07 outwards and 2.93 up.
    const auto addProfile = [&](const Point& at, const Vector& out) {
        const auto place = [&](double outside, double z) { return at + outside * out + Vector(0, 0, z); };
        const double half = kRadius * std::sqrt(0.5);
        curves.emplace_back(arc(place(0, 0), place(half, kRadius - half), place(kRadius, kRadius)));
        curves.emplace_back(polyline({place(kRadius, kRadius), place(kRadius, kHeight - kRadius)}));
        if (its.isClosed)
            curves.emplace_back(arc(place(kRadius, kHeight - kRadius), place(half, kHeight - kRadius + half),
                                    place(0, kHeight)));
    };
    addRing(0, 0), addRing(kRadius, kRadius), addRing(kRadius, kHeight - kRadius);
    if (its.isClosed) addRing(0, kHeight);
    for (size_t i = 0; i < count; ++i) {
        const Vector out = core.outside(i), way = core.corner(i + 1) - core.corner(i);
        // Without this, each side gets a profile at both ends, so that two of them meet at a
        // corner and frame the round between its sides.
        if (its.isAtMiddles)
            addProfile(core.corner(i) + way / 2, out);
        else
            addProfile(core.corner(i), out), addProfile(core.corner(i + 1), out);
    }
    // The seed is the order passed in, so a drawing draws on the same random numbers in each run.
    std::mt19937 random(order);
    std::ranges::shuffle(curves, random);
    for (const auto& curve : curves)
        if (random() % 2) zq_bs_dir_rev(curve.get());
    return curves;
}

const Core rectangle{{{-60, -40, 0}, {60, -40, 0}, {60, 40, 0}, {-60, 40, 0}}},
    triangle{{{-40, -30, 0}, {50, -30, 0}, {0, 40, 0}}},
    hexagon{{{50, 0, 0}, {25, 45, 0}, {-25, 45, 0}, {-50, 0, 0}, {-25, -45, 0}, {25, -45, 0}}};

TEST(RoundedBoxes, HaveBallsInTheirCorners) {
    constexpr double kAngle = 0.1 * M_PI / 180, kTop = kHeight - kRadius;
    unsigned order = 0;
    // The first tray has a floor, 4 walls, 4 rounds below them, 4 upright rounds and 4 corners of
    // three surfaces, which makes 25.
    for (const Drawing& its : {Drawing{"tray", rectangle, false, false, 25},
                               {"tray between few lines", rectangle, false, true, 33},
                               {"box", rectangle, true, false, 42},
                               {"box between few lines", rectangle, true, true, 54},
                               {"tray with three corners", triangle, false, false, 21},
                               {"tray with six corners between few lines", hexagon, false, true, 54}}) {
        SCOPED_TRACE(its.name);
        const Curves curves = curvesOf(its, ++order);
        // These entries hold plain pointers, so the curves have to outlive them.
        std::vector<NetworkCurve> all;
        for (const auto& curve : curves) all.push_back({curve.get()});
        std::vector<NetworkEdge> edges;
        const std::vector<NetworkFace> faces = MS_curve_network(
            all, {.gap = 0.01, .angle = kAngle, .curvature = 0.1, .mostSpans = 100}, nullptr, &edges);
        EXPECT_EQ(faces.size(), its.faces);
        for (const NetworkEdge& edge : edges) EXPECT_LT(edge.isJoint ? edge.left.angle : 0, kAngle);
        constexpr int kSteps = 12;
        double most = 0;
        for (const NetworkFace& face : faces)
            for (int i = 0; i <= kSteps; ++i)
                for (int j = 0; j <= kSteps; ++j) {
                    const zq_surface& s = *face.surface;
                    const Point p = nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), double(i) / kSteps),
                                                   std::lerp(s.v.start(), s.v.end(), double(j) / kSteps));
                    // Flat faces and rounds alike lie one radius from the core, so a single
                    // measure serves them all. The bound below is 0.02 for the radius of 10.
                    most = std::max(most, std::abs(its.core.distanceTo(p, kTop) - kRadius));
                }
        EXPECT_LT(most, 0.002 * kRadius);
    }
}

}  // namespace
