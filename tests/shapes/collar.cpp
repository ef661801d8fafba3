#include "shapes/flanks/collar.h"

#include <gtest/gtest.h>

#include <random>

#include "../meshes/bodies.h"
#include "nurbs/evaluate/evaluate.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;

/// A height over the square from 0 to 100, its border along x = 0 from y = 0 to 100, and how steep it leaves there.
struct Ground {
    const char* name;
    double (*height)(double x, double y);
    double (*slope)(double y);
};
const Ground kGrounds[] = {
    {"plane", [](double x, double) { return 0.3 * x; }, [](double) { return 0.3; }},
    {"hill", [](double x, double y) { return 5 * std::sin(x / 30 + 1) * std::cos(y / 40); },
     [](double y) { return 5 * std::cos(1.) * std::cos(y / 40) / 30; }},
};

TEST(Collars, LeaveTheBorderAsTheMeshDoes) {
    for (const Ground& ground : kGrounds)
        for (const double noise : {0.0, 0.01, 0.03}) {
            SCOPED_TRACE(testing::Message() << ground.name << ", " << noise);
            std::mt19937 random(4);
            std::normal_distribution<double> off(0, noise > 0 ? noise : 1);
            const qxGeom::CompactMesh mesh = sheetMesh(200, 200, [&](double x, double y) {
                return Point(100 * x, 100 * y,
                             ground.height(100 * x, 100 * y) + (noise > 0 ? off(random) : 0));
            });
            const qx::BoxTree tree = meshOctree(mesh);
            std::vector<Point> border;
            for (int i = 200; i >= 0; --i) border.emplace_back(mesh.vertices[201 * i].data());
            const auto collar =
                MS_grow_collar({mesh, tree}, qxGeom::MeshPlaces(mesh), border, {5, 1, 4}, 0.01);
            ASSERT_TRUE(collar);
            double squares = 0, gap = 0;
            for (int i = 0; i <= 100; ++i) {
                Point at, far;
                zq_eval2_0(i / 100., 0, collar.get(), at.data());
                zq_eval2_0(i / 100., 1, collar.get(), far.data());
                const double y = at[1];
                EXPECT_NEAR(distance(at, far), 4, 0.05);
                EXPECT_LT(far[0], -3.5);
                const double slope = std::atan((at[2] - far[2]) / std::hypot(at[0] - far[0], at[1] - far[1]));
                squares += std::pow(qxLinear::toDegrees(slope - std::atan(ground.slope(y))), 2) / 101;
                double nearest = HUGE_VAL;
                for (size_t k = 1; k < border.size(); ++k) {
                    const Vector way = border[k] - border[k - 1];
                    const double share = std::clamp(dot(at - border[k - 1], way) / way.length2(), 0.0, 1.0);
                    nearest = std::min(nearest, distance(at, border[k - 1] + way * share));
                }
                gap = std::max(gap, nearest);
            }
            EXPECT_LT(std::sqrt(squares), 0.3);
            EXPECT_LT(gap, noise > 0 ? 3.5 * noise : 0.01);
            EXPECT_LT(collar->u.spans, 30);
        }
}

ZqOwned<zq_surface> grow(const qxGeom::CompactMesh& mesh, const std::vector<Point>& line, double length) {
    const qx::BoxTree tree = meshOctree(mesh);
    return MS_grow_collar({mesh, tree}, qxGeom::MeshPlaces(mesh), line, {5, 1, length}, 0.01);
}
std::pair<Point, Point> endsAt(const zq_surface& collar, double u) {
    std::pair<Point, Point> ends;
    zq_eval2_0(u, 0, &collar, ends.first.data());
    zq_eval2_0(u, 1, &collar, ends.second.data());
    return ends;
}

