#include "commands/subdiv/reform.h"

#include <algorithm>
#include <utility>

#include "commands/commands.h"
#include "commands/new_parameters.h"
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

int Reform::run() {
    const std::vector<ThingPlace> before = std::exchange(places, MO_places_read(*this));
    const auto move = formerPlaces.follow(before, places, MO_common_move);
    for (ToolCurve& curve : toolCurves) {
        if (!move || curve.followed) continue;
        for (ToolPoint& point : curve.points) point.position = point.position * *move;
        curve.shape = NewParameters{.step = *move}.shape(curve.shape);
    }
    return 0;
}

void Reform::updateToolCurves() {
    const auto follows = [](const ToolCurve& curve) { return curve.followed.has_value(); };
    if (std::ranges::any_of(toolCurves, follows)) MSG_send_update();
    for (ToolCurve& curve : toolCurves) {
        if (curve.followed) {
            curve.shape = MO_copy_world_spline(*curve.followed);
            if (const MO_Blend_Curve* blend = MO_blend_curve_of_node(*curve.followed))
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
    if (number >= toolCurves.size() || toolCurves[number].followed || toolCurves[number].points.size() < 2)
        return nullptr;
    MO_Blend_Curve* blend = MO_blend_curve_create();
    if (!blend) return nullptr;
    for (const ToolPoint& point : toolCurves[number].points) MO_blend_curve_append(blend, point.position);
    MSG_send_update();
    Dag_node* node = blend->node;
    if (!node) return nullptr;
    DAG_set_name(node, name);
    if (source.value) {
        DAG_prune_node(node);
        DAG_insert_beside(source, node);
    }
    // It goes through its points in the world, wherever it stands by now.
    change(blend, &MO_Blend_Curve::degree, 3);
    MSG_send_update();
    const auto follow = [=](BaseCommand& object) {
        static_cast<Reform&>(object).toolCurves[number].followed = node;
        return true;
    };
    command() ? MO_cmd_edit(command(), follow) : follow(*this);
    return node;
}
