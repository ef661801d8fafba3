// Commands whose results are taken away live on: see MO_cmd_undo.
#pragma once

struct MO_Command;

/// It is doing so, and what happens is its own doing: no program's message handler came between.
bool MO_cmd_takes_back(const MO_Command& command);
