// What commands do when something happens to what they read or make. They learn of it by events alone.
#include <algorithm>
#include <array>
#include <set>
#include <unordered_map>

#include "application/undo.h"
#include "base/signals.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/new_parameters.h"
#include "commands/places_on.h"
#include "commands/playback.h"
#include "commands/recording.h"
#include "commands/taking_back.h"
#include "commands/trace.h"
#include "commands/trim/trim_surface.h"
#include "display/entities/displayables.h"
#include "events/events.h"
#include "geometry/trims/replay.h"
#include "nurbs/build.h"
#include "references/placements.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/symmetry/symmetry_view.h"
#include "universe/universe.h"

namespace {

using enum DependenceLink::Role;

/// Calls `react` with each command that names the thing in that role. Others that depend on it are told to run again, when
/// they read it. Anything may happen to commands meanwhile.
template <class React>
void eachCommand(const char* event, const void* thing, DependenceLink::Role role, React react) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    const CommandsInUse inUse;
    for (Dependent* dependent : graph->linkedWith(thing, role)) {
        auto* command = dynamic_cast<MO_Command*>(dependent);
        if (!command || command->isDeleted || command->isFreed) continue;
        MO_cmd_trace(*command, event);
        react(*command);
    }
}

bool isOwnDoingOf(const MO_Command& command) {
    return command.isActing() || MO_cmd_takes_back(command);
}

/// Tells those that depend on it to run again. Also those that wait for an undo: they may come back to another scene, and to
/// results that aren't theirs any more.
void touchAll(const void* thing) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    graph->inputChanged(thing);
    for (Dependent* dependent : graph->linkedWith(thing, Makes, Dependence::WithAbsent))
        if (!dependent->isThere()) dependent->touch();
}

// ---- Changes of what they read

template <class Record>
using Hears = void (BaseCommand::*)(Record*);

/// A command that runs only when it is told to isn't asked.
template <class Record>
void tell(MO_Command& command, Hears<Record> hears, Record* record) {
    if (!command.isExplicit) (command.object.get()->*hears)(record);
}
template <class Record>
void onChanged(const char* event, Record* record, Hears<Record> hears) {
    touchAll(record);
    eachCommand(event, record, Reads, [=](MO_Command& command) { tell(command, hears, record); });
}

void onNodeMoved(int, Dag_node* node, bool) {
    onChanged("Dag modified", node, &BaseCommand::onDagModified);
}
void onGeometryChanged(int, Dag_node* node) {
    onChanged("Dag modified geometry", node, &BaseCommand::onGeometryModified);
}
void onTransformApplied(int code, Dag_node* node, const double (*)[4]) {
    onGeometryChanged(code, node);
}

/// A curve that a command has drawn on the surface, and that this has been trimmed along since. Null where there is none.
const MO_Curve_on_Surface* trimBoundaryMade(const MO_Command& command, const Dag_node* surface) {
    // Either may have thousands of others: whoever ends first has told it.
    const MO_Curve_on_Surface* on = DAG_get_curves_on_surface(surface);
    for (const MO_CmdReference* made = command.targets; made && on; made = made->next, on = on->next) {
        if (MO_cos_is_trim_boundary(made->curve) && made->curve->surfaceNode == surface) return made->curve;
        if (MO_cos_is_trim_boundary(on) && MO_cmd_is_target(&command, on)) return on;
    }
    return nullptr;
}

/// What was drawn on the surface after it had been trimmed along the curve lies in what that has left.
void touchLaterStages(const MO_Curve_on_Surface* curve) {
    Dag_node* surface = MO_cos_get_surface_node(curve);
    const int stage = static_cast<int>(curve->trimStage) + 1;
    if (!surface || !MO_cos_is_trim_boundary(curve) || stage >= DAG_get_trim_face_list(surface)) return;
    eachCommand("Earlier trim", surface, Reads, [=](MO_Command& command) {
        if (!(command.row.traits & kDependsOnTrimStages)) return;
        const MO_Curve_on_Surface* later = trimBoundaryMade(command, surface);
        if (later && static_cast<int>(later->trimStage) >= stage) command.touch();
    });
}

