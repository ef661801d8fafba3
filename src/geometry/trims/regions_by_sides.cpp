// On which side of each thing that cuts the regions lie, and which of them somebody means who picked others by that.
#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <utility>

#include "commands/trim/drawers.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/picked_sides.h"
#include "geometry/trims/selectors.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using namespace edge_ranges;

// True where each region inside a curve has that curve alone beside it, and no curves run along
// each other. Two circles side by side pass: what lies around them touches both but is inside
// neither. With one circle within another, the ring between is inside the large one and touches
// both, so they don't.
bool TrimCut::areRingsApart() const {
    std::vector<int> curvesBeside(regions.size(), 0);
    for (const auto& stretches : m_stretches) {
        // A set, as a curve may run along a region in several stretches and still counts once.
        std::set<size_t> beside;
        for (const Stretch& its : stretches) beside.insert(its.region);
        for (const size_t region : beside) ++curvesBeside[region];
    }
    for (size_t i = 0; i < curves.size(); ++i)
        for (const Stretch& its : m_stretches[i])
            if (!its.others.empty() || (curvesBeside[its.region] > 1 && liesInside(i, its.range)))
                return false;
    return true;
}

std::vector<CurveDrawing> TrimCut::cutters() const {
    std::vector<CurveDrawing> cutters;
    for (const MO_Curve_on_Surface* curve : curves)
        if (const CurveDrawing its = m_drawings->of(curve); std::ranges::find(cutters, its) == cutters.end())
            cutters.push_back(its);
    return cutters;
}

std::vector<bool> TrimCut::regionsEnclosed() const {
    std::vector<bool> areEnclosed(regions.size(), false);
    // Then the sides of the stretches tell all. Otherwise a region may lie within a curve that it
    // doesn't touch, which takes `sidesOf` to find out.
    if (areRingsApart()) {
        for (size_t i = 0; i < curves.size(); ++i)
            for (const Stretch& its : m_stretches[i])
                if (liesInside(i, its.range)) areEnclosed[its.region] = true;
        return areEnclosed;
    }
    const std::vector<Sides> sides = sidesOf(cutters());
    for (size_t i = 0; i < sides.size(); ++i)
        areEnclosed[i] = std::ranges::find(sides[i], true) != sides[i].end();
    // Empty means that nobody could tell, not that nothing is enclosed.
    return sides.empty() ? std::vector<bool>() : areEnclosed;
}

bool TrimCut::areAllEnclosed(const std::vector<bool>& these) const {
    for (size_t i = 0; i < curves.size(); ++i)
        for (const Stretch& its : m_stretches[i])
            if (liesInside(i, its.range) && !these[its.region]) return false;  // mostly, and soon found
    // An empty answer never equals `these`, which has at least one region by then.
    return std::ranges::find(these, true) != these.end() && these == regionsEnclosed();
}

std::optional<std::vector<bool>> TrimCut::regionsEnclosedLike(const std::vector<trim_selector>& picks) const {
    const auto isHoleApart = [](const trim_selector& pick) { return pick.edges.size() == 1; };
    if (areRingsApart() && std::ranges::all_of(picks, isHoleApart))
        return std::nullopt;  // there may be hundreds
    const auto meansEnclosed = [](const trim_selector& pick) {
        return (pick.asPicked ? *pick.asPicked : pick).meansEnclosed && !pick.sparesOthers;
    };
    if (!std::ranges::all_of(picks, meansEnclosed) ||
        nurbs::UvDomain(*DAG_get_zq_surface(m_surface)).closesAnywhere())
        return std::nullopt;
    std::set<const MO_Command*> drawers;
    for (const trim_selector& pick : picks)
        for (const trim_selector::Edge& edge : pick.edges)
            drawers.insert(MO_drawing_of(edge.curve, *m_drawings).drawer);
    // A curve from another command could enclose regions that the picks said nothing of.
    const auto isOfThese = [&](const CurveDrawing& its) {
        return its.drawer && drawers.contains(its.drawer);
    };
    if (!std::ranges::all_of(cutters(), isOfThese)) return std::nullopt;
    std::vector<bool> areEnclosed = regionsEnclosed();
    return areEnclosed.empty() ? std::nullopt : std::optional(std::move(areEnclosed));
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
    // Each drawing of the picks must still have a curve on the surface, even if it cuts nothing
    // here. What is left in `away` has none.
    std::vector<CurveDrawing> away = picked->cutters;
    for (auto* curve = DAG_get_curves_on_surface(m_surface); curve && !away.empty(); curve = curve->next)
        std::erase(away, m_drawings->of(curve));
    if (!away.empty()) return std::nullopt;
    const std::vector<Sides> sides = sidesOf(picked->cutters);
    // Regions whose sides the picks don't settle keep what the caller found.
    for (size_t i = 0; i < sides.size(); ++i)
        if (const auto isMeant = picked->areMeant(sides[i])) areFound[i] = *isMeant;
    return sides.empty() ? std::nullopt : std::optional(std::move(areFound));
}

