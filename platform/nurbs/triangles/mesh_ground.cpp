#include "nurbs/triangles/mesh_ground.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/tolerances.h"

namespace nurbs {
namespace {

/// `at` takes a parameter within one surface to the other one. Trims may run on across a seam.
template <class At>
void move(double* uv, const zq_surface& from, const zq_surface& to, At at) {
    for (const bool v : {false, true}) {
        const auto &old = v ? from.v : from.u, &now = v ? to.v : to.u;
        const double size = old.end() - old.start();
        const bool isWithin = uv[v] >= old.start() && uv[v] <= old.end();
        const double rounds = isWithin ? 0 : std::floor((uv[v] - old.start()) / size);
        uv[v] = at(v, uv[v] - rounds * size) + rounds * (now.end() - now.start());
    }
}

/// A surface that stands still at a fold hardly tells a place on it from those beside: there is one corner, and it lies on the fold.
double ontoKnot(const zq_surface::Direction& direction, double t) {
    const double near = 1e-6 * (direction.end() - direction.start());
    const auto knot = std::ranges::lower_bound(direction.knots, t - near);
    return knot != direction.knots.end() && *knot <= t + near ? *knot : t;
}

}  // namespace

MeshGround::MeshGround(const zq_surface& given, const MeshLimits& limits) : m_given(given) {
    if (limits.stepsU > 0 || limits.stepsV > 0) return;
    m_steady.emplace(given, ZQ_tol_dist);
    if (m_steady->isGiven()) m_steady.reset();
}

void MeshGround::toGround(double* uv) const {
    if (!m_steady) return;
    move(uv, m_given, surface(), [&](bool v, double given) {
        return ontoKnot(v ? surface().v : surface().u, m_steady->steadyAt(v, given));
    });
}

void MeshGround::toGiven(FaceMesh& mesh) const {
    if (!m_steady) return;
    mesh.domain = {m_given.u.start(), m_given.v.start(), m_given.u.end(), m_given.v.end()};
    for (MeshVertex& vertex : mesh.vertices)
        move(vertex.uv, surface(), m_given, [&](bool v, double t) { return m_steady->givenAt(v, t).t; });
}

}  // namespace nurbs
