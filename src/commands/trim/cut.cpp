/*
 * Cuts a surface, or the faces that an earlier stage left, into regions along curves, and finds
 * the regions that a selector means again once the curves have moved. The selector remembers
 * stretches of curves and the side it lies on, as shares of their parameters, and these are
 * matched with the edges of a new cut. Edge marks link the two: a curve's number counted from 1,
 * negative where the edge runs against the curve, 0 where none of them lies.
 */
#include "commands/trim/cut.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>
#include <ranges>
#include <utility>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

bool findInside(const zq_face* face, double& u, double& v) {
    return zq_uv_f_act(face, &u, &v, 100 * ZQ_tol_knot) != 0;
}

/// Neither where it leads nor its bulge is as it was. A part of a closed curve may lead anywhere, but keeps its bulge.
bool isTurnedRound(const std::array<double, 3>& before, const zq_spline& curve) {
    // The first two numbers are compared as a direction, the third as a bulge. A straight curve
    // that goes from (1, 0, 0) to (-1, 0, 0) gives -1 and is turned round. An arc rotated by half
    // a turn flips its way but keeps its bulge, and isn't.
    const std::array<double, 3> now = MO_trim_course(curve);
    const auto size = [](const auto& course) { return std::hypot(course[0], course[1], course[2]); };
    const double way = before[0] * now[0] + before[1] * now[1], bulge = before[2] * now[2];
    const double sizes = size(before) * size(now);
    // Short arcs bulge but slightly, and have kept that side when the curve goes on as another part of its ring.
    return way <= 1e-3 * sizes && bulge <= 1e-6 * sizes && way + bulge < -0.5 * sizes;
}

/// The curve's number, from 0 on, and the stretch of it that the edge runs along.
std::optional<std::pair<size_t, TrimEdgeRange>> stretchAt(const zq_tedge* edge,
                                                          const std::vector<MO_Curve_on_Surface*>& curves) {
    if (edge->mark == 0 || !edge->pedge) return std::nullopt;
    const size_t number = static_cast<size_t>(std::abs(edge->mark)) - 1;
    const zq_spline &curve = *curves[number]->spline, &part = *edge->pedge->first;
    // On a curve from 2 to 6, an edge from 3 to 5 gives 0.25 to 0.75. This needs the edge to keep
    // the parameters of the curve it was cut from.
    const auto share = [&](double t) { return (t - curve.start()) / (curve.end() - curve.start()); };
    return std::pair(number, TrimEdgeRange{share(part.start()), share(part.end()), edge->mark > 0});
}

/// As ranges of the curve as it runs now.
std::vector<TrimEdgeRange> rangesNow(const trim_selector::Edge& edge) {
    std::vector<TrimEdgeRange> ranges = edge.ranges;
    // Shares then count from the other end: 0.2 to 0.5 increasing becomes 0.5 to 0.8 decreasing.
    if (isTurnedRound(edge.course, *edge.curve->spline))
        for (TrimEdgeRange& range : ranges) range = {1 - range.high, 1 - range.low, !range.increasing};
    return ranges;
}

/// Adds what was known of a closed curve's other stretches: a region lies inside of all of it, or outside, also where another one
/// covers it now.
void addKnown(const std::vector<TrimEdgeRange>& known, const zq_spline& curve,
              std::vector<TrimEdgeRange>& ranges) {
    const std::array<double, 3> course = MO_trim_course(curve);
    const bool isClosed = std::hypot(course[0], course[1]) <= 1e-3 * std::abs(course[2]);
    // Needs at least one range, whose direction is the side that all others are held against.
    const auto isOther = [&](const TrimEdgeRange& range) { return range.increasing != ranges[0].increasing; };
    if (!isClosed || std::ranges::any_of(known, isOther) || std::ranges::any_of(ranges, isOther)) return;
    ranges.insert(ranges.end(), known.begin(), known.end());
    std::ranges::sort(ranges, {}, &TrimEdgeRange::low);
    // Joins ranges in place: 0 to 0.3, 0.25 to 0.5 and 0.7 to 1 become 0 to 0.5 and 0.7 to 1. The
    // first one meets itself, and last never overtakes the range being read.
    size_t last = 0;
    for (const TrimEdgeRange& range : ranges)
        if (range.low <= ranges[last].high + ZQ_tol_knot)
            ranges[last].high = std::max(ranges[last].high, range.high);
        else
            ranges[++last] = range;
    ranges.resize(last + 1);
}

double common(const TrimEdgeRange& a, const TrimEdgeRange& b) {
    return std::max(0., std::min(a.high, b.high) - std::max(a.low, b.low));
}

bool holds(const UvRegion& region, const trim_selector& selector) {
    const std::pair point(selector.u, selector.v);
    return !MO_uv_region_points(region, {&point, 1}).empty();
}

}  // namespace

TrimCut::TrimCut(const Dag_node* surface, const zq_face* faces,
                 std::vector<MO_Curve_on_Surface*> cuttingCurves)
    : curves(std::move(cuttingCurves)) {
    std::vector<const zq_spline*> splines;
    // The order must be that of the curves, as edge marks are read back as places in that list.
    for (const MO_Curve_on_Surface* curve : curves) splines.push_back(curve->spline);
    ZqOwnedFaces whole;
    if (!faces) whole.reset(zq_face_srf(DAG_get_zq_surface(surface)));
    regions = MO_uv_regions(faces ? faces : whole.get(), splines, get_cos_gap());
    // Where a curve runs back over itself there may be slivers, which nobody means.
    std::erase_if(regions, [](const UvRegion& region) {
        return !zq_find_in_ring(region.get(), [](const zq_face* face) {
            double u, v;
            return findInside(face, u, v);
        });
    });
}

