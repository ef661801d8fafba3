#include "shapes/scans/scan_fit.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "shapes/patchworks/edges_that_met.h"
#include "shapes/scans/scan_pull.h"
#include "shapes/scans/scan_skins.h"
#include "shapes/scans/scan_windows.h"
#include "shapes/surfaces.h"

using qxLinear::Point;

namespace {

/// The surface in cells, and which points lie over each.
class Cells {
 public:
    Cells(const zq_surface& surface, const std::vector<ScanPoint>& points) : m_surface(surface) {
        for (const ScanPoint& point : points) m_heights[numberOf(point)].push_back(std::abs(point.height));
        for (std::vector<double>& heights : m_heights) std::ranges::sort(heights);
    }
    static constexpr int kSide = 16;
    static constexpr double kLayer = 0.1;  ///< of a cell's points: a few strays are none

    /// How many have a layer that lies no higher.
    int filled(double height) const {
        return int(std::ranges::count_if(m_heights, [=](const std::vector<double>& heights) {
            return !heights.empty() && heights[size_t(kLayer * double(heights.size()))] <= height;
        }));
    }

    /// Over most of the surface, some of its own points are as near. Other sheets that were scanned with it lie farther off, as a rule.
    double usualHeight() const {
        std::vector<double> nearest;
        for (const std::vector<double>& heights : m_heights)
            if (!heights.empty()) nearest.push_back(heights[size_t(kLayer * double(heights.size()))]);
        constexpr double kMost = 0.7;
        const auto usual = nearest.begin() + ptrdiff_t(kMost * double(nearest.size()));
        std::nth_element(nearest.begin(), usual, nearest.end());
        return *usual;
    }

    /// Where the nearest layer of this width begins.
    std::vector<double> layers(double width) const {
        std::vector<double> nearest;
        for (const std::vector<double>& heights : m_heights) {
            auto first = heights.begin();
            while (first != heights.end() && double(std::upper_bound(first, heights.end(), *first + width) -
                                                    first) < kLayer * double(heights.size()))
                ++first;
            nearest.push_back(first == heights.end() ? 0 : *first);
        }
        return nearest;
    }

    /// How high each cell's layer leads without a step.
    std::vector<double> tops(const std::vector<double>& layers, double step) const {
        std::vector<double> tops = layers;
        for (size_t i = 0; i < layers.size(); ++i)
            for (const double height : m_heights[i])
                if (height > tops[i] && height <= tops[i] + step) tops[i] = height;
        return tops;
    }

    int numberOf(const ScanPoint& point) const {
        return cellOf(m_surface.v, point.v) * kSide + cellOf(m_surface.u, point.u);
    }

