// Commands tell what happens to them, while somebody wants to know: their lines have the debug code 50.
#pragma once
#include <string>

struct MO_Command;

void MO_cmd_set_trace(bool on);
bool MO_cmd_trace_enabled();
/// "     12: Command 'Extrude' <-- 'Execute'"
void MO_cmd_trace(const MO_Command& command, const char* event);

/// How it stands, what it reads and makes, and what its kind has to say; each line behind the prefix.
void MO_cmd_print(const MO_Command* command, const char* prefix);
/// All of the scene, also those that wait for an undo.
void MO_cmd_print_all(const char* prefix);
/// "degree 3, caps true", as one line.
void MO_cmd_print_settings(const std::string& settings, const char* prefix);
