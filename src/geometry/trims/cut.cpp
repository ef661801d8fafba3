#include "geometry/trims/cut.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "application/tolerances.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace region_shapes;

namespace {

double shareAt(const zq_spline& curve, double t) {
    return (t - curve.start()) / (curve.end() - curve.start());
}

/// The curve's number, from 0 on, and the stretch of it that the edge runs along.
std::optional<std::pair<size_t, TrimEdgeRange>> stretchAt(const zq_tedge* edge,
                                                          const std::vector<MO_Curve_on_Surface*>& curves) {
    if (edge->mark == 0 || !edge->pedge) return std::nullopt;
    const size_t number = static_cast<size_t>(std::abs(edge->mark)) - 1;
    const zq_spline &curve = *curves[number]->spline, &part = *edge->pedge->first;
    return std::pair(number,
                     TrimEdgeRange{shareAt(curve, part.start()), shareAt(curve, part.end()), edge->mark > 0});
}

}  // namespace

/// The surface's diagonal.
static double sizeOf(const zq_surface* surface) {
    const zq_mmbox& box = *zq_box(surface);
    return std::hypot(box.max[0] - box.min[0], box.max[1] - box.min[1], box.max[2] - box.min[2]);
}

double MO_trim_gap(const Dag_node* surface) {
    return MO_world_to_local_length(surface, get_cos_gap());
}

double MO_uv_near(const zq_surface& surface) {
    double domain[4] = {};
    zq_domain(&surface, domain);
    return std::min(ZQ_tol_knot, 1e-8 * std::min(domain[2] - domain[0], domain[3] - domain[1]));
}

TrimCut::TrimCut(const Dag_node* surface, const zq_face* faces,
                 std::vector<MO_Curve_on_Surface*> cuttingCurves, double allowedGap)
    : curves(std::move(cuttingCurves)),
      gap(allowedGap),
      m_surface(surface),
      m_drawings(std::make_shared<CurveDrawings>()) {
    const zq_surface* const ground = DAG_get_zq_surface(surface);
    const double size = sizeOf(ground);
    if (!(gap > 0) && size > 0) gap = MO_trim_gap(surface) / size;
    std::vector<const zq_spline*> splines;
    for (const MO_Curve_on_Surface* curve : curves)
        splines.push_back(MO_runs_along_side(*curve, *ground) ? nullptr : curve->spline);
    ZqOwnedFaces whole;
    if (!faces) whole.reset(zq_face_srf(ground));
    m_near = MO_uv_near(*ground);
    std::vector<UvOverlap> overlaps;
    regions = MO_uv_regions(faces ? faces : whole.get(), splines, gap * size, &overlaps);
    for (const UvOverlap& overlap : overlaps) m_overlaps.emplace(overlap.first - 1, overlap);
    const double near = 2 * MO_world_to_local_length(surface, get_trim_crv_fit_tolerance());
    constexpr double kCrumb = 3e-4;  // of the surface
    const double crumb = std::min(gap, kCrumb) * size;
    const auto slivers = std::ranges::stable_partition(
        regions, [=](const UvRegion& region) { return !isCrumb(region, crumb) && !isSliver(region, near); });
    m_slivers.assign(std::move_iterator(slivers.begin()), std::move_iterator(slivers.end()));
    regions.erase(slivers.begin(), slivers.end());
    m_stretches.resize(curves.size());
    for (size_t i = 0; i < curves.size(); ++i) m_numbers.emplace(curves[i], i);
    std::vector<int> boundaries(regions.size());
    for (size_t i = 0; i < regions.size(); ++i) {
        boundaries[i] = boundariesOf(regions[i]);
        findStretches(i);
    }
    m_insides.resize(regions.size());
    m_simplestFirst.resize(regions.size());
    std::iota(m_simplestFirst.begin(), m_simplestFirst.end(), size_t{0});
    std::ranges::stable_sort(m_simplestFirst, {}, [&](size_t i) { return boundaries[i]; });
}

