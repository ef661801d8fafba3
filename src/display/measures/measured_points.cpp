#include "display/measures/measured_points.h"

#include <algorithm>
#include <iterator>

#include "display/entities/shown.h"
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
    for (const DISP_Support& support : measure.supports) {
        VO_Displayable* const point = support.on;
        const bool isShown = !(point->flags & DISP_HELPER);
        if (isShown == show || !wasMadeForMeasures(point)) continue;
        point->flags ^= DISP_HELPER;
        MSG_send_displayable_flag_modified(point, DISP_HELPER);
        MSG_send_displayable_modified(point);
    }
}

}  // namespace

bool DISP_is_measured(const VO_Displayable* displayable) {
    return displayable && std::ranges::any_of(displayable->dependents, standsOnPoints);
}

void DISP_show_measured_points(VO_Displayable* displayable, bool show) {
    if (!displayable) return;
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
    for (const VO_Displayable* each : measures) showPointsOf(*each, show);
}
