#include "geometry/trims/cut.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <ranges>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "application/tolerances.h"
#include "base/linear/points.h"
#include "commands/trim/drawers.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/picked_sides.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/insides.h"

using namespace edge_ranges;
using namespace region_shapes;

namespace {

/// The curve's number, from 0 on, and the stretch of it that the edge runs along.
std::optional<std::pair<size_t, TrimEdgeRange>> stretchAt(const zq_tedge* edge,
                                                          const std::vector<MO_Curve_on_Surface*>& curves) {
    if (edge->mark == 0 || !edge->pedge) return std::nullopt;
    const size_t number = static_cast<size_t>(std::abs(edge->mark)) - 1;
    const zq_spline &curve = *curves[number]->spline, &part = *edge->pedge->first;
    const auto share = [&](double t) { return (t - curve.start()) / (curve.end() - curve.start()); };
    return std::pair(number, TrimEdgeRange{share(part.start()), share(part.end()), edge->mark > 0});
}

/// Curves that it was cut out with bound all of it.
bool isDrawnAround(const UvRegion& region) {
    bool isDrawn = true;
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) { isDrawn &= edge->mark != 0; });
    return isDrawn;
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
    double domain[4] = {};
    zq_domain(ground, domain);
    m_near = std::min(ZQ_tol_knot, 1e-8 * std::min(domain[2] - domain[0], domain[3] - domain[1]));
    regions = MO_uv_regions(faces ? faces : whole.get(), splines, gap * size);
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
        zq_for_ring_edges(regions[i].get(), [&](const zq_tedge* edge) {
            if (const auto stretch = stretchAt(edge, curves))
                m_stretches[stretch->first].push_back({i, stretch->second});
        });
    }
    m_insides.resize(regions.size());
    m_simplestFirst.resize(regions.size());
    std::iota(m_simplestFirst.begin(), m_simplestFirst.end(), size_t{0});
    std::ranges::stable_sort(m_simplestFirst, {}, [&](size_t i) { return boundaries[i]; });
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

bool TrimCut::hasLeftWithRing(const trim_selector& selector) const {
    const auto isStillAround = [this](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        return (curve && !m_stretches[*curve].empty()) || DAG_is_ground_inside(edge.curve) == true;
    };
    const auto wasAround = [](const trim_selector::Edge& edge) { return MO_trim_lies_inside(edge) == true; };
    return std::ranges::any_of(selector.edges, wasAround) &&
           std::ranges::none_of(selector.edges,
                                [&](const auto& edge) { return wasAround(edge) && isStillAround(edge); });
}

std::vector<size_t> TrimCut::regionsOf(const trim_selector& selector) const {
    std::vector<size_t> found;
    if (selector.edges.empty()) {
        for (const size_t i : regionsApart())
            if (holds(i, selector.u, selector.v, m_near)) found.push_back(i);
        return found;
    }
    if (hasLeftWithRing(selector)) return found;
    found = regionsBeside(selector.edges);
    // It may have nothing left between two curves. What has come to one of them in its place lies on the other side of the other one. A line
    // round a tube has no sides alone.
    if (selector.edges.size() > 1 && !nurbs::UvDomain(*DAG_get_zq_surface(m_surface)).closesAnywhere())
        std::erase_if(found, [&](size_t number) {
            return std::ranges::any_of(selector.edges, [&](const trim_selector::Edge& edge) {
                return !MO_trim_lies_inside(edge) && areOnOneSide(edge.ranges) && numberOf(edge.curve) &&
                       liesBeside(number, {edge}) == false;
            });
        });
    const std::vector<Edges> rings = ringsOf(selector.edges);
    if (rings.empty() || rings[0].size() == selector.edges.size()) return found;
    // Where windows overlap, a piece knows where it came to each of them. Others may come to them there once they have moved, and the piece
    // to other places; but it stays on its side of all of them.
    std::erase_if(found, [&](size_t number) {
        return std::ranges::any_of(rings,
                                   [&](const Edges& ring) { return liesBeside(number, ring) == false; });
    });
    size_t count = 0;
    for (const Edges& ring : rings) count += ring.size();
    const auto isMeant = [](const trim_selector::Edge& edge) { return !edge.ranges.empty(); };
    if (found.empty() && std::cmp_equal(count, std::ranges::count_if(selector.edges, isMeant)))
        for (size_t i = 0; i < regions.size(); ++i)
            if (std::ranges::all_of(rings, [&](const Edges& ring) { return liesBeside(i, ring) == true; }))
                found.push_back(i);
    return found;
}

