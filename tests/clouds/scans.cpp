// Meshes laid onto scanned points, and what is found among them.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "meshes/scans/scan_mesh.h"
#include "meshes/scans/scan_tree.h"

namespace {

using qxGeom::CompactMesh;
using qxGeom::Float3;
using qxGeom::ScanTree;

double largestMiss(const CompactMesh& mesh, const std::function<double(const Float3&)>& distance) {
    double worst = 0;
    for (const Float3& each : mesh.vertices) worst = std::max(worst, std::abs(distance(each)));
    return worst;
}
double volume(const CompactMesh& mesh) {
    double sum = 0;
    for (const auto& [i, j, k] : mesh.triangles) {
        const qxLinear::Vector a(mesh.vertices[i].data()), b(mesh.vertices[j].data()),
            c(mesh.vertices[k].data());
        sum += dot(a, cross(b, c)) / 6;
    }
    return sum;
}

class Scans : public testing::Test {
 protected:
    float any(double from, double to) {
        return float(std::uniform_real_distribution<double>(from, to)(m_random));
    }
    float noise(double sigma) { return float(std::normal_distribution<double>(0, sigma)(m_random)); }
    /// One point in a hundred lies anywhere.
    void addStrays(double extent) {
        for (size_t i = points.size() / 100; i > 0; --i)
            points.push_back({any(-extent, extent), any(-extent, extent), any(-extent, extent)});
    }
    CompactMesh mesh() const {
        CompactMesh made = qxGeom::meshOfScan(ScanTree(points), {});
        EXPECT_TRUE(meshIsSound(made) && meshCheckManifold(made) && meshCheckOriented(made));
        return made;
    }

