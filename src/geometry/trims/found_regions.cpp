// Regions that were picked are found again by what the picks know of the curves beside them.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>
#include <unordered_set>
#include <utility>

#include "commands/trim/drawers.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/window_rings.h"
#include "nurbs/boxes.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using namespace edge_ranges;
using namespace region_shapes;

/// All pieces of its window have gone on to other plates.
static bool hasLeftWithWindow(const MO_Curve_on_Surface* piece) {
    const auto isThere = [=](const MO_Curve_on_Surface* its) {
        return its->surfaceNode == piece->surfaceNode && MO_is_piece_there(its);
    };
    return piece->surfaceNode && piece->flags & COS_WINDOW_PIECE && DAG_is_curve_waiting(piece) &&
           !DAG_is_ground_inside(piece) && std::ranges::none_of(MO_pieces_of_window(piece), isThere);
}

bool TrimCut::hasLeftWithRing(const trim_selector& selector) const {
    const auto isStillAround = [this](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        return (curve && !m_stretches[*curve].empty()) || DAG_is_ground_inside(edge.curve) == true;
    };
    const auto wasAround = [](const trim_selector::Edge& edge) { return MO_trim_lies_inside(edge) == true; };
    // Where windows overlap, it lay in several of them.
    const auto hasLeftOne = [&](const auto& edge) {
        return wasAround(edge) && hasLeftWithWindow(edge.curve);
    };
    return std::ranges::any_of(selector.edges, wasAround) &&
           (std::ranges::none_of(selector.edges,
                                 [&](const auto& edge) { return wasAround(edge) && isStillAround(edge); }) ||
            std::ranges::any_of(selector.edges, hasLeftOne));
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
        for (const auto& [region, range, others] : m_stretches[*curve])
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
    MO_add_rest_of_windows(m_surface, its);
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
        for (const auto& [region, stretch, others] : m_stretches[*curve]) {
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

    // A side that lies in an older hole cuts nothing here, and still closes the window around them on the whole surface.
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(m_surface); curve; curve = curve->next)
        if (pickedBeside.contains(curve) && !numberOf(curve) && !MO_cos_is_internal(curve) &&
            !DAG_is_curve_waiting(curve) && !DAG_is_ground_inside(curve) && !MO_is_left_behind(curve))
            others.push_back(curve);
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
            edge.curve->flags & COS_WINDOW_PIECE ||
            isInRing(edge.curve))  // that tells where it is, in however many parts it comes
            return false;
        Ranges taken;
        for (const auto& [region, range, others] : m_stretches[*curve])
            if (std::ranges::find(numbers, region) != numbers.end()) taken.push_back(range);
        return lengthOf(taken) >= kWhole;
    });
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