/// What encloses something, by what was drawn as one: who lies inside lies in some part of that, who lies outside in none.
std::vector<TrimCut::Edges> TrimCut::ringsOf(const Edges& edges) const {
    std::vector<Edges> rings;
    for (const trim_selector::Edge& edge : edges) {
        const std::optional<bool> isInside = MO_trim_lies_inside(edge);
        const bool isAway = DAG_stays_curve_behind(edge.curve) && !numberOf(edge.curve);
        if (!isInside || isAway || edge.curve->surfaceNode != m_surface || MO_cos_is_internal(edge.curve))
            continue;
        Edges whole{edge};
        std::erase_if(rings, [&](const Edges& ring) {
            const auto isDrawnWithIt = [&](const auto& its) {
                return MO_are_drawn_as_one(its.curve, edge.curve);
            };
            if (MO_trim_lies_inside(ring[0]) != isInside || std::ranges::none_of(ring, isDrawnWithIt))
                return false;
            whole.insert(whole.begin(), ring.begin(), ring.end());
            return true;
        });
        rings.push_back(std::move(whole));
    }
    return rings;
}

std::optional<bool> TrimCut::liesBeside(size_t number, const Edges& ring) const {
    bool isRight = false, isWrong = false;
    std::vector<MO_Curve_on_Surface*> its;
    for (const trim_selector::Edge& edge : ring) {
        its.push_back(edge.curve);
        const std::optional<size_t> curve = numberOf(edge.curve);
        if (!curve) continue;
        double agreement = 0;
        for (const auto& [region, range] : m_stretches[*curve])
            if (region == number)
                agreement +=
                    (range.high - range.low) * (range.increasing == edge.ranges[0].increasing ? 1 : -1);
        isRight |= agreement > 0;
        isWrong |= agreement < 0;
    }
    if (isRight || isWrong) return MO_trim_lies_inside(ring[0]) == true ? isRight : !isWrong;
    for (size_t i = 0; i < its.size(); ++i)
        for (MO_Curve_on_Surface* part = DAG_get_curves_on_surface(m_surface); part; part = part->next)
            if (m_drawings->of(its[i]) == m_drawings->of(part) && MO_are_drawn_as_one(its[i], part) &&
                std::ranges::find(its, part) == its.end())
                its.push_back(part);
    const TrimCut alone(m_surface, nullptr, std::move(its), gap);
    const std::vector<size_t> meant = alone.regionsBeside(ring);
    if (meant.empty()) return std::nullopt;
    return liesIn(number, alone, meant);
}

std::vector<size_t> TrimCut::regionsBeside(const Edges& edges) const {
    struct Sides {
        bool isWrong = false;  ///< on that of one of the curves
        bool isRight = false, isRightElsewhere = false;
        bool isMostlyThere = false;  ///< or all that there was is mostly its
    };
    std::map<size_t, Sides> sidesOf;
    for (const trim_selector::Edge& edge : edges) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        if (!curve || edge.ranges.empty()) continue;
        struct Agreement {
            double there = 0, all = 0;
        };
        std::map<size_t, Agreement> agreements;
        for (const auto& [region, stretch] : m_stretches[*curve]) {
            const auto signOf = [&](const TrimEdgeRange& range) {
                return range.increasing == stretch.increasing ? 1 : -1;
            };
            Agreement& its = agreements[region];
            for (const TrimEdgeRange& range : edge.ranges)
                its.there += common(range, stretch) * signOf(range);
            its.all += (stretch.high - stretch.low) * signOf(edge.ranges[0]);
        }
        // A line that runs on across the surface stays on it while others carry the region along it.
        const bool isAnywhere = areOnOneSide(edge.ranges, {});
        for (const auto& [region, agreement] : agreements) {
            Sides& sides = sidesOf[region];
            const bool isElsewhere = isAnywhere && agreement.there == 0;
            sides.isWrong |= agreement.there < 0 || (isElsewhere && agreement.all < 0);
            sides.isRight |= agreement.there > 0;
            const double least = std::min(std::abs(agreement.all), lengthOf(edge.ranges));
            sides.isMostlyThere |= agreement.there > 0 && agreement.there >= least / 2;
            sides.isRightElsewhere |= isElsewhere && agreement.all > 0;
        }
    }
    // Where a curve has moved along another one, its next stretch begins a bit sooner or later: that is still the neighbour's.
    std::vector<size_t> mostly, found, elsewhere;
    for (const auto& [region, sides] : sidesOf) {
        if (sides.isWrong) continue;
        if (sides.isMostlyThere) mostly.push_back(region);
        if (sides.isRight) found.push_back(region);
        if (sides.isRightElsewhere) elsewhere.push_back(region);
    }
    return !mostly.empty() ? mostly : !found.empty() ? found : elsewhere;
}

