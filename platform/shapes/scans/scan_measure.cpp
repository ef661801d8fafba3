#include "shapes/scans/scan_measure.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/os/tasks.h"
#include "meshes/closest.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/median.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kNoise = 5;  // deviations

/// Of the scan from the surface, in the middle of the points of a cell.
double leftOut(const zq_surface& surface, const ScanPart& part, std::span<const qxGeom::FlatPoint> flat,
               double noise) {
    constexpr size_t kFew = 9, kMostSide = 16;
    const size_t side = std::clamp(size_t(std::sqrt(double(flat.size()) / kFew)), size_t(1), kMostSide);
    std::vector<std::vector<int32_t>> cells(side * side);
    const auto cellOf = [=](double t) { return std::min(size_t(std::max(t, 0.) * double(side)), side - 1); };
    for (size_t i = 0; i < flat.size(); ++i)
        cells[cellOf(flat[i][1]) * side + cellOf(flat[i][0])].push_back(int32_t(i));
    const nurbs::SurfaceSearch search(&surface);
    if (!search.isUsable()) return HUGE_VAL;
    std::vector<double> offs(cells.size());
    qxUtil::parallelFor(cells.size(), 1, [&](size_t i) {
        const size_t count = cells[i].size(), some = std::min(count, kFew);
        std::vector<double> distances;
        for (size_t k = 0; k < some; ++k) {
            nurbs::SurfacePoint at;
            if (search.closest(part.points[cells[i][k * count / some]].data(), at, 1e300))
                distances.push_back(std::abs(at.distance));
        }
        if (distances.size() > 2) offs[i] = nurbs::median(distances);
    });
    const double most = std::ranges::max(offs);
    return most > kNoise * noise ? most : 0;
}

/// Its triangles, from its first point on: floats are finest there.
qxGeom::CompactMesh meshOf(const ScanPart& part) {
    qxGeom::CompactMesh mesh;
    for (const Point& point : part.points) {
        const Vector at = point - part.points[0];
        mesh.vertices.push_back({float(at[0]), float(at[1]), float(at[2])});
    }
    mesh.triangles = part.triangles;
    return mesh;
}

/// Of the surface from the triangles.
double beside(const zq_surface& surface, const ScanPart& part, double noise) {
    const qxGeom::CompactMesh mesh = meshOf(part);
    const auto lengthOf = [&](int32_t a, int32_t b) { return distance(part.points[a], part.points[b]); };
    // Beside a border the surface may go on: over a hole to its middle, and past the teeth of an outline.
    std::vector<double> borders(part.points.size());
    std::vector<double> rings;
    const std::vector<std::vector<int32_t>> boundaries = qxGeom::meshBoundaries(mesh);
    for (const std::vector<int32_t>& ring : boundaries) {
        rings.push_back(lengthOf(ring.back(), ring[0]));
        for (size_t i = 1; i < ring.size(); ++i) rings.back() += lengthOf(ring[i], ring[i - 1]);
    }
    const size_t outline = std::ranges::max_element(rings) - rings.begin();
    for (size_t i = 0; i < boundaries.size(); ++i)
        for (const int32_t v : boundaries[i])
            borders[v] = i == outline ? rings[i] / double(boundaries[i].size()) : rings[i] / 4;

    constexpr int kSide = 40;
    std::vector<double> offs((kSide + 1) * (kSide + 1));
    const qx::BoxTree tree = qxGeom::meshOctree(mesh);
    qxUtil::parallelFor(offs.size(), 16, [&](size_t i) {
        const Point at = nurbs::pointAt(
            surface, std::lerp(surface.u.start(), surface.u.end(), double(i % (kSide + 1)) / kSide),
            std::lerp(surface.v.start(), surface.v.end(), double(i / (kSide + 1)) / kSide));
        qxGeom::MeshCoordinate nearest;
        if (!qxGeom::meshClosestPoint(mesh, tree, (at - part.points[0]).data(), HUGE_VAL, nearest)) return;
        const qxGeom::Triangle& t = part.triangles[nearest.triangle];
        constexpr double kBulge = 0.15;  // of a chord's length, over a sixth of a circle
        double explained = kNoise * noise + kBulge * std::max({lengthOf(t[0], t[1]), lengthOf(t[1], t[2]),
                                                               lengthOf(t[2], t[0])});
        for (int k = 0; k < 3; ++k)
            if (nearest.weights[k] > 0) explained = std::max(explained, kNoise * noise + borders[t[k]]);
        if (nearest.distance > explained) offs[i] = nearest.distance;
    });
    // A stray takes the triangles away from one place alone.
    double most = 0;
    for (int j = 0; j < kSide; ++j)
        for (int i = 0; i < kSide; ++i) {
            const double* const corner = &offs[size_t(j) * (kSide + 1) + i];
            most = std::max(most, std::min({corner[0], corner[1], corner[kSide + 1], corner[kSide + 2]}));
        }
    return most;
}

}  // namespace

double MS_off_scan(const zq_surface& surface, const ScanPart& part, std::span<const qxGeom::FlatPoint> flat,
                   double noise) {
    return std::max(leftOut(surface, part, flat, noise), beside(surface, part, noise));
}

double MS_past_edges(const zq_surface& surface, const ScanPart& part, bool isTube, double tolerance) {
    constexpr int kPlaces = 20, kSteps = 8;
    constexpr double kStrip = 0.1;  // of its width
    std::vector<Point> past;
    for (const bool v : {isTube, true})
        for (const bool atEnd : {false, true})
            for (int i = 0; i <= kPlaces; ++i) {
                const auto at = [&](double inwards) {
                    const double across = atEnd ? 1 - inwards : inwards, along = double(i) / kPlaces;
                    return nurbs::pointAt(surface, v ? along : across, v ? across : along);
                };
                const Point edge = at(0);
                Vector outwards = edge - at(kStrip);
                if (!outwards.normalize()) continue;
                for (int k = 1; k < kSteps; ++k)
                    if (const Point place = at(kStrip * k / kSteps); dot(place - edge, outwards) > tolerance)
                        past.push_back(place);
            }
    if (past.empty()) return 0;
    // Where a sheet's edge is rolled up, the scan runs on past that as well. Else it ends there.
    const qxGeom::CompactMesh mesh = meshOf(part);
    std::vector<char> isOnBorder(part.points.size());
    for (const std::vector<int32_t>& ring : qxGeom::meshBoundaries(mesh))
        for (const int32_t v : ring) isOnBorder[v] = true;
    const qx::BoxTree tree = qxGeom::meshOctree(mesh);
    double most = 0;
    for (const Point& place : past) {
        qxGeom::MeshCoordinate nearest;
        if (!qxGeom::meshClosestPoint(mesh, tree, (place - part.points[0]).data(), HUGE_VAL, nearest))
            continue;
        bool isBeyond = true;
        for (int k = 0; k < 3; ++k)
            isBeyond &= !(nearest.weights[k] > 0) || isOnBorder[part.triangles[nearest.triangle][k]];
        if (isBeyond) most = std::max(most, double(nearest.distance));
    }
    return most > tolerance ? most : 0;
}
