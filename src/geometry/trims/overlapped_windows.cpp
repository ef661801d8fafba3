#include "geometry/trims/overlapped_windows.h"

#include <algorithm>
#include <optional>

#include "geometry/trims/selectors.h"

OverlappedWindows::OverlappedWindows(const TrimStage& stage) {
    if (stage.side != TrimSide::Discard) return;
    for (const trim_selector& pick : stage.picks)
        for (const trim_selector::Edge& edge : pick.edges) {
            const std::optional<bool> isInside =
                edge.ranges.empty() ? std::nullopt : MO_trim_lies_inside(edge);
            if (isInside == true) m_picksWithin[edge.curve].push_back(&pick);
            if (isInside == false) m_pickedAround.insert(edge.curve);
        }
}

bool OverlappedWindows::contain(const CurveSet& window) const {
    const auto isPickedAround = [this](const MO_Curve_on_Surface* curve) {
        return m_pickedAround.contains(curve);
    };
    if (std::ranges::none_of(window, isPickedAround)) return false;
    const auto endsWithin = [&](const trim_selector::Edge& edge) {
        return !window.contains(edge.curve) && !edge.ranges.empty() && MO_trim_lies_inside(edge) == true &&
               !isPickedAround(edge.curve);
    };
    return std::ranges::any_of(window, [&](const MO_Curve_on_Surface* curve) {
        const auto picks = m_picksWithin.find(curve);
        return picks != m_picksWithin.end() &&
               std::ranges::any_of(picks->second, [&](const trim_selector* pick) {
                   return std::ranges::any_of(pick->edges, endsWithin);
               });
    });
}
