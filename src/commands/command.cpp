#include "commands/command.h"

#include "application/undo.h"
#include "commands/commands.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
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

BaseCommand::~BaseCommand() {
    qxHearthBase::undoForgetUse(lastUndoUse);
}

void announceChange(BaseCommand* object) {
    if (!object->command()) return;
    if (MO_cmd_is_installed(object->command())) object->declare();
    object->command()->touch();
}

void command_fields::remove(Dag_node* node) {
    DAG_delete_node(node);
}
void command_fields::remove(MO_Curve_on_Surface* curve) {
    DAG_delete_curve_on_surface_n(MO_cos_get_surface_node(curve), DAG_count_curves_on_surface(curve));
}

bool BaseCommand::show(Output<Dag_node*>& output, zq_surface* surface) {
    return take(output, DAG_replace_zq_surface(output.value, surface));
}

bool BaseCommand::show(Output<Dag_node*>& output, zq_spline* curve) {
    return take(output, DAG_replace_zq_spline(output.value, curve, "curve"));
}
