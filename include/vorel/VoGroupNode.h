// A group: a node that holds other nodes. A new one is made with create(), at the top level of the scene.
#pragma once
#include "vorel/VoDagNode.h"

class VoIterator;

class VOREL_API VoGroupNode : public VoDagNode {
 public:
    /// Makes a new, empty group; this wrapper stands for it from then on, whatever it stood for before. kFailure when
    /// there is no scene.
    VoStatusCode create();

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // ---- What lies in the group

    /// The first node; VoDagNode::nextNode answers the others. Null for an empty group.
    VoDagNode* childNode() const;
    /// The same for walks that collect the way to the world: the group's own transform is put in front of the matrix.
    VoDagNode* childNode(VoTM& matrix) const;
    /// Moves a node, with its instances, to the end of the group. The node and all below it go to the group's layer, unless that is
    /// the default layer: set another afterwards. kFailure where it can't go: into itself or, if it can't be instanced, below an instance.
    VoStatusCode addChildNode(VoDagNode* child);
    /// Calls the iterator for the nodes directly in the group. `result` is what it answered last.
    VoStatusCode applyIteratorToChildren(VoIterator* iterator, int& result) const;

    // ---- Instances: groups that share what lies in them. They form a chain.

    bool isInstanceNode() const;
    VoGroupNode* nextInstance() const;
    VoGroupNode* prevInstance() const;
    /// Let this wrapper stand for the neighbour instead. kFailure at the end of the chain.
    VoStatusCode nextInstanceD();
    VoStatusCode prevInstanceD();
};