std::vector<size_t> TrimCut::regionsOf(const trim_selector& selector) const {
    std::vector<std::vector<TrimEdgeRange>> remembered(curves.size());
    for (const trim_selector::Edge& edge : selector.edges) {
        const auto curve = std::ranges::find(curves, edge.curve);
        // An edge whose curve isn't in this cut still counts for wasCutOff: a selector that knows
        // only such curves finds nothing, and doesn't fall back to its point.
        if (curve == curves.end()) continue;
        remembered[curve - curves.begin()] = rangesNow(edge);
    }
    const bool wasCutOff = !selector.edges.empty();
    std::vector<size_t> found;
    for (size_t i = 0; i < regions.size(); ++i) {
        std::map<size_t, double> agreements;  // of each curve that bounds the region
        zq_for_ring_edges(regions[i].get(), [&](const zq_tedge* edge) {
            const auto stretch = stretchAt(edge, curves);
            if (!stretch) return;
            // Makes an entry even where nothing is remembered, so an empty map means that no curve
            // bounds the region. If 0.2 to 0.6 was remembered, an edge from 0.5 to 0.9 adds 0.1
            // when it runs the same way, and -0.1 otherwise.
            double& agreement = agreements[stretch->first];
            for (const TrimEdgeRange& range : remembered[stretch->first])
                agreement += common(range, stretch->second) *
                             (range.increasing == stretch->second.increasing ? 1 : -1);
        });
        // It lies on the wrong side of none, and on the right one of some.
        const auto sides = std::views::values(agreements);
        const bool isMeant = std::ranges::none_of(sides, [](double side) { return side < 0; }) &&
                             std::ranges::any_of(sides, [](double side) { return side > 0; });
        if (wasCutOff ? isMeant : agreements.empty() && holds(regions[i], selector)) found.push_back(i);
    }
    return found;
}

void TrimCut::remember(trim_selector& selector, const std::vector<size_t>& numbers) const {
    // Needs at least one number. The point moves only when none of the regions holds it.
    if (std::ranges::none_of(numbers, [&](size_t i) { return holds(regions[i], selector); }))
        findInside(regions[numbers[0]].get(), selector.u, selector.v);
    // What lies between two of them doesn't bound them.
    std::vector<std::map<std::pair<double, double>, int>> sides(curves.size());
    for (const size_t i : numbers)
        zq_for_ring_edges(regions[i].get(), [&](const zq_tedge* edge) {
            // Chosen regions on both sides of a stretch add 1 and -1, which leaves 0. The ends are
            // compared exactly, so both edges must give the very same ones.
            if (const auto stretch = stretchAt(edge, curves))
                sides[stretch->first][{stretch->second.low, stretch->second.high}] +=
                    stretch->second.increasing ? 1 : -1;
        });
    std::vector<trim_selector::Edge> before = std::exchange(selector.edges, {});
    for (size_t i = 0; i < curves.size(); ++i) {
        std::vector<TrimEdgeRange> ranges;
        for (const auto& [range, side] : sides[i])
            if (side != 0) ranges.push_back({range.first, range.second, side > 0});
        if (ranges.empty()) continue;
        const auto known = std::ranges::find(before, curves[i], &trim_selector::Edge::curve);
        if (known != before.end()) {
            addKnown(rangesNow(*known), *curves[i]->spline, ranges);
            // What stays in the old list is appended below, so without this the curve would be
            // there twice.
            before.erase(known);
        }
        // The course is saved with the ranges, since a later reversal shows only by comparing the
        // two courses.
        selector.edges.push_back({curves[i], std::move(ranges), MO_trim_course(*curves[i]->spline)});
    }
    std::ranges::move(before, std::back_inserter(selector.edges));  // they may come to it again
}

std::vector<MO_Curve_on_Surface*> TrimCut::lostCurves() const {
    std::vector<bool> cuts(curves.size(), false);
    for (const UvRegion& region : regions)
        zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) {
            if (const auto stretch = stretchAt(edge, curves)) cuts[stretch->first] = true;
        });
    std::vector<MO_Curve_on_Surface*> lost;
    for (size_t i = 0; i < curves.size(); ++i)
        if (curves[i]->flags & COS_TRIM_EDGE && !cuts[i]) lost.push_back(curves[i]);
    return lost;
}

std::vector<CurveRole> MO_trim_roles(const std::vector<MO_Curve_on_Surface*>& curves, zq_face* left,
                                     int stage) {
    std::vector<bool> isUsed(curves.size() + 1, false);
    // Slot 0 takes the edges without a curve and is dropped below, which turns marks into places
    // in the list. Marks are cleared as they are read, so a second call on these faces would find
    // no curve in use.
    zq_for_ring_edges(left, [&](zq_tedge* edge) { isUsed[std::abs(std::exchange(edge->mark, 0))] = true; });
    isUsed.erase(isUsed.begin());
    std::vector<CurveRole> roles;
    for (size_t i = 0; i < curves.size(); ++i) {
        // Each role gets just one of the two flags, so both are cleared first. Stages count from 1
        // here, but from 0 in the role.
        const uint32_t flags = curves[i]->flags & ~(COS_TRIM_CURVE | COS_TRIM_EDGE);
        const bool isOfStage = isUsed[i] || MO_cos_is_trim_boundary(curves[i]);
        if (isOfStage)
            roles.push_back(
                {curves[i], flags | (isUsed[i] ? COS_TRIM_EDGE : COS_TRIM_CURVE), uint32_t(stage - 1)});
    }
    return roles;
}
