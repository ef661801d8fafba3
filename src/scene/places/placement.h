// Translation, rotation and scale of nodes as users read and type them. Mostly these are the numbers of the transform. Under
// an active construction plane, nodes at the top level are told in the plane's frame. What was made in a plane is stretched
// along that plane's axes and counts as not turned in it, then and later.
#pragma once
#include "base/linear/shapes.h"

struct Dag_node;

qxLinear::Point MO_get_node_translation(const Dag_node* node);
qxLinear::Vector MO_get_node_rotation(const Dag_node* node);  ///< degrees about x, then y, then z
qxLinear::Vector MO_get_node_scale(const Dag_node* node);

// Undoable
void MO_set_node_translation(Dag_node* node, const qxLinear::Point& translation);
void MO_set_node_rotation(Dag_node* node, const qxLinear::Vector& rotation);
/// Factors next to 0 become 1e-6: what is pressed flat can't be scaled back.
void MO_set_node_scale(Dag_node* node, const qxLinear::Vector& scale);

/// Turns a node further, about its rotate pivot and the axes that its translation is told along. Undoable.
void MO_turn_node(Dag_node* node, const qxLinear::Vector& rotation);
/// Turns it about a line of the world, by degrees. Undoable.
void MO_turn_node_about(Dag_node* node, const qxLinear::Line& axis, double degrees);
/// Scales it further, about its scale pivot. Undoable.
void MO_scale_node(Dag_node* node, const qxLinear::Vector& factors);

/// The translation with which the node's rotate pivot lies at a point of the world.
qxLinear::Vector DU_translation_to(const Dag_node* node, const qxLinear::Point& place);
/// Moves the node there. Undoable. False when it is there already, but for rounding.
bool DU_set_world_position(Dag_node* node, const qxLinear::Point& place);