std::vector<std::pair<size_t, TrimEdgeRange>> TrimCut::curvesAlong(const zq_tedge* edge) const {
    const auto first = stretchAt(edge, curves);
    if (!first) return {};
    std::vector<std::pair<size_t, TrimEdgeRange>> along{*first};
    const double middle = std::midpoint(edge->pedge->first->start(), edge->pedge->first->end());
    const auto [from, to] = m_overlaps.equal_range(first->first);
    for (auto its = from; its != to; ++its) {
        const auto& [number, other, firstAt, otherAt, runOpposite] = its->second;
        const size_t curve = static_cast<size_t>(other) - 1;
        if (middle <= firstAt[0] || middle >= firstAt[1] ||
            std::ranges::find(along, curve, &std::pair<size_t, TrimEdgeRange>::first) != along.end())
            continue;
        const zq_spline& spline = *curves[curve]->spline;
        along.emplace_back(curve, TrimEdgeRange{shareAt(spline, otherAt[0]), shareAt(spline, otherAt[1]),
                                                first->second.increasing != runOpposite});
    }
    return along;
}

bool TrimCut::liesInside(size_t curve, const TrimEdgeRange& range) const {
    const CosInside inside = MO_cos_inside(curves[curve]);
    return inside != CosInside::Unknown && range.increasing == (inside == CosInside::Left);
}

void TrimCut::findStretches(size_t region) {
    zq_for_ring_edges(regions[region].get(), [&](const zq_tedge* edge) {
        const auto along = curvesAlong(edge);
        for (const auto& [curve, range] : along) {
            Stretch& its = m_stretches[curve].emplace_back(Stretch{region, range, {}});
            for (const auto& [other, otherRange] : along)
                if (other != curve) its.others.push_back({other, liesInside(other, otherRange)});
        }
    });
}

std::optional<size_t> TrimCut::numberOf(const MO_Curve_on_Surface* curve) const {
    const auto its = m_numbers.find(curve);
    return its == m_numbers.end() ? std::nullopt : std::optional(its->second);
}

const TrimCut::Insides& TrimCut::insidesOf(size_t number) const {
    Insides& insides = m_insides[number];
    if (insides.empty())
        zq_for_ring(regions[number].get(), [&](const zq_face* face) { insides.emplace_back(face); });
    return insides;
}

bool TrimCut::holds(size_t number, double u, double v, double tolerance) const {
    return std::ranges::any_of(insidesOf(number),
                               [=](const nurbs::Region& inside) { return inside.contains(u, v, tolerance); });
}

std::optional<size_t> TrimCut::regionAt(double u, double v) const {
    for (const size_t i : m_simplestFirst) {
        if (!holds(i, u, v, m_near)) continue;
        // Its other side is another region, unless it lies on a side of the surface or on what older trims have left.
        const double near = 10 * m_near;
        const bool isInside = holds(i, u - near, v, 0) && holds(i, u + near, v, 0) &&
                              holds(i, u, v - near, 0) && holds(i, u, v + near, 0);
        const auto isOther = [&](size_t other) { return other != i && holds(other, u, v, m_near); };
        if (!isInside && std::ranges::any_of(m_simplestFirst, isOther)) return std::nullopt;
        return i;
    }
    return std::nullopt;
}

bool TrimCut::isOnCut(double u, double v) const {
    return std::ranges::count_if(m_simplestFirst, [&](size_t i) { return holds(i, u, v, m_near); }) > 1;
}

std::set<size_t> TrimCut::boundsOf(size_t number) const {
    std::set<size_t> bounds;
    zq_for_ring_edges(regions[number].get(), [&](const zq_tedge* edge) {
        if (edge->mark != 0) bounds.insert(std::abs(edge->mark) - 1);
    });
    return bounds;
}

