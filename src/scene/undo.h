// The commands of the scene: their base, and what they do in common.
#pragma once
#include "application/undo.h"

struct Dag_node;

namespace qxDMD {

/// Base of the commands that change the scene graph. Build and run them with qxHearthBase::runCommand.
class UndoCommand : public qxHearthBase::UndoCommand {
 public:
    using qxHearthBase::UndoCommand::UndoCommand;
};

/// Marks the place of a change that needs the node's wireframe anew: when the change is redone or, with
/// `onUndo`, when it is undone.
void dagUndoCreateItermats(Dag_node* node, bool onUndo);

}  // namespace qxDMD

/// Asks for a new picture after a change of the node: of a camera's windows, or of everything.
void dag_undo_refresh(Dag_node* node);

/// Announces, before it runs, whether the operation can be undone.
void dag_register_undo_call(const char* label, bool supported);
