/*
 * Draws the lines on a surface where some reading of its place and normal is zero. The entry
 * points below turn a height, an angle, an eye point or a row of lamps into such readings, and
 * `trace` follows the zero line of each in the surface's parameters, one task per reading.
 * Contours and horizons go through `extract`, which asks the kernel first and traces the reading
 * when the kernel leaves the work unfinished. Readings that are cosines need directions of length
 * 1, so these are made unit length before the reading is built.
 */
#include "shapes/reading/reading_lines.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "base/os/tasks.h"
#include "base/progress.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/meeting/surroundings.h"
#include "nurbs/meeting/zero_lines.h"

using namespace nurbs;

namespace {

// Lines that stand in for the kernel's are traced to the kernel's tolerance, ten times finer than
// the others, so a contour is as close whichever way it was found.
constexpr double kTolerance = 0.01, kKernelTolerance = 0.001;

// `kind` picks which curve of a segment is joined: the one in space or the one in parameters.
// Segments without it are passed over, and the result is null if none has it.
ZqOwned<zq_curve> gather(const zq_Hsegs& found, zq_curve* zq_xseg::*kind) {
    ZqOwned<zq_curve> curve;
    for (const zq_xseg& segment : found.segments) {
        if (!(segment.*kind)) continue;
        if (!curve) curve.reset(zq_bld_crv((segment.*kind)->dim));
        zq_crv_app_bs(curve.get(), zq_bs_crv(segment.*kind));
    }
    if (curve) zq_set_form_crv(curve.get());
    return curve;
}

/// A function of a surface's place and its normal there.
using Reading = std::function<double(const Vector3& place, const Vector3& normal)>;

/// The zero lines of several readings, on all cores, as one curve in their order.
ZqOwned<zq_curve> trace(const zq_surface* surface, const std::vector<Reading>& readings, double nothing,
                        int depth, qxUtil::Progress* progress, double tolerance = kTolerance) {
    // The evaluation below writes places and derivatives into vectors of three numbers, so a
    // surface of another dimension can't be read.
    if (!surface || surface->dim != 3) return nullptr;
    const SurfaceView view(*surface);
    const Window domain{{surface->u.start(), surface->v.start()}, {surface->u.end(), surface->v.end()}};
    std::vector<ZqOwned<zq_curve>> found(readings.size());
    // Each task writes to its own element of `found`. That needs no lock, and the pieces keep the
    // order of the readings whichever ends first.
    qxUtil::parallelFor(readings.size(), 1, [&](size_t i) {
        if (progress && progress->cancelled()) return;
        ZeroLineTask task;
        task.surface = surface, task.tolerance = tolerance, task.depth = depth, task.nothing = nothing;
        task.value = [&](double u, double v) {
            Vector3 d[3] = {};
            zq_eval2_1(u, v, surface, d[0].data(), d[1].data(), d[2].data());
            const Vector3 normal = cross(d[1], d[2]);
            const double size = length(normal);
            // The cross product is compared with the square of the longer tangent, so the test
            // doesn't depend on units. Tangents of length 1 and 1e-10 at right angles give 1e-10,
            // which is below 1e-9: there the normal comes from `normalOf` instead of a division by
            // almost nothing.
            const bool isRegular = size > 1e-9 * std::max(dot(d[1], d[1]), dot(d[2], d[2]));
            return readings[i](d[0], isRegular ? 1 / size * normal : normalOf(view, domain, u, v));
        };
        found[i] = MS_trace_contour(task);
        if (progress) progress->advance(1.0 / static_cast<double>(readings.size()));
    });
    ZqOwned<zq_curve> all;
    for (ZqOwned<zq_curve>& curve : found)
        if (all)
            zq_crv_combine(all.get(), curve.get());
        else
            all = std::move(curve);
    return all;
}

using Extractor = int (*)(const double*, zq_Hsegs*);

/// The kernel's lines. Where it gets lost, as at places without a normal, they are the zero lines of a reading.
ZqOwned<zq_curve> extract(Extractor extractor, Reading (*readingFor)(const Vector3& direction, double value),
                          const zq_surface* surface, const double* direction, double value,
                          ZqOwned<zq_curve>* space) {
    // Emptied first, so that no early or failed end leaves the caller with lines of a former call.
    if (space) space->reset();
    zq_Hsegs found;
    found.surface1 = surface, found.tolerance = kKernelTolerance, found.value = value;
    const int status = surface ? extractor(direction, &found) : ZQ_SECTION_BAD_INPUT;
    ZqOwned<zq_curve> curve;
    if (status == ZQ_SECTION_DONE) {
        if (space) *space = gather(found, &zq_xseg::space);
        curve = gather(found, &zq_xseg::curve1);
    } else if (status == ZQ_SECTION_UNFINISHED) {
        // The callers of this function give no depth, so the search for small lines has a fixed
        // one here.
        constexpr int kDepth = 5;
        curve =
            trace(surface, {readingFor(vectorOf(direction), value)}, 1e-9, kDepth, nullptr, kKernelTolerance);
        // The traced line exists in parameters alone, so its counterpart in space is fitted from
        // it. This has to come before the third coordinate is added below.
        if (space && curve) space->reset(zq_crv_fit_bs_uv(curve.get(), surface, kKernelTolerance));
    }
    if (curve) zq_crv_dim_up(curve.get());
    return curve;
}

/// Positive on one side of the lamp. `aside` is how far from it the normal line passes.
Reading lightLine(const Vector3& point, const Vector3& direction, double aside) {
    // The product is the distance between lamp and normal line times the length of `across`.
    // Multiplying `aside` by that length avoids a division where the normal runs along the lamp.
    // With a lamp along x through (0, 0, 5) and the normal (0, 0, 1) at (0, 1, 0), `across` is (0,
    // -1, 0) and the product 1: zero for an `aside` of 1.
    return [=](const Vector3& place, const Vector3& normal) {
        const Vector3 across = cross(direction, normal);
        return dot(across, point - place) - aside * length(across);
    };
}

/// What rounding leaves of a distance between the lamp and the surface.
double nothingFor(const zq_surface* surface, const Vector3& point) {
    zq_mmbox box;
    if (!surface || zq_box_get(surface, &box) != 0) return 0;
    // Rounding grows with the numbers that are subtracted: the box's size, its distance from the
    // origin and that from the lamp. For a box from (0, 0, 0) to (3, 4, 0) and a lamp at (3, 4,
    // 10) this is 1e-10 * (5 + 0 + 10).
    return 1e-10 * (length(vectorOf(box.max) - vectorOf(box.min)) + length(vectorOf(box.min)) +
                    length(vectorOf(box.max) - point));
}

Reading isocline(const Vector3& direction, double value) {
    return [=](const Vector3&, const Vector3& normal) { return dot(direction, normal) - value; };
}
Reading horizon(const Vector3& direction, double cosine) {
    return isocline(unit(direction), cosine);
}
// The direction keeps its length here, so the value belongs to it as given: (0, 0, 2) with value
// 10 lies at height 5.
Reading height(const Vector3& direction, double value) {
    return [=](const Vector3& place, const Vector3&) { return dot(direction, place) - value; };
}
// For readings that are differences of cosines and so have no unit. Those of lamps are lengths and
// take `nothingFor`.
constexpr double kNoAngle = 1e-10;

}  // namespace

