// Commands: each kind is stored by its list of fields, behind the things that it reads and makes.
#include "commands/commands.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "commands/moved_results.h"
#include "commands/trim/drawers.h"
#include "commands/trimmed_results.h"
#include "display/entities/displayables.h"
#include "files/native/history/dependents.h"
#include "files/native/history/former_results.h"
#include "files/native/interfaces.h"
#include "files/native/packet_file.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"
#include "geometry/edits/followed_curves.h"
#include "references/links.h"
#include "references/placements.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

/// The outermost group around a node whose first instance isn't stored: in the file, the node stands where another one does.
const Dag_node* movedGroup(const hpfWriteInterface& out, const Dag_node* node) {
    const Dag_node* moved = nullptr;
    for (const Dag_node* group = node->parent; group; group = group->parent)
        if (!out.stores(group)) moved = group;
    return moved;
}

/// Of a part of a scene, what a command reads and makes has to be there whole, and stand as it did. Results of others are plain
/// geometry then.
bool isStored(const hpfWriteInterface& out, const MO_Command& command) {
    std::optional<const Dag_node*> moved;
    for (const MO_CmdReference* list : {command.constructors, command.targets})
        for (const MO_CmdReference* entry = list; entry; entry = entry->next) {
            if (entry->point) continue;  // it is stored with the command
            if (entry->displayable) {
                if (list == command.targets && !DISP_is_there(entry->displayable))
                    continue;  // it waits to be used again
                if (!out.io.isReferenceDefined(entry->displayable)) return false;
                continue;
            }
            if (entry->referenceGeometry) {
                if (!out.io.isReferenceDefined(qxDMD::RefUniverse::find(VO_getUniverse()))) return false;
                continue;
            }
            if (entry->cloud) {
                if (!out.io.isReferenceDefined(entry->cloud)) return false;
                continue;
            }
            const Dag_node* node = entry->curve ? entry->curve->surfaceNode : entry->node;
            if (list == command.targets && entry->curve && DAG_is_deleted(node))
                continue;  // it was drawn on what another input has taken the place of
            if (!node || !out.stores(node) || !out.io.isReferenceDefined(node)) return false;
            const Dag_node* its = movedGroup(out, node);
            if (moved.value_or(its) != its) return false;
            moved = its;
        }
    return true;
}

template <class Io>
void settings(Io& io, MO_Command& command) {
    io(command.surfaces, command.status, command.isExplicit, command.followsAnimation, command.isFrozen);
    bool keepDirections = true;  // its results do, of whatever kind it is; files have a place for it
    io(command.isNeverFrozen, keepDirections);
}

/// With the number of a kind stands how many other lists of fields it had had before the file's.
constexpr int32_t kList = 1 << 16;
/// Added to it where the tolerance of plain surfaces follows the settings. Files once had none.
constexpr int32_t kWithPlainGap = 1 << 30;
/// Added to it where inputs have been turned round since the last run.
constexpr int32_t kWithTurnedInputs = 1 << 29;
/// Added to it where nodes are read in another appearance than their first one.
constexpr int32_t kWithPlaces = 1 << 28;
/// Added to it where the command has trimmed surfaces, and may do so again in the same stages.
constexpr int32_t kWithTrimOwner = 1 << 27;
/// Added to it where results aren't there for a while of which users had said something.
constexpr int32_t kWithFormerResults = 1 << 26;
/// Added to it where the last run has left the results of an earlier one.
constexpr int32_t kKeepsFormer = 1 << 25;

bool makesPlainSurfaces(const MO_Command& command) {
    return command.surfaces == CommandSurfaces::CubicFit ||
           command.surfaces == CommandSurfaces::CubicTransfer;
}

/// A curve that it reads is away, and may come back.
bool lacksCurve(MO_Command& command) {
    command.object->declare();
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        if (input->node && DAG_get_type(input->node) == DAG_GROUP_EMPTY) return true;
    return false;
}

/// Scenes that this one shows may have changed since it was stored: who reads something of them runs again, and what they no longer have
/// goes as if it had been removed here. True for such a command.
bool followChangedScenes(MO_Command& command) {
    const qxDMD::RefUniverse* const shown = qxDMD::RefUniverse::find(VO_getUniverse());
    if (!shown || shown->renewed.empty()) return false;
    const auto hasData = [](const qxDMD::RefFile* file) { return !file || file->contents(); };
    const CommandThing gone = static_cast<qxDMD::RefObject*>(nullptr);
    if (command.object->validate() != 0 && std::ranges::all_of(shown->numbered, hasData) &&
        command.object->takeOut(gone))
        return true;
    command.object->declare();
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        if (input->referenceGeometry && qxDMD::REF_is_renewed(*input->referenceGeometry)) return true;
    return false;
}

