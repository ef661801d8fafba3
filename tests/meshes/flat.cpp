/*
 * Lays curved nets of triangles into the plane and checks that none is turned over and that
 * lengths survive where the shape allows it. A net is a unit square carried into space by a
 * function, so the right place of its outline is known. Spreading takes that outline as fixed and
 * finds places for the vertices inside, while flattening gets no outline and is measured by
 * distances. Both give one place for each vertex, or nothing where the input can't be used.
 */
#include "meshes/flat.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

namespace {

using qxGeom::FlatPoint;
using qxGeom::Triangle;
using qxLinear::Point;

/// Squares cut in two, row by row, with the outline of the square that they are made of.
struct Net {
    std::vector<Point> points;
    std::vector<Triangle> triangles;
    // Vertices on the outline with their places in the unit square, in the order of their numbers
    // and not in order round the square.
    std::vector<std::pair<int, FlatPoint>> border;

    Net(int side, const std::function<Point(double, double)>& shape, double uneven = 0) {
        std::mt19937 random(1);
        // `uneven` is a share of a square's width. With 0.3 two neighbours come no nearer than 0.4
        // of it along their row, so they can't change places.
        std::uniform_real_distribution<double> off(-uneven / side, uneven / side);
        for (int j = 0; j <= side; ++j)
            for (int i = 0; i <= side; ++i) {
                const FlatPoint at = {double(i) / side, double(j) / side};
                const bool isInside = i > 0 && j > 0 && i < side && j < side;
                // Has to come before the push, while the size is still the number of the vertex to
                // be added.
                if (!isInside) border.emplace_back(int(points.size()), at);
                // Only inner vertices are moved; those of the outline must fit the places noted in
                // `border`.
                points.push_back(isInside ? shape(at[0] + off(random), at[1] + off(random))
                                          : shape(at[0], at[1]));
                if (i == 0 || j == 0) continue;
                // A row has side + 1 vertices: with one square d = 3, c = 2, b = 1 and a = 0.
                const int d = int(points.size()) - 1, c = d - 1, b = d - side - 1, a = b - 1;
                triangles.push_back({a, b, d}), triangles.push_back({a, d, c});
            }
    }
    qxGeom::FlatTask task() const { return {points, triangles}; }
};

// The area has a sign, positive for counter-clockwise corners, so a triangle that is folded over
// shows as negative.
double areaOf(const Triangle& t, const std::vector<FlatPoint>& places) {
    const FlatPoint &a = places[t[0]], &b = places[t[1]], &c = places[t[2]];
    return ((b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0])) / 2;
}

TEST(FlatNets, NoTriangleFoldsInsideAnOutline) {
    const struct {
        const char* name;
        std::function<Point(double, double)> shape;
    } shapes[] = {
        {"hills", [](double x, double y) { return Point(x, y, std::sin(9 * x) * std::cos(7 * y)); }},
        {"nearly a ring",
         [](double x, double y) {
             return Point((1 + 3 * y) * std::cos(6 * x), (1 + 3 * y) * std::sin(6 * x), 0);
         }},
        {"hollow sides", [](double x, double y) { return Point(x * (1 + 5 * y * y), y + 2 * x * x, x * y); }},
        {"a finger",
         [](double x, double y) {
             return Point(x, y, std::exp(-60 * (std::pow(x - 0.5, 2) + std::pow(y - 0.4, 2))));
         }},
        {"a needle's eye",
         [](double x, double y) { return Point(1000 * x, y * (0.01 + std::pow(x - 0.5, 2)), 0); }},
        {"far off", [](double x, double y) { return Point(1e7 + x, y - 1e7, x * y); }},
    };
    for (const auto& [name, shape] : shapes)
        for (const int side : {8, 40, 150}) {
            SCOPED_TRACE(testing::Message() << name << ", " << side);
            Net net(side, shape, 0.3);
            if (side == 40)  // with two holes
                std::erase_if(net.triangles, [](const Triangle& t) {
                    // Both triangles of a square start with its corner a, so t[0] gives column and
                    // row of the square. The holes take 9 * 24 and 2 * 3 of the 1600 squares.
                    const int i = t[0] % 41, j = t[0] / 41;
                    return (i > 10 && i < 20 && j > 5 && j < 30) || (i > 25 && i < 28 && j > 5 && j < 9);
                });
            const std::vector<FlatPoint> places = meshSpread(net.task(), net.border);
            // Vertices inside the holes belong to no triangle any more, yet they still get a
            // place.
            ASSERT_EQ(places.size(), net.points.size());
            // Starting from 1 is enough, as the whole square has no more than that.
            double sum = 0, least = 1;
            for (const Triangle& t : net.triangles)
                sum += areaOf(t, places), least = std::min(least, areaOf(t, places));
            EXPECT_GT(least, 0);
            // Triangles that neither overlap nor leave gaps fill the square exactly. With holes
            // the sum depends on how large these come out, so only a rough bound is left.
            EXPECT_NEAR(sum, 1, side == 40 ? 0.9 : 1e-9);
        }
}

