#include "commands/meshes/mesh_input.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "commands/meshes/cut_mesh.h"
#include "geometry/meshes/meshes.h"
#include "meshes/mesh_cache.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/points.h"
#include "nurbs/fitting/fit.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "shapes/drawn/polylines.h"

using qxGeom::MeshLine;
using qxLinear::Point;

ReadMesh MeshInput::read() {
    if (!cuts) {
        int32_t count = -1;
        MO_mesh_before_cuts(node, count);
        cuts = count;
    }
    return ReadMesh(node.place(), *cuts);
}

ReadMesh::ReadMesh(const DagNodeInstance& node, int32_t cuts)
    : m_mesh(MO_mesh_before_cuts(node.node(), cuts)),
      m_toWorld(node.worldMatrix()),
      m_toMesh(m_toWorld.inverse()) {
    if (m_mesh) m_tree = qxGeom::MeshCache::instance().getOctree(*m_mesh);
}

ReadMesh::ReadMesh(std::shared_ptr<const qxGeom::CompactMesh> mesh, const qxLinear::AffineMatrix& toWorld)
    : m_mesh(std::move(mesh)), m_toWorld(toWorld), m_toMesh(toWorld.inverse()) {
    if (m_mesh) m_tree = qxGeom::MeshCache::instance().getOctree(*m_mesh);
}

const qxGeom::MeshPlaces& ReadMesh::places() const {
    if (!m_places) m_places = qxGeom::MeshCache::instance().getPlaces(*m_mesh);
    return *m_places;
}

std::vector<Point> ReadMesh::pointsOf(const zq_spline& curveInWorld, double tolerance) const {
    std::vector<Point> points;
    const ZqOwned<zq_spline> polyline(MC_polyline_within(&curveInWorld, tolerance / 4));
    for (int i = 0; polyline && i <= polyline->spans; ++i) points.emplace_back(polyline->cv(i));
    // Rings are drawn with ends that hardly differ.
    if (points.size() > 3 && distance(points.front(), points.back()) <= tolerance)
        points.back() = points.front();
    for (Point& point : points) point = point * toMesh();
    return points;
}

std::vector<ZqOwned<zq_spline>> ReadMesh::curvesAlong(std::span<const MeshLine> lines,
                                                      double tolerance) const {
    std::vector<ZqOwned<zq_spline>> curves;
    for (const MeshLine& line : lines) {
        std::vector<Point> points;
        for (const qxGeom::MeshCoordinate& place : line) points.push_back(Point(place.point) * m_toWorld);
        if (auto curve = MO_curve_near_points(points, tolerance)) curves.push_back(std::move(curve));
    }
    return curves;
}

namespace {

zq_cpl listOf(std::span<const Point> points, double tolerance) {
    zq_cpl list;
    for (const Point& point : points) zq_cpl_app_pt(&list, point.data());
    zq_cpl_rem_dup(&list, 1e-3 * tolerance);
    return list;
}

/// Where the polyline turns by more than a coarse mesh of something round does. Steps as short as the tolerance don't count.
std::vector<size_t> cornersOf(std::span<const Point> points, double tolerance) {
    constexpr double kTurn = 35 * M_PI / 180;
    const double least = 2 * tolerance;
    const size_t count = points.size();
    const bool isRing = count > 3 && points.front() == points.back();
    const size_t steps = isRing ? count - 1 : count;
    const auto next = [&](size_t i, bool isAhead) {
        const size_t start = i;
        do {
            if (!isRing && i == (isAhead ? count - 1 : 0)) return start;
            i = (i + (isAhead ? 1 : steps - 1)) % steps;
        } while (i != start && distance(points[i], points[start]) < least);
        return i;
    };
    std::vector<size_t> corners;
    Point from, to;  // beside the last one
    for (size_t i = 0; i < steps; ++i) {
        const Point& at = points[i];
        if (!corners.empty() && distance(at, points[corners.back()]) < least) {
            // Of points that lie together it is the one farthest out.
            const Point& last = points[corners.back()];
            if (distance(at, from) + distance(at, to) > distance(last, from) + distance(last, to))
                corners.back() = i;
            continue;
        }
        const size_t before = next(i, false), behind = next(i, true);
        if (before == i || behind == i || !(angle(at - points[before], points[behind] - at) > kTurn))
            continue;
        corners.push_back(i), from = points[before], to = points[behind];
    }
    return corners;
}

/// Smooth curves round corners off as far as the points beside them: so each side is one of its own.
ZqOwned<zq_spline> curveWithCorners(std::span<const Point> points, std::vector<size_t> corners,
                                    double tolerance) {
    std::vector<Point> line(points.begin(), points.end());
    if (points.front() == points.back()) {
        line.pop_back();
        std::ranges::rotate(line, line.begin() + ptrdiff_t(corners[0]));
        line.push_back(line.front());
        for (size_t& corner : std::views::reverse(corners)) corner -= corners[0];
    } else {
        corners.insert(corners.begin(), 0);
    }
    corners.push_back(line.size() - 1);
    ZqOwned<zq_spline> curve;
    for (size_t i = 1; i < corners.size(); ++i) {
        const zq_cpl side =
            listOf(std::span(line).subspan(corners[i - 1], corners[i] - corners[i - 1] + 1), tolerance);
        ZqOwned<zq_spline> part(side.count() < 2 ? nullptr : zq_bs_cub_fit_cpl(&side, tolerance));
        if (!part) continue;
        if (!curve)
            curve = std::move(part);
        else if (zq_bs_tmerge(curve.get(), part.get()) != 0)
            return nullptr;
    }
    return curve;
}

}  // namespace

ZqOwned<zq_spline> MO_curve_near_points(std::span<const Point> points, double tolerance) {
    const zq_cpl list = listOf(points, tolerance);
    if (points.size() < 2 || list.count() < 2) return nullptr;
    if (std::vector<size_t> corners = cornersOf(points, tolerance); !corners.empty())
        if (auto curve = curveWithCorners(points, std::move(corners), tolerance)) {
            zq_bs_make_rat(curve.get());
            return curve;
        }
    ZqOwned<zq_spline> curve(zq_bs_cub_fit_cpl(&list, tolerance));
    if (points.size() > 3 && points.front() == points.back()) {
        // Rings are smooth all around, unless their corners make that costly.
        ZqOwned<zq_spline> ring(zq_bsp_cub_fit_cpl(&list, tolerance));
        if (ring && (!curve || ring->spans <= 2 * curve->spans)) curve = std::move(ring);
    }
    zq_bs_make_rat(curve.get());
    return curve;
}
