// The display modes that curves, surfaces and shells have: what is drawn of the geometry on a node.
#pragma once
#include "vorel/VoDisplayModeType.h"
#include "vorel/VoStatusCode.h"

struct Dag_node;

namespace api {

/// False for null, and for modes that geometry doesn't have.
bool isPartDrawn(const Dag_node* node, VoDisplayModeType mode);
/// kInvalidArgument for modes that geometry doesn't have. Nothing happens to null.
VoStatusCode setPartDrawn(Dag_node* node, VoDisplayModeType mode, bool on);

}  // namespace api
