/*
 * Ties each display mode to the node's getter and setter in one table, so that asking and setting
 * agree on which modes geometry has.
 */
#include "api/core/records/drawn_parts.h"

#include <algorithm>
#include <iterator>

#include "scene/flags.h"

namespace {

struct Part {
    VoDisplayModeType mode;
    bool (*isDrawn)(const Dag_node* node);
    void (*set)(Dag_node* node, bool on);
};
constexpr Part kParts[] = {
    {kDisplayHull, DAG_get_disp_draw_hull, DAG_set_disp_draw_hull},
    {kDisplayEditPoints, DAG_get_disp_draw_edit_points, DAG_set_disp_draw_edit_points},
    {kDisplayKeyPoints, DAG_get_disp_draw_key_points, DAG_set_disp_draw_key_points},
    {kDisplayCVs, DAG_get_disp_draw_cvs, DAG_set_disp_draw_cvs},
};

const Part* find(VoDisplayModeType mode) {
    const Part* part = std::ranges::find(kParts, mode, &Part::mode);
    // The end of the table becomes null, which isPartDrawn answers with false and setPartDrawn
    // with kInvalidArgument. Modes are compared one by one, so the order of kParts is free.
    return part == std::end(kParts) ? nullptr : part;
}

}  // namespace

bool api::isPartDrawn(const Dag_node* node, VoDisplayModeType mode) {
    const Part* part = find(mode);
    return part && part->isDrawn(node);
}

VoStatusCode api::setPartDrawn(Dag_node* node, VoDisplayModeType mode, bool on) {
    const Part* part = find(mode);
    if (!part) return kInvalidArgument;
    part->set(node, on);
    return kSuccess;
}
