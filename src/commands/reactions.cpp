// What commands do when something happens to what they read or make. They learn of it by events alone.
#include "application/undo.h"
#include "base/signals.h"
#include "commands/commands.h"
#include "events/events.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

using enum DependenceLink::Role;

/// Calls `react` with each command that names the thing in that role. Others that depend on it are told to run again, when
/// they read it. Anything may happen to commands meanwhile.
template <class React>
void eachCommand(const void* thing, DependenceLink::Role role, React react) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    const CommandsInUse inUse;
    for (Dependent* dependent : graph->linkedWith(thing, role)) {
        auto* command = dynamic_cast<MO_Command*>(dependent);
        if (command && !command->isDeleted && !command->isFreed) react(*command);
    }
}

/// Tells those that depend on it to run again. Also those that wait for an undo: they may come back to another scene, and to
/// results that aren't theirs any more.
void touchAll(const void* thing) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    if (!qxHearthBase::undoGetGroup() && !VO_undo_is_active()) ++Dependence::unrecordedChanges;
    for (Dependent* dependent : graph->linkedWith(thing, Reads, Dependence::WithAbsent)) dependent->touch();
    for (Dependent* dependent : graph->linkedWith(thing, Makes, Dependence::WithAbsent))
        if (!dependent->isThere()) dependent->touch();
}

// ---- Changes of what they read

void onNodeMoved(int, Dag_node* node, bool) {
    touchAll(node);
    eachCommand(node, Reads, [=](MO_Command& command) { command.object->onDagModified(node); });
}

void onGeometryChanged(int, Dag_node* node) {
    touchAll(node);
    eachCommand(node, Reads, [=](MO_Command& command) { command.object->onGeometryModified(node); });
}
void onTransformApplied(int code, Dag_node* node, const double (*)[4]) {
    onGeometryChanged(code, node);
}

void onCurveChanged(int, MO_Curve_on_Surface* curve) {
    touchAll(curve);
    eachCommand(curve, Reads, [=](MO_Command& command) { command.object->onCosModified(curve); });
}

void onTrimmed(int code, Dag_node* surface, int) {
    const uint32_t trait = code == MSG_code_dag_trim_surface ? kRunsWhenTrimmed : kRunsWhenUntrimmed;
    eachCommand(surface, Reads, [=](MO_Command& command) {
        if (!(command.row.traits & trait)) return;
        command.touch();
        command.object->onGeometryModified(surface);
    });
}

// ---- Ends of what they read or make

template <class Keeps>
void endWithout(const void* thing, Keeps keeps) {
    for (const DependenceLink::Role role : {Reads, Makes})
        eachCommand(thing, role, [&](MO_Command& command) {
            if (command.isActing()) return;  // it sees to that itself when it has run
            if (!keeps(*command.object)) MO_cmd_delete(&command);
        });
}

/// The record is being freed, and with it go the commands that named it, also those that wait for an undo.
void endForGood(const void* record) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    const CommandsInUse inUse;
    for (const DependenceLink::Role role : {Reads, Makes, Names})
        for (Dependent* dependent : graph->linkedWith(record, role, Dependence::WithAbsent)) {
            dependent->forget(record);
            auto* command = dynamic_cast<MO_Command*>(dependent);
            if (!command || command->isFreed) continue;
            MO_cmd_forget(command, record);
            if (command->isActing()) {
                command->hasLostInput |= role == Reads;
            } else {
                command->isDeleted = false;
                MO_cmd_free(&command);
            }
        }
}

/// These go without leaving a trace in the history, where commands may have named them.
void endUnrecorded(const void* record) {
    endForGood(record);
    qxHearthBase::undoForget(record);
}

void onNodeDeleted(int, Dag_node* node) {
    endWithout(node, [=](BaseCommand& object) { return object.onDagDeleted(node); });
}
/// Its readers couldn't run without it.
void onNodeBack(int, Dag_node* node) {
    Dependence* graph = VO_getDependence();
    if (!graph) return;
    for (Dependent* dependent : graph->linkedWith(node, Reads)) graph->wake(*dependent);
}
void onNodeDestroyed(int, Dag_node* node) {
    endForGood(node);
}
void onCurveDestroyed(int, MO_Curve_on_Surface* curve) {
    endForGood(curve);
}
void onCurveDeleted(int, MO_Curve_on_Surface* curve) {
    endWithout(curve, [=](BaseCommand& object) { return object.onCosDeleted(curve); });
}

// ---- Who is seen

void onNodeVisible(int, Dag_node* node, int visible) {
    if (Dependence* graph = VO_getDependence(); graph && visible) graph->wakeMakersOf(node);
}
void onFlagsChanged(int code, Dag_node* node, int mask, bool value) {
    constexpr int kInvisible = 0x4;
    if (mask & kInvisible) onNodeVisible(code, node, !value);
}

void wakeAll() {
    if (Dependence* graph = VO_getDependence()) graph->wake();
}

[[maybe_unused]] const bool isListening = [] {
    MSG_connect_delete_all([](int, int) { MO_cmd_free_all(); });
    MSG_connect_dag_modified(onNodeMoved);
    MSG_connect_dag_modified_geometry(onGeometryChanged);
    MSG_connect_dag_replace_geometry(onGeometryChanged);
    MSG_connect_dag_apply_transform(onTransformApplied);
    MSG_connect_cos_modified(onCurveChanged);
    MSG_connect_dag_trim_surface(onTrimmed);
    MSG_connect_dag_untrim_surface(onTrimmed);
    MSG_connect_dag_deleted(onNodeDeleted);
    MSG_connect_dag_undeleted(onNodeBack);
    MSG_connect_dag_destroyed(onNodeDestroyed);
    MSG_connect_cos_deleted(onCurveDeleted);
    MSG_connect_cos_destroyed(onCurveDestroyed);
    MSG_connect_displayable_deleted([](int, VO_Displayable* displayable) { endUnrecorded(displayable); });
    MSG_connect_cloud_deleted([](int, CD_Cloud* cloud) { endUnrecorded(cloud); });
    MSG_connect_dag_visible(onNodeVisible);
    MSG_connect_dag_disp_modified(onFlagsChanged);
    MSG_connect_layers_enabled([](int, int) { wakeAll(); });
    MSG_connect_layer_visibility_modified([](int, int) { wakeAll(); });
    MSG_connect_layer_assign([](int, int) { wakeAll(); });
    MSG_connect_displayable_flag_modified([](int, VO_Displayable*, unsigned) { wakeAll(); });
    MSG_connect_update_pass([](int, int cycle) { MO_cmd_update(cycle); });
    return true;
}();

}  // namespace
