/*
 * Reads a mesh as it was after a fixed number of cuts, and turns polylines into curves near them.
 * ReadMesh holds the mesh, its tree and both matrices for one run, and converts between the world
 * and the mesh's space. MO_curve_near_points splits a polyline at its corners and where long
 * straight steps meet arcs, fits each part and merges them; without such places, or if that fails,
 * it fits one curve through everything.
 */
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
using qxLinear::Vector;

ReadMesh MeshInput::read() {
    if (!cuts) {
        // Goes in as -1, and what the call leaves here is kept in cuts. Later reads pass that
        // number on, so that cuts made since then don't show.
        int32_t count = -1;
        MO_mesh_before_cuts(node, count);
        cuts = count;
    }
    return ReadMesh(node.place(), *cuts);
}

// m_toMesh is made from m_toWorld and relies on being declared after it. A matrix without an
// inverse leaves it empty, and the object tests false.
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
    // A polyline of 4 spans has 5 corners, hence <=. Without a polyline the result is empty.
    for (int i = 0; polyline && i <= polyline->spans; ++i) points.emplace_back(polyline->cv(i));
    // Rings are drawn with ends that hardly differ.
    if (points.size() > 3 && distance(points.front(), points.back()) <= tolerance)
        points.back() = points.front();
    // Only now, because the tolerance above is a length in the world. Ends made equal stay equal,
    // as both go through the same matrix.
    for (Point& point : points) point = point * toMesh();
    return points;
}

std::vector<ZqOwned<zq_spline>> ReadMesh::curvesAlong(std::span<const MeshLine> lines,
                                                      double tolerance) const {
    std::vector<ZqOwned<zq_spline>> curves;
    for (const MeshLine& line : lines) {
        std::vector<Point> points;
        for (const qxGeom::MeshCoordinate& place : line) points.push_back(Point(place.point) * m_toWorld);
        // Lines that give no curve are skipped, so results don't match the lines by number.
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
    // The next point at least two tolerances away, in either direction. It gives back i itself
    // where an open line ends or a ring has been walked all round, which the caller takes for no
    // neighbour.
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
            // The larger sum of distances to both neighbours marks the point that sticks out more.
            if (distance(at, from) + distance(at, to) > distance(last, from) + distance(last, to))
                corners.back() = i;
            continue;
        }
        const size_t before = next(i, false), behind = next(i, true);
        // Ends of an open line are never corners. An octagon turns by 45 degrees and has eight; a
        // regular twelve-sided ring turns by 30 and has none.
        if (before == i || behind == i || !(angle(at - points[before], points[behind] - at) > kTurn))
            continue;
        corners.push_back(i), from = points[before], to = points[behind];
    }
    return corners;
}

/// Where one part of a curve ends and the next one begins.
struct PartEnd {
    size_t at;
    Vector way;  ///< which both parts have there; zero in a corner
};

/// Where straight lines meet arcs. One cubic through the many points of an arc and the few of a line swings beside it.
std::vector<PartEnd> endsOfLines(std::span<const Point> points, double tolerance) {
    constexpr int kBeside = 4;
    constexpr double kLonger = 3, kStraight = 0.25;
    const auto steps = ptrdiff_t(points.size()) - 1;
    // turnAt below asks for steps down to -5, which wrap to valid numbers only if there are at
    // least 5.
    const bool isRing = steps > kBeside && points.front() == points.back();
    const auto stepAt = [&](ptrdiff_t i) {
        if (isRing) i = (i + steps) % steps;
        return i < 0 || i >= steps ? Vector() : points[i + 1] - points[i];
    };
    const auto turnAt = [&](ptrdiff_t i) { return angle(stepAt(i - 1), stepAt(i)); };
    std::vector<PartEnd> ends;
    for (ptrdiff_t i = 0; i < steps; ++i)
        for (const int side : {-1, 1}) {
            const ptrdiff_t end = side < 0 ? i : i + 1;
            double longest = 0, way = 0, turn = 0;  // of what is beside it
            for (int k = 1; k <= kBeside; ++k) {
                const double step = stepAt(i + side * k).length();
                longest = std::max(longest, step), way += step, turn += turnAt(end + side * k);
            }
            // An arc that went on would turn more where they meet, and rise above this step.
            const double length = stepAt(i).length(), bend = turn / std::max(way, tolerance);
            // bend is turning per length, and bend * length² / 8 is how far an arc would rise
            // above this step. For a bend of 0.1 and a length of 4 that is 0.2, so at a tolerance
            // of 0.01 the step can't belong to the arc. It also has to leave the arc nearly
            // straight on: here by less than 0.05 radians.
            if (length > kLonger * longest && bend * length * length / 8 > tolerance &&
                turnAt(end) < kStraight * bend * length / 2)
                ends.push_back({size_t(isRing ? end % steps : end), stepAt(i)});
        }
    return ends;
}