void onCurveChanged(int, MO_Curve_on_Surface* curve) {
    onChanged("CoS modified", curve, &BaseCommand::onCosModified);
    touchLaterStages(curve);
}
void onDisplayableModified(int, VO_Displayable* displayable) {
    eachCommand("Disp grounds", displayable, Reads, [=](MO_Command& command) {
        for (MO_CmdReference* entry = command.constructors; entry; entry = entry->next)
            if (entry->displayable == displayable) entry->displayableGrounds->renew();
    });
    onChanged("Disp modified", displayable, &BaseCommand::onDisplayableModified);
}

void runAgain(MO_Command& command, Dag_node* changed) {
    if (command.isActing()) return;
    command.touch();
    tell(command, &BaseCommand::onGeometryModified, changed);
}

/// Kinds that ask for it run when this happens to a node that they read.
void onRead(const char* event, Dag_node* node, uint32_t trait) {
    eachCommand(event, node, Reads, [=](MO_Command& command) {
        if (command.row.traits & trait) runAgain(command, node);
    });
}
/// What lies on a surface belongs to it for who reads whole branches.
void onCurveOfBranch(int, MO_Curve_on_Surface* curve) {
    onRead("CoS of branch", MO_cos_get_surface_node(curve), kReadsBranches);
}
void onOppositeModified(int, Dag_node* node) {
    onRead("dag modified opposite", node, kFollowsOpposite);
}

template <class IsMeant>
bool anyEntry(const MO_CmdReference* list, IsMeant isMeant) {
    while (list && !isMeant(*list)) list = list->next;
    return list;
}

void onTessellationDeleted(int, Dag_node* node) {
    eachCommand("tessellation deleted", node, Reads, [=](MO_Command& command) {
        if (anyEntry(command.constructors,
                     [=](const auto& entry) { return entry.node == node && entry.needsTessellation; }))
            runAgain(command, node);
    });
}

/// The node itself, not what lies below it or on it.
bool names(const MO_CmdReference* list, const Dag_node* node) {
    return anyEntry(list, [=](const auto& entry) { return entry.node == node && !entry.curve; });
}

void wakeMakersOf(const void* thing) {
    if (Dependence* graph = VO_getDependence()) graph->wakeMakersOf(thing);
}

/// For those that read the whole scene.
void onWorldModified() {
    Dag_node* world = VO_getWorld();
    eachCommand("World modified", world, Reads, [=](MO_Command& command) {
        if (!names(command.constructors, world) || command.isActing()) return;
        command.touch();
        tell(command, &BaseCommand::onDagModified, world);
    });
}

void onListModified(int, int kind, void* item, MSG_NodeRoutine routine, void* data) {
    if (!MO_cmd_updates_enabled()) return;
    for (MO_Command* command : MO_commands()) command->object->onListModified(kind, item, routine, data);
}

// ---- Geometry that takes the place of other geometry: contacts keep their share of the parameters

/// Of surfaces that are being replaced.
std::unordered_map<const Dag_node*, std::array<double, 4>> rangesBefore;

bool isOn(const MO_CmdReference& entry, const Dag_node* node) {
    return entry.contact && entry.contact->node() == node;
}

/// Gives each contact with the surface another place. False when one can't have one.
template <class Move>
bool moveContacts(MO_Command& command, const Dag_node* surface, Move move) {
    std::vector<std::pair<CommandThing, MoContact>> moved;
    for (const MO_CmdReference* entry = command.constructors; entry; entry = entry->next) {
        if (!isOn(*entry, surface)) continue;
        MoContact contact = *entry->contact;
        if (!move(contact)) return false;
        if (contact != *entry->contact) moved.emplace_back(*entry, contact);
    }
    for (const auto& [from, to] : moved) {
        CommandThing there = to;
        there.isSameInput = true;
        if (!MO_cmd_replace(&command, from, there)) return false;
    }
    return true;
}