// Gives each region a flag per cutter, true inside it. The flags first spread from region to
// region as mere differences, flipped at each cutter crossed, and are then set right by what the
// stretches know. The answer is empty if a curve belongs to none of the cutters or has no known
// inside, or if two ways to a region disagree.
std::vector<TrimCut::Sides> TrimCut::sidesOf(const std::vector<CurveDrawing>& cutters) const {
    struct Step {
        size_t to;
        std::vector<size_t> over;  ///< cutters: several where these run along each other
    };
    struct Beside {
        size_t region, cutter;
        bool isInside;
    };
    std::vector<std::vector<Step>> steps(regions.size());
    std::vector<Beside> known;
    std::vector<size_t> cutterOf;  // of each curve
    for (const MO_Curve_on_Surface* curve : curves) {
        cutterOf.push_back(std::ranges::find(cutters, m_drawings->of(curve)) - cutters.begin());
        if (cutterOf.back() == cutters.size() || MO_cos_inside(curve) == CosInside::Unknown) return {};
    }
    for (size_t i = 0; i < curves.size(); ++i)
        for (const Stretch& its : m_stretches[i]) {
            known.push_back({its.region, cutterOf[i], liesInside(i, its.range)});
            // Where two windows of different drawings share a side, the step flips both, from (1,
            // 0) to (0, 1). A cutter that runs there twice is flipped twice and stays as it was.
            std::vector<size_t> over{cutterOf[i]};
            for (const Side& other : its.others) over.push_back(cutterOf[other.curve]);
            for (const Stretch& other : m_stretches[i])
                if (its.range.increasing != other.range.increasing && common(its.range, other.range) > 0)
                    steps[its.region].push_back({other.region, over});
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
                for (const size_t cutter : over) there[cutter].flip();
                // A region reached again must have the same flags. A loose end with one region on
                // both of its sides leads back to that region with a flag flipped, and so to no
                // answer.
                if (sides[to].empty())
                    together.push_back(to), sides[to] = std::move(there);
                else if (sides[to] != there)
                    return {};
            }
        // The first region was given false for all, which may be wrong. A stretch that knows its
        // side tells whether a cutter's flag has to be flipped, and then it is flipped for the
        // whole group. Cutters that none of the group touches go by where the first region lies.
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

// Cuts the surface again with the curves of this drawing alone, also those that take no part in
// this cut, and sees whether the region lies in what they enclose.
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

// Marks the picked regions whose sides no unpicked one shares, so that the sides are enough to
// tell them. If an unpicked region also lies inside A and outside B, none of the picked ones there
// is marked. All stay false where the sides can't be told, or with fewer than two cutters or
// picked regions.
std::vector<bool> TrimCut::areAlikePicked(const std::vector<bool>& arePicked) const {
    std::vector<bool> areAlike(regions.size(), false);
    std::vector<int> sidesOfEach(regions.size(), 0);
    for (const auto& stretches : m_stretches)
        for (const Stretch& stretch : stretches) ++sidesOfEach[stretch.region];
    bool areHolesApart = true;  // there may be hundreds
    for (size_t i = 0; i < regions.size(); ++i) areHolesApart &= !arePicked[i] || sidesOfEach[i] < 2;
    if (areHolesApart) return areAlike;
    const std::vector<CurveDrawing> all = cutters();
    if (all.size() < 2 || std::ranges::count(arePicked, true) < 2) return areAlike;
    const std::vector<Sides> sides = sidesOf(all);
    std::set<Sides> others;
    for (size_t i = 0; i < sides.size(); ++i)
        if (!arePicked[i]) others.insert(sides[i]);
    for (size_t i = 0; i < sides.size(); ++i) areAlike[i] = arePicked[i] && !others.contains(sides[i]);
    return areAlike;
}