void TrimCut::takeSparedWithin(const std::vector<trim_selector>& picks,
                               std::vector<std::vector<size_t>>& picked) const {
    std::unordered_set<const MO_Curve_on_Surface*> pickedBeside;
    for (const trim_selector& pick : picks)
        for (const trim_selector::Edge& edge : pick.edges)
            if (!edge.ranges.empty()) pickedBeside.insert(edge.curve);
    std::vector<MO_Curve_on_Surface*> others = curves;
    std::erase_if(others, [&](const auto* curve) { return !pickedBeside.contains(curve); });
    std::vector<bool> isSpared(regions.size(), false), isOther(regions.size(), false);
    for (size_t i = 0; i < curves.size(); ++i)
        for (const Stretch& stretch : m_stretches[i])
            (pickedBeside.contains(curves[i]) ? isOther : isSpared)[stretch.region] = true;
    for (size_t i = 0; i < regions.size(); ++i) isSpared[i] = isSpared[i] && !isOther[i];
    if (std::ranges::find(isSpared, true) == isSpared.end()) return;

    std::vector<zq_mmbox> boxes;
    for (const UvRegion& region : regions) boxes.push_back(boxOf(region));
    std::optional<TrimCut> without;
    for (size_t p = 0; p < picks.size(); ++p) {
        if (picks[p].sparesIslands) continue;
        std::vector<size_t> within;
        for (size_t i = 0; i < regions.size(); ++i)
            if (isSpared[i] && std::ranges::any_of(picked[p], [&](size_t its) {
                    return its != i && zq_box_Xin(&boxes[i], &boxes[its], 2) != 0;
                }))
                within.push_back(i);
        if (within.empty()) continue;
        if (!without) without.emplace(m_surface, nullptr, others, gap);
        std::ranges::copy_if(
            within, std::back_inserter(picked[p]),
            [&, meant = without->regionsOf(picks[p])](size_t i) { return liesIn(i, *without, meant); });
    }
}

bool TrimCut::areEndless(const trim_selector& selector, const std::vector<size_t>& numbers) const {
    constexpr double kWhole = 0.999;
    const std::vector<trim_selector::Edge>& edges =
        selector.asPicked ? selector.asPicked->edges : selector.edges;
    const auto isGone = [this](const trim_selector::Edge& edge) {
        return !edge.ranges.empty() && !numberOf(edge.curve);
    };
    if (std::ranges::count_if(edges, isGone) < 2) return false;  // it may be open on one side
    return std::ranges::any_of(edges, [&](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        if (!curve || edge.ranges.empty() || edge.course.isClosed() || lengthOf(edge.ranges) >= kWhole ||
            isInRing(edge.curve))  // that tells where it is, in however many parts it comes
            return false;
        Ranges taken;
        for (const auto& [region, range] : m_stretches[*curve])
            if (std::ranges::find(numbers, region) != numbers.end()) taken.push_back(range);
        return lengthOf(taken) >= kWhole;
    });
}

std::vector<size_t> TrimCut::regionsInside(size_t curve) const {
    std::vector<size_t> enclosed;
    const CosInside inside = MO_cos_inside(curves[curve]);
    if (inside == CosInside::Unknown) return enclosed;
    std::map<size_t, double> agreements;
    for (const auto& [region, range] : m_stretches[curve])
        agreements[region] +=
            (range.high - range.low) * (range.increasing == (inside == CosInside::Left) ? 1 : -1);
    for (const auto& [region, agreement] : agreements)
        if (agreement > 0) enclosed.push_back(region);
    return enclosed;
}

bool TrimCut::isInRing(const MO_Curve_on_Surface* part) const {
    if (m_courses.of(*part).isClosed()) return true;
    const EndsOnSurface ground(*DAG_get_zq_surface(m_surface));
    const UvEnds its = MO_uv_ends_of(*part->spline);
    return std::ranges::all_of(its, [&](const nurbs::UvPoint& end) {
        return std::ranges::any_of(curves, [&](const MO_Curve_on_Surface* other) {
            return other != part && ground.isMet(end, its, MO_uv_ends_of(*other->spline));
        });
    });
}

