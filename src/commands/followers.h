// Who goes on from what the command at work makes.
#pragma once

struct MO_Command;

/// That command itself, and those that read what it has made, or what others have made of it. Not through what they have changed or trimmed
/// in place: most who read that have read it before. False for all where none is at work.
bool MO_cmd_follows_current(const MO_Command* command);
