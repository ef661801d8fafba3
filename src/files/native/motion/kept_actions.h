// Actions of a file that are somebody's although no channel takes a value from them.
#pragma once

struct Aa_Action;

/// While the file is read, for one that a program's command names. Null is ignored.
void SR_keep_action(const Aa_Action* action);
