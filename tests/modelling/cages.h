// Cages for tests.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>

#include "modelling/cage.h"

namespace cages {

using qxDGD::SubdivControlCage;
using qxLinear::Point;
using FaceList = std::vector<std::vector<int32_t>>;

// Faces name points by their place in the list. A face that the cage refuses fails the calling
// test, yet the cage is still returned.
inline SubdivControlCage cageOf(const std::vector<Point>& points, const FaceList& faces) {
    SubdivControlCage cage;
    for (const Point& p : points) cage.addVertex(p);
    for (const auto& face : faces) EXPECT_NE(cage.addFace(face), qxGeom::kNone);
    return cage;
}

inline void crease(SubdivControlCage& cage, int32_t a, int32_t b, float sharpness) {
    // The two directions of an edge have numbers of their own, so both are set; at a border one of
    // them is missing.
    for (const int32_t e : {cage.find(a, b), cage.find(b, a)})
        if (e != qxGeom::kNone) cage.editEdge(e) = sharpness;
}

inline std::vector<int32_t> allFaces(const SubdivControlCage& cage) {
    std::vector<int32_t> faces;
    cage.eachFace([&](int32_t f) { faces.push_back(f); });
    return faces;
}

/// A sheet of squares with edges of length 1, bent.
template <class Height>
SubdivControlCage sheet(int32_t columns, int32_t rows, Height height) {
    std::vector<Point> points;
    FaceList faces;
    for (int32_t y = 0; y <= rows; ++y)
        for (int32_t x = 0; x <= columns; ++x) {
            points.emplace_back(double(x), double(y), height(x, y));
            // A row holds columns + 1 vertices. In a sheet of 3 columns the square at (1, 0) gets
            // 1, 2, 6, 5, which is anticlockwise seen from above.
            const int32_t a = y * (columns + 1) + x;
            if (x < columns && y < rows) faces.push_back({a, a + 1, a + columns + 2, a + columns + 1});
        }
    return cageOf(points, faces);
}

inline SubdivControlCage box(double x = 1, double y = 1, double z = 1) {
    std::vector<Point> points;
    // Bits 0, 1 and 2 of the number choose x, y and z: corner 5 is (x, 0, z). The faces below list
    // their corners so that they show outwards.
    for (int i = 0; i < 8; ++i) points.emplace_back(i & 1 ? x : 0, i & 2 ? y : 0, i & 4 ? z : 0);
    return cageOf(points,
                  {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}});
}

/// A cube of squares with edges of length 1, so many along each side.
inline SubdivControlCage block(int32_t size) {
    std::map<std::array<int32_t, 3>, int32_t> known;
    std::vector<Point> points;
    FaceList faces;
    const auto vertex = [&](std::array<int32_t, 3> at) {
        // Squares that touch, even round an edge of the cube, must share vertices, or the cage
        // falls apart. The map keeps the first number given to a place: a size of 2 gives 26
        // vertices for 24 faces.
        const auto [found, isNew] = known.emplace(at, int32_t(points.size()));
        if (isNew) points.emplace_back(double(at[0]), double(at[1]), double(at[2]));
        return found->second;
    };
    for (int axis = 0; axis < 3; ++axis)
        for (const int32_t end : {0, size})
            for (int32_t i = 0; i < size; ++i)
                for (int32_t j = 0; j < size; ++j) {
                    auto& face = faces.emplace_back();
                    for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
                        std::array<int32_t, 3> at{};
                        at[axis] = end, at[(axis + 1) % 3] = i + x, at[(axis + 2) % 3] = j + y;
                        face.push_back(vertex(at));
                    }
                    // At the far end this order of axes shows outwards; at 0 the same order would
                    // show inwards.
                    if (end == 0) std::ranges::reverse(face);
                }
    return cageOf(points, faces);
}

/// Below 0 for a closed one whose faces show their inner sides.
inline double volume(const SubdivControlCage& cage) {
    double sum = 0;
    cage.eachFace([&](int32_t f) {
        const auto c = cage.corners(f);
        // A fan of triangles from the first corner. Each makes a tetrahedron with the origin,
        // whose volume is a sixth of this product; parts outside the cage cancel by their signs.
        for (size_t i = 2; i < c.size(); ++i)
            sum += dot(qxLinear::Vector(cage.vertex(c[0])),
                       cross(qxLinear::Vector(cage.vertex(c[i - 1])), qxLinear::Vector(cage.vertex(c[i]))));
    });
    return sum / 6;
}

/// A cage as users leave them behind: a bent sheet in which faces were cut across, taken away or put together, and edges creased.
/// Vertices have up to eight faces.
inline SubdivControlCage random(unsigned seed, int32_t size = 8, bool withCreases = true) {
    // The seed fixes the cage; one more draw anywhere would change what comes after it.
    std::mt19937 random(seed);
    const auto share = [&] { return double(random() % 1000) / 1000; };
    const double bendX = share() * 0.5, bendY = share() * 0.5;
    SubdivControlCage cage = sheet(size, size, [&](int32_t x, int32_t y) {
        return bendX * x * x / size + std::sin(bendY * y) + 0.2 * share();
    });
    for (const int32_t f : allFaces(cage)) {
        const auto c = cage.corners(f);
        // About 70 of 100 faces stay, 5 go, and 25 are cut into two triangles.
        const double what = share();
        if (what > 0.3) continue;
        cage.removeFace(f);
        if (what < 0.05) continue;  // a hole
        const bool turned = random() % 2;
        if (turned) {
            cage.addFace(std::array{c[0], c[1], c[2]});
            cage.addFace(std::array{c[0], c[2], c[3]});
        } else {
            cage.addFace(std::array{c[0], c[1], c[3]});
            cage.addFace(std::array{c[1], c[2], c[3]});
        }
    }
    cage.eachVertex([&](int32_t v) {
        // Holes that touch at a corner leave a vertex with separate fans of faces. They are split
        // off until one is left.
        for (auto fans = cage.fans(v); fans.size() > 1; fans.pop_back()) cage.splitFan(fans.back());
    });
    if (withCreases)
        for (int32_t e = 0; e < cage.edgeEnd(); ++e)
            if (cage.hasEdge(e) && share() < 0.03)
                crease(cage, cage.from(e), cage.to(e), random() % 2 ? qxDGD::kSharp : float(share() * 4));
    cage.compact();
    return cage;
}

/// Some edges taken away, so that faces have up to eight corners.
inline void mergeSome(SubdivControlCage& cage, std::mt19937& random) {
    for (int i = 0; i < 4; ++i) {
        const auto e = int32_t(random() % unsigned(cage.edgeEnd()));
        if (!cage.hasEdge(e) || cage.twin(e) == qxGeom::kNone) continue;
        std::vector<int32_t> corners;
        // Goes round both faces but skips the shared edge itself, so two squares give 3 + 3
        // corners and its ends come once each.
        for (const int32_t start : {e, cage.twin(e)})
            for (int32_t each = cage.next(start); each != start; each = cage.next(each))
                corners.push_back(cage.from(each));
        const SubdivControlCage before = cage;
        cage.removeFace(cage.faceOf(cage.twin(e)));
        cage.removeFace(cage.faceOf(e));
        // Both faces are gone by now, so if the joined one is refused the copy has to come back.
        if (cage.addFace(corners) == qxGeom::kNone) cage = before;
    }
}

}  // namespace cages