void onReplacementComing(int, Dag_node* node, int) {
    double domain[4];
    const Dependence* graph = VO_getDependence();
    if (!graph || VO_undo_is_active() || graph->linkedWith(node, Reads).empty()) return;
    if (zq_domain(DAG_get_zq_surface(node), domain) == 0) rangesBefore[node] = std::to_array(domain);
}

void onReplaced(int code, Dag_node* node) {
    if (const auto known = rangesBefore.extract(node)) MO_cmd_follow_range(node, known.mapped());
    onGeometryChanged(code, node);
}

// ---- Trims

/// A line of constant u or v has left the surface.
bool hasLostPlace(const MO_Command& command, const Dag_node* surface) {
    return command.contactCount > 0 &&
           std::ranges::any_of(MO_places_on(surface), [&](const MO_CmdReference* entry) {
               return &entry->command == &command && !entry->contact->isInDomain();
           });
}

/// It reads what earlier trims left of the surface, and those may have moved.
bool readsTrimmed(const MO_Command& command, const Dag_node* surface) {
    return command.contactCount > 0 &&
           std::ranges::any_of(MO_places_on(surface), [&](const MO_CmdReference* entry) {
               return &entry->command == &command && entry->role == Reads && entry->contact->trimStage() > 0;
           });
}

/// What is left of the surface is more or less now. Kinds that ask for it run again.
void touchReadersOfFaces(Dag_node* surface, uint32_t trait) {
    eachCommand("Dag modified geometry (trim)", surface, Reads, [=](MO_Command& command) {
        const auto isOfEarlierStage = [&] {
            return command.row.traits & kDependsOnTrimStages && trimBoundaryMade(command, surface);
        };
        const bool follows = command.row.traits & trait || readsTrimmed(command, surface);
        if (follows && !isOfEarlierStage()) runAgain(command, surface);
    });
}

void onTrimmed(int, Dag_node* surface, int) {
    const CommandsInUse inUse;
    for (MO_Command* command : MO_cmd_users(surface, NodeUse::MadeOnIt)) {
        const bool ends =
            (command->row.traits & kEndsWhenResultIsTrimmed && !TrimReplay::isInstalling(surface)) ||
            hasLostPlace(*command, surface);
        if (ends && !command->isFreed && !isOwnDoingOf(*command)) MO_cmd_delete(command);
    }
    eachCommand("Trim", surface, Reads, [=](MO_Command& command) {
        if (hasLostPlace(command, surface) && !command.isActing()) MO_cmd_delete(&command);
    });
    touchReadersOfFaces(surface, kRunsWhenTrimmed);
}

/// The edges are about to go: commands go on with what lies along them. A mild change asks nobody whether that will do.
void untrim(Dag_node* surface, int stage, bool isMild) {
    eachCommand("Untrim", surface, Reads, [=](MO_Command& command) {
        if (command.isActing()) return;
        const auto leaveEdge = [](MoContact& contact) {
            return contact.contact().type != MO_CmdContact::TrimEdge || contact.leaveTrimEdge();
        };
        const bool follows = command.row.traits & kRunsWhenUntrimmed;
        if (!VO_undo_is_active() && !moveContacts(command, surface, leaveEdge))
            MO_cmd_delete(&command);
        else if (isMild && follows && !(command.row.traits & kDependsOnTrimStages))
            runAgain(command, surface);
        else if (!isMild && !follows && !command.isExplicit && !command.object->onUntrimmed(surface, stage))
            MO_cmd_delete(&command);
    });
}
void onUntrimmed(int, Dag_node* surface, int stage) {
    untrim(surface, stage, false);
    touchReadersOfFaces(surface, kRunsWhenUntrimmed);
}
void onCurveChanging(int, MO_Curve_on_Surface* curve) {
    Dag_node* surface = MO_cos_get_surface_node(curve);
    if (surface && curve->flags & (COS_TRIM_EDGE | COS_TRIM_CURVE)) untrim(surface, 0, true);
}