std::vector<PartEnd> partEndsOf(std::span<const Point> points, double tolerance) {
    std::vector<PartEnd> ends;
    for (const size_t corner : cornersOf(points, tolerance)) ends.push_back({corner, {}});
    std::ranges::move(endsOfLines(points, tolerance), std::back_inserter(ends));
    // Corners were added first and the sort is stable, so where a corner and a line's end share a
    // point, unique keeps the corner with its free direction.
    std::ranges::stable_sort(ends, {}, &PartEnd::at);
    const auto same = std::ranges::unique(ends, {}, &PartEnd::at);
    ends.erase(same.begin(), same.end());
    return ends;
}

/// Smooth curves round corners off as far as the points beside them: so each part is a curve of its own.
ZqOwned<zq_spline> curveInParts(std::span<const Point> points, std::vector<PartEnd> ends, double tolerance) {
    std::vector<Point> line(points.begin(), points.end());
    if (points.front() == points.back()) {
        line.pop_back();
        std::ranges::rotate(line, line.begin() + ptrdiff_t(ends[0].at));
        line.push_back(line.front());
        // Backwards, because ends[0].at is subtracted from all and must become 0 last. On a ring
        // of 10 steps, ends at 3 and 7 become 0 and 4, and the closing one is 10.
        for (PartEnd& end : std::views::reverse(ends)) end.at -= ends[0].at;
        ends.push_back({line.size() - 1, ends[0].way});
    } else {
        ends.insert(ends.begin(), PartEnd{0, {}});
        ends.push_back({line.size() - 1, {}});
    }
    ZqOwned<zq_spline> curve;
    for (size_t i = 1; i < ends.size(); ++i) {
        const PartEnd &from = ends[i - 1], &to = ends[i];
        // The + 1 lets neighbouring parts share their end point, so that they can be merged.
        const zq_cpl side = listOf(std::span(line).subspan(from.at, to.at - from.at + 1), tolerance);
        ZqOwned<zq_spline> part(
            side.count() < 2 ? nullptr : zq_bs_cub_fit_cpl(&side, tolerance, from.way.data(), to.way.data()));
        if (!part) continue;
        // Parts too short to fit were skipped, so the first curve may come from a later part. A
        // failed merge gives up on parts altogether.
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
    if (std::vector<PartEnd> ends = partEndsOf(points, tolerance); !ends.empty())
        if (auto curve = curveInParts(points, std::move(ends), tolerance)) {
            zq_bs_make_rat(curve.get());
            return curve;
        }
    ZqOwned<zq_spline> curve(zq_bs_cub_fit_cpl(&list, tolerance));
    if (points.size() > 3 && points.front() == points.back()) {
        // Rings are smooth all around, unless their corners make that costly.
        ZqOwned<zq_spline> ring(zq_bsp_cub_fit_cpl(&list, tolerance));
        // If the open fit has 6 spans, a ring of up to 12 replaces it; one of 13 doesn't.
        if (ring && (!curve || ring->spans <= 2 * curve->spans)) curve = std::move(ring);
    }
    zq_bs_make_rat(curve.get());
    return curve;
}