/// Kinds that this library doesn't have leave their results as they are.
void readCommand(hpfReadInterface& read) {
    int32_t kind = 0;
    read.io(kind);
    const auto takeOff = [&](int32_t mark) { return kind >= mark && (kind -= mark, true); };
    const bool hasPlainGap = takeOff(kWithPlainGap), hasTurnedInputs = takeOff(kWithTurnedInputs),
               hasPlaces = takeOff(kWithPlaces), hasTrimOwner = takeOff(kWithTrimOwner),
               hasFormerResults = takeOff(kWithFormerResults), keepsFormer = takeOff(kKeepsFormer);
    MO_Command* command = MO_cmd_allocate(kind % kList);
    const int list = kind / kList;
    if (!command) return read.io.invalidPacket();
    settings(read.io, *command);
    command->keepsFormer = keepsFormer;
    if (double gap = 0; hasPlainGap) {
        read.io(gap);
        if (std::isfinite(gap) && gap > 0) command->plainGap = std::max(gap, FitTolerance.least);
    }
    std::vector<BaseCommand::PickedPlace> places;
    for (size_t count = hasPlaces ? read.io.getCount() : 0; count > 0; --count) {
        auto& [input, place] = places.emplace_back();
        read.io(input, place);
    }
    if (hasTrimOwner) read.io(command->trimOwner);
    if (hasFormerResults) readFormerResults(read, *command);
    if (list > command->object->formerLists()) return MO_cmd_free(&command), read.io.invalidPacket();
    bool isStale = false;
    read.io(isStale);
    if (list < command->object->formerLists())
        command->object->readFormer(read.io, list);
    else
        command->object->read(read.io);
    command->object->pickAgain(places);
    command->isUnchecked = read.file.header.getKind() == kPresetFile;
    isStale = followChangedScenes(*command) || isStale;
    if (!MO_cmd_install(command)) {
        command->isUnchecked = lacksCurve(*command);
        if (!MO_cmd_install(command)) return MO_cmd_free(&command);
        command->isUnchecked = false;
    }
    command->hasTurnedInputs = hasTurnedInputs;
    if (isStale) command->touch();
    // Older files don't tell. It is the maker's first input that counts, and not that of who changes the result.
    for (const auto* result = command->targets; result && !isStale; result = result->next) {
        const MO_Command* const maker = MO_cmd_maker(result->node);
        if ((!maker || maker == command) &&
            (DAG_get_zq_surface(result->node) || DAG_get_zq_spline(result->node)))
            MO_cmd_note_place(*command, result->node);
    }
}
const hpfPacketKind commands("qx.ht.command", readCommand);

}  // namespace

/// When a curve has gone, trims still go by who drew it.
static void noteWhoDrewCurves() {
    for (const MO_Command* command : MO_commands())
        for (const MO_CmdReference* result = command->targets; result; result = result->next)
            if (result->curve)
                result->curve->ownerKey = const_cast<MO_Command*>(MO_cos_drawer(result->curve));
}

/// Whoever stands on a rim of a result goes along with what bounds that, thanks to a curve along the rim. Older files have none, and the
/// first run would come too late for it.
bool SR_prepareCommands(SR_WireFileAttributes&) {
    noteWhoDrewCurves();
    const auto followsAnything = [](const Dag_node* surface) {
        const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface);
        while (curve && MO_cos_number(curve) == 0) curve = curve->next;
        return curve != nullptr;
    };
    std::vector<MoContact> edges;
    for (const MO_Command* command : MO_commands())
        for (const MO_CmdReference* input = command->contactCount > 0 ? command->constructors : nullptr;
             input; input = input->next)
            if (input->contact && input->contact->contact().type == MO_CmdContact::TrimEdge &&
                !followsAnything(input->contact->node()))
                edges.push_back(*input->contact);
    std::ranges::for_each(edges, MO_cmd_follow_edge_read);
    return true;
}

void hpfStoreCommand(hpfWriteInterface& out, MO_Command& command) {
    if (!isStored(out, command)) return;
    out.io.startPacket(commands.name, &command);
    const bool hasPlainGap = makesPlainSurfaces(command);
    const std::vector<BaseCommand::PickedPlace> places = command.object->pickedPlaces();
    out.io(command.row.number + kList * command.object->formerLists() + (hasPlainGap ? kWithPlainGap : 0) +
           (command.hasTurnedInputs ? kWithTurnedInputs : 0) + (places.empty() ? 0 : kWithPlaces) +
           (command.trimOwner == 0 ? 0 : kWithTrimOwner) +
           (command.formerResults.empty() ? 0 : kWithFormerResults) +
           (command.keepsFormer ? kKeepsFormer : 0));
    settings(out.io, command);
    if (hasPlainGap) out.io(command.plainGap);
    if (!places.empty()) {
        out.io(static_cast<uint64_t>(places.size()));
        for (const auto& [input, place] : places) out.io(input, place);
    }
    if (command.trimOwner != 0) out.io(command.trimOwner);
    if (!command.formerResults.empty()) writeFormerResults(out, command);
    out.io(command.isStale());
    command.object->write(out.io);
    out.io.endPacket();
}
