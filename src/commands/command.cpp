#include "commands/command.h"

#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

/// A new result stands at the top level of the scene.
bool take(Output<Dag_node*>& output, Dag_node* node) {
    if (!node) return false;
    if (!output.value) DAG_insert_beside(VO_getWorld(), node);
    output.value = node;
    return true;
}

}  // namespace

bool BaseCommand::show(Output<Dag_node*>& output, zq_surface* surface) {
    return take(output, DAG_replace_zq_surface(output.value, surface));
}

bool BaseCommand::show(Output<Dag_node*>& output, zq_spline* curve) {
    return take(output, DAG_replace_zq_spline(output.value, curve, "curve"));
}
