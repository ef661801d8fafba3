#include "shapes/rebuild/scan_fit.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "shapes/joints/joints.h"
#include "shapes/rebuild/scan_pull.h"

using qxLinear::Point;

namespace {

/// Of a scanned body the other side lies over the surface, too. What counts is within a cell's width of the nearest layer there.
void keepNearestLayer(const zq_surface& surface, std::vector<ScanPoint>& points) {
    constexpr int kCells = 16;
    const double width = MS_hull_size(surface) / kCells;
    std::vector<double> nearest(kCells * kCells, HUGE_VAL);
    const auto shareOf = [](const zq_surface::Direction& d, double t) {
        return std::clamp(int((t - d.start()) / (d.end() - d.start()) * kCells), 0, kCells - 1);
    };
    const auto cellOf = [&](const ScanPoint& point) {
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
        measured[i].weight = search.closest(points[i].data(), at);
        measured[i].u = at.u, measured[i].v = at.v, measured[i].height = at.distance;
    });
    std::erase_if(measured, [](const ScanPoint& point) { return point.weight == 0; });
    if (measured.empty()) return {};
    keepNearestLayer(surface, measured);
    return MS_settle_on_scan(surface, std::move(measured), false, task);
}

namespace {

constexpr SurfaceEdge kEdges[] = {{false, false}, {false, true}, {true, false}, {true, true}};

/// Whole edges of two surfaces that run together.
struct Meeting {
    size_t first, second;  ///< the second one comes later
    SurfaceEdge firstEdge, secondEdge;
    bool isReversed;
    JointOrder order;
};

Point onEdge(const zq_surface& surface, SurfaceEdge edge, double share) {
    const auto [u, v] = std::pair(&surface.u, &surface.v);
    const double end = edge.atEnd;
    return nurbs::pointAt(surface, std::lerp(u->start(), u->end(), edge.constantV ? share : end),
                          std::lerp(v->start(), v->end(), edge.constantV ? end : share));
}

std::vector<Meeting> meetingsOf(std::span<zq_surface* const> surfaces) {
    std::vector<Meeting> meetings;
    for (size_t second = 1; second < surfaces.size(); ++second)
        for (size_t first = 0; first < second; ++first)
            for (const SurfaceEdge a : kEdges)
                for (const SurfaceEdge b : kEdges)
                    for (const bool isReversed : {false, true}) {
                        const zq_surface &one = *surfaces[first], &other = *surfaces[second];
                        const double near = 1e-4 * std::min(MS_hull_size(one), MS_hull_size(other));
                        const bool meet =
                            std::ranges::all_of(std::array{0., 0.3, 0.5, 1.}, [&](double share) {
                                const Point there = onEdge(other, b, share);
                                const double along = isReversed ? 1 - share : share;
                                // Their parameters may run differently inside.
                                const double mayBeOff =
                                    share == 0 || share == 1 ? near : 0.1 * MS_hull_size(other);
                                return distance(onEdge(one, a, along), there) < mayBeOff;
                            });
                        if (!meet || distance(onEdge(other, b, 0), onEdge(other, b, 1)) < near) continue;
                        const Joint joint = jointOnEdge(one, a);
                        const JointDeviation now =
                            measureJoint(other, b, isReversed ? reversedJoint(joint) : joint);
                        if (now.gap > near) continue;
                        constexpr double kSmooth = 0.01;
                        meetings.push_back(
                            {first, second, a, b, isReversed,
                             now.angle < kSmooth ? JointOrder::Tangent : JointOrder::Position});
                    }
    return meetings;
}

}  // namespace

std::vector<std::optional<ScanFit>> MS_fit_all_to_scan(std::span<zq_surface* const> surfaces,
                                                       std::span<const Point> points,
                                                       const ScanFitTask& task) {
    const std::vector<Meeting> meetings = meetingsOf(surfaces);
    std::vector<std::optional<ScanFit>> fits;
    for (zq_surface* surface : surfaces) fits.push_back(MS_fit_to_scan(*surface, points, task));
    for (size_t i = 0; i < surfaces.size(); ++i) {
        std::vector<JointTask> tasks;
        for (const Meeting& meeting : meetings) {
            if (meeting.second != i) continue;
            const Joint joint = jointOnEdge(*surfaces[meeting.first], meeting.firstEdge);
            tasks.push_back(
                {meeting.secondEdge, meeting.isReversed ? reversedJoint(joint) : joint, meeting.order});
        }
        constexpr JointDeviation kTolerances{.gap = 1e-4, .angle = 1e-3};
        if (!tasks.empty()) alignEdges(*surfaces[i], tasks, kTolerances, 2 * task.mostSpans);
    }
    return fits;
}

// ---- Regions