ZqOwned<zq_curve> MS_contour_curves(const zq_surface* surface, const double* direction, double value,
                                    ZqOwned<zq_curve>* space) {
    return extract(zq_contour_2crv, height, surface, direction, value, space);
}

ZqOwned<zq_curve> MS_horizon_curves(const zq_surface* surface, const double* direction, double value,
                                    ZqOwned<zq_curve>* space) {
    return extract(zq_horizon_2crv, horizon, surface, direction, value, space);
}

ZqOwned<zq_curve> MS_silhouette_curves(const zq_surface* surface, const double* eye, int depth,
                                       qxUtil::Progress* progress) {
    const Vector3 from = vectorOf(eye);
    const Reading silhouette = [=](const Vector3& place, const Vector3& normal) {
        // Zero where the line from the eye grazes the surface. The unit vector keeps the reading a
        // cosine, so `kNoAngle` means the same at any distance.
        return dot(unit(place - from), normal);
    };
    return trace(surface, {silhouette}, kNoAngle, depth, progress);
}

ZqOwned<zq_curve> MS_highlight_curves(const zq_surface* surface, const LightLines& lamps, int depth,
                                      qxUtil::Progress* progress) {
    const Vector3 direction = unit(vectorOf(lamps.direction)), first = vectorOf(lamps.point);
    const Vector3 step = lamps.spacing * unit(cross(direction, vectorOf(lamps.across)));
    if (direction == Vector3{}) return nullptr;
    std::vector<Reading> readings;
    for (int i = 0; i < lamps.count; ++i) readings.push_back(lightLine(first + i * step, direction, 0));
    return trace(surface, readings, nothingFor(surface, first + lamps.count * step), depth, progress);
}

