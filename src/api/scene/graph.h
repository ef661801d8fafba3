// Steps of the node wrappers on the scene graph.
#pragma once
#include "scene/node.h"

class VoDagNode;

namespace api {

/// A wrapper of the node, or of the first behind it that programs see; null when none is left.
VoDagNode* seenFrom(Dag_node* node);

/// Moves `node`, with its instances, to the end of a group or behind a sibling. False when it can't go there. A mirrored
/// leaf takes its reflection along.
bool moveBelow(Dag_node* group, Dag_node* node);
bool moveBeside(Dag_node* sibling, Dag_node* node);

}  // namespace api
