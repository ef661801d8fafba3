// Commands whose inputs wait, as patches do while a curve of their network is out of reach: see absent.h.
#pragma once

struct MO_Command;

/// What it has made waits, too, if it can't do without them. False where it can, or has made nothing that could wait: its run has to see.
bool MO_wait_with_inputs(const MO_Command& command);