    std::vector<Float3> points;
    std::mt19937 m_random{1};
};

TEST_F(Scans, OfASphereAreClosedAndFaceOutwards) {
    const double radius = 20, sigma = 0.05;
    while (points.size() < 40'000) {
        const qxLinear::Normal at(qxLinear::Vector(noise(1), noise(1), noise(1)));
        const double r = radius + noise(sigma);
        points.push_back({float(1000 + r * at[0]), float(r * at[1]), float(r * at[2])});
    }
    addStrays(1100);
    const CompactMesh made = mesh();
    EXPECT_TRUE(meshBoundaries(made).empty());
    EXPECT_LT(
        largestMiss(made, [&](const Float3& p) { return std::hypot(p[0] - 1000, p[1], p[2]) - radius; }),
        3 * sigma);
    const double whole = 4 * M_PI / 3 * std::pow(radius, 3);
    EXPECT_NEAR(volume(made), whole, 0.01 * whole);
}

TEST_F(Scans, InRowsBecomeOneSurface) {
    for (double v = 0; v < 2 * M_PI; v += 0.08)  // 0.8 apart, and 0.04 within a row
        for (double u = 0; u < 2 * M_PI; u += 0.001)
            points.push_back({float((40 + 10 * std::cos(v)) * std::cos(u)),
                              float((40 + 10 * std::cos(v)) * std::sin(u)), float(10 * std::sin(v))});
    const CompactMesh made = mesh();
    EXPECT_TRUE(meshBoundaries(made).empty());
    EXPECT_LT(
        largestMiss(made, [](const Float3& p) { return std::hypot(std::hypot(p[0], p[1]) - 40, p[2]) - 10; }),
        0.1);
    EXPECT_GT(volume(made), 0);
}

TEST_F(Scans, OfABoxKeepItsSidesAndRoundItsEdges) {
    for (int i = 0; i < 60'000; ++i) {
        Float3 at = {any(-10, 10), any(-10, 10), any(-10, 10)};
        at[i % 3] = i % 2 ? 10 : -10;
        points.push_back(at);
    }
    const CompactMesh made = mesh();
    const double cell = qxGeom::estimateScanMeshing(ScanTree(points)).cell;
    EXPECT_TRUE(meshBoundaries(made).empty());
    EXPECT_LT(largestMiss(made,
                          [](const Float3& p) {
                              return std::max({std::abs(p[0]), std::abs(p[1]), std::abs(p[2])}) - 10;
                          }),
              0.8 * cell);
    EXPECT_NEAR(volume(made), 8000, 80);
}

TEST_F(Scans, OfAThinWallHaveTwoSides) {
    for (int i = 0; i < 80'000; ++i) points.push_back({any(-20, 20), any(-20, 20), i % 2 ? 0.5F : -0.5F});
    const CompactMesh made = qxGeom::meshOfScan(ScanTree(points), {.cell = 0.45});
    EXPECT_LT(largestMiss(made,
                          [](const Float3& p) {
                              const bool isAtRim = std::max(std::abs(p[0]), std::abs(p[1])) > 19;
                              return isAtRim ? 0 : std::abs(p[2]) - 0.5;
                          }),
              0.05);
    double area[2] = {};
    for (const auto& [i, j, k] : made.triangles) {
        const qxLinear::Vector a(made.vertices[i].data()), b(made.vertices[j].data()),
            c(made.vertices[k].data());
        const double up = cross(b - a, c - a)[2] / 2;
        EXPECT_GT(up * a[2], 0) << "each side faces away from the other";
        area[a[2] > 0] += std::abs(up);
    }
    EXPECT_NEAR(area[0], 1600, 60);
    EXPECT_NEAR(area[1], 1600, 60);
}

TEST_F(Scans, OfAPlateKeepItsHole) {
    while (points.size() < 50'000) {
        const float x = any(-50, 50), y = any(-50, 50);
        if (std::hypot(x, y) > 20) points.push_back({x, y, noise(0.01)});
    }
    const CompactMesh made = mesh();
    const auto borders = meshBoundaries(made);
    ASSERT_EQ(borders.size(), 2u);
    const auto& hole = borders[borders[0].size() > borders[1].size() ? 1 : 0];
    for (const int32_t each : hole)
        EXPECT_NEAR(std::hypot(made.vertices[each][0], made.vertices[each][1]), 20, 0.8);
}

TEST_F(Scans, WithoutASurfaceGiveNoMesh) {
    const float nothing = std::nanf("");
    std::vector<Float3> row, everywhere;
    for (int i = 0; i < 1000; ++i) {
        row.push_back({float(i), float(2 * i), 0});
        everywhere.push_back({any(0, 10), any(0, 10), any(0, 10)});
    }
    const std::vector<Float3> kCases[] = {
        {}, {{1, 2, 3}}, std::vector<Float3>(5000, {1, 2, 3}), row, {{nothing, 0, 0}, {0, INFINITY, 0}}};
    for (const auto& each : kCases)
        for (const double cell : {0.0, 1.0, 1e-9, 1e9})
            EXPECT_TRUE(qxGeom::meshOfScan(ScanTree(each), {.cell = cell}).triangles.empty())
                << each.size() << " points, " << cell;
    for (const qxGeom::ScanMeshing& wrong :
         {qxGeom::ScanMeshing{.cell = NAN}, {.cell = -1}, {.reach = 9}, {.hole = NAN}, {.fewest = -1}})
        EXPECT_FALSE(wrong.isSound());
}

TEST_F(Scans, AreSearchedAsIfOneByOne) {
    for (int i = 0; i < 3000; ++i)
        points.push_back(i % 3 ? Float3{any(0, 10), any(0, 10), any(0, 0.1)} : Float3{5, 5, float(i % 7)});
    points.push_back({NAN, 0, 0});
    points.push_back({1e9F, 0, 0});
    const ScanTree tree(points);
    ASSERT_EQ(tree.size(), points.size() - 1);
    for (int32_t i = 0; i < int32_t(tree.size()); ++i) ASSERT_EQ(tree.points()[i], points[tree.number(i)]);
    for (int i = 0; i < 200; ++i) {
        const qxLinear::Point at(any(-5, 15), any(-5, 15), any(-5, 15));
        std::vector<double> away;
        for (const Float3& each : tree.points()) away.push_back(distance(at, qxLinear::Point(each.data())));
        const auto awayOf = [&](int32_t place) { return away[size_t(place)]; };
        std::vector<double> sorted(away);
        std::sort(sorted.begin(), sorted.end());
        EXPECT_EQ(awayOf(tree.nearest(at)), sorted[0]);
        const auto near = tree.nearest(at, 50);
        ASSERT_EQ(near.size(), 50u);
        for (size_t k = 0; k < near.size(); ++k) EXPECT_EQ(awayOf(near[k]), sorted[k]);
        EXPECT_EQ(tree.within(at, 3).size(),
                  size_t(std::lower_bound(sorted.begin(), sorted.end(), 3.0) - sorted.begin()));

        const qxLinear::Normal to(qxLinear::Vector(noise(1), noise(1), noise(1)));
        double best = INFINITY;
        for (const Float3& each : tree.points()) {
            const qxLinear::Vector v = qxLinear::Point(each.data()) - at;
            const double along = dot(v, to), off = (v - along * to).length();
            if (along > 0 && off <= 2) best = std::min(best, off + 0.29 * along);
        }
        const auto hit = tree.onRay(at, to, 2);
        EXPECT_EQ(hit.place >= 0, best < INFINITY);
        if (hit.place < 0) continue;
        EXPECT_NEAR(hit.away + 0.29 * hit.along, best, 1e-9);
    }
    EXPECT_EQ(ScanTree().nearest({0, 0, 0}), -1);
    EXPECT_TRUE(tree.nearest({NAN, 0, 0}, 5).empty());
}

}  // namespace
