// Steps of the node wrappers on the scene graph.
#pragma once
#include "nurbs/records.h"
#include "scene/node.h"
#include "vorel/VoPickable.h"

class VoDagNode;

namespace api {

/// A wrapper of the node, or of the first behind it that programs see; null when none is left.
VoDagNode* seenFrom(Dag_node* node);

/// Puts a new node at the top level. Null when a message handler deleted it at once.
Dag_node* showNew(Dag_node* node);
/// The same for one that shows a curve or surface.
Dag_node* newNodeWith(Spline_surface* record, uint32_t type);

/// The node itself, or the leaf below it that has held what it showed since it was instanced.
Dag_node* holderOf(Dag_node* node);
/// What it holds, if that is of the kind: something else may have been put below the node since. Null for others.
Spline_surface* recordIn(Dag_node* node, ZqKind kind);

/// Picks know their node by its group: one that is picked is let go while it moves.
class PickedMove {
 public:
    explicit PickedMove(VoPickable& node) : m_node(node), m_wasPicked(node.isPicked()) {
        if (m_wasPicked) m_node.unpick();
    }
    ~PickedMove() {
        if (m_wasPicked) m_node.pick();
    }
    PickedMove(const PickedMove&) = delete;
    PickedMove& operator=(const PickedMove&) = delete;

 private:
    VoPickable& m_node;
    const bool m_wasPicked;
};

/// Moves `node`, with its instances, to the end of a group or behind a sibling. False when it can't go there. A mirrored
/// leaf takes its reflection along.
bool moveBelow(Dag_node* group, Dag_node* node);
bool moveBeside(Dag_node* sibling, Dag_node* node);

}  // namespace api
