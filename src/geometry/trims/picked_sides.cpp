#include "geometry/trims/picked_sides.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/in_order.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/selectors.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_ranges;

namespace {

constexpr double kCrumb = 0.01;  ///< of a curve: nobody picks these, or sees them left

/// The picked regions, each by those cutters that it is known to lie within and those that it lies beside.
class Cells {
 public:
    using Known = std::map<size_t, bool>;

    /// False where it lies on both sides of a cutter.
    bool add(const trim_selector::Edge& edge, size_t cell, size_t cutter, bool isInside) {
        picked.resize(std::max(picked.size(), cell + 1));
        m_along[edge.curve].push_back({cell, cutter, isInside, &edge.ranges});
        return picked[cell].emplace(cutter, isInside).first->second == isInside;
    }

    /// Two on either side of a curve lie on the same side of all other cutters.
    void compare() {
        struct Step {
            size_t from, to, over;
        };
        std::vector<Step> steps;
        std::vector<std::pair<size_t, size_t>> besideOthers;
        for (const auto& [curve, all] : m_along)
            for (const Along& its : all) {
                double covered = 0;
                for (const Along& other : all) {
                    const double length = other.isInside != its.isInside ? common(its, other) : 0;
                    if (length > 0) steps.push_back({its.cell, other.cell, its.cutter});
                    covered += length;
                }
                if (lengthOf(*its.ranges) > covered + kCrumb) besideOthers.emplace_back(its.cell, its.cutter);
            }
        for (bool isChanging = true; std::exchange(isChanging, false);)
            for (const Step& step : steps)
                for (const auto& [cutter, isInside] : picked[step.from])
                    if (cutter != step.over) isChanging |= picked[step.to].emplace(cutter, isInside).second;
        for (const auto& [cell, over] : besideOthers) {
            Known sides = picked[cell];
            sides[over] = !sides[over];
            others.push_back(std::move(sides));
        }
    }

    std::vector<Known> picked, others;

 private:
    struct Along {
        size_t cell, cutter;
        bool isInside;
        const Ranges* ranges;
    };
    static double common(const Along& a, const Along& b) {
        double length = 0;
        for (const TrimEdgeRange& its : *a.ranges)
            for (const TrimEdgeRange& other : *b.ranges) length += edge_ranges::common(its, other);
        return length;
    }
    MapInOrder<const MO_Curve_on_Surface*, std::vector<Along>> m_along;
};

bool liesOnAny(const PickedSides::Sides& sides, const std::vector<size_t>& islands) {
    return std::ranges::any_of(islands, [&](size_t island) { return sides[island]; });
}

}  // namespace

std::optional<PickedSides> PickedSides::of(const std::vector<trim_selector>& picks, CurveDrawings& drawings) {
    PickedSides made;
    Cells cells;
    for (size_t i = 0; i < picks.size(); ++i)
        for (const trim_selector::Edge& edge : (picks[i].asPicked ? *picks[i].asPicked : picks[i]).edges) {
            if (edge.ranges.empty()) continue;
            const std::optional<bool> isInside = MO_trim_lies_inside(edge);
            const CurveDrawing drawing = MO_drawing_of(edge.curve, drawings);
            if (!isInside || !drawing.drawer) return std::nullopt;
            const auto its = std::ranges::find(made.cutters, drawing);
            const size_t cutter = its - made.cutters.begin();
            if (its == made.cutters.end()) made.cutters.push_back(drawing);
            if (!cells.add(edge, i, cutter, *isInside)) return std::nullopt;
        }
    cells.compare();
    const auto sidesOf = [&](const Cells::Known& known) {
        Sides sides(made.cutters.size(), false);
        for (const auto& [cutter, isInside] : known) sides[cutter] = isInside;
        return sides;
    };
    for (size_t i = 0; i < cells.picked.size(); ++i) {
        const Sides& sides = *made.m_picked.insert(sidesOf(cells.picked[i])).first;
        std::vector<size_t> bounds;
        for (const auto& [cutter, isInside] : cells.picked[i]) bounds.push_back(cutter);
        if (!liesOnAny(sides, bounds)) made.m_beyond.push_back(std::move(bounds));
        if ((picks[i].asPicked ? *picks[i].asPicked : picks[i]).meansAlike) made.m_alike.insert(sides);
    }
    for (const Cells::Known& known : cells.others) made.m_others.insert(sidesOf(known));
    std::vector<bool> areWhole(made.cutters.size(), true);
    for (const auto& [curve, isWhole] : MO_are_insides_picked(picks, true))
        if (!isWhole)
            areWhole[std::ranges::find(made.cutters, MO_drawing_of(curve, drawings)) - made.cutters.begin()] =
                false;
    if (!made.findWindows(areWhole)) made.m_windows.clear();
    return made;
}

bool PickedSides::findWindows(const std::vector<bool>& areWhole) {
    for (size_t cutter = 0; cutter < cutters.size(); ++cutter) {
        if (!areWhole[cutter]) continue;
        std::vector<const Sides*> left;
        for (const Sides& sides : m_others)
            if (sides[cutter]) left.push_back(&sides);
        const auto leavesAll = [&](const std::vector<size_t>& islands) {
            return std::ranges::all_of(left, [&](const Sides* sides) { return liesOnAny(*sides, islands); });
        };
        std::vector<size_t> islands;
        for (size_t other = 0; other < cutters.size(); ++other)
            if (other != cutter && std::ranges::any_of(left, [=](const Sides* its) { return (*its)[other]; }))
                islands.push_back(other);
        if (!leavesAll(islands)) continue;
        // As few as can be: the others are islands in what overlapped it.
        for (const size_t island : std::vector(islands)) {
            std::vector<size_t> fewer = islands;
            std::erase(fewer, island);
            if (leavesAll(fewer)) islands = std::move(fewer);
        }
        m_windows.push_back({cutter, std::move(islands)});
    }
    return std::ranges::all_of(m_picked, [this](const Sides& sides) { return liesInWindow(sides); });
}

bool PickedSides::liesInWindow(const Sides& sides) const {
    return std::ranges::any_of(m_windows, [&](const Window& window) {
        return sides[window.cutter] && !liesOnAny(sides, window.islands);
    });
}

std::optional<bool> PickedSides::areMeant(const Sides& sides) const {
    if (m_alike.contains(sides)) return true;
    const auto isBeyond = [&](const std::vector<size_t>& bounds) { return !liesOnAny(sides, bounds); };
    if (m_others.contains(sides))
        return m_picked.contains(sides) || std::ranges::any_of(m_beyond, isBeyond) ? std::nullopt
                                                                                   : std::optional(false);
    return m_windows.empty() ? std::nullopt : std::optional(liesInWindow(sides));
}