std::vector<size_t> TrimCut::regionsEnclosedWith(const std::vector<trim_selector>& picks) const {
    auto arePicked = MO_are_insides_picked(picks, false);
    const auto isWhole = [](const auto& its) { return its.second; };
    if (!std::ranges::all_of(arePicked, isWhole)) {
        // Seams may have parted the rings, also those of what cuts.
        const auto wereRings = std::exchange(arePicked, MO_are_insides_picked(picks, true));
        const auto isOpen = [&](const MO_Curve_on_Surface* curve) {
            return arePicked.contains(curve) && !wereRings.at(curve) && !isInRing(curve);
        };
        if (!std::ranges::all_of(arePicked, isWhole) || std::ranges::any_of(curves, isOpen)) return {};
    }
    // One that ran over both walls for a while may have gone on in the one that was left whole.
    const auto hasGoneOver = [&](const MO_Curve_on_Surface* curve) {
        const auto isBeside = [=](const trim_selector& pick, bool isIts) {
            const auto edge = std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve);
            return edge != pick.edges.end() && edge->ranges.empty() != isIts;
        };
        return std::ranges::any_of(
                   picks, [=](const auto& pick) { return pick.sparesOthers && isBeside(pick, false); }) &&
               std::ranges::none_of(picks, [=](const auto& pick) { return isBeside(pick, true); });
    };
    std::vector<size_t> enclosed;
    for (size_t i = 0; i < curves.size(); ++i) {
        const auto its = arePicked.find(curves[i]);
        if (its != arePicked.end() && its->second && !hasGoneOver(curves[i]))
            std::ranges::copy(regionsInside(i), std::back_inserter(enclosed));
    }
    return enclosed;
}

std::optional<std::vector<bool>> TrimCut::regionsOnSidesOf(const std::vector<trim_selector>& picks,
                                                           std::vector<bool> areFound) const {
    const auto isHoleApart = [](const trim_selector& pick) {
        const auto& edges = (pick.asPicked ? *pick.asPicked : pick).edges;
        return edges.size() == 1 && edges[0].course.isClosed();
    };
    if (std::ranges::all_of(picks, isHoleApart)) return std::nullopt;  // there may be hundreds
    if (nurbs::UvDomain(*DAG_get_zq_surface(m_surface)).closesAnywhere()) return std::nullopt;
    const std::optional<PickedSides> picked = PickedSides::of(picks, *m_drawings);
    if (!picked || picked->cutters.size() < 2) return std::nullopt;
    std::vector<CurveDrawing> away = picked->cutters;
    for (auto* curve = DAG_get_curves_on_surface(m_surface); curve && !away.empty(); curve = curve->next)
        std::erase(away, m_drawings->of(curve));
    if (!away.empty()) return std::nullopt;
    const std::vector<Sides> sides = sidesOf(picked->cutters);
    for (size_t i = 0; i < sides.size(); ++i)
        if (const auto isMeant = picked->areMeant(sides[i])) areFound[i] = *isMeant;
    return sides.empty() ? std::nullopt : std::optional(std::move(areFound));
}

std::vector<TrimCut::Sides> TrimCut::sidesOf(const std::vector<CurveDrawing>& cutters) const {
    struct Step {
        size_t to, over;
    };
    struct Beside {
        size_t region, cutter;
        bool isInside;
    };
    std::vector<std::vector<Step>> steps(regions.size());
    std::vector<Beside> known;
    for (size_t i = 0; i < curves.size(); ++i) {
        const size_t cutter = std::ranges::find(cutters, m_drawings->of(curves[i])) - cutters.begin();
        const CosInside inside = MO_cos_inside(curves[i]);
        if (cutter == cutters.size() || inside == CosInside::Unknown) return {};
        for (const Stretch& its : m_stretches[i]) {
            known.push_back({its.region, cutter, its.range.increasing == (inside == CosInside::Left)});
            for (const Stretch& other : m_stretches[i])
                if (its.range.increasing != other.range.increasing && common(its.range, other.range) > 0)
                    steps[its.region].push_back({other.region, cutter});
        }
    }
    std::vector<Sides> sides(regions.size());
    for (size_t first = 0; first < regions.size(); ++first) {
        if (!sides[first].empty()) continue;
        // From region to region, by what lies between them.
        std::vector<size_t> together{first};
        sides[first].resize(cutters.size());
        for (size_t next = 0; next < together.size(); ++next)
            for (const auto& [to, over] : steps[together[next]]) {
                Sides there = sides[together[next]];
                there[over].flip();
                if (sides[to].empty())
                    together.push_back(to), sides[to] = std::move(there);
                else if (sides[to] != there)
                    return {};
            }
        std::vector<std::optional<bool>> areTurned(cutters.size());
        for (const auto& [region, cutter, isInside] : known)
            if (std::ranges::find(together, region) != together.end())
                areTurned[cutter] = sides[region][cutter] != isInside;
        for (size_t cutter = 0; cutter < cutters.size(); ++cutter)
            if (areTurned[cutter].value_or(liesWithin(first, cutters[cutter])))
                for (const size_t region : together) sides[region][cutter].flip();
    }
    return sides;
}

