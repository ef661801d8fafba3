#include "commands/subdiv/reform.h"

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/registry.h"
#include "construction/blends/blend_curves.h"
#include "events/events.h"
#include "geometry/world_copies.h"
#include "scene/edits.h"
#include "shapes/blends/blend_curve.h"

namespace {

const CommandRow row(Reform::kNumber, kPlainCommand, makeCommand<Reform>);

std::vector<Reform::ToolPoint> pointsOf(const MO_Blend_Curve& curve) {
    std::vector<Reform::ToolPoint> points;
    for (const auto& point : curve.points)
        points.push_back({point->place->position(), !MO_blend_point_is_attached(point.get())});
    return points;
}

}  // namespace

template class CommandOf<Reform>;

/// Lists that belong together are equally long.
int Reform::validate() const {
    return guides.size() == guideSettings.size() && followed.size() <= toolCurves.size() ? 0 : -1;
}

bool Reform::drop(const Dag_node* node) {
    for (size_t i = guides.size(); i-- > 0;)
        if (guides[i].value == node)
            guides.erase(guides.begin() + long(i)), guideSettings.erase(guideSettings.begin() + long(i));
    for (size_t i = followed.size(); i-- > 0;)
        if (followed[i].value == node)
            followed.erase(followed.begin() + long(i)), toolCurves.erase(toolCurves.begin() + long(i));
    return true;
}

bool Reform::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;  // what it has lost comes and goes with the step
    if (node == source.value || node == result.value) return false;
    return MO_cmd_edit(command(),
                       [=](BaseCommand& object) { return static_cast<Reform&>(object).drop(node); });
}

void Reform::updateToolCurves() {
    if (!followed.empty()) MSG_send_update();
    for (size_t i = 0; i < toolCurves.size(); ++i) {
        ToolCurve& curve = toolCurves[i];
        if (i < followed.size()) {
            curve.shape = MO_copy_world_spline(followed[i]);
            if (const MO_Blend_Curve* blend = MO_blend_curve_of_node(followed[i]))
                curve.points = pointsOf(*blend);
        } else if (curve.points.size() > 1) {
            MO_Blend_Geom_Curve order;
            order.degree = 3;
            for (const ToolPoint& point : curve.points) order.points.emplace_back().location = point.position;
            curve.shape = MO_blend_crv_geom_calculate(order);
        }
    }
}

Dag_node* Reform::showToolCurve(size_t number, const char* name) {
    if (number < followed.size() || number >= toolCurves.size() || toolCurves[number].points.size() < 2)
        return nullptr;
    MO_Blend_Curve* blend = MO_blend_curve_create();
    if (!blend) return nullptr;
    change(blend, &MO_Blend_Curve::degree, 3);
    for (const ToolPoint& point : toolCurves[number].points) MO_blend_curve_append(blend, point.position);
    MSG_send_update();
    Dag_node* node = blend->node;
    if (!node) return nullptr;
    DAG_set_name(node, name);
    if (source.value) {
        DAG_prune_node(node);
        DAG_insert_beside(source, node);
    }
    const auto follow = [=](BaseCommand& object) {
        auto& reform = static_cast<Reform&>(object);
        const auto first = reform.toolCurves.begin();
        std::rotate(first + long(reform.followed.size()), first + long(number), first + long(number) + 1);
        reform.followed.emplace_back(node);
        return true;
    };
    command() ? MO_cmd_edit(command(), follow) : follow(*this);
    return node;
}