TEST(Collars, LeaveBendsThatAreNarrowerThanManyTriangles) {
    // Half a cylinder, and a flange's flat end before its round.
    const auto cylinder = [](double x) { return Point(10 * std::cos(M_PI * x), 0, 10 * std::sin(M_PI * x)); };
    const auto flange = [](double x) {
        const double way = 30 * x - 10, angle = std::clamp(way / 5, 0., M_PI / 2);
        return Point(5 * std::cos(angle) - std::max(way - 2.5 * M_PI, 0.), 0,
                     std::min(way, 0.) + 5 * std::sin(angle));
    };
    for (const bool isFlange : {false, true}) {
        const qxGeom::CompactMesh mesh = sheetMesh(64, 20, [&](double x, double y) {
            return (isFlange ? flange(x) : cylinder(x)) + Vector(0, 50 * y, 0);
        });
        std::vector<Point> border;
        for (int i = 20; i >= 0; --i) border.emplace_back(mesh.vertices[65 * i].data());
        const auto collar = grow(mesh, border, 5);
        ASSERT_TRUE(collar);
        for (const double u : {0., 0.5, 1.}) {
            const auto [at, far] = endsAt(*collar, u);
            EXPECT_LT(distance(far, at - Vector(0, 0, 5)), 0.03) << isFlange << ' ' << u;
        }
    }
}

TEST(Collars, GoStraightOnFromLongTriangles) {
    // As cylinders have them that were surfaces
    const qxGeom::CompactMesh mesh = sheetMesh(40, 1, [](double x, double y) {
        return Point(10 * std::cos(M_PI * x), 50 * y, 10 * std::sin(M_PI * x));
    });
    std::vector<Point> end;
    for (int i = 0; i <= 40; ++i) end.emplace_back(mesh.vertices[i].data());
    const auto collar = grow(mesh, end, 5);
    ASSERT_TRUE(collar);
    for (const double u : {0., 0.3, 0.5, 1.}) {
        const auto [at, far] = endsAt(*collar, u);
        EXPECT_LT(distance(far, at - Vector(0, 5, 0)), 0.02) << u;
    }
}

TEST(Collars, AreMitredAtCorners) {
    const qxGeom::CompactMesh mesh =
        sheetMesh(50, 30, [](double x, double y) { return Point(100 * x, 60 * y, 0); });
    std::vector<Point> border;
    const std::vector<int32_t> ring = meshBoundaries(mesh)[0];
    for (const int32_t vertex : ring) border.emplace_back(mesh.vertices[vertex].data());
    border.push_back(border.front());
    const auto collar = grow(mesh, border, 4);
    ASSERT_TRUE(collar);
    double doubled = 0;
    Point last;
    for (int i = 0; i <= 1600; ++i) {
        const Point far = endsAt(*collar, i / 1600.).second;
        if (i > 0) doubled += last[0] * far[1] - last[1] * far[0];
        last = far;
    }
    EXPECT_NEAR(doubled / 2, 108 * 68, 0.2);
}

/// A plate around an opening with straight sides and round corners.
struct Opening {
    double a, b, radius;  ///< the sides

    /// Counter-clockwise, after so much of its way; and how far out of it the plate goes on.
    Point at(double way, double out) const {
        const double round = M_PI / 2 * radius;
        const Point corners[] = {
            {-a / 2, -b / 2, 0.}, {a / 2, -b / 2, 0.}, {a / 2, b / 2, 0.}, {-a / 2, b / 2, 0.}};
        int k = 0;
        for (; k < 3 && way > (k % 2 ? b : a) + round; ++k) way -= (k % 2 ? b : a) + round;
        const double along = std::min(way, k % 2 ? b : a), from = (k - 1) * M_PI / 2,
                     to = from + (way - along) / radius;
        return corners[k] + Vector(-std::sin(from), std::cos(from), 0) * along +
               Vector(std::cos(to), std::sin(to), 0) * (radius + out);
    }
    double length() const { return 2 * (a + b + M_PI * radius); }
    double distanceTo(const Point& p) const {
        const double x = std::abs(p[0]) - a / 2, y = std::abs(p[1]) - b / 2;
        return std::abs(std::hypot(std::max(x, 0.), std::max(y, 0.)) + std::min(std::max(x, y), 0.) - radius);
    }
};

