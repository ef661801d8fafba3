// A handle brings a chain of joints along: when its node moves, the joints from the root down turn so that the end gets there.
//
//     VoIKHandle arm;
//     arm.createSingle(shoulder, hand);
//     std::unique_ptr<VoIKHandleNode> grip(arm.handleNode());
//     grip->setWorldTranslation(40, 20, 110);
//
// A chain bends from the rest pose of its joints (VoJoint::setRestPose): one that rests straight stays so, and only points at the
// node. When the chain is moved otherwise, the node follows it, unless it is animated or constrained itself. Handles take no channels;
// their nodes do. All changes can be undone.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"

enum VoIKHandleSolverType : int {
    kSolverSingleChain = 0,  ///< the chain for itself
    kSolverMultiChain = 1,   ///< together with those that share joints with it
    kSolverSpline = 2,       ///< along a curve
};
enum VoIKHandleGoalType : int { kGoalPosition = 0, kGoalOrientation = 1, kGoalPositionAndOrientation = 2 };
/// The axis of the node that a single chain is twisted about.
enum VoIKHandleRotationOrder : int {
    kRotationOrderInvalid = 0,
    kRotationOrderX = 1,
    kRotationOrderY = 2,
    kRotationOrderZ = 3,
};
/// What places on a curve are hundredths of.
enum VoIKHandlePositionType : int { kPositionInvalid = 0, kPositionParametric = 1, kPositionArcLength = 2 };
/// How the twist grows from joint to joint.
enum VoIKHandleTwistType : int {
    kTwistInvalid = 0,
    kTwistLinear = 1,
    kTwistSteepStart = 2,
    kTwistSteepEnd = 3,
    kTwistLevelEnds = 4,
};

struct IK_handle;

class VOREL_API VoIKHandle : public VoObject, public VoAnimatable {
 public:
    /// Stands for nothing yet.
    VoIKHandle();
    ~VoIKHandle() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // kFailure for a chain that can't have such a handle: joints obey one handle, unless several are solved together.

    VoStatusCode createSingle(VoJoint* root, VoJoint* end);
    VoStatusCode createMulti(VoJoint* root, VoJoint* end, VoIKHandleGoalType goal);
    VoStatusCode createSpline(VoJoint* root, VoJoint* end, VoCurveNode* curve);
    /// Also a second handle, of the root alone, that shifts the chain along the curve. It is null on the way in, and a new
    /// wrapper afterwards.
    VoStatusCode createSpline(VoJoint* root, VoJoint* end, VoCurveNode* curve, VoIKHandle*& rootHandle);
    /// Deletes the node, too. kFailure for a handle that is gone.
    VoStatusCode deleteObject() override;

    // New wrappers, for the caller to delete

    VoIKHandleNode* handleNode() const;
    VoJoint* root() const;
    VoJoint* endEffector() const;
    VoDagNode* rootNode() const;
    VoDagNode* endEffectorNode() const;
    VoCurveNode* curveNode() const;  ///< of a spline handle

    VoIKHandleSolverType solverType() const;
    bool on() const;
    VoStatusCode setOn(bool on);

    // ---- Chains that are solved together

    VoIKHandleGoalType goalType() const;
    /// One goal always stays: from kGoalPosition, kGoalOrientation leads to both, and a second call to the orientation alone.
    VoStatusCode setGoalType(VoIKHandleGoalType goal);
    double weight() const;  ///< -1 for other handles
    /// kFailure for other handles.
    VoStatusCode setWeight(double weight);

    // ---- Chains for themselves: the node's angles tell the plane that they bend in. Setting the order or the world answers kFailure for
    // other handles, and for one that is gone.

    VoIKHandleRotationOrder rotationOrder() const;
    /// The node gets other angles, which tell the same plane.
    VoStatusCode setRotationOrder(VoIKHandleRotationOrder order);
    /// Degrees. The angles that stand for the plane in which the chain rests.
    VoStatusCode restRotation(double rotation[3]) const;
    VoStatusCode setRestRotation(const double rotation[3]);
    /// Gives them to the node.
    VoStatusCode assumeRestRotation();
    /// The angles count in the world, and not where the root turns.
    bool worldOrientation() const;
    VoStatusCode setWorldOrientation(bool on);

    // ---- Chains on curves. The x rotation of the node is the twist; of the root's handle, the x translation is the place on the
    // curve, 0 to 100, and the x rotation the roll. Setting a type answers kFailure for other handles, and for one that is gone.

    VoIKHandlePositionType positionType() const;
    VoStatusCode setPositionType(VoIKHandlePositionType type);
    VoIKHandleTwistType twistType() const;
    VoStatusCode setTwistType(VoIKHandleTwistType type);
    VoIKHandlePositionType splineChainPosition(double* value) const;
    VoIKHandleTwistType splineChainTwist(double* value) const;
    double splineChainRoll() const;
    /// It is the root's handle.
    bool oneJointHandle() const;
    /// It has one.
    bool touchRootHandle() const;

 private:
    VoStatusCode bind(IK_handle* handle);
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
