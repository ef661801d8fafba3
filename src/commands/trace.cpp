#include "commands/trace.h"

#include "base/report.h"
#include "commands/commands.h"
#include "scene/node.h"

namespace {

constexpr int kDebugCode = 50;

std::string flagsOf(const MO_Command& command) {
    const std::pair<bool, const char*> flags[] = {
        {command.isStale(), "MO_CMD_FLAG_PENDING_UPDATE "},
        {command.isExplicit, "MO_CMD_FLAG_EXPLICIT_UPDATE "},
        {command.followsAnimation, "MO_CMD_FLAG_ANIMATION_UPDATE_OK "},
        {command.surfaces == CommandSurfaces::Polygons, "MO_CMD_FLAG_POLYSET "}};
    std::string text;
    for (const auto& [isSet, name] : flags)
        if (isSet) text += name;
    return text.empty() ? "none" : text;
}

void printList(const char* title, const MO_CmdReference* list, const char* prefix) {
    if (!list) return rptDebug(kDebugCode, "%s%s: NULL\n", prefix, title);
    rptDebug(kDebugCode, "%s%s\n%s ============== \n", prefix, title, prefix);
    for (; list; list = list->next) {
        rptDebug(kDebugCode, "%snode = %p(%s), disp = %p, c_on_s = %p, cloud = %p\n", prefix,
                 static_cast<void*>(list->node), list->node ? DAG_get_name(list->node) : "NULL",
                 static_cast<void*>(list->displayable), static_cast<void*>(list->curve),
                 static_cast<void*>(list->cloud));
        if (list->contact) list->contact->dump();
    }
}

}  // namespace

void MO_cmd_set_trace(bool on) {
    rptDebugCodeSet(kDebugCode, on);
}
bool MO_cmd_trace_enabled() {
    return rptDebugCodeIsSet(kDebugCode);
}

void MO_cmd_trace(const MO_Command& command, const char* event) {
    rptDebug(kDebugCode, "%7u: Command '%s' <-- '%s'\n", command.serial, command.row.name, event);
}

void MO_cmd_print(const MO_Command* command, const char* prefix) {
    if (!command || !MO_cmd_trace_enabled()) return;
    MO_cmd_trace(*command, "Debug output");
    rptDebug(kDebugCode, "%sCommand: %s  flags: %s\n", prefix, command->row.name, flagsOf(*command).c_str());
    printList("Constructors", command->constructors, prefix);
    printList("Targets", command->targets, prefix);
    command->object->print(prefix);
}

void MO_cmd_print_all(const char* prefix) {
    for (const MO_Command* command : MO_commands(MO_commands::WithDeleted)) MO_cmd_print(command, prefix);
}
void MO_cmd_print_settings(const std::string& settings, const char* prefix) {
    if (!settings.empty()) rptDebug(kDebugCode, "%sSettings: %s\n", prefix, settings.c_str());
}