bool TrimCut::liesWithin(size_t number, const CurveDrawing& drawing) const {
    std::vector<MO_Curve_on_Surface*> its;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(m_surface); curve; curve = curve->next) {
        if (m_drawings->of(curve) != drawing) continue;
        if (const auto isAll = DAG_is_ground_inside(curve)) return *isAll;
        if (!DAG_is_curve_waiting(curve) && !DAG_stays_curve_behind(curve)) its.push_back(curve);
    }
    const TrimCut alone(m_surface, nullptr, std::move(its), gap);
    std::vector<size_t> within;
    for (size_t i = 0; i < alone.curves.size(); ++i)
        std::ranges::copy(alone.regionsInside(i), std::back_inserter(within));
    return liesIn(number, alone, within);
}

std::vector<bool> TrimCut::areAlikePicked(const std::vector<bool>& arePicked) const {
    std::vector<bool> areAlike(regions.size(), false);
    std::vector<int> sidesOfEach(regions.size(), 0);
    for (const auto& stretches : m_stretches)
        for (const Stretch& stretch : stretches) ++sidesOfEach[stretch.region];
    bool areHolesApart = true;  // there may be hundreds
    for (size_t i = 0; i < regions.size(); ++i) areHolesApart &= !arePicked[i] || sidesOfEach[i] < 2;
    if (areHolesApart) return areAlike;
    std::vector<CurveDrawing> cutters;
    for (const MO_Curve_on_Surface* curve : curves)
        if (const CurveDrawing its = m_drawings->of(curve); std::ranges::find(cutters, its) == cutters.end())
            cutters.push_back(its);
    if (cutters.size() < 2 || std::ranges::count(arePicked, true) < 2) return areAlike;
    const std::vector<Sides> sides = sidesOf(cutters);
    std::set<Sides> others;
    for (size_t i = 0; i < sides.size(); ++i)
        if (!arePicked[i]) others.insert(sides[i]);
    for (size_t i = 0; i < sides.size(); ++i) areAlike[i] = arePicked[i] && !others.contains(sides[i]);
    return areAlike;
}

