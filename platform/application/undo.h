// The undo side of the application: the open group, the base of the model's commands, and how they are run.
#pragma once
#include <memory>
#include <utility>

#include "base/undo.h"

namespace qxHearthBase {

/// The undo group that is open, null when none is: a change is then made once and cannot be taken back.
qxUndo::Group* undoGetGroup();

/// Base of every command that changes the model.
class UndoCommand : public qxUndo::Command {
 public:
    using qxUndo::Command::Command;
};

/// Builds a command in the open group and does it; the group keeps it. With no group open the command runs
/// once and is destroyed at once, which completes what it holds back (a deletion frees its record).
template <class Command, class... Args>
bool runCommand(const char* label, Args&&... args) {
    if (qxUndo::Group* group = undoGetGroup())
        return (new Command(group, label, std::forward<Args>(args)...))->doIt();
    Command command(nullptr, label, std::forward<Args>(args)...);
    return command.doIt();
}

}  // namespace qxHearthBase

/// Announce, before it runs, whether an operation can be undone. One that can't ends the recorded history:
/// replaying commands across a change that nobody recorded would corrupt the model.
void VO_undo_call_supported(const char* label);
void VO_undo_call_unsupported(const char* label);

/// Suspends (true) or resumes (false) the recording of commands.
void VO_undo_creation_disable(bool disable);