/// Whoever cuts a mesh keeps the one from before, without what others do to it.
void onTrianglesReplaced(int, Dag_node* mesh) {
    for (MO_Command* command : MO_cmd_users(mesh, NodeUse::Made))
        if (command->row.traits & kEndsWhenResultIsTrimmed && !command->isFreed && !isOwnDoingOf(*command))
            MO_cmd_delete(command);
}

// ---- The scene graph

/// What the node held is on another one now.
void onInstanced(int, Dag_node* node, Dag_node* instance) {
    const auto passed = [=](const MO_CmdReference* newest) {
        std::vector<CommandThing> things;
        for (const MO_CmdReference* entry = VO_ll_last(newest); entry; entry = entry->prev) {
            things.emplace_back(*entry).replaceNode(node, instance);
        }
        return things;
    };
    for (const DependenceLink::Role role : {Reads, Makes})
        eachCommand("Dag instanced", node, role, [&](MO_Command& command) {
            const auto constructors = passed(command.constructors), targets = passed(command.targets);
            MO_cmd_clear_references(&command);
            MO_cmd_set_references(&command, constructors, targets);
            command.object->onInstanced(node, instance);
            if (command.object->isDescribed()) command.object->declare();
        });
}

bool readsAsPart(const MO_Command& command, const Dag_node* node) {
    return command.row.traits & kReadsBranches && anyEntry(command.constructors, [=](const auto& entry) {
               return entry.node == node && entry.isPart;
           });
}
void onPartComes(Dag_node* node) {
    Dag_node* const group = DAG_get_parent(node);
    if (!group) return;
    eachCommand("Part comes", group, Reads, [=](MO_Command& command) {
        if (!(command.row.traits & kReadsBranches) || command.isActing()) return;
        MO_cmd_add_parts(&command, node);
        command.touch();
    });
}

/// A node that leaves a group ends the commands that read, or make, the node and the group. One that comes into a pair, to be shown
/// reflected, is still in its group.
void onGroupChanging(int, Dag_node* node, bool, bool outermost) {
    const Dag_node* group = MO_symm_parent(node);
    if (!outermost || !group) return;
    for (const DependenceLink::Role role : {Reads, Makes})
        eachCommand("Dag group modified", node, role, [=](MO_Command& command) {
            const MO_CmdReference* list = role == Reads ? command.constructors : command.targets;
            if (role == Reads && readsAsPart(command, node))
                command.touch();
            else if (names(list, node) && names(list, group) && !SymmetryPaused::now())
                MO_cmd_delete(&command);
        });
}
void onGroupChanged(int code, Dag_node* node, bool keepsWorldPosition) {
    if (!keepsWorldPosition) onNodeMoved(code, node, true);
    onPartComes(node);
    wakeMakersOf(node);  // the former group may have hidden it
}

// ---- Ends of what they read or make

template <class Keeps>
void endWithout(const char* event, const void* thing, Keeps keeps) {
    for (const DependenceLink::Role role : {Reads, Makes})
        eachCommand(event, thing, role, [&](MO_Command& command) {
            if (isOwnDoingOf(command)) return;  // it sees to that itself when it has run
            const auto end = [=, its = &command] {
                if (!keeps(*its->object)) MO_cmd_delete(its);
            };
            // A run may be in the middle of its inputs; results it shows anew.
            role == Reads ? MO_cmd_after_work(command, end) : end();
        });
}

constexpr auto kNobodyKeeps = [](BaseCommand&) { return false; };

