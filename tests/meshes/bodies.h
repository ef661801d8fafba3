// Triangle meshes for tests: bodies that are closed and share their vertices, and sheets.
#pragma once
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>

#include "base/linear/matrix.h"
#include "meshes/compact_mesh.h"

/// A cube from -1 to 1 whose sides have `n` by `n` squares, each place carried along by a function.
inline qxGeom::CompactMesh cubeMesh(int n,
                                    const std::function<qxLinear::Point(const qxLinear::Point&)>& shape) {
    qxGeom::CompactMesh mesh;
    // Numbers of the vertices by their place on the lattice. Places on the cube's edges and
    // corners are reached from two or three sides and must get one vertex, or the body would not
    // be closed.
    std::map<std::array<int, 3>, int> numbers;
    const auto vertex = [&](const std::array<int, 3>& place) {
        // The count before the push is the number that the new vertex gets; for a known place it
        // is ignored.
        const auto [known, isNew] = numbers.try_emplace(place, int(mesh.vertices.size()));
        if (isNew) {
            // Carries 0..n to -1..1: with n = 4, place 3 becomes 0.5.
            const qxLinear::Point at =
                shape({2.0 * place[0] / n - 1, 2.0 * place[1] / n - 1, 2.0 * place[2] / n - 1});
            mesh.vertices.push_back({float(at[0]), float(at[1]), float(at[2])});
        }
        return known->second;
    };
    for (int axis = 0; axis < 3; ++axis)
        for (const int side : {0, n})
            for (int i = 0; i < n; ++i)
                for (int j = 0; j < n; ++j) {
                    const auto at = [&](int u, int v) {
                        std::array<int, 3> place;
                        // The other two axes follow in cyclic order, so that u, v and the axis are
                        // right-handed on each side.
                        place[axis] = side, place[(axis + 1) % 3] = u, place[(axis + 2) % 3] = v;
                        return vertex(place);
                    };
                    int a = at(i, j), b = at(i + 1, j), c = at(i + 1, j + 1), d = at(i, j + 1);
                    // The corners run counter-clockwise seen from the positive end of the axis.
                    // That faces outward at n but inward at 0, where the swap turns both triangles
                    // round.
                    if (side == 0) std::swap(b, d);
                    mesh.triangles.push_back({a, b, c}), mesh.triangles.push_back({a, c, d});
                }
    return mesh;
}
inline qxGeom::CompactMesh boxMesh(int n, const qxLinear::Point& low, const qxLinear::Point& high) {
    return cubeMesh(n, [&](const qxLinear::Point& p) {
        qxLinear::Point at;
        // (p + 1) / 2 goes from 0 to 1: between 5 and 6, p = 0 gives 5.5.
        for (int k = 0; k < 3; ++k) at[k] = low[k] + (p[k] + 1) / 2 * (high[k] - low[k]);
        return at;
    });
}
inline qxGeom::CompactMesh ballMesh(int n, double radius, const qxLinear::Point& middle = {}) {
    return cubeMesh(n, [&](const qxLinear::Point& p) {
        // Keeps -1, 0 and 1 where they are and spaces the lines between by equal angles, so
        // squares near the cube's corners don't shrink as much on the ball.
        const auto even = [](double x) { return std::tan(x * std::numbers::pi / 4); };
        return middle + qxLinear::Normal(even(p[0]), even(p[1]), even(p[2])) * radius;
    });
}
/// Over the square from 0 to 1, seen from above where the shape's height is z.
inline qxGeom::CompactMesh sheetMesh(int columns, int rows,
                                     const std::function<qxLinear::Point(double, double)>& shape) {
    qxGeom::CompactMesh mesh;
    for (int j = 0; j <= rows; ++j)
        for (int i = 0; i <= columns; ++i) {
            const qxLinear::Point at = shape(double(i) / columns, double(j) / rows);
            mesh.vertices.push_back({float(at[0]), float(at[1]), float(at[2])});
            // The first row and column only begin squares; each later vertex completes the one
            // before and below it.
            if (i == 0 || j == 0) continue;
            // A row has columns + 1 vertices. With 4 columns the first square is complete at d =
            // 6, with c = 5, b = 1 and a = 0.
            const int d = int(mesh.vertices.size()) - 1, c = d - 1, b = d - columns - 1, a = b - 1;
            mesh.triangles.push_back({a, b, d}), mesh.triangles.push_back({a, d, c});
        }
    return mesh;
}

// Areas have no sign here, so triangles that are folded over add to the sum as well.
inline double areaOf(const qxGeom::CompactMesh& mesh) {
    double sum = 0;
    for (const qxGeom::Triangle& t : mesh.triangles) {
        const auto at = [&](int k) { return qxLinear::Point(mesh.vertices[t[k]].data()); };
        sum += cross(at(1) - at(0), at(2) - at(0)).length() / 2;
    }
    return sum;
}