double TrimCut::areaOf(size_t number) const {
    double area = 0;
    const auto addBelow = [&](const zq_spline& piece) {
        const auto growth = [&](double t) {
            double at[4] = {}, along[4] = {};
            zq_eval_bs_1(t, &piece, at, along);
            return (at[0] * along[1] - at[1] * along[0]) / 2;
        };
        for (size_t i = 0; i + 1 < piece.knots.size(); ++i) {
            const double from = std::max(piece.knots[i], piece.start()),
                         to = std::min(piece.knots[i + 1], piece.end());
            if (to > from) area += nurbs::gauss16(growth, from, to);
        }
    };
    zq_for_ring_edges(regions[number].get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                    [&](const zq_spline* piece) { addBelow(*piece); });
    });
    return area;
}

std::vector<bool> TrimCut::closedRegions() const {
    std::unordered_map<const zq_face*, size_t> numbers;
    for (size_t i = 0; i < regions.size(); ++i)
        zq_for_ring(regions[i].get(), [&](const zq_face* face) { numbers[face] = i; });
    constexpr size_t kNone = SIZE_MAX;
    std::vector<size_t> around(regions.size(), kNone);  // the region in which it is a hole
    for (size_t i = 0; i < regions.size(); ++i)
        zq_for_ring(regions[i].get(), [&](const zq_face* face) {
            const zq_boundary* const outline = zq_outermost(face);
            zq_for_ring(outline ? outline->first : nullptr, [&](const zq_tedge* edge) {
                const zq_boundary* const other = edge->twin ? edge->twin->boundary : nullptr;
                if (other && other->face && other != zq_outermost(other->face) &&
                    numbers.contains(other->face))
                    around[i] = numbers[other->face];
            });
        });
    // Regions that lie side by side in a hole are in it together.
    for (bool isChanging = true; std::exchange(isChanging, false);)
        for (size_t i = 0; i < regions.size(); ++i)
            zq_for_ring_edges(regions[i].get(), [&](const zq_tedge* edge) {
                if (around[i] != kNone || !edge->twin || !edge->twin->boundary) return;
                const auto its = numbers.find(edge->twin->boundary->face);
                if (its == numbers.end() || its->second == i || around[its->second] == kNone ||
                    around[its->second] == i || edge->boundary != zq_outermost(edge->boundary->face))
                    return;
                around[i] = around[its->second];
                isChanging = true;
            });
    std::vector<bool> isClosed(regions.size());
    for (size_t i = 0; i < regions.size(); ++i) {
        size_t depth = 0;
        for (size_t at = around[i]; at != kNone && depth <= regions.size(); at = around[at]) ++depth;
        isClosed[i] = depth % 2 == 1;
    }
    return isClosed;
}

std::vector<size_t> TrimCut::regionsInside(size_t curve) const {
    std::vector<size_t> enclosed;
    const CosInside inside = MO_cos_inside(curves[curve]);
    if (inside == CosInside::Unknown) return enclosed;
    std::map<size_t, double> agreements;
    for (const auto& [region, range, others] : m_stretches[curve])
        agreements[region] +=
            (range.high - range.low) * (range.increasing == (inside == CosInside::Left) ? 1 : -1);
    for (const auto& [region, agreement] : agreements)
        if (agreement > 0) enclosed.push_back(region);
    return enclosed;
}

std::vector<MO_Curve_on_Surface*> TrimCut::curvesBetween(const std::vector<bool>& these,
                                                         const std::vector<bool>& others) const {
    std::vector<MO_Curve_on_Surface*> between;
    for (size_t i = 0; i < curves.size(); ++i) {
        const auto isPartedFrom = [&](const Stretch& stretch) {
            return these[stretch.region] && std::ranges::any_of(m_stretches[i], [&](const Stretch& other) {
                       return others[other.region] && other.range.increasing != stretch.range.increasing &&
                              edge_ranges::common(stretch.range, other.range) > 0;
                   });
        };
        if (std::ranges::any_of(m_stretches[i], isPartedFrom)) between.push_back(curves[i]);
    }
    return between;
}

std::vector<size_t> TrimCut::regionsApart() const {
    std::vector<bool> isBounded(regions.size(), false);
    for (const auto& stretches : m_stretches)
        for (const Stretch& stretch : stretches) isBounded[stretch.region] = true;
    std::vector<size_t> apart;
    for (size_t i = 0; i < regions.size(); ++i)
        if (!isBounded[i]) apart.push_back(i);
    return apart;
}

