/*
 * Touches a command whose object has been told more, unless a command is current, undo is active
 * or it's stale already.
 */
#include "commands/users_tell.h"

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/meant_hidden.h"

void MO_users_have_told(MO_Command& command) {
    if (MO_cmd_current() || VO_undo_is_active() || command.isStale()) return;
    const auto* const its = dynamic_cast<const MeansHidden*>(command.object.get());
    if (its && its->isToldMore()) command.touch();
}
