// Selection handles: a point on a node by which a user grabs it, where its geometry is too crowded for that. It stands in the
// node's own space, moves with the node, and is copied with it. Whoever draws it hears of it by the sel_handle events.
#pragma once
#include <optional>

#include "base/linear/points.h"

struct Dag_node;

/// In the node's own space, and in the world. Nothing for a node without one.
std::optional<qxLinear::Point> MO_sel_handle_get(const Dag_node* node);
std::optional<qxLinear::Point> MO_sel_handle_get_world(const Dag_node* node);

// ---- Undoable

/// At the node's rotate pivot, unless it has one.
void MO_sel_handle_create(Dag_node* node);
void MO_sel_handle_delete(Dag_node* node);
/// In the node's own space. Nodes without one are left alone.
void MO_sel_handle_set(Dag_node* node, const qxLinear::Point& point);
void MO_sel_handle_move_to(Dag_node* node, const qxLinear::Point& inWorld);
void MO_sel_handle_move_by(Dag_node* node, const qxLinear::Vector& inWorld);
