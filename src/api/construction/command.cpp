#include "vorel/VoCommand.h"

#include <map>

#include "api/construction/program_command.h"
#include "api/core/guards.h"
#include "commands/lost_inputs.h"
#include "commands/trace.h"
#include "vorel/VoUserCommand.h"

// ---- Kinds of programs' own

namespace {

std::map<std::string, VoCommand::Constructor>& kinds() {
    static auto& all = *new std::map<std::string, VoCommand::Constructor>;
    return all;
}

}  // namespace

VoCommand::Constructor findProgramCommand(const std::string& kind) {
    const auto found = kinds().find(kind);
    return found == kinds().end() ? nullptr : found->second;
}

VoStatusCode VoCommand::add(Constructor constructor, const char* name) {
    if (!constructor || !name) return kInvalidArgument;
    return kinds().emplace(name, constructor).second ? kSuccess : kFailure;
}

VoStatusCode VoCommand::remove(const char* name) {
    if (!name) return kInvalidArgument;
    if (kinds().empty()) return fail(12000);
    const std::string kind = name;
    if (!kinds().erase(kind)) return fail(12001);
    for (MO_Command* command : MO_commands(MO_commands::WithDeleted)) {
        const ProgramCommand* object = ProgramCommand::of(command);
        if (!object || object->kind() != kind) continue;
        command->isDeleted = false;  // no undo brings it back: the program's code may go
        MO_cmd_free(&command);
    }
    return kSuccess;
}

// ---- A command

namespace {

/// Null also while it waits for an undo.
MO_Command* commandOf(const VoCommand* wrapper) {
    auto* command = recordOf<MO_Command>(wrapper);
    return command && !command->isDeleted ? command : nullptr;
}

}  // namespace

VoCommand::VoCommand() = default;
VoObjectType VoCommand::type() const {
    return kCommandType;
}
VoObject* VoCommand::copyWrapper() const {
    return VoFriend::constructCommand(recordOf<MO_Command>(this));
}

VoStatusCode VoCommand::create(const char* name) {
    if (!name) return kInvalidArgument;
    if (!findProgramCommand(name)) return kNotFound;
    MO_Command* command = MO_cmd_add(ProgramCommand::kNumber, ProgramCommand::make(name));
    return command && setData(command) ? kSuccess : kFailure;
}

VoStatusCode VoCommand::install() {
    MO_Command* command = commandOf(this);
    if (!command) return kInvalidWrapper;
    return !MO_cmd_is_installed(command) && MO_cmd_install(command) ? kSuccess : kFailure;
}
VoStatusCode VoCommand::uninstall() {
    MO_Command* command = commandOf(this);
    if (!command) return kInvalidWrapper;
    return MO_cmd_is_installed(command) && MO_cmd_uninstall(command) ? kSuccess : kFailure;
}
VoStatusCode VoCommand::deleteObject() {
    MO_Command* command = commandOf(this);
    if (!command) return kInvalidWrapper;
    MO_cmd_free(&command);
    return kSuccess;
}

VoStatusCode VoCommand::modified() {
    MO_Command* command = commandOf(this);
    if (!command) return kInvalidWrapper;
    MO_cmd_modified(command);
    return kSuccess;
}
int VoCommand::execute(bool deleteIfInvalid) {
    MO_Command* const command = commandOf(this);
    const int status = MO_cmd_execute(command, deleteIfInvalid);
    return status == 0 ? MO_status_with_inputs(*command) : status;
}
int VoCommand::undo(bool deleteIfInvalid) {
    return MO_cmd_undo(commandOf(this), deleteIfInvalid);
}
int VoCommand::status() const {
    const MO_Command* command = commandOf(this);
    return command ? MO_status_with_inputs(*command) : -1;
}

VoUserCommand* VoCommand::userCommand() const {
    const ProgramCommand* object = ProgramCommand::of(commandOf(this));
    return object ? object->program() : nullptr;
}

VoCommand::VoSurfaceType VoCommand::surfaceType() const {
    const MO_Command* command = commandOf(this);
    if (!command) return kNoSurfaceType;
    switch (command->surfaces) {
        case CommandSurfaces::AsBuilt:
            return kNurbs;
        case CommandSurfaces::Polygons:
            return kPolyset;
        default:
            return kNoSurfaceType;
    }
}
VoStatusCode VoCommand::setSurfaceType(VoSurfaceType type) {
    MO_Command* command = commandOf(this);
    if (!command) return kInvalidWrapper;
    if (type != kNurbs && type != kPolyset) return kInvalidArgument;
    command->surfaces = type == kPolyset ? CommandSurfaces::Polygons : CommandSurfaces::AsBuilt;
    return kSuccess;
}

VoStatusCode VoCommand::setDebug(bool on) {
    MO_cmd_set_trace(on);
    return kSuccess;
}