TEST(Collars, HaveFewSpansAroundRoundedOpenings) {
    for (const auto& [a, b, radius, step] :
         {std::array{40., 20., 10., 1.}, {40., 20., 10., 0.25}, {40., 0., 10., 1.}, {0., 0., 20., 3.}}) {
        SCOPED_TRACE(testing::Message() << a << ", " << b << ", " << radius << ", " << step);
        const Opening opening{a, b, radius};
        const int columns = int(opening.length() / step);
        qxGeom::CompactMesh mesh = sheetMesh(columns, 15, [&](double x, double y) {
            return opening.at((x < 1 ? x : 0) * opening.length(), 15 * step * y);
        });
        std::vector<Point> border;
        for (int i = columns; i >= 0; --i) border.emplace_back(mesh.vertices[i].data());
        const auto collar = grow(mesh, border, 4);
        ASSERT_TRUE(collar);
        std::vector<double> stops = collar->u.knots;
        stops.erase(std::ranges::unique(stops).begin(), stops.end());
        EXPECT_LE(stops.size(), 16 + 1);
        for (int i = 0; i <= 500; ++i) {
            const auto [at, far] = endsAt(*collar, i / 500.);
            EXPECT_LT(opening.distanceTo(at), 0.015) << i;
            EXPECT_NEAR(distance(at, far), 4, 0.12) << i;
        }
        for (const double v : {0., 1.}) {
            Point place;
            Vector way[2], across;
            for (const int end : {0, 1})
                zq_eval2_1(end, v, collar.get(), place.data(), way[end].data(), across.data());
            EXPECT_LT(angle(way[0], way[1]), 1e-6) << "a kink where it closes";
        }
    }
}

TEST(Collars, AreAsWideEverywhere) {
    // Straight sides are single edges of the mesh, and arcs have many.
    constexpr int kArc = 16;
    for (const auto& [a, b, radius, length] : {std::array{30., 14., 5., 9.},
                                               {30., 14., 5., -3.},
                                               {30., 0., 5., 9.},
                                               {30., 0., 10., -4.},
                                               {0., 0., 12., 9.},
                                               {100., 60., 2., 9.}}) {
        SCOPED_TRACE(testing::Message() << a << ", " << b << ", " << radius << ", " << length);
        const Opening opening{a, b, radius};
        std::vector<double> ways{0};
        for (const double side : {a, b, a, b}) {
            if (side > 0) ways.push_back(ways.back() + side);
            for (int i = 0; i < kArc; ++i) ways.push_back(ways.back() + M_PI / 2 * radius / kArc);
        }
        const int columns = int(ways.size()) - 1;
        const double inward = length > 0 ? -0.9 * radius : radius;
        const qxGeom::CompactMesh mesh = sheetMesh(columns, 8, [&](double x, double y) {
            return opening.at(x < 1 ? ways[size_t(std::lround(x * columns))] : 0, inward * y);
        });
        std::vector<Point> border;
        for (int i = 0; i <= columns; ++i) border.emplace_back(mesh.vertices[i].data());
        if (length < 0) std::ranges::reverse(border);
        const auto collar = grow(mesh, border, std::abs(length));
        ASSERT_TRUE(collar);
        for (int i = 0; i <= 1000; ++i) {
            const auto [at, far] = endsAt(*collar, i / 1000.);
            ASSERT_LT(opening.distanceTo(at), 0.015) << i;
            ASSERT_NEAR(opening.distanceTo(far), std::abs(length), 0.02) << i;
        }
    }
}

/// Straight lines and arcs, counter-clockwise. An arc has a radius, and angles in degrees in place of its end.
struct Part {
    Point from;
    double radius = 0, start = 0, end = 0;
};
std::vector<Point> drawn(const std::vector<Part>& parts, double degrees) {
    std::vector<Point> ring;
    for (const auto& [from, radius, start, end] : parts) {
        const int steps = radius > 0 ? int(std::lround((end - start) / degrees)) : 1;
        for (int i = 0; i < steps; ++i) {
            const double angle = qxLinear::toRadians(std::lerp(start, end, double(i) / steps));
            ring.push_back(from + Vector(std::cos(angle), std::sin(angle), 0) * radius);
        }
    }
    return ring;
}
double distanceTo(const std::vector<Point>& ring, const Point& point) {
    double nearest = HUGE_VAL;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vector way = ring[(i + 1) % ring.size()] - ring[i], away = point - ring[i];
        nearest =
            std::min(nearest, (away - way * std::clamp(dot(away, way) / way.length2(), 0., 1.)).length());
    }
    return nearest;
}

