// Copies of results lie beside these, and so in the groups that commands have made for them.
#pragma once
#include <vector>

struct CommandThing;
struct MO_Command;

/// But for what it changes in place.
std::vector<CommandThing> MO_things_made(const MO_Command& command);

/// These results are about to go. What others have put into a group among them stays, beside the group.
void MO_leave_others(const std::vector<CommandThing>& going);
