// Comes with the message that a list of nodes is being modified (kListModifiedNodesMessage). A handler that modifies
// further nodes on its own says so by calling notify for each.
#pragma once
#include "vorel/export.h"

class VoDagNode;

class VOREL_API VoNotifyDagNode {
 public:
    virtual ~VoNotifyDagNode();
    /// 0 when the node was taken in, 1 when it wasn't, 3 for a null or invalid wrapper.
    virtual int notify(const VoDagNode* node) const;
};