TEST(Collars, GoOnFromWallsOfExactSolids) {
    // One triangle from the foot to the top, straight sides in one piece, arcs in many.
    const std::vector<Part> disc{{{-500, 0, 0}}, {{0, 0, 0}, 500, 0, 180}},
        door{{{0, 0, 0}}, {{600, 0, 0}}, {{300, 500, 0}, 300, 0, 180}, {{0, 500, 0}}},
        tab{{{0, 0, 0}},
            {{1000, 0, 0}},
            {{900, 900, 0}, 100, 0, 90},
            {{900, 1000, 0}},
            {{100, 900, 0}, 100, 90, 180},
            {{0, 900, 0}}},
        drop{{{0, 0, 0}, 200, 150, 390}, {{100 * std::sqrt(3.), 100, 0}}, {{0, 400, 0}}};
    for (const auto& [parts, name] :
         {std::pair(disc, "half disc"), {door, "door"}, {tab, "tab"}, {drop, "drop"}})
        for (const double degrees : {2., 5., 10.})
            for (const double draft : {0., 0.05}) {  // how much larger it is at the top
                SCOPED_TRACE(testing::Message() << name << ", " << degrees << ", " << draft);
                const std::vector<Point> ring = drawn(parts, degrees), truth = drawn(parts, 0.5);
                const int count = int(ring.size());
                const qxGeom::CompactMesh mesh = sheetMesh(count, 1, [&](double x, double y) {
                    const Point at = ring[size_t(std::lround(x * count)) % ring.size()];
                    return Point(at[0] * (1 + draft * y), at[1] * (1 + draft * y), 300 * y);
                });
                std::vector<Point> foot = ring;
                foot.push_back(ring[0]);
                const auto collar = grow(mesh, foot, 50);
                ASSERT_TRUE(collar);
                for (int i = 0; i <= 500; ++i) {
                    const auto [at, far] = endsAt(*collar, i / 500.);
                    const double size = 1 + draft * far[2] / 300;
                    ASSERT_LT(distanceTo(truth, at), 0.1 * degrees) << i;
                    ASSERT_LT(distanceTo(truth, Point(far[0] / size, far[1] / size, 0)), 2) << i;
                    ASSERT_LT(far[2], -45) << i;
                }
            }
}

/// Where coarse facets of a rounded duct meet, their planes cross anywhere.
TEST(Collars, AreAsWideBesideTwistedWalls) {
    const std::vector<Part> duct{
        {{40, -20, 0}, 10, -90, 0},  {{50, -20, 0}}, {{40, 20, 0}, 10, 0, 90},      {{40, 30, 0}},
        {{-40, 20, 0}, 10, 90, 180}, {{-50, 20, 0}}, {{-40, -20, 0}, 10, 180, 270}, {{-40, -30, 0}}};
    for (const double degrees : {15., 30.})
        for (const int rows : {1, 2, 4})
            for (const double twist : {10., 30.}) {
                SCOPED_TRACE(testing::Message() << degrees << ", " << rows << " rows, " << twist);
                std::vector<Point> foot = drawn(duct, degrees);
                const int count = int(foot.size());
                const qxGeom::CompactMesh mesh = sheetMesh(count, rows, [&](double x, double y) {
                    const Point at = foot[size_t(std::lround(x * count)) % foot.size()];
                    const double angle = qxLinear::toRadians(twist * y);
                    return Point(std::cos(angle) * at[0] - std::sin(angle) * at[1],
                                 std::sin(angle) * at[0] + std::cos(angle) * at[1], 100 * y);
                });
                foot.push_back(Point(foot[0]));
                const auto collar = grow(mesh, foot, 10);
                ASSERT_TRUE(collar);
                for (int i = 0; i <= 400; ++i) {
                    const auto [at, far] = endsAt(*collar, i / 400.);
                    ASSERT_NEAR(distance(at, far), 11, 2.5) << i;
                    ASSERT_LT(far[2], -8) << i;
                }
            }
}

}  // namespace
