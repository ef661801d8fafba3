#include "geometry/trims/picked_windows.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/selectors.h"

using namespace edge_ranges;

namespace {

using Curve = MO_Curve_on_Surface*;
constexpr double kCrumb = 0.01;  ///< of a curve: nobody picks these, or sees them left

/// A cell among the curves, by those that it is known to lie within and those that it lies beside.
using Sides = std::map<Curve, bool>;

class Cells {
 public:
    /// False where a curve encloses nothing.
    bool add(const std::vector<trim_selector::Edge>& edges) {
        Sides sides;
        for (const trim_selector::Edge& edge : edges) {
            if (edge.ranges.empty()) continue;
            const std::optional<bool> isInside = MO_trim_lies_inside(edge);
            if (!isInside) return false;
            sides[edge.curve] = *isInside;
            std::vector<Along>& all = m_along[edge.curve];
            if (all.empty()) curves.push_back(edge.curve);
            all.push_back({picked.size(), *isInside, &edge.ranges});
        }
        picked.push_back(std::move(sides));
        return true;
    }

    /// Two on either side of a curve lie on the same side of all others.
    void compare() {
        struct Step {
            size_t from, to;
            Curve over;
        };
        std::vector<Step> steps;
        for (const auto& [curve, all] : m_along)
            for (const Along& its : all) {
                double covered = 0;
                for (const Along& other : all) {
                    const double length = other.isInside != its.isInside ? common(its, other) : 0;
                    if (length > 0) steps.push_back({its.cell, other.cell, curve});
                    covered += length;
                }
                if (lengthOf(*its.ranges) > covered + kCrumb) m_besideLeft.emplace_back(its.cell, curve);
            }
        for (bool isChanging = true; std::exchange(isChanging, false);)
            for (const Step& step : steps)
                for (const auto& [curve, isInside] : picked[step.from])
                    if (curve != step.over) isChanging |= picked[step.to].emplace(curve, isInside).second;
        for (const auto& [cell, over] : m_besideLeft) {
            Sides sides = picked[cell];
            sides[over] = !sides[over];
            left.insert(std::move(sides));
        }
    }

    std::vector<Curve> curves;
    std::vector<Sides> picked;
    std::set<Sides> left;  ///< beside them

 private:
    struct Along {
        size_t cell;
        bool isInside;
        const Ranges* ranges;
    };
    static double common(const Along& a, const Along& b) {
        double length = 0;
        for (const TrimEdgeRange& its : *a.ranges)
            for (const TrimEdgeRange& other : *b.ranges) length += edge_ranges::common(its, other);
        return length;
    }
    std::map<Curve, std::vector<Along>> m_along;
    std::vector<std::pair<size_t, Curve>> m_besideLeft;
};

bool liesIn(const Sides& cell, Curve curve) {
    const auto its = cell.find(curve);
    return its != cell.end() && its->second;
}

bool liesOnAny(const Sides& cell, const std::vector<Curve>& islands) {
    return std::ranges::any_of(islands, [&](Curve island) { return liesIn(cell, island); });
}

}  // namespace

std::optional<std::vector<PickedWindow>> MO_picked_windows(const std::vector<trim_selector>& picks) {
    Cells cells;
    for (const trim_selector& pick : picks)
        if (!cells.add((pick.asPicked ? *pick.asPicked : pick).edges)) return std::nullopt;
    cells.compare();
    std::vector<PickedWindow> windows;
    std::vector<Curve> others;
    const auto areWhole = MO_are_insides_picked(picks, false);
    for (const Curve curve : cells.curves)
        areWhole.at(curve) ? windows.push_back({curve, {}}) : others.push_back(curve);
    for (PickedWindow& window : windows) {
        std::vector<const Sides*> within;
        for (const Sides& cell : cells.left)
            if (liesIn(cell, window.curve)) within.push_back(&cell);
        const auto leavesAll = [&](const std::vector<Curve>& islands) {
            return std::ranges::all_of(within, [&](const Sides* cell) { return liesOnAny(*cell, islands); });
        };
        std::ranges::copy_if(others, std::back_inserter(window.islands), [&](Curve island) {
            return std::ranges::any_of(within, [=](const Sides* cell) { return liesIn(*cell, island); });
        });
        if (!leavesAll(window.islands)) return std::nullopt;
        // As few as can be: the others are islands in what overlapped it.
        for (const Curve island : std::vector(window.islands)) {
            std::vector<Curve> fewer = window.islands;
            std::erase(fewer, island);
            if (leavesAll(fewer)) window.islands = std::move(fewer);
        }
    }
    const auto isTold = [&](const Sides& cell) {
        return std::ranges::any_of(windows, [&](const PickedWindow& window) {
            return liesIn(cell, window.curve) && !liesOnAny(cell, window.islands);
        });
    };
    if (!std::ranges::all_of(cells.picked, isTold)) return std::nullopt;
    return windows;
}