/// The record is being freed, and with it go the commands that named it and can't do without, also those that wait for an undo.
template <class Keeps>
void endForGood(const void* record, Keeps keeps) {
    const Dependence* graph = VO_getDependence();
    if (!graph) return;
    const CommandsInUse inUse;
    for (const DependenceLink::Role role : {Reads, Makes, Names})
        for (Dependent* dependent : graph->linkedWith(record, role, Dependence::WithAbsent)) {
            dependent->forget(record);
            auto* command = dynamic_cast<MO_Command*>(dependent);
            if (!command || command->isFreed) continue;
            const bool goesOn = keeps(*command->object);
            MO_cmd_forget(command, record);
            if (goesOn) continue;
            if (command->isActing()) {
                command->hasLostInput |= role == Reads;
            } else {
                command->isDeleted = false;
                MO_cmd_free(&command);
            }
        }
}

/// These go without leaving a trace in the history, where commands may have named them.
template <class Keeps>
void endUnrecorded(const void* record, Keeps keeps) {
    endForGood(record, keeps);
    qxHearthBase::undoForget(record);
}

void onNodeDeleted(int, Dag_node* node) {
    endWithout("dag deleted", node, [=](BaseCommand& object) {
        if (!readsAsPart(*object.command(), node)) return object.onDagDeleted(node);
        MO_cmd_remove_constructor(object.command(), node);  // who reads what isn't there waits for it
        object.command()->touch();
        return true;
    });
}
/// Its readers couldn't run without it.
void onNodeBack(int, Dag_node* node) {
    Dependence* graph = VO_getDependence();
    if (!graph) return;
    for (Dependent* dependent : graph->linkedWith(node, Reads)) graph->wake(*dependent);
    onPartComes(node);
}
void onNodeDestroyed(int, Dag_node* node) {
    endForGood(node, [=](BaseCommand& object) { return readsAsPart(*object.command(), node); });
}
void onCurveDestroyed(int, MO_Curve_on_Surface* curve) {
    endForGood(curve, [=](BaseCommand& object) { return object.onCosDeleted(curve); });
}
void onCurveDeleted(int, MO_Curve_on_Surface* curve) {
    endWithout("cos deleted", curve, [=](BaseCommand& object) { return object.onCosDeleted(curve); });
}
/// One whose ground was deleted comes back with that.
void onDisplayableDeleted(int, VO_Displayable* displayable) {
    const auto goesOn = [=](BaseCommand& object) {
        return object.command()->isExplicit || object.onDisplayableDeleted(displayable);
    };
    if (displayable->isLeaving)
        endUnrecorded(displayable, goesOn);
    else
        endWithout("displayable deleted", displayable, goesOn);
}
void onCloudModified(int, CD_Cloud* cloud) {
    if (MO_performance.cloudUpdates) touchAll(cloud);
}
void onCloudDeleted(int, CD_Cloud* cloud) {
    endUnrecorded(cloud, kNobodyKeeps);
}

// ---- Other scenes that this one shows

/// Objects that commands read, of the file and of those that it shows.
std::set<qxDMD::RefObject*> readOf(const qxDMD::RefFile& top) {
    std::set<qxDMD::RefObject*> found;
    for (const MO_Command* command : MO_commands())
        for (const MO_CmdReference* entry = command->constructors; entry; entry = entry->next) {
            const qxDMD::RefFile* file = entry->referenceGeometry ? entry->referenceGeometry->file : nullptr;
            while (file && file != &top) file = file->parent;
            if (file) found.insert(entry->referenceGeometry);
        }
    return found;
}

