/*
 * Fits surfaces to scanned points by looking up each point's nearest place, dropping farther
 * layers, and leaving the moving to the settling rounds. Several surfaces are fitted one by one,
 * each against all the points. Their common edges are therefore noted before the first fit and
 * closed after the last.
 */
#include "shapes/rebuild/scan_fit.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "shapes/joints/edges_that_met.h"
#include "shapes/rebuild/scan_pull.h"
#include "shapes/surfaces.h"

using qxLinear::Point;

namespace {

/// Of a scanned body the other side lies over the surface, too. What counts is within a cell's width of the nearest layer there.
void keepNearestLayer(const zq_surface& surface, std::vector<ScanPoint>& points) {
    constexpr int kCells = 16;
    // With a hull of 32 the width is 2, so in a cell whose nearest point is 0.5 away, points up to
    // 2.5 stay.
    const double width = MS_hull_size(surface) / kCells;
    std::vector<double> nearest(kCells * kCells, HUGE_VAL);
    const auto shareOf = [](const zq_surface::Direction& d, double t) {
        return std::clamp(int((t - d.start()) / (d.end() - d.start()) * kCells), 0, kCells - 1);
    };
    const auto cellOf = [&](const ScanPoint& point) {
        // Share 3 in v and 5 in u make cell 3 * 16 + 5 = 53. The clamp keeps the domain's end in
        // the last cell.
        return shareOf(surface.v, point.v) * kCells + shareOf(surface.u, point.u);
    };
    for (const ScanPoint& point : points) {
        double& least = nearest[cellOf(point)];
        least = std::min(least, std::abs(point.height));
    }
    std::erase_if(points, [&](const ScanPoint& point) {
        return std::abs(point.height) > nearest[cellOf(point)] + width;
    });
}

}  // namespace

std::optional<ScanFit> MS_fit_to_scan(zq_surface& surface, std::span<const Point> points,
                                      const ScanFitTask& task) {
    const nurbs::SurfaceSearch search(&surface);
    if (!search.isUsable() || surface.dim != 3) return {};
    std::vector<ScanPoint> measured(points.size());
    qxUtil::parallelFor(points.size(), 256, [&](size_t i) {
        nurbs::SurfacePoint at;
        measured[i].at = points[i];
        // The search's answer becomes the weight: what found no place gets 0 and is dropped below.
        measured[i].weight = search.closest(points[i].data(), at);
        measured[i].u = at.u, measured[i].v = at.v, measured[i].height = at.distance;
    });
    std::erase_if(measured, [](const ScanPoint& point) { return point.weight == 0; });
    if (measured.empty()) return {};
    keepNearestLayer(surface, measured);
    // The parameters are nearest places already, so no rough first pull is asked for.
    return MS_settle_on_scan(surface, std::move(measured), false, task);
}

std::vector<std::optional<ScanFit>> MS_fit_all_to_scan(std::span<zq_surface* const> surfaces,
                                                       std::span<const Point> points,
                                                       const ScanFitTask& task) {
    // This has to be built before any surface moves, or the edges that met could no longer be
    // told.
    const EdgesThatMet edges(surfaces);
    std::vector<std::optional<ScanFit>> fits;
    for (zq_surface* surface : surfaces) fits.push_back(MS_fit_to_scan(*surface, points, task));
    edges.close(surfaces, {.gap = 1e-4, .angle = 1e-3}, 2 * task.mostSpans,
                task.along ? task.along->data() : nullptr);
    return fits;
}

// ---- Regions
