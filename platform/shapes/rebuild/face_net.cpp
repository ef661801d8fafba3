/*
 * Meshes faces and joins the meshes into one net, in which neighbours share the points they have
 * in common. The constructor numbers the points and keeps, beside each triangle, where its corners
 * lie on its own face. `borders` then needs only these numbers: edges used by a single triangle
 * are chained into rings. If the meshing fails, all lists stay empty, and there are no borders.
 */
#include "shapes/rebuild/face_net.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "nurbs/build.h"
#include "nurbs/triangles/tessellate.h"

using qxLinear::Point;

FaceNet::FaceNet(const zq_face* faces, const nurbs::MeshLimits& limits) {
    const nurbs::Tessellation tessellation = nurbs::tessellate(faces, limits);
    if (!tessellation.done()) return;
    std::unordered_map<int64_t, int32_t> numbers;
    for (int face = 0; face < int(tessellation.faces.size()); ++face) {
        const nurbs::FaceMesh& mesh = tessellation.faces[face];
        std::vector<int32_t> number;
        for (const nurbs::MeshVertex& vertex : mesh.vertices) {
            // Places from 0 on are common to all faces, so their key leaves the face out; negative
            // ones count within their face only. Place 5 has the key 5 in any face, while -1 in
            // face 0 and -1 in face 1 get different ones.
            const int64_t owner = vertex.place < 0 ? face + 1 : 0;
            const auto [known, isNew] =
                numbers.try_emplace(owner << 32 | uint32_t(vertex.place), int32_t(points.size()));
            if (isNew) points.emplace_back(vertex.point);
            number.push_back(known->second);
        }
        for (const std::array<int, 3>& t : mesh.triangles) {
            const qxGeom::Triangle triangle{number[t[0]], number[t[1]], number[t[2]]};
            // Corners that became one point leave a triangle without area, whose edges would upset
            // the count in `borders`.
            if (triangle[0] == triangle[1] || triangle[1] == triangle[2] || triangle[0] == triangle[2])
                continue;
            triangles.push_back(triangle);
            corners.emplace_back();
            for (int k = 0; k < 3; ++k)
                corners.back()[k] = {face, mesh.vertices[t[k]].uv[0], mesh.vertices[t[k]].uv[1],
                                     points[triangle[k]]};
        }
    }
}

std::vector<std::vector<int32_t>> FaceNet::borders() const {
    std::unordered_map<int64_t, int> uses;
    // The smaller number goes first, so 3 to 7 and 7 to 3 are the same edge.
    const auto edge = [](int32_t a, int32_t b) { return int64_t(std::min(a, b)) << 32 | std::max(a, b); };
    const auto forEdges = [&](const auto& visit) {
        for (const qxGeom::Triangle& t : triangles)
            for (int k = 0; k < 3; ++k) visit(t[k], t[(k + 1) % 3]);
    };
    forEdges([&](int32_t a, int32_t b) { ++uses[edge(a, b)]; });
    std::unordered_multimap<int32_t, int32_t> next;
    forEdges([&](int32_t a, int32_t b) {
        if (uses[edge(a, b)] == 1) next.emplace(a, b);
    });
    std::vector<std::vector<int32_t>> rings;
    while (!next.empty()) {
        std::vector<int32_t>& ring = rings.emplace_back(1, next.begin()->first);
        // Each step uses up its edge, and the walk ends where no way leads on. A lone triangle
        // gives 0, 1, 2, 0, or the same from another corner. Where borders touch in a point,
        // several ways start there, hence the multimap.
        for (auto way = next.begin(); way != next.end(); way = next.find(ring.back())) {
            ring.push_back(way->second);
            next.erase(way);
        }
    }
    return rings;
}

std::vector<int32_t> FaceNet::border(const Point& beside) const {
    std::vector<std::vector<int32_t>> rings = borders();
    const auto away2 = [&](const std::vector<int32_t>& ring) {
        double least2 = HUGE_VAL;
        // Measured to the corners of the net, not to the edges between them.
        for (const int32_t i : ring) least2 = std::min(least2, distance2(points[i], beside));
        return least2;
    };
    if (rings.empty()) return {};
    return std::move(*std::ranges::min_element(rings, {}, away2));
}