void onObjectGone(qxDMD::RefObject* object) {
    endWithout("Ref object removed", object, [=](BaseCommand& reader) {
        if (VO_undo_is_active()) return true;
        return MO_cmd_edit(reader.command(), [=](BaseCommand& edited) { return edited.takeOut(object); }) &&
               reader.validate() == 0;
    });
}
void onFileRemoved(int, qxDMD::RefFile& file) {
    for (qxDMD::RefObject* object : readOf(file)) onObjectGone(object);
}
void onFileModified(int, qxDMD::RefFile& file, const qxDMD::RefFileModification& notice) {
    if (notice.changes & qxDMD::RefFileModification::Visibility && file.isShown()) onWorldModified();
    if (!(notice.changes & qxDMD::RefFileModification::Box)) return;
    for (qxDMD::RefObject* object : readOf(file)) object->isGone() ? onObjectGone(object) : touchAll(object);
}
void onFilesetModified(int, qxDMD::RefFileset& fileset, const qxDMD::RefFilesetModification& notice) {
    if (notice.changes & qxDMD::RefFilesetModification::Visibility && fileset.isShown()) onWorldModified();
    if (!(notice.changes & qxDMD::RefFilesetModification::Box)) return;
    for (const qxDMD::RefFile* file = fileset.first; file; file = file->next)
        for (qxDMD::RefObject* object : readOf(*file)) touchAll(object);
}
void onLayerModified(int, qxDMD::RefLayer& layer, const qxDMD::RefLayerModification& notice) {
    if (!(notice.changes & qxDMD::RefLayerModification::Visibility)) return;
    if (layer.isShown()) onWorldModified();
    for (qxDMD::RefObject* object : readOf(*layer.file))
        if (object->isGone()) onObjectGone(object);
}

// ---- Who is seen

/// What it shares with other instances may be seen here.
void onNewPlace(Dag_node* node) {
    if (DAG_is_instanced(node)) DAG_for_each_below(node, [](Dag_node* each) { wakeMakersOf(each); });
}
void onNodeVisible(int, Dag_node* node, int visible) {
    if (!visible) return;
    wakeMakersOf(node);
    onWorldModified();
}
void onFlagsChanged(int code, Dag_node* node, int mask, bool value) {
    constexpr int kInvisible = 0x4;
    if (mask & kInvisible) onNodeVisible(code, node, !value);
}

void wakeAll() {
    if (Dependence* graph = VO_getDependence()) graph->wake();
}

}  // namespace

void MO_cmd_thing_freed(const void* record) {
    endUnrecorded(record, kNobodyKeeps);
}

