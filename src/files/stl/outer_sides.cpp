#include "files/stl/outer_sides.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "base/box_tree.h"
#include "base/linear/points.h"
#include "base/os/tasks.h"
#include "meshes/places.h"

namespace qxDMA {

namespace {

using qxGeom::CompactMesh;
using qxLinear::Point;
using qxLinear::Vector;

Point cornerOf(const CompactMesh& mesh, int32_t vertex) {
    const qxGeom::Float3& p = mesh.vertices[vertex];
    return {p[0], p[1], p[2]};
}

/// Below 0 for a closed body whose triangles face inwards.
double volumeOf(const CompactMesh& mesh) {
    double sixfold = 0;
    const Point from =
        cornerOf(mesh, mesh.triangles[0][0]);  // far from the origin the sum would lose its digits
    for (const qxGeom::Triangle& t : mesh.triangles)
        sixfold +=
            dot(cornerOf(mesh, t[0]) - from, cross(cornerOf(mesh, t[1]) - from, cornerOf(mesh, t[2]) - from));
    return sixfold / 6;
}

/// The triangles fill the whole view from there, not half of it or none.
bool isWithin(const Point& place, const CompactMesh& body) {
    double view = 0;
    for (const qxGeom::Triangle& t : body.triangles) {
        const Vector a = cornerOf(body, t[0]) - place, b = cornerOf(body, t[1]) - place,
                     c = cornerOf(body, t[2]) - place;
        const double la = a.length(), lb = b.length(), lc = c.length();
        view += 2 * std::atan2(dot(a, cross(b, c)),
                               la * lb * lc + dot(a, b) * lc + dot(b, c) * la + dot(c, a) * lb);
    }
    return std::abs(view) > 3 * std::numbers::pi;
}

/// Also where its sides have corners of their own.
bool isClosed(const CompactMesh& mesh) {
    return meshBoundaries(mesh).empty() || meshBoundaries(meshJoined(mesh, qxGeom::MeshPlaces(mesh))).empty();
}

qx::Box boxOf(const CompactMesh& mesh) {
    qx::Box box;
    for (const qxGeom::Float3& p : mesh.vertices) box.include(Point(p[0], p[1], p[2]));
    return box;
}

}  // namespace

void turnOuterSidesOut(std::span<CompactMesh* const> bodies) {
    std::vector<char> isTurned(bodies.size());
    qxUtil::parallelFor(bodies.size(), 1, [&](size_t i) {
        const CompactMesh& mesh = *bodies[i];
        isTurned[i] = !mesh.triangles.empty() && volumeOf(mesh) < 0 && isClosed(mesh);
    });
    if (std::ranges::count(isTurned, 0) == std::ssize(isTurned)) return;

    std::vector<qx::Box> boxes(bodies.size());
    qxUtil::parallelFor(bodies.size(), 1, [&](size_t i) { boxes[i] = boxOf(*bodies[i]); });
    const qx::BoxTree tree(boxes);
    qxUtil::parallelFor(bodies.size(), 1, [&](size_t i) {
        if (!isTurned[i]) return;
        const Point place = cornerOf(*bodies[i], bodies[i]->triangles[0][0]);
        isTurned[i] =
            !tree.find([&](const qx::Box& cell) { return cell.contains(place); },
                       [&](int32_t other) {
                           return other != static_cast<int32_t>(i) && boxes[other].contains(boxes[i].min()) &&
                                  boxes[other].contains(boxes[i].max()) && isWithin(place, *bodies[other]);
                       });
    });
    for (size_t i = 0; i < bodies.size(); ++i)
        if (isTurned[i]) meshReverse(*bodies[i]);
}

}  // namespace qxDMA
