#include "commands/command.h"

#include "application/undo.h"
#include "commands/commands.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

BaseCommand::~BaseCommand() {
    qxHearthBase::undoForgetUse(lastUndoUse);
}

void announceChange(BaseCommand* object) {
    if (!object->command()) return;
    if (MO_cmd_is_installed(object->command())) object->declare();
    object->command()->touch();
    object->command()->graph().wake(*object->command());  // it may have waited for an input
}

void command_fields::remove(Dag_node* node) {
    DAG_delete_node(node);
}
void command_fields::remove(MO_Curve_on_Surface* curve) {
    DAG_delete_curve_on_surface_n(MO_cos_get_surface_node(curve), DAG_count_curves_on_surface(curve));
}

// Whoever hears of a new result may delete it: the command names it before it comes into the scene.
void BaseCommand::showNew(Output<Dag_node*>& output, Dag_node* node) {
    output.value = node;
    MO_cmd_add_target(command(), node);
    DAG_insert_beside(VO_getWorld(), node);
}

namespace {

/// It may have been deleted, by the command itself or by who heard of it.
bool isThere(const Output<Dag_node*>& output) {
    return output.value && !DAG_get_state_0040(output.value);
}

}  // namespace

bool BaseCommand::show(Output<Dag_node*>& output, zq_surface* surface) {
    if (!surface) return false;
    if (isThere(output))
        DAG_replace_zq_surface(output.value, surface);
    else
        showNew(output, DAG_new_surface_node(surface));
    return true;
}

bool BaseCommand::show(Output<Dag_node*>& output, zq_spline* curve) {
    if (!curve) return false;
    if (isThere(output))
        DAG_replace_zq_spline(output.value, curve);
    else
        showNew(output, DAG_new_spline_node(curve, "curve"));
    return true;
}
