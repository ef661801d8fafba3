#include "commands/trim/cut.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

template <class Visit>
void forEdges(const zq_face* faces, Visit visit) {
    zq_for_ring(faces, [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) { zq_for_ring(boundary->first, visit); });
    });
}

std::array<double, 3> courseOf(const zq_spline& curve) {
    const int steps = 8 * curve.spans;
    double first[4] = {}, before[4] = {}, at[4] = {};
    zq_eval_bs_0(curve.start(), &curve, first);
    std::ranges::copy(first, before);
    double area = 0, length = 0;
    for (int i = 1; i <= steps; ++i) {
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), static_cast<double>(i) / steps), &curve, at);
        area +=
            ((before[0] - first[0]) * (at[1] - first[1]) - (at[0] - first[0]) * (before[1] - first[1])) / 2;
        length += std::hypot(at[0] - before[0], at[1] - before[1]);
        std::ranges::copy(at, before);
    }
    return {at[0] - first[0], at[1] - first[1], length > 0 ? area / length : 0};
}

bool isTurnedRound(const std::array<double, 3>& course, const zq_spline& curve) {
    const std::array<double, 3> now = courseOf(curve);
    return course[0] * now[0] + course[1] * now[1] + course[2] * now[2] < 0;
}

/// The curve's number, from 0 on, and the stretch of it that the edge runs along.
std::optional<std::pair<size_t, TrimEdgeRange>> stretchAt(const zq_tedge* edge,
                                                          const std::vector<MO_Curve_on_Surface*>& curves) {
    if (edge->mark == 0 || !edge->pedge) return std::nullopt;
    const size_t number = static_cast<size_t>(std::abs(edge->mark)) - 1;
    const zq_spline &curve = *curves[number]->spline, &part = *edge->pedge->first;
    const auto share = [&](double t) { return (t - curve.start()) / (curve.end() - curve.start()); };
    return std::pair(number, TrimEdgeRange{share(part.start()), share(part.end()), edge->mark > 0});
}

double common(const TrimEdgeRange& a, const TrimEdgeRange& b) {
    if (a.increasing != b.increasing) return 0;
    return std::max(0., std::min(a.high, b.high) - std::max(a.low, b.low));
}

}  // namespace

TrimCut::TrimCut(const Dag_node* surface, const zq_face* faces,
                 std::vector<MO_Curve_on_Surface*> cuttingCurves)
    : curves(std::move(cuttingCurves)) {
    std::vector<const zq_spline*> splines;
    for (const MO_Curve_on_Surface* curve : curves) splines.push_back(curve->spline);
    ZqOwnedFaces whole;
    if (!faces) whole.reset(zq_face_srf(DAG_get_zq_surface(surface)));
    regions = MO_uv_regions(faces ? faces : whole.get(), splines, get_cos_gap());
}

std::optional<size_t> TrimCut::regionAt(const trim_selector& selector) const {
    const std::pair point(selector.u, selector.v);
    for (size_t i = 0; i < regions.size(); ++i)
        if (!MO_uv_region_points(regions[i], {&point, 1}).empty()) return i;
    return std::nullopt;
}

bool TrimCut::isCut(size_t region) const {
    bool isBound = false;
    forEdges(regions[region].get(), [&](const zq_tedge* edge) { isBound |= edge->mark != 0; });
    return isBound;
}

std::optional<size_t> TrimCut::regionOf(const trim_selector& selector) const {
    if (selector.edges.empty()) {  // no curve cut it off from what was there before
        const std::optional<size_t> region = regionAt(selector);
        return region && !isCut(*region) ? region : std::nullopt;
    }
    std::vector<std::vector<TrimEdgeRange>> remembered(curves.size());
    for (const trim_selector::Edge& edge : selector.edges) {
        const auto curve = std::ranges::find(curves, edge.curve);
        if (curve == curves.end()) continue;
        const bool isTurned = isTurnedRound(edge.course, *edge.curve->spline);
        for (const TrimEdgeRange& range : edge.ranges)
            remembered[curve - curves.begin()].push_back(
                isTurned ? TrimEdgeRange{1 - range.high, 1 - range.low, !range.increasing} : range);
    }
    double most = 0;
    std::optional<size_t> nearest;
    for (size_t i = 0; i < regions.size(); ++i) {
        double shared = 0;
        forEdges(regions[i].get(), [&](const zq_tedge* edge) {
            if (const auto stretch = stretchAt(edge, curves))
                for (const TrimEdgeRange& range : remembered[stretch->first])
                    shared += common(range, stretch->second);
        });
        if (shared > most) most = shared, nearest = i;
    }
    return nearest;
}

void TrimCut::remember(trim_selector& selector, size_t region) const {
    const zq_face* const faces = regions[region].get();
    const std::pair point(selector.u, selector.v);
    if (MO_uv_region_points(regions[region], {&point, 1}).empty())
        zq_uv_f_act(faces, &selector.u, &selector.v, 100 * ZQ_tol_knot);
    std::vector<std::vector<TrimEdgeRange>> ranges(curves.size());
    forEdges(faces, [&](const zq_tedge* edge) {
        if (const auto stretch = stretchAt(edge, curves)) ranges[stretch->first].push_back(stretch->second);
    });
    selector.edges.clear();
    for (size_t i = 0; i < curves.size(); ++i)
        if (!ranges[i].empty())
            selector.edges.push_back({curves[i], std::move(ranges[i]), courseOf(*curves[i]->spline)});
}

std::vector<CurveRole> MO_trim_roles(const std::vector<MO_Curve_on_Surface*>& curves, const zq_face* left,
                                     int stage) {
    std::vector<bool> isUsed(curves.size(), false);
    forEdges(left, [&](const zq_tedge* edge) {
        if (edge->mark != 0) isUsed[static_cast<size_t>(std::abs(edge->mark)) - 1] = true;
    });
    std::vector<CurveRole> roles;
    for (size_t i = 0; i < curves.size(); ++i) {
        const uint32_t flags = curves[i]->flags & ~(COS_TRIM_CURVE | COS_TRIM_EDGE);
        const bool isOfStage = isUsed[i] || MO_cos_is_trim_boundary(curves[i]);
        if (isOfStage)
            roles.push_back(
                {curves[i], flags | (isUsed[i] ? COS_TRIM_EDGE : COS_TRIM_CURVE), uint32_t(stage - 1)});
    }
    return roles;
}
