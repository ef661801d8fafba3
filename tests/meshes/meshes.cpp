#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "base/cache.h"
#include "base/linear/matrix.h"
#include "meshes/closest.h"
#include "meshes/compact_mesh.h"
#include "meshes/mesh_cache.h"
#include "meshes/polyset.h"

namespace {

using qxGeom::CompactMesh;
using qxGeom::Triangle;

/// A cube from 0 to 1. Each side has corners of its own, so that clean-up has something to do.
CompactMesh cube() {
    CompactMesh mesh;
    for (int axis = 0; axis < 3; ++axis)
        for (const int end : {0, 1}) {
            const auto first = static_cast<int32_t>(mesh.vertices.size());
            for (const auto& [a, b] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
                qxGeom::Float3& vertex = mesh.vertices.emplace_back();
                vertex[axis] = float(end);
                vertex[(axis + 1) % 3] = float(a);
                vertex[(axis + 2) % 3] = float(b);
            }
            const int b = end ? 1 : 3, d = end ? 3 : 1;
            mesh.triangles.push_back({first, first + b, first + 2});
            mesh.triangles.push_back({first, first + 2, first + d});
        }
    return mesh;
}

double volume(const CompactMesh& mesh) {
    double sum = 0;
    for (const Triangle& t : mesh.triangles) {
        const auto &a = mesh.vertices[t[0]], &b = mesh.vertices[t[1]], &c = mesh.vertices[t[2]];
        for (int k = 0; k < 3; ++k) {
            const int l = (k + 1) % 3, m = (k + 2) % 3;
            sum += a[k] * (double(b[l]) * c[m] - double(b[m]) * c[l]);
        }
    }
    return sum / 6;
}

TEST(Meshes, CornersThatMeetAreJoined) {
    CompactMesh mesh = cube();
    EXPECT_EQ(meshBoundaries(mesh).size(), 6u);
    for (size_t i = 0; i < mesh.vertices.size(); ++i) mesh.vertices[i][0] += i % 2 * 1e-4f;
    CompactMesh exact = mesh;
    meshCompact(exact);
    EXPECT_GT(exact.vertices.size(), 8u);
    meshCompact(mesh, 1e-3f);
    EXPECT_EQ(mesh.vertices.size(), 8u);
    EXPECT_EQ(mesh.triangles.size(), 12u);
    EXPECT_TRUE(meshBoundaries(mesh).empty());
    EXPECT_TRUE(meshCheckGoodTriangles(mesh) && meshCheckManifold(mesh) && meshCheckOriented(mesh));
    EXPECT_NEAR(volume(mesh), 1, 1e-3);
}

TEST(Meshes, MirrorsKeepTheOuterSideOutside) {
    CompactMesh mesh = cube();
    meshComputeNormals(mesh);
    qxLinear::AffineMatrixFlt mirror;
    mirror.scale(-1, 2, 3);
    meshTransform(mesh, mirror);
    EXPECT_NEAR(volume(mesh), 6, 1e-6);
    for (size_t i = 0; i < mesh.triangles.size(); ++i) {
        const auto normal = meshTriNormal(mesh, i), vertexNormal = mesh.normals[mesh.triangles[i][0]];
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(normal[k], vertexNormal[k], 1e-6);
    }
    meshReverse(mesh);
    EXPECT_NEAR(volume(mesh), -6, 1e-6);
}

TEST(Meshes, FaultsAreFoundAndMended) {
    CompactMesh mesh = cube();
    meshCompact(mesh, 1e-6f);
    std::swap(mesh.triangles[4][0], mesh.triangles[4][1]);
    EXPECT_FALSE(meshCheckOriented(mesh));
    mesh.triangles.push_back(mesh.triangles[7]);
    EXPECT_FALSE(meshCheckManifold(mesh));
    mesh.triangles.push_back({1, 1, 2});
    EXPECT_FALSE(meshCheckGoodTriangles(mesh));
    meshRepair(mesh);
    EXPECT_EQ(mesh.triangles.size(), 12u);
    EXPECT_TRUE(meshCheckGoodTriangles(mesh) && meshCheckManifold(mesh) && meshCheckOriented(mesh));
    EXPECT_NEAR(std::abs(volume(mesh)), 1, 1e-6);
    mesh.triangles.pop_back();
    ASSERT_EQ(meshBoundaries(mesh).size(), 1u);
    EXPECT_EQ(meshBoundaries(mesh)[0].size(), 3u);
}

TEST(Meshes, TrianglesWithoutAreaDissolve) {
    CompactMesh mesh = cube();
    meshCompact(mesh, 1e-6f);
    // Two corners in a row on a side: what lies between them and the neighbour's side is flat.
    const auto [a, b, c] = mesh.triangles[0];
    const auto along = [&](float share) {
        qxGeom::Float3 place;
        for (int k = 0; k < 3; ++k)
            place[k] = mesh.vertices[a][k] + share * (mesh.vertices[b][k] - mesh.vertices[a][k]);
        mesh.vertices.push_back(place);
        return int32_t(mesh.vertices.size()) - 1;
    };
    const int32_t m = along(0.25f), n = along(0.5f);
    mesh.triangles[0] = {a, m, c};
    for (const Triangle& more : {Triangle{m, n, c}, {n, b, c}, {a, b, m}, {m, b, n}})
        mesh.triangles.push_back(more);
    ASSERT_TRUE(meshCheckManifold(mesh) && meshCheckOriented(mesh) && !meshCheckGoodTriangles(mesh));
    meshRepair(mesh);
    EXPECT_TRUE(meshCheckGoodTriangles(mesh) && meshCheckManifold(mesh) && meshCheckOriented(mesh));
    EXPECT_TRUE(meshBoundaries(mesh).empty());
    EXPECT_EQ(mesh.triangles.size(), 16u);
    EXPECT_NEAR(std::abs(volume(mesh)), 1, 1e-6);
}

/// A ball of that many rings, each twice as wide as high.
CompactMesh ball(int rings) {
    CompactMesh mesh;
    for (int i = 0; i <= rings; ++i)
        for (int j = 0; j <= 2 * rings; ++j) {
            const double up = M_PI * i / rings, round = M_PI * j / rings;
            mesh.vertices.push_back({float(std::sin(up) * std::cos(round)),
                                     float(std::sin(up) * std::sin(round)), float(std::cos(up))});
            if (i == 0 || j == 0) continue;
            const int32_t d = int32_t(mesh.vertices.size()) - 1, c = d - 1, b = d - 2 * rings - 1, a = b - 1;
            mesh.triangles.push_back({a, c, d});
            mesh.triangles.push_back({a, d, b});
        }
    return mesh;
}

/// By the triangle's own sides: the nearest of many places on it.
double sampledDistance(const CompactMesh& mesh, const double* p) {
    double nearest = HUGE_VAL;
    constexpr int kSteps = 24;
    for (const Triangle& t : mesh.triangles)
        for (int i = 0; i <= kSteps; ++i)
            for (int j = 0; i + j <= kSteps; ++j) {
                double sum = 0;
                for (int k = 0; k < 3; ++k) {
                    const double at = (mesh.vertices[t[0]][k] * (kSteps - i - j) +
                                       mesh.vertices[t[1]][k] * i + mesh.vertices[t[2]][k] * j) /
                                      kSteps;
                    sum += (at - p[k]) * (at - p[k]);
                }
                nearest = std::min(nearest, std::sqrt(sum));
            }
    return nearest;
}

TEST(Meshes, TheNearestPlaceIsFound) {
    CompactMesh mesh = ball(12);
    mesh.triangles.push_back({0, 1, 1});  // a triangle without an area
    const qx::BoxTree octree = meshOctree(mesh);
    const double points[][3] = {{3, 0.1, 0.2}, {0.01, 0, 0},  {0, 0, 1.5}, {-0.5, 0.6, -0.7},
                                {1, 1, 1},     {0, -0.99, 0}, {9, -9, 9}};
    for (const auto& p : points) {
        qxGeom::MeshCoordinate nearest;
        ASSERT_TRUE(meshClosestPoint(mesh, octree, p, HUGE_VAL, nearest));
        const double sampled = sampledDistance(mesh, p);
        EXPECT_LE(nearest.distance, sampled + 1e-9);
        EXPECT_GE(nearest.distance, sampled - 0.01);
        EXPECT_NEAR(std::hypot(nearest.point[0] - p[0], nearest.point[1] - p[1], nearest.point[2] - p[2]),
                    nearest.distance, 1e-6);
        for (const double weight : nearest.weights) EXPECT_GE(weight, -1e-12);
        EXPECT_FALSE(meshClosestPoint(mesh, octree, p, nearest.distance * 0.999, nearest));
    }
    qxGeom::MeshCoordinate none;
    EXPECT_FALSE(meshClosestPoint({}, {}, points[0], HUGE_VAL, none));
}

TEST(Meshes, VerticesKnowTheTrianglesAroundThem) {
    CompactMesh mesh = cube();
    meshCompact(mesh, 1e-6f);
    mesh.vertices.push_back({9, 9, 9});
    const qxGeom::MeshAdjVertices vertices(mesh);
    size_t sum = 0;
    for (int32_t i = 0; i < int32_t(mesh.vertices.size()); ++i) {
        for (const int32_t triangle : vertices.around(i))
            EXPECT_TRUE(std::ranges::count(mesh.triangles[triangle], i));
        sum += vertices.around(i).size();
    }
    EXPECT_EQ(sum, 3 * mesh.triangles.size());
    EXPECT_TRUE(vertices.around(8).empty());
}

TEST(Meshes, WhatIsKnownGoesWhenTheMeshChanges) {
    qxGeom::MeshCache& cache = qxGeom::MeshCache::instance();
    CompactMesh mesh = cube(), other = cube();
    meshCompact(mesh);
    mesh.triangles.pop_back();
    const auto neighbours = cache.getAdjTris(mesh);
    const auto boundaries = cache.getBoundaries(mesh);
    const auto others = cache.getBoundaries(other);
    const auto octree = cache.getOctree(mesh);
    const auto around = cache.getAdjVertices(mesh);
    EXPECT_TRUE(cache.getCharacteristics(mesh)->checkGoodTriangles());
    EXPECT_NEAR(cache.longestEdge(mesh), std::sqrt(2), 1e-6);
    for (size_t i = 0; i < neighbours->size(); ++i)
        for (int k = 0; k < 3; ++k) {
            const int32_t next = (*neighbours)[i][k], a = mesh.triangles[i][k],
                          b = mesh.triangles[i][(k + 1) % 3];
            if (next < 0) continue;
            EXPECT_TRUE(std::ranges::count(mesh.triangles[next], a) &&
                        std::ranges::count(mesh.triangles[next], b));
        }

    qxLinear::AffineMatrixFlt larger, mirror;
    larger.scale(3, 3, 3);
    mirror.scale(-1, 1, 1);
    meshTransform(mesh, larger);
    EXPECT_NEAR(cache.longestEdge(mesh), 3 * std::sqrt(2), 1e-5);
    EXPECT_EQ(cache.getBoundaries(mesh), boundaries) << "a move leaves it";
    EXPECT_EQ(cache.getAdjVertices(mesh), around);
    EXPECT_EQ(cache.getOctree(mesh)->cells()[0].box.max()[0], 3);
    EXPECT_EQ(octree->cells()[0].box.max()[0], 1) << "who holds the old one keeps it";
    meshTransform(mesh, mirror);
    EXPECT_NE(cache.getBoundaries(mesh), boundaries) << "triangles lie to the left of their edges still";
    EXPECT_EQ(*cache.getBoundaries(mesh), meshBoundaries(mesh));
    EXPECT_EQ(*cache.getAdjTris(mesh), meshAdjTris(mesh));

    mesh = cube();
    std::swap(mesh.triangles[0][0], mesh.triangles[0][1]);
    EXPECT_FALSE(cache.getCharacteristics(mesh)->checkOriented());
    mesh = cube();
    EXPECT_TRUE(cache.getCharacteristics(mesh)->checkOriented());
    EXPECT_EQ(cache.getBoundaries(mesh)->size(), 6u);
    CompactMesh taken = std::move(mesh);
    EXPECT_EQ(cache.getBoundaries(taken)->size(), 6u);
    EXPECT_TRUE(cache.getBoundaries(mesh)->empty());
    EXPECT_EQ(cache.getBoundaries(other), others);
}

TEST(Meshes, NothingIsKeptOfMeshesThatEnd) {
    const size_t before = qxUtil::getGlobalCache().size();
    {
        const CompactMesh mesh = cube();
        qxGeom::MeshCache::instance().getAdjTris(mesh);
        EXPECT_GT(qxUtil::getGlobalCache().size(), before);
    }
    EXPECT_EQ(qxUtil::getGlobalCache().size(), before);
}

TEST(Polysets, ElementsGoByNumber) {
    PS_Polyset polyset;
    for (int i = 0; i < 6; ++i) polyset.newVertex(i % 3, i / 3, 0);
    const int quads[][4] = {{0, 1, 4, 3}, {1, 2, 5, 4}};
    polyset.newPolygon();
    polyset.newPolygon();
    for (int k = 0; k < 4; ++k)  // in turn, so that both have to move while they grow
        for (const int p : {0, 1}) EXPECT_TRUE(polyset.appendVertex(p, quads[p][k]));
    EXPECT_FALSE(polyset.appendVertex(0, 6));
    EXPECT_TRUE(std::ranges::equal(polyset.polygon(1), quads[1]));

    polyset.clockwise = false;
    polyset.calcNormals();
    EXPECT_EQ(polyset.getVertexPtr(4)->normal[2], 1);
    EXPECT_EQ(polyset.toMesh().triangles.size(), 4u);

    polyset.splitVertices();
    EXPECT_EQ(polyset.numVertices(), 8);
    polyset.mergeVertices(1e-6, 1e-6, 1e-6);
    EXPECT_EQ(polyset.numVertices(), 6);

    const int gone[] = {0, 3, 77};
    polyset.deleteVertices(gone);
    EXPECT_EQ(polyset.numVertices(), 4);
    EXPECT_EQ(polyset.polygon(0).size(), 2u);
    EXPECT_EQ(polyset.getVertexPtr(polyset.polygon(1)[1])->position[0], 2);
    const int first[] = {0};
    polyset.deletePolygons(first);
    EXPECT_EQ(polyset.polygon(0).size(), 4u);
}

TEST(Polysets, PolygonsOfAnyShapeAreFilled) {
    using Corners = std::vector<std::array<double, 2>>;
    const struct {
        const char* name;
        Corners corners;
        double area;
    } cases[] = {
        {"L", {{2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}, {0, 0}}, 3},
        {"arrow", {{0, 0}, {2, 1}, {0, 2}, {1, 1}}, 1},
        {"ring with a cut",
         {{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}, {1, 1}},
         8},
        {"corners on a side", {{0, 0}, {0.1, 0}, {0.7, 0}, {1, 0}, {0.5, 0.1}, {0, 1}}, 0.3},
        {"corners on a leaning side", {{0, 0}, {3, 1}, {6, 2}, {9, 3}, {0, 9}}, 40.5},
        {"corners on all sides",
         {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {3, 1}, {3, 2}, {3, 3}, {2, 3}, {1, 3}, {0, 3}, {0, 2}, {0, 1}},
         9},
    };
    for (const auto& [name, corners, area] : cases)
        for (size_t start = 0; start < corners.size(); ++start)
            for (const bool clockwise : {false, true}) {
                SCOPED_TRACE(std::string(name) + " from corner " + std::to_string(start));
                PS_Polyset polyset;
                polyset.clockwise = clockwise;
                polyset.newPolygon();
                for (size_t i = 0; i < corners.size(); ++i) {
                    const auto& [x, y] = corners[(start + i) % corners.size()];
                    polyset.appendVertex(0, polyset.newVertex(clockwise ? -x : x, 7, -y));  // seen along y
                }
                const qxGeom::CompactMesh mesh = polyset.toMesh();
                double sum = 0;
                for (const qxGeom::Triangle& t : mesh.triangles) {
                    const auto& [a, b, c] = t;
                    const auto& v = mesh.vertices;
                    const double twice =
                        (v[b][2] - v[a][2]) * (v[c][0] - v[a][0]) - (v[b][0] - v[a][0]) * (v[c][2] - v[a][2]);
                    EXPECT_GT(twice, 0) << "turned over, or without an area";
                    sum += twice / 2;
                }
                EXPECT_NEAR(sum, area, 1e-6);
            }
}

TEST(Polysets, TextureCoordinatesFillTheirRange) {
    CompactMesh mesh = cube();
    mesh.uvs.assign(mesh.vertices.size(), {3, 1});
    mesh.uvMin[0] = 2, mesh.uvMax[0] = 4, mesh.uvMax[1] = 2;
    const PS_Polyset polyset(mesh);
    EXPECT_EQ(polyset.getVertexPtr(5)->st[0], 0.5f);
    EXPECT_EQ(polyset.getVertexPtr(5)->st[1], 0.5f);
}

}  // namespace
