#include <algorithm>
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

SectionFit fitWithoutCreases(const Sections& sections, double tolerance, int mostSpans) {
    SectionFit onRail = fitSections(sections, {.gap = tolerance}, mostSpans);
    constexpr double kSeen = 1e-4;  // radians
    const zq_spline& rail = *sections.rail;
    const std::vector<double> corners = nurbs::kinks(&rail, std::cos(kSeen));
    const auto isCreased = [&](const SectionFit& fit) {
        return std::ranges::any_of(MS_creases(*fit.surface, true, kSeen), [&](double v) {
            return std::ranges::none_of(corners, [&](double t) { return std::abs(t - v) <= ZQ_tol_knot; });
        });
    };
    if (!onRail.surface || (onRail.deviation <= tolerance && !isCreased(onRail))) return onRail;
    Sections freely = sections;
    freely.rail = nullptr, freely.from = rail.start(), freely.to = rail.end();
    freely.joints = {rail.knots.begin() + rail.degree, rail.knots.end() - rail.degree};
    freely.joints.insert(freely.joints.end(), sections.bends.begin(), sections.bends.end());
    std::ranges::sort(freely.joints);
    freely.leavesJointsExactly = true;
    SectionFit smooth = fitSections(freely, {.gap = tolerance}, mostSpans);
    const bool isBetter = smooth.surface && smooth.deviation <= std::max(tolerance, onRail.deviation) &&
                          (onRail.deviation > tolerance || corners.empty() || !isCreased(smooth));
    return isBetter ? std::move(smooth) : std::move(onRail);
}

/// The rail runs on smoothly and at the same speed where it ends, and so do its sections. At another speed, as where it begins between a line
/// and an arc, a smooth seam would need no end of spans.
bool makeRing(const Sections& sections, double tolerance) {
    const zq_spline& rail = *sections.rail;
    Point ends[2];
    Vector ways[2];
    std::vector<double> points[2];
    double speeds[2];
    for (const int i : {0, 1}) {
        const double t = i ? rail.end() : rail.start();
        points[i].resize(3 * static_cast<size_t>(sections.section.cvCount()));
        if (zq_eval_bs_1(t, &rail, ends[i].data(), ways[i].data()) != 0) return false;
        speeds[i] = ways[i].length();
        if (!ways[i].normalize() || !sections.at(t, points[i].data())) return false;
    }
    constexpr double kSame = 0.01;
    if (std::abs(speeds[0] - speeds[1]) > kSame * speeds[0]) return false;
    for (size_t i = 0; i < points[0].size(); ++i)
        if (std::abs(points[0][i] - points[1][i]) > tolerance) return false;
    return distance(ends[0], ends[1]) < ZQ_tol_dist && dot(ways[0], ways[1]) > ZQ_tol_parall;
}
/// Where v ends the surface runs on as it began.
bool hasSmoothSeam(const zq_surface& s) {
    constexpr int kLooks = 8;
    constexpr double kSame = 1 - 1e-10;  // a cosine
    for (int i = 0; i < kLooks; ++i) {
        const double u = std::lerp(s.u.start(), s.u.end(), static_cast<double>(i) / kLooks);
        Vector a, b;
        zq_eval2_normal(u, s.v.start(), &s, ZQ_AFTER, a.data());
        zq_eval2_normal(u, s.v.end(), &s, ZQ_BEFORE_V, b.data());
        if (dot(a, b) < kSame) return false;
    }
    return true;
}

}  // namespace

SectionFit fitSmoothly(const Sections& sections, double tolerance, int mostSpans) {
    SectionFit fit = fitWithoutCreases(sections, tolerance, mostSpans);
    // Arcs that make a ring are exact as they are. Others have to know that they are one.
    constexpr double kAside = 0.05;  // radians; sections that run along the rail have no seam
    if (!fit.surface || sections.closed || !makeRing(sections, tolerance) || hasSmoothSeam(*fit.surface) ||
        !MS_has_area(*fit.surface, kAside))
        return fit;
    Sections ring = sections;
    ring.closed = true;
    SectionFit closed = fitWithoutCreases(ring, tolerance, mostSpans);
    const bool isBetter = closed.surface && closed.deviation <= std::max(tolerance, fit.deviation) &&
                          hasSmoothSeam(*closed.surface);
    return isBetter ? std::move(closed) : std::move(fit);
}