 private:
    static int cellOf(const zq_surface::Direction& d, double t) {
        return qx::wholeWithin((t - d.start()) / (d.end() - d.start()) * kSide, 0, kSide - 1);
    }
    const zq_surface& m_surface;
    std::array<std::vector<double>, kSide * kSide> m_heights;
};

/// Up to where each cell's points belong to the surface: a hill that rises from it does, another sheet behind an opening doesn't.
std::vector<double> limitsOf(const Cells& cells, double reach, double width, double step) {
    constexpr int kSide = Cells::kSide;
    const std::vector<double> layers = cells.layers(width), tops = cells.tops(layers, step);
    std::vector<double> limits(layers.size(), -1);
    std::vector<int> reached;
    for (int i = 0; i < kSide * kSide; ++i)
        if (layers[i] <= reach) limits[i] = layers[i] + width, reached.push_back(i);
    for (size_t done = 0; done < reached.size(); ++done) {
        const int at = reached[done];
        for (const auto& [aside, up] : {std::pair{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) {
            const int column = at % kSide + aside, row = at / kSide + up, other = row * kSide + column;
            if (column < 0 || row < 0 || column >= kSide || row >= kSide || layers[other] > tops[at] + step)
                continue;
            if (limits[other] < 0)
                limits[other] = layers[other] + std::max(width, step), reached.push_back(other);
            if (layers[other] > reach) limits[at] = std::max(limits[at], layers[other] + step);
        }
    }
    return limits;
}

/// Of a scanned body the other side lies over the surface, too, and what stands beside it. What counts is the nearest layer, as thick as
/// noise may make it where the surface lies on it already, else up to a cell's width.
void keepNearestLayer(const zq_surface& surface, double tolerance, std::vector<ScanPoint>& points) {
    const Cells cells(surface, points);
    // A tenth of all noise is less than an eighth of its deviation.
    constexpr double kAllNoise = 40, kTolerances = 10, kSlope = 0.1;
    const double reach = std::max(kAllNoise * cells.usualHeight(), kTolerances * tolerance),
                 cell = MS_hull_size(surface) / Cells::kSide;
    const std::vector<double> limits = limitsOf(cells, reach, std::min(reach, cell), kSlope * cell);
    std::erase_if(points, [&](const ScanPoint& point) {
        return std::abs(point.height) > limits[cells.numberOf(point)];
    });
}

/// With their nearest places on the surface. Where that lies close to its points, those farther off are left out: to find these places for
/// all of a scan takes long.
template <class IsTrimmed>
std::vector<ScanPoint> pointsOver(const zq_surface& surface, const nurbs::SurfaceSearch& search,
                                  std::span<const Point> points, IsTrimmed isTrimmed) {
    constexpr int kSide = Cells::kSide;
    int open = 0;
    for (int i = 0; i < kSide * kSide; ++i)
        open += !isTrimmed(std::lerp(surface.u.start(), surface.u.end(), (i % kSide + 0.5) / kSide),
                           std::lerp(surface.v.start(), surface.v.end(), (i / kSide + 0.5) / kSide));
    const double size = MS_hull_size(surface);
    std::vector<nurbs::SurfacePoint> nearest(points.size(), {.distance = HUGE_VAL});
    std::vector<char> isOver(points.size());
    std::vector<ScanPoint> measured;
    for (const double within : {size / 16, size / 4, 2 * size, 1e300}) {
        qxUtil::parallelFor(points.size(), 256, [&](size_t i) {
            if (nearest[i].distance < HUGE_VAL) return;  // nothing farther off is nearer
            isOver[i] = search.closest(points[i].data(), nearest[i], within) &&
                        !isTrimmed(nearest[i].u, nearest[i].v);
        });
        measured.clear();
        for (size_t i = 0; i < points.size(); ++i)
            if (isOver[i])
                measured.push_back({.at = points[i],
                                    .u = nearest[i].u,
                                    .v = nearest[i].v,
                                    .height = nearest[i].distance,
                                    .normal = {},
                                    .weight = 1});
        constexpr double kAll = 0.95;
        if (!measured.empty() && Cells(surface, measured).filled(within / 4) >= kAll * open) break;
    }
    return measured;
}

/// Nothing leads a surface much farther than its points were.
bool hasFlown(const zq_surface& before, const zq_surface& after, double farthest) {
    constexpr int kPlaces = 20;
    const double most = 2 * farthest + MS_hull_size(before) / 10;
    for (int i = 0; i <= kPlaces; ++i)
        for (int j = 0; j <= kPlaces; ++j) {
            const double u = std::lerp(before.u.start(), before.u.end(), double(i) / kPlaces),
                         v = std::lerp(before.v.start(), before.v.end(), double(j) / kPlaces);
            if (!(distance(nurbs::pointAt(before, u, v), nurbs::pointAt(after, u, v)) <= most)) return true;
        }
    return false;
}

/// The first time it finds out which points are the surface's own. A joint may have dragged it away from some of them since, as far as
/// other layers lie.
std::optional<ScanFit> fitToScan(zq_surface& surface, std::span<const Point> points, std::vector<Point>& own,
                                 const ScanFitTask& task, const zq_face* faces,
                                 std::span<const JointTask> joints) {
    const nurbs::SurfaceSearch search(&surface);
    if (!search.isUsable() || surface.dim != 3) return {};
    std::vector<nurbs::Region> regions;
    zq_for_ring(faces, [&](const zq_face* face) { regions.emplace_back(face); });
    const auto isTrimmed = [&](double u, double v) {
        return !regions.empty() &&
               std::ranges::none_of(regions, [=](const auto& region) { return region.contains(u, v, 0); });
    };
    const bool isKnown = !own.empty();
    std::vector<ScanPoint> measured = pointsOver(surface, search, isKnown ? own : points, isTrimmed);
    if (measured.empty()) return {};
    if (!isKnown) {
        keepNearestLayer(surface, task.tolerance, measured);
        keepNearestSkin(surface, measured);
        for (const ScanPoint& point : measured) own.push_back(point.at);
    }
    double farthest = 0;
    for (const ScanPoint& point : measured) farthest = std::max(farthest, std::abs(point.height));
    const ZqOwned<zq_surface> fitted(zq_srf_copy(&surface));
    const std::optional<ScanFit> fit = MS_settle_on_scan(*fitted, std::move(measured), false, task, joints);
    if (!fit || hasFlown(surface, *fitted, farthest)) return {};
    surface.u = fitted->u, surface.v = fitted->v, surface.cvs = fitted->cvs;
    zq_boxdel(&surface);
    return fit;
}

/// A fit takes points for strays that the surface has left, and so doesn't miss them. Here all of its own points count.
double offItsPoints(const zq_surface& surface, std::span<const Point> own, const ScanFitTask& task) {
    const nurbs::SurfaceSearch search(&surface);
    if (!search.isUsable()) return 0;
    const auto shareOf = [](const zq_surface::Direction& d, double t) {
        return (t - d.start()) / (d.end() - d.start());
    };
    constexpr double kAslant = 0.05;  // beyond an edge, where no skin was told from another
    std::vector<ScanHeight> heights;
    for (const ScanPoint& point : pointsOver(surface, search, own, [](double, double) { return false; })) {
        const qxLinear::Normal normal(nurbs::normalAt(surface, point.u, point.v));
        const double height = dot(normal, point.at - nurbs::pointAt(surface, point.u, point.v));
        const double aside = std::sqrt(std::max(0., point.height * point.height - height * height));
        if (aside > kAslant * std::max(point.height, task.tolerance)) continue;
        heights.push_back({shareOf(surface.u, point.u), shareOf(surface.v, point.v),
                           task.along ? height / std::abs(dot(normal, *task.along)) : height});
    }
    double most = 0;
    for (const ScanOff& off : scanOffs(std::move(heights))) most = std::max(most, off.much);
    return most;
}

}  // namespace

std::vector<std::optional<ScanFit>> MS_fit_all_to_scan(std::span<zq_surface* const> surfaces,
                                                       std::span<const Point> points, const ScanFitTask& task,
                                                       std::span<const zq_face* const> faces) {
    const EdgesThatMet edges(surfaces);
    std::vector<std::optional<ScanFit>> fits;
    std::vector<zq_surface*> fitted;
    std::vector<std::vector<Point>> own(surfaces.size());
    const auto fit = [&](size_t i, std::span<const JointTask> joints) {
        return fitToScan(*surfaces[i], points, own[i], task, i < faces.size() ? faces[i] : nullptr, joints);
    };
    for (size_t i = 0; i < surfaces.size(); ++i) {
        fits.push_back(fit(i, {}));
        fitted.push_back(fits.back() ? surfaces[i] : nullptr);  // what stays behind would drag others' edges
    }
    edges.close(fitted, {.gap = 1e-4, .angle = 1e-3}, 2 * task.mostSpans,
                task.along ? task.along->data() : nullptr, [&](size_t i, std::span<const JointTask> joints) {
                    if (const auto settled = fit(i, joints)) fits[i] = settled;
                });
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (own[i].empty()) continue;
        const double off = offItsPoints(*surfaces[i], own[i], task);
        if (fits[i])
            fits[i]->deviation = std::max(fits[i]->deviation, off);
        else if (off > task.tolerance)
            fits[i] = {.deviation = off};
    }
    return fits;
}

// ---- Regions