bool TrimCut::liesIn(size_t number, const TrimCut& whole, const std::vector<size_t>& numbers) const {
    double u, v;
    findAnyInside(regions[number].get(), u, v);
    return std::ranges::any_of(numbers, [&](size_t i) { return whole.holds(i, u, v, m_near); });
}

ZqOwnedFaces TrimCut::take(const std::vector<size_t>& numbers) {
    std::vector<UvRegion> taken;
    for (const size_t i : numbers) taken.push_back(std::move(regions[i]));
    std::unordered_set<const zq_face*> faces;
    for (const auto* const some : {&taken, &m_slivers})
        for (const UvRegion& region : *some)
            zq_for_ring(region.get(), [&](const zq_face* face) { faces.insert(face); });
    const auto liesAmongThem = [&](const UvRegion& sliver) {
        bool hasNeighbours = false, hasOthers = false;
        zq_for_ring_edges(sliver.get(), [&](const zq_tedge* edge) {
            if (!edge->twin || !edge->twin->boundary) return;
            (faces.contains(edge->twin->boundary->face) ? hasNeighbours : hasOthers) = true;
        });
        return hasNeighbours && !hasOthers;
    };
    std::vector<UvRegion*> among;
    for (UvRegion& sliver : m_slivers)
        if (sliver) among.push_back(&sliver);
    const auto leaves = [&](const UvRegion* sliver) {
        if (liesAmongThem(*sliver)) return false;
        zq_for_ring(sliver->get(), [&](const zq_face* face) { faces.erase(face); });
        return true;
    };
    while (std::erase_if(among, leaves) > 0)
        ;
    for (UvRegion* const sliver : among) taken.push_back(std::move(*sliver));
    return taken.empty() ? nullptr : MO_join_uv_regions(std::move(taken));
}

std::vector<MO_Curve_on_Surface*> TrimCut::idleCurves() const {
    std::vector<MO_Curve_on_Surface*> idle;
    for (size_t i = 0; i < curves.size(); ++i)
        if (m_stretches[i].empty()) idle.push_back(curves[i]);
    return idle;
}

std::vector<CurveRole> TrimCut::rolesAlong(zq_face* left, const std::vector<const trim_selector*>& picks,
                                           int stage) const {
    std::unordered_set<const MO_Curve_on_Surface*> known;
    for (const trim_selector* pick : picks)
        for (const trim_selector::Edge& edge : pick->edges)
            if (!edge.ranges.empty()) known.insert(edge.curve);
    std::vector<bool> isUsed(curves.size(), false);
    zq_for_ring_edges(left, [&](zq_tedge* edge) {
        const auto along = curvesAlong(edge);
        edge->mark = 0;
        const auto isKnown = [&](const auto& its) { return known.contains(curves[its.first]); };
        if (along.size() > 1 && std::ranges::any_of(along, isKnown)) {
            for (const auto& its : along)
                if (isKnown(its)) isUsed[its.first] = true;
        } else if (!along.empty()) {
            isUsed[along[0].first] = true;
        }
    });
    std::vector<CurveRole> roles;
    for (size_t i = 0; i < curves.size(); ++i) {
        const uint32_t flags = curves[i]->flags & ~(COS_TRIM_CURVE | COS_TRIM_EDGE);
        // Windows that were cut out side by side have left nothing of their common sides.
        const bool isGone =
            known.contains(curves[i]) && std::ranges::all_of(m_stretches[i], [this](const Stretch& its) {
                return regions[its.region] != nullptr;
            });
        const bool isOfStage = isUsed[i] || MO_cos_is_trim_boundary(curves[i]) || isGone;
        if (isOfStage)
            roles.push_back(
                {curves[i], flags | (isUsed[i] ? COS_TRIM_EDGE : COS_TRIM_CURVE), uint32_t(stage - 1)});
    }
    return roles;
}
