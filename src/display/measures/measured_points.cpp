#include "display/measures/measured_points.h"

#include <algorithm>
#include <iterator>

#include "display/entities/shown.h"
#include "display/entities/telling.h"
#include "events/events.h"
#include "universe/universe.h"

namespace {

bool standsOnPoints(const VO_Displayable* displayable) {
    constexpr DISP_Kind kinds[] = {DISP_DISTANCE, DISP_ANGLE, DISP_ANNOTATION, DISP_CLOSEST_POINT};
    return std::ranges::find(kinds, displayable->kind()) != std::end(kinds);
}
bool wasMadeForMeasures(const VO_Displayable* point) {
    return std::ranges::any_of(point->dependents, [=](const VO_Displayable* each) {
        const auto isOwn = [=](const DISP_Support& support) { return support.on == point && support.isOwn; };
        return standsOnPoints(each) && std::ranges::any_of(each->supports, isOwn);
    });
}

void showPointsOf(const VO_Displayable& measure, bool show) {
    if (show && DISP_is_hidden(&measure)) return;
    for (const DISP_Support& support : std::vector(measure.supports)) {
        VO_Displayable* const point = support.on;
        if (!point || bool(point->flags & DISP_HELPER) != show) continue;
        if (wasMadeForMeasures(point)) DISP_turn_flag(point, DISP_HELPER);
    }
}

}  // namespace

bool DISP_is_measured(const VO_Displayable* displayable) {
    return displayable && std::ranges::any_of(displayable->dependents, standsOnPoints);
}

void DISP_show_measured_points(VO_Displayable* displayable, bool show) {
    if (!displayable) return;
    const DisplayablesInUse inUse;
    if (standsOnPoints(displayable)) return showPointsOf(*displayable, show);
    for (const VO_Displayable* each : std::vector(displayable->dependents))
        if (standsOnPoints(each)) showPointsOf(*each, show);
}

void DISP_show_all_measured_points(bool show, std::optional<DISP_Kind> kind) {
    const DisplayableList* list = VO_getDisplayableList();
    if (!list) return;
    std::vector<const VO_Displayable*> measures;
    for (const auto& each : list->all)
        if (standsOnPoints(each.get()) && each->kind() == kind.value_or(each->kind()) &&
            !(each->flags & (DISP_INVISIBLE | DISP_INVISIBLE_FOR_DELETE_UNDO)))
            measures.push_back(each.get());
    const DisplayablesInUse inUse;
    for (const VO_Displayable* each : measures) showPointsOf(*each, show);
}
