/*
 * Gives mesh vertices on a crease a normal of their own for each side of it, where one shared
 * normal would fit neither. separateSides takes the range of all vertex parameters and collects
 * the creases there; without any, the mesh stays as it is. Otherwise SideSplitter marks the
 * vertices on creases, then goes through the triangles once and points each marked corner to the
 * copy for the side on which the triangle lies. Triangles are neither added nor reordered, and new
 * vertices go to the end, so old numbers stay valid.
 */
#include "nurbs/triangles/sides.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/triangles/growing_mesh.h"

namespace nurbs {
namespace {

class SideSplitter {
 public:
    SideSplitter(const zq_surface& surface, const Creases& creases, FaceMesh& mesh)
        : m_surface(surface), m_creases(creases), m_mesh(mesh) {}

    void run() {
        m_isOnU.reserve(m_mesh.vertices.size()), m_isOnV.reserve(m_mesh.vertices.size());
        for (const MeshVertex& vertex : m_mesh.vertices) {
            m_isOnU.push_back(isOn(m_creases.u, vertex.uv[0]));
            m_isOnV.push_back(isOn(m_creases.v, vertex.uv[1]));
        }
        for (auto& triangle : m_mesh.triangles) {
            double middle[2] = {};
            for (const int corner : triangle)
                for (const int k : {0, 1}) middle[k] += m_mesh.vertices[corner].uv[k] / 3;
            // Each corner is replaced once, so the number looked up is still an old one. The marks
            // cover only the vertices that were there at the start.
            for (int& corner : triangle)
                if (m_isOnU[corner] || m_isOnV[corner]) corner = cornerOn(corner, middle);
        }
    }

 private:
    using Copies = std::vector<std::pair<ZqQuadrant, int>>;

    static bool isOn(const std::vector<double>& lines, double t) {
        const double reach = lines.empty() ? 0 : kSameParameter * (1 + std::abs(t));
        const auto next = std::ranges::lower_bound(lines, t - reach);
        return next != lines.end() && *next <= t + reach;
    }

    /// The corner's copy for triangles on that side of it.
    int cornerOn(int corner, const double* middle) {
        const double* at = m_mesh.vertices[corner].uv;
        // The triangle's middle decides: for a corner at u = 0.5 on a crease and a middle at 0.4,
        // the normal is taken from before it. In a direction without a crease the side makes no
        // difference and stays false, so that no needless copies arise.
        const bool isBefore = m_isOnU[corner] && middle[0] < at[0],
                   isBelow = m_isOnV[corner] && middle[1] < at[1];
        const ZqQuadrant side = quadrant(isBefore, isBelow);
        Copies& copies = m_copies[corner];
        const auto known = std::ranges::find(copies, side, &Copies::value_type::first);
        if (known != copies.end()) return known->second;

        MeshVertex copy = m_mesh.vertices[corner];
        // Where there is no normal from that side, the corner keeps its number, and nothing is
        // remembered.
        if (zq_eval2_normal(at[0], at[1], &m_surface, side, copy.normal) != 0) return corner;
        constexpr double kSmooth = 0.9999;  // the cosine of about 0.8 degrees
        const auto same = std::ranges::find_if(copies, [&](const auto& other) {
            return zq_v_dot(m_mesh.vertices[other.second].normal, copy.normal, 3) > kSmooth;
        });
        // A side whose normal is nearly that of a known copy shares it. The first side takes over
        // the old vertex, so that none is left unused, and only further ones add a vertex.
        const int number = same != copies.end() ? same->second
                           : copies.empty()     ? corner
                                                : static_cast<int>(m_mesh.vertices.size());
        if (copies.empty()) m_mesh.vertices[corner] = copy;
        if (number == static_cast<int>(m_mesh.vertices.size())) m_mesh.vertices.push_back(copy);
        copies.emplace_back(side, number);
        return number;
    }

    const zq_surface& m_surface;
    const Creases& m_creases;
    FaceMesh& m_mesh;
    std::vector<bool> m_isOnU, m_isOnV;
    std::unordered_map<int, Copies> m_copies;
};

}  // namespace

void separateSides(const zq_surface& surface, FaceMesh& mesh) {
    if (mesh.triangles.empty()) return;
    Rectangle rectangle{HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
    for (const MeshVertex& vertex : mesh.vertices) {
        rectangle.u0 = std::min(rectangle.u0, vertex.uv[0]),
        rectangle.u1 = std::max(rectangle.u1, vertex.uv[0]);
        rectangle.v0 = std::min(rectangle.v0, vertex.uv[1]),
        rectangle.v1 = std::max(rectangle.v1, vertex.uv[1]);
    }
    const Creases creases = Creases::withSides(SurfaceView(surface), rectangle);
    if (!creases.u.empty() || !creases.v.empty()) SideSplitter(surface, creases, mesh).run();
}

}  // namespace nurbs
