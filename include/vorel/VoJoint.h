// A joint: a node that a skeleton bends at (VoDagNode::addJoint), with what it may do. All changes can be undone.
//
// Angles are in degrees. A joint that begins the chain of a single-chain IK handle turns freely about all three axes, and only the
// joints of other chains can shift.
#pragma once
#include "vorel/VoObject.h"

// How a character's skin bends and bulges at a joint. The library keeps the numbers for the tools that deform characters.
enum VoJointInterpolationType : int {};
enum VoBulgeSections : int {};
enum VoDagNodeFields : int {};  ///< as VoAnimatable counts them
enum VoBulgeRelateTo : int {};

class VoIterator;

class VOREL_API VoJoint : public VoObject {
 public:
    ~VoJoint() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete.
    VoDagNode* dagNode() const;

    // ---- How far it goes, by axis. The stiffness, 0 to 100, counts among the chains that are solved together.

    VoStatusCode rotation(double min[3], double max[3], int stiffness[3]) const;
    VoStatusCode translation(double min[3], double max[3], int stiffness[3]) const;
    // The rest pose stays between the limits: they give way.
    /// kFailure for less than a full turn at the root of a single chain.
    VoStatusCode setRotation(const double min[3], const double max[3], const int stiffness[3]);
    VoStatusCode setTranslation(const double min[3], const double max[3], const int stiffness[3]);

    /// Which axes move. Fills both, but answers kFailure for the root of a single chain that can't turn freely.
    VoStatusCode useTransforms(bool translate[3], bool rotate[3]) const;
    VoStatusCode setUseTransforms(const bool translate[3], const bool rotate[3]);
    /// Which of them are limited.
    VoStatusCode useLimits(bool translate[3], bool rotate[3]) const;
    /// kFailure for free rotations at the root of a single chain.
    VoStatusCode setUseLimits(const bool translate[3], const bool rotate[3]);

    /// From where handles bend the chain: all 0 until it is set, however the joint stands.
    VoStatusCode restPose(double rotation[3], double translation[3]) const;
    VoStatusCode setRestPose(const double rotation[3], const double translation[3]);
    VoStatusCode assumeRestPose();

    // ---- IK handles. New wrappers, for the caller to delete; null at the end.

    VoIKHandle* firstRootHandle() const;
    VoIKHandle* nextRootHandle(const VoIKHandle* handle) const;
    /// Lets the wrapper stand for the next one.
    VoStatusCode nextRootHandleD(VoIKHandle* handle) const;
    VoIKHandle* endEffectorHandle() const;
    /// Those that begin or end here. `result` is the iterator's last answer.
    VoStatusCode applyIteratorToRootHandles(VoIterator* iterator, int& result) const;

    // ---- Characters. The rest needs a character joint: else kFailure.

    bool charJoint() const;
    VoStatusCode setCharJoint(bool on);
    VoStatusCode charJointLimits(double& a, double& b, VoJointInterpolationType& interpolation) const;
    /// Both from 0 to 1.
    VoStatusCode setCharJointLimits(double a, double b, VoJointInterpolationType interpolation);
    bool useBulge() const;
    VoStatusCode setUseBulge(bool on);
    /// Any of them may be null. `name` has room for the whole name.
    VoStatusCode bulgeAttributes(int* count, int* mode, double* amount, VoBulgeSections* sections,
                                 int* around, int* along, VoDagNodeFields* field, VoBulgeRelateTo* relateTo,
                                 char* name, double* angle) const;
    /// `count` is 0 or more, `mode` 0 to 2, `around` and `along` 1 or more.
    VoStatusCode setBulgeAttributes(int count, int mode, double amount, VoBulgeSections sections, int around,
                                    int along, VoDagNodeFields field, VoBulgeRelateTo relateTo,
                                    const char* name, double angle);

 protected:
    VoJoint();
    friend class VoFriend;
};
