// The history of a node, whoever makes it and is made from it: commands (commands/history.h) or blend curves (blend_curves.h).
#pragma once

struct Dag_node;

/// The node, or something on or below it, is made by a command, or it shows a blend curve.
bool mo_history_exists(const Dag_node* node);

// Undoably; the nodes stay.

/// Ends what makes the node and all below it.
void mo_history_delete(Dag_node* node);
/// And what is made from them, as when the node is deleted.
void mo_history_on_node_deleted(Dag_node* node);