std::vector<MO_Curve_on_Surface*> TrimCut::curvesBetween(const std::vector<bool>& these,
                                                         const std::vector<bool>& others) const {
    std::vector<MO_Curve_on_Surface*> between;
    for (size_t i = 0; i < curves.size(); ++i) {
        const auto isPartedFrom = [&](const Stretch& stretch) {
            return these[stretch.region] && std::ranges::any_of(m_stretches[i], [&](const Stretch& other) {
                       return others[other.region] && other.range.increasing != stretch.range.increasing &&
                              common(stretch.range, other.range) > 0;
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

bool TrimCut::liesBesideOthers(size_t curve, const TrimEdgeRange& stretch,
                               const std::vector<bool>& these) const {
    constexpr double kAside = 1e-4;  // of the stretch's parameters
    const zq_spline& its = *curves[curve]->spline;
    const double t = std::lerp(its.start(), its.end(), std::midpoint(stretch.low, stretch.high)),
                 aside = (stretch.increasing ? kAside : -kAside) * (its.end() - its.start());
    double at[4] = {}, along[4] = {};
    zq_eval_bs_1(t, &its, at, along);
    for (size_t i = 0; i < regions.size(); ++i)
        if (!these[i] && holds(i, at[0] - aside * along[1], at[1] + aside * along[0], 0)) return true;
    return false;
}

/// Lines that end in one place were fitted, and may cross just before it. Nobody sees what lies between them there.
static void leaveOutSpecks(Ranges& ranges) {
    constexpr double kSpeck = 1e-4;
    double onLeft = 0, onRight = 0;
    for (const TrimEdgeRange& range : ranges) (range.increasing ? onLeft : onRight) += range.high - range.low;
    if (std::min(onLeft, onRight) > kSpeck * std::max(onLeft, onRight)) return;
    std::erase_if(ranges, [=](const TrimEdgeRange& range) { return range.increasing != (onLeft > onRight); });
}

void TrimCut::remember(trim_selector& selector, const std::vector<size_t>& numbers) const {
    if (std::ranges::none_of(numbers, [&](size_t i) { return holds(i, selector.u, selector.v, m_near); }))
        findInside(regions[numbers[0]].get(), selector.u, selector.v);
    std::vector<bool> isMeant(regions.size(), false);
    for (const size_t i : numbers) isMeant[i] = true;
    const bool isNew = selector.edges.empty();
    std::erase_if(selector.edges, [](const trim_selector::Edge& edge) { return !edge.curve->surfaceNode; });
    const auto others = [&](size_t i) {
        Ranges ranges;
        for (const auto& [region, range] : m_stretches[i])
            if (!isMeant[region]) ranges.push_back(range);
        return ranges;
    };
    for (size_t i = 0; i < curves.size(); ++i) {
        std::map<std::pair<double, double>, int> sides;  // what lies between two of them doesn't bound them
        for (const auto& [region, range] : m_stretches[i])
            if (isMeant[region]) sides[{range.low, range.high}] += range.increasing ? 1 : -1;
        Ranges ranges;
        for (const auto& [range, side] : sides)
            if (side != 0) ranges.push_back({range.first, range.second, side > 0});
        leaveOutSpecks(ranges);
        if (ranges.empty()) continue;
        const auto known = std::ranges::find(selector.edges, curves[i], &trim_selector::Edge::curve);
        const bool isOfOther =
            selector.sparesOthers && known != selector.edges.end() && known->ranges.empty();
        if (isOfOther && MO_cos_sides(curves[i]).wall != CosWall::Unknown)
            continue;  // they have run into each other for now, and their walls will tell them apart
        trim_selector::Edge& edge =
            known != selector.edges.end() ? *known : selector.edges.emplace_back(KnownCurve(curves[i]));
        // It lies on that side also of what is covered by now, but for where another curve that runs there has others.
        if (isNew) {
            const bool isLeft = ranges[0].increasing;
            Ranges taken = others(i), all = taken;
            all.insert(all.end(), ranges.begin(), ranges.end());
            std::ranges::copy_if(rest(isLeft, std::move(all)), std::back_inserter(taken),
                                 [&](const TrimEdgeRange& gap) { return liesBesideOthers(i, gap, isMeant); });
            edge.ranges = rest(isLeft, std::move(taken));
        }
        if (areOnOneSide(ranges, edge.ranges)) ranges = joined(std::move(ranges), edge.ranges);
        edge = {KnownCurve(curves[i]), std::move(ranges), m_courses.of(*curves[i])};
        MO_note_places(edge);
    }
    MO_trim_leave_other_walls(selector);
    if (!isNew) return;
    const size_t count = selector.edges.size();
    selector.edges.reserve(curves.size());
    MO_trim_follow_drawings(selector, curves, *m_drawings, m_courses, true);
    for (size_t i = count; i < selector.edges.size(); ++i) {
        trim_selector::Edge& edge = selector.edges[i];
        const CosSides sides = MO_cos_sides(edge.curve);
        const bool isLeft = edge.ranges[0].increasing, isInside = isLeft == (sides.inside == CosInside::Left);
        const auto isThere = [=](const TrimEdgeRange& other) { return other.increasing == isLeft; };
        const auto isOnOtherWall = [=](const trim_selector::Edge& its) {
            const CosWall wall = MO_cos_sides(its.curve).wall;
            return wall != CosWall::Unknown && sides.wall == MO_other_wall(wall);
        };
        const size_t number = *numberOf(edge.curve);
        if (!isIdleSide(number) && std::ranges::none_of(others(number), isThere) &&
            !(isInside && std::ranges::any_of(selector.edges | std::views::take(count), isOnOtherWall)))
            continue;
        edge.ranges.clear();
    }
    selector.sparesOthers = sparesOthers(selector, isMeant);
    MO_trim_pick_among(selector, idleCurves());

    std::vector<bool> isIsland = isMeant;
    isIsland.flip();
    std::vector<MO_Curve_on_Surface*> its;
    for (const trim_selector::Edge& edge : selector.edges) {
        its.push_back(edge.curve);
        for (const Stretch& stretch : m_stretches[*numberOf(edge.curve)]) isIsland[stretch.region] = false;
    }
    if (its.empty() || std::ranges::find(isIsland, true) == isIsland.end()) return;
    if (std::ranges::all_of(numbers, [this](size_t i) { return isDrawnAround(regions[i]); })) {
        std::vector<zq_mmbox> own;
        for (const size_t i : numbers) own.push_back(boxOf(regions[i]));
        const auto mayBeWithin = [&](size_t i) {
            return isIsland[i] && std::ranges::any_of(own, [its = boxOf(regions[i])](const zq_mmbox& box) {
                       return zq_box_Xin(&its, &box, 2) != 0;
                   });
        };
        if (std::ranges::none_of(std::views::iota(size_t{0}, regions.size()), mayBeWithin)) return;
    }
    const TrimCut whole(m_surface, nullptr, std::move(its), gap);
    const std::vector<size_t> meant = whole.regionsOf(selector);
    std::vector<zq_mmbox> boxes;
    for (const size_t i : meant) boxes.push_back(boxOf(whole.regions[i]));
    const auto mayLieThere = [&](size_t i) {
        return std::ranges::any_of(boxes, [its = boxOf(regions[i])](const zq_mmbox& box) {
            return zq_box_box_meet(&box, &its, 2) != 0;
        });
    };
    for (size_t i = 0; i < regions.size() && !selector.sparesIslands; ++i)
        selector.sparesIslands = isIsland[i] && mayLieThere(i) && liesIn(i, whole, meant);
}

void TrimCut::meanOthersWith(trim_selector& selector, const std::vector<bool>& arePicked) const {
    if (!selector.sparesOthers) return;
    selector.sparesOthers = sparesOthers(selector, arePicked);
    const auto isKnownToOthers = [this](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        return edge.ranges.empty() && curve && !regionsInside(*curve).empty();
    };
    if (selector.sparesOthers) return;
    std::erase_if(selector.edges, isKnownToOthers);
    selector.edges.shrink_to_fit();  // most are gone
}

bool TrimCut::isIdleSide(size_t curve) const {
    const auto isOfItsRing = [&](size_t other) {
        return !m_stretches[other].empty() &&
               m_drawings->of(curves[other]) == m_drawings->of(curves[curve]) &&
               MO_cos_sides(curves[other]).wall == MO_cos_sides(curves[curve]).wall;
    };
    return m_stretches[curve].empty() &&
           std::ranges::any_of(std::views::iota(size_t{0}, curves.size()), isOfItsRing);
}

bool TrimCut::sparesOthers(const trim_selector& selector, const std::vector<bool>& areMeant) const {
    return std::ranges::any_of(selector.edges, [&](const trim_selector::Edge& edge) {
        const CosInside inside = MO_cos_inside(edge.curve);
        const std::optional<size_t> its = numberOf(edge.curve);
        if (!edge.ranges.empty() || inside == CosInside::Unknown || !its) return false;
        if (isIdleSide(*its)) return false;
        const std::vector<Stretch>& stretches = m_stretches[*its];
        return stretches.empty() || std::ranges::any_of(stretches, [&](const Stretch& stretch) {
                   return stretch.range.increasing == (inside == CosInside::Left) &&
                          !areMeant[stretch.region];
               });
    });
}

std::vector<MO_Curve_on_Surface*> TrimCut::idleCurves() const {
    std::vector<MO_Curve_on_Surface*> idle;
    for (size_t i = 0; i < curves.size(); ++i)
        if (m_stretches[i].empty()) idle.push_back(curves[i]);
    return idle;
}

std::vector<CurveRole> MO_trim_roles(const std::vector<MO_Curve_on_Surface*>& curves, zq_face* left,
                                     int stage) {
    std::vector<bool> isUsed(curves.size() + 1, false);
    zq_for_ring_edges(left, [&](zq_tedge* edge) { isUsed[std::abs(std::exchange(edge->mark, 0))] = true; });
    isUsed.erase(isUsed.begin());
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
