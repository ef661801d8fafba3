#include "nurbs/triangles/growing_mesh.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"

namespace nurbs {

MeshVertex GrowingMesh::vertexAt(double u, double v) const {
    MeshVertex vertex;
    double d[9];
    evaluate(view, u, v, 1, d);
    zq_V_copy(d, vertex.point, 3);
    zq_V_AxB(d + 3, d + 6, vertex.normal);
    // At a pole, and where rounding leads beyond it, one derivative is rounding only, and so is its product with the other.
    const double su = zq_v_len(d + 3, 3) * (rectangle.u1 - rectangle.u0);
    const double sv = zq_v_len(d + 6, 3) * (rectangle.v1 - rectangle.v0);
    const double area = zq_v_len(vertex.normal, 3);
    const double speeds = zq_v_len(d + 3, 3) * zq_v_len(d + 6, 3);
    constexpr double kPole = 1e-6;      // of the other speed
    constexpr double kParallel = 1e-8;  // the sine of the angle between both
    if (std::min(su, sv) > kPole * std::max(su, sv) && area > kParallel * speeds)
        zq_V_aA(1 / area, vertex.normal, vertex.normal, 3);
    else if (zq_eval2_normal(u, v, &m_surface, ZQ_AFTER, vertex.normal) != 0)
        zq_V_set3(0, 0, 0, vertex.normal);
    vertex.uv[0] = u, vertex.uv[1] = v;
    return vertex;
}

void GrowingMesh::normalAt(double u, double v, ZqQuadrant side, double* normal) const {
    if (zq_eval2_normal(u, v, &m_surface, side, normal) != 0) zq_V_set3(0, 0, 0, normal);
}

void GrowingMesh::mendNormals(double chord) {
    constexpr double kAway = 0.3;  // the cosine of an angle to a triangle
    std::vector<std::array<double, 3>> around(vertices.size());
    std::vector<bool> isRight(vertices.size());
    for (const std::array<int, 3>& triangle : triangles) {
        double way[2][3], normal[3];
        for (const int i : {0, 1})
            zq_V_AmB(vertices[triangle[i + 1]].point, vertices[triangle[0]].point, way[i], 3);
        zq_V_AxB(way[0], way[1], normal);
        const double twiceArea = zq_v_len(normal, 3);
        if (twiceArea <= chord * std::max(zq_v_len(way[0], 3), zq_v_len(way[1], 3))) continue;
        for (const int corner : triangle) {
            if (zq_v_dot(normal, vertices[corner].normal, 3) >= kAway * twiceArea) isRight[corner] = true;
            for (int c = 0; c < 3; ++c) around[corner][c] += normal[c];
        }
    }
    for (size_t i = 0; i < vertices.size(); ++i)
        if (!isRight[i] && zq_V_unit(around[i].data(), 3) == 0)
            zq_V_copy(around[i].data(), vertices[i].normal, 3);
}

void GrowingMesh::giveMissingNormals() {
    const auto isMissing = [&](const MeshVertex& vertex) { return zq_v_len(vertex.normal, 3) == 0; };
    if (std::ranges::none_of(vertices, isMissing)) return;
    for (const std::array<int, 3>& triangle : triangles) {
        double way[2][3], normal[3];
        for (const int i : {0, 1})
            zq_V_AmB(vertices[triangle[i + 1]].point, vertices[triangle[0]].point, way[i], 3);
        zq_V_AxB(way[0], way[1], normal);
        if (zq_V_unit(normal, 3) != 0) continue;
        for (const int corner : triangle)
            if (isMissing(vertices[corner])) zq_V_copy(normal, vertices[corner].normal, 3);
    }
    for (MeshVertex& vertex : vertices)
        if (isMissing(vertex)) zq_V_set3(0, 0, 1, vertex.normal);
}

}  // namespace nurbs