ZqOwned<zq_curve> MS_highlight_band_curves(const zq_surface* surface, const double* point,
                                           const double* direction, double width, int depth,
                                           qxUtil::Progress* progress) {
    const Vector3 along = unit(vectorOf(direction)), through = vectorOf(point);
    if (along == Vector3{}) return nullptr;
    std::vector<Reading> readings{lightLine(through, along, width / 2)};
    // Width 200 gives borders at 100 and -100. With width 0 both would be the same line, traced
    // twice.
    if (width != 0) readings.push_back(lightLine(through, along, -width / 2));
    return trace(surface, readings, nothingFor(surface, through), depth, progress);
}

std::vector<double> InclinationBands::cosines() const {
    // A band 10 degrees wide reaches 5 degrees to either side of the right angle, which is a
    // cosine of sin 5° = 0.087. The border with the other sign is added by `MS_isocline_curves`.
    if (!areMany) return {std::sin(qxLinear::toRadians(angle / 2))};
    const double bands = count * halves / 2.0;
    const bool isOdd = halves % 2;
    std::vector<double> all;
    if (!(bands > 0)) return all;
    // Four whole bands have five borders: 0, 0.25, 0.5, 0.75 and 1. With `count` 4 and `halves` 1
    // there are two bands, whose lines are moved by half a band to 0.25 and 0.75.
    const int lines = static_cast<int>(isOdd ? bands : bands + 1);
    for (int i = 0; i < lines; ++i) all.push_back((isOdd ? i + 0.5 : i) / bands);
    return all;
}

ZqOwned<zq_curve> MS_isocline_curves(const zq_surface* surface, const double* direction,
                                     std::span<const double> values, int depth, qxUtil::Progress* progress) {
    const Vector3 along = unit(vectorOf(direction));
    if (along == Vector3{}) return nullptr;
    std::vector<Reading> readings;
    for (const double value : values) readings.push_back(isocline(along, value));
    for (const double value : values)
        if (value != 0) readings.push_back(isocline(along, -value));
    return trace(surface, readings, kNoAngle, depth, progress);
}

ZqOwned<zq_curve> MS_isocline_angle_curves(const zq_surface* surface, const double* direction, double angle,
                                           int depth, qxUtil::Progress* progress) {
    const Vector3 along = unit(vectorOf(direction));
    if (along == Vector3{}) return nullptr;
    // The sine of the inclination is the cosine between normal and direction: 30 degrees look for
    // 0.5. Unlike above, the other sign isn't added.
    return trace(surface, {isocline(along, std::sin(qxLinear::toRadians(angle)))}, kNoAngle, depth, progress);
}
