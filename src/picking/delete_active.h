// "Delete Active": what the user means by deleting what is picked.
#pragma once

/// Deletes everything on the active pick list, parts before the nodes that show them. Of instances those that are picked go.
/// Edit points and control vertices leave their curves, and rows of control vertices that are picked whole their surfaces; the others
/// stay where they are. Vertices, edges and faces leave their cages. Other parts that a shape can't do without stay. Nothing is picked
/// afterwards.
///
/// With `undoable` it becomes a step of the history of its own. Textures and construction points can't be brought back.
void DU_delete_active(bool undoable);
/// Blend points are picked without which their curve can't be, and a command reads that.
bool DU_delete_would_end_history();
