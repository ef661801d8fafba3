/*
 * Tells whether the cut along some lines ends at other curves beyond which nothing was picked. It
 * gathers the sides of those curves that picks along the lines lie on, then looks through all
 * stages of the same faces for a pick on the opposite side.
 */
#include "commands/trim/cut_in_part.h"

#include <algorithm>
#include <set>
#include <unordered_set>
#include <utility>

#include "commands/surfaces/other_meetings.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_records.h"
#include "geometry/trims/trim_stages.h"
#include "scene/shapes/surface_curves.h"

bool MO_are_cut_in_part(const std::vector<const MO_Curve_on_Surface*>& lines) {
    using Side = std::pair<const MO_Curve_on_Surface*, bool>;
    const std::unordered_set<const MO_Curve_on_Surface*> own(lines.begin(), lines.end());
    // The selection as users made it goes first, where one is kept.
    const auto edgesOf = [](const trim_selector& pick) -> const auto& {
        return (pick.asPicked ? *pick.asPicked : pick).edges;
    };
    const auto isOwn = [&](const trim_selector::Edge& edge) {
        return !edge.ranges.empty() && own.contains(edge.curve);
    };
    const auto isEnd = [&](const trim_selector::Edge& edge) {
        return !edge.ranges.empty() && edge.curve->surfaceNode && !own.contains(edge.curve) &&
               !MO_is_cut_as_meant(edge.curve);
    };
    const auto sideOf = [](const trim_selector::Edge& edge) {
        // Only the first range gives the side, so callers check that there is one.
        return Side(edge.curve, edge.ranges[0].increasing);
    };
    std::set<const Trim_info*> trims;
    std::set<Side> ends, picked;
    for (const MO_Curve_on_Surface* const line : lines) {
        const TrimStage* const stage = MO_cos_is_trim_boundary(line) ? MO_trim_stage_along(line) : nullptr;
        if (!stage) continue;
        for (const trim_selector& pick : stage->picks) {
            if (std::ranges::none_of(edgesOf(pick), isOwn)) continue;
            for (const trim_selector::Edge& edge : edgesOf(pick))
                if (isEnd(edge))
                    ends.insert(sideOf(edge)), trims.insert(DAG_get_trim_face(line->surfaceNode));
        }
    }
    // Runs once all ends are known, and once for each face, however many lines lie on it.
    for (const Trim_info* const its : trims)
        for (const auto& stage : its->stages)
            for (const trim_selector& pick : stage->picks)
                for (const trim_selector::Edge& edge : edgesOf(pick))
                    if (!edge.ranges.empty()) picked.insert(sideOf(edge));
    // If a pick lies on the increasing side of a curve and none on its decreasing side, the answer
    // is true.
    return std::ranges::any_of(ends, [&](const Side& end) {
        return !picked.contains({end.first, !end.second});
    });
}