namespace {

/// Each command once, whatever it reads there: a side that it keeps would turn, and turn back.
void tellParameters(const std::vector<const void*>& things, Dag_node* node, const NewParameters& parameters) {
    std::set<const MO_Command*> told;
    const auto tell = [&](MO_Command& command) {
        if (command.isActing() || !told.insert(&command).second) return;
        command.hasTurnedInputs = true;
        MO_cmd_edit(&command, [&](BaseCommand& object) {
            const bool hasFollowed = object.followParameters(node, parameters);
            return object.onNewParameters(node, parameters) || hasFollowed;
        });
    };
    for (const void* thing : things) eachCommand("New parameters", thing, Reads, tell);
}
/// Also those that read curves on it
void tellSurfaceParameters(Dag_node* surface, const NewParameters& parameters) {
    std::vector<const void*> things{surface};
    for (const auto* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        things.push_back(curve);
    tellParameters(things, surface, parameters);
}

}  // namespace

void MO_cmd_follow_range(Dag_node* surface, const std::array<double, 4>& before) {
    eachCommand("Dag replace geometry", surface, Reads, [&](MO_Command& command) {
        moveContacts(command, surface, [&](MoContact& contact) { return contact.followRange(before), true; });
    });
    NewParameters parameters{.before = before};
    if (zq_domain(DAG_get_zq_surface(surface), parameters.now.data()) == 0 && parameters.now != before)
        tellSurfaceParameters(surface, parameters);
}

void MO_cmd_follow_exchange(Dag_node* surface) {
    eachCommand("Dag replace geometry", surface, Reads, [&](MO_Command& command) {
        moveContacts(command, surface, [](MoContact& contact) { return contact.followExchange(), true; });
    });
    tellSurfaceParameters(surface, {.areSwapped = true});
}

void MO_cmd_follow_curve_range(Dag_node* curve, double from, double to) {
    if (const zq_spline* spline = DAG_get_zq_spline(curve))
        tellParameters({curve}, curve,
                       {.before = {from, 0, to, 1}, .now = {spline->start(), 0, spline->end(), 1}});
}

void MO_cmd_listen() {
    MSG_connect_delete_all([](int, int) { MO_cmd_free_all(); });
    MSG_connect_dag_modified(onNodeMoved);
    MSG_connect_dag_modified_geometry(onGeometryChanged);
    MSG_connect_subdiv_modified(onGeometryChanged);
    MSG_connect_dag_replace_geometry_pre(onReplacementComing);
    MSG_connect_dag_replace_geometry(onReplaced);
    MSG_connect_dag_apply_transform(onTransformApplied);
    MSG_connect_dag_modified_opposite(onOppositeModified);
    MSG_connect_tessellation_deleted(onTessellationDeleted);
    MSG_connect_displayable_modified(onDisplayableModified);
    MSG_connect_list_modified_nodes(onListModified);
    MSG_connect_cos_modified(onCurveChanged);
    MSG_connect_pre_cos_modified(onCurveChanging);
    MSG_connect_cos_created(onCurveOfBranch);
    MSG_connect_cos_modified(onCurveOfBranch);
    MSG_connect_cos_deleted(onCurveOfBranch);
    MSG_connect_dag_trim_surface([](int, Dag_node* surface, int) { MO_trim_cmd_look_again(surface); });
    MSG_connect_dag_untrim_surface([](int, Dag_node* surface, int) { MO_trim_cmd_look_again(surface); });
    MSG_connect_cos_undeleted(
        [](int, MO_Curve_on_Surface* curve) { MO_trim_cmd_look_again(curve->surfaceNode); });
    MSG_connect_dag_trim_surface(onTrimmed);
    MSG_connect_mesh_modified_topo(onTrianglesReplaced);
    MSG_connect_dag_untrim_surface(onUntrimmed);
    MSG_connect_dag_instanced(onInstanced);
    MSG_connect_dag_uninstanced(onInstanced);
    MSG_connect_dag_group_modified_pre(onGroupChanging);
    MSG_connect_dag_group_modified(onGroupChanged);
    MSG_connect_dag_inserted(
        [](int, Dag_node* node) { onPartComes(node), onNewPlace(node), onWorldModified(); });
    MSG_connect_dag_deleted(onNodeDeleted);
    MSG_connect_dag_undeleted(onNodeBack);
    MSG_connect_dag_destroyed(onNodeDestroyed);
    MSG_connect_cos_deleted(onCurveDeleted);
    MSG_connect_cos_destroyed(onCurveDestroyed);
    MSG_connect_displayable_deleted(onDisplayableDeleted);
    MSG_connect_cloud_modified(onCloudModified);
    MSG_connect_cloud_deleted(onCloudDeleted);
    MSG_connect_ref_file_added([](int, qxDMD::RefFile&) { onWorldModified(); });
    MSG_connect_ref_file_removed(onFileRemoved);
    MSG_connect_ref_file_modified(onFileModified);
    MSG_connect_ref_fileset_modified(onFilesetModified);
    MSG_connect_ref_layer_modified(onLayerModified);
    MSG_connect_dag_visible(onNodeVisible);
    MSG_connect_dag_disp_modified(onFlagsChanged);
    MSG_connect_layers_enabled([](int, int) { wakeAll(); });
    MSG_connect_layer_visibility_modified([](int, int) { wakeAll(); });
    MSG_connect_layer_assign_dag([](int, Dag_node* node, int, int) { wakeMakersOf(node); });
    MSG_connect_layer_assign_disp([](int, VO_Displayable* displayable, int) { wakeMakersOf(displayable); });
    MSG_connect_displayable_flag_modified(
        [](int, VO_Displayable* displayable, unsigned) { wakeMakersOf(displayable); });
    MSG_connect_update([](int, int) { rangesBefore.clear(); });
    MSG_connect_update_pass([](int, int cycle) { MO_cmd_update(cycle); });
}
