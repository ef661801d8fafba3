// The commands of the scene: their base, and what they do in common.
#pragma once
#include <cstdint>

#include "application/undo.h"
#include "scene/records.h"

namespace qxDMD {

/// Marks the place of a change that needs the node's wireframe anew: when the change is redone or, with
/// `onUndo`, when it is undone.
void dagUndoCreateItermats(Dag_node* node, bool onUndo);

}  // namespace qxDMD

/// Writes a node's layer number undoably and announces it. DAG_set_layer_id looks at the number first.
void dagUndoSetLayer(Dag_node* node, int32_t layer);

/// Switches bits of a node on or off undoably. The routine does the work and answers which of them have changed.
using DAG_FlagRoutine = uint32_t (*)(Dag_node* node, uint32_t mask, bool value);
void dagUndoSetFlag(DAG_FlagRoutine routine, Dag_node* node, uint32_t mask, bool value);

/// Asks for a new picture after a change of the node: of a camera's windows, or of everything.
void dag_undo_refresh(Dag_node* node);

/// Call it before nodes that are there get another place or more children, or pass on what they hold. Outside of any undo
/// group that is for good, and recorded steps might lead to a node below itself, or away from one that is shown: it ends the
/// history.
void dag_undo_rearranging();
