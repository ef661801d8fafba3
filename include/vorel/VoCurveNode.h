// A node of the scene that shows a curve.
#pragma once
#include "vorel/VoDagNode.h"

/// What VoCurveNode::join answers.
enum VoCurveNodeJoinErrors : int {
    kJoinSuccess = 0,
    kJoinFailure = 1,
    kJoinClusterError = 2,  ///< a cluster holds on to the curve
    kJoinEndError = 3,      ///< an end can't be joined
    kJoinNoAttributes = 4,  ///< nothing can be found out about a curve
    kJoinNoGeometry = 5,
    kJoinSameNode = 6,
    kJoinClosedCurve = 7,  ///< a closed curve has no end to join
};

class VOREL_API VoCurveNode : public VoDagNode {
 public:
    /// Stands for nothing yet.
    VoCurveNode();
    ~VoCurveNode() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Puts a curve into the scene, on a new node at the top level, which owns it from then on. kInvalidArgument for a
    /// curve that there isn't, kAlreadyCreated for one that has a node, kFailure without a scene.
    VoStatusCode create(VoCurve* curve);

    /// A new wrapper of the curve, for the caller to delete. Null when the node is gone.
    VoCurve* curve() const;
    /// The same, and the node's own transform is put behind `tm`: walks up the graph collect the way to the world so.
    VoCurve* curve(VoTM& tm) const;

    /// Appends the other node's curve to this one, whose end has to lie where the other one starts (within 1e-4). The other
    /// node stays as it is.
    VoCurveNodeJoinErrors join(VoCurveNode* other);
};