TEST(FlatNets, WhatBendsWithoutStretchingKeepsItsLengths) {
    constexpr double kRadius = 3;
    const auto cylinder = [](double x, double y) {
        return Point(kRadius * std::cos(5 * x), kRadius * std::sin(5 * x), 7 * y);
    };
    const auto cone = [](double x, double y) {
        // Height equals radius, so the way to the tip is r * sqrt(2). The arc 4 * r then spans an
        // angle of 4 / sqrt(2) = 2.83 in the plane.
        const double r = 1 + 2 * y, turn = 4 * x;  // opens by 45 degrees
        return Point(r * std::cos(turn), r * std::sin(turn), r);
    };
    for (const bool isCone : {false, true}) {
        // The two lambdas have different types, so one is made a std::function for the choice to
        // have a common type.
        const Net net(24, isCone ? std::function<Point(double, double)>(cone) : cylinder, 0.2);
        std::vector<qxLinear::Normal> normals;
        for (const Point& p : net.points)
            normals.emplace_back(isCone ? qxLinear::Vector(p[0], p[1], -p[2])
                                        : qxLinear::Vector(p[0], p[1], 0));
        const std::vector<FlatPoint> places = meshFlatten(net.task(), normals);
        ASSERT_EQ(places.size(), net.points.size());
        const auto flat = [&](int a, int b) {
            return std::hypot(places[a][0] - places[b][0], places[a][1] - places[b][1]);
        };
        for (const Triangle& t : net.triangles) EXPECT_GT(areaOf(t, places), 0);
        const int last = int(net.points.size()) - 1;
        // Vertices 0 and 24 are the ends of the first row, where r = 1. Their distance is the
        // chord 2 * sqrt(2) * sin(1.41), about 2.79.
        if (isCone)  // the way to the tip is longer than the radius, the angle between the sides smaller
            EXPECT_NEAR(flat(0, 24), 2 * std::sqrt(2) * std::sin(2 / std::sqrt(2)), 0.003);
        else
            EXPECT_NEAR(flat(0, last), std::hypot(5 * kRadius, 7), 0.002);
    }
}

TEST(FlatNets, OneSquareHasNoInside) {
    const Net net(1, [](double x, double y) { return Point(x, y, 0); });
    const std::vector<FlatPoint> places = meshSpread(net.task(), net.border);
    ASSERT_EQ(places.size(), 4U);
    // With no vertex inside there is nothing to solve, and the given places come back exactly.
    for (const auto& [vertex, place] : net.border) EXPECT_EQ(places[vertex], place);
}

TEST(FlatNets, WhatCantBeLaidFlatIsToldSo) {
    Net net(4, [](double x, double y) { return Point(x, y, 0); });
    EXPECT_TRUE(qxGeom::meshSpread({}, {}).empty());
    EXPECT_TRUE(qxGeom::meshFlatten({}).empty());
    // In a net of 5 by 5 vertices number 7 lies inside, so the outline stays valid and only an
    // inner point is bad.
    net.points[7] = Point(NAN, 0, 0);
    EXPECT_TRUE(meshSpread(net.task(), net.border).empty());
    EXPECT_TRUE(meshFlatten(net.task()).empty());
    for (Point& point : net.points) point = Point(1, 2, 3);  // shrunk to a point
    for (const FlatPoint& place : meshSpread(net.task(), net.border))
        EXPECT_TRUE(std::isfinite(place[0] + place[1]));
    EXPECT_TRUE(meshFlatten(net.task()).empty());
}

}  // namespace
