// A constraint lets one node, the source, follow another one, the destination: to its place (VoPointConstraint), in its
// directions (VoOrientationConstraint), or by pointing at it (VoAimConstraint). Several on one node share it by their weights.
//
//     VoPointConstraint hold;
//     hold.create(cup, hand);
//
// Nodes follow in each update, whoever moves the destination. A place on a curve or surface can be the destination, too: `uv` are
// its parameters, and others when the shape gets such, for the place stays where it is. A joint follows its IK handle, and so a
// constraint on the joint goes to the handle's node. Constraints take no channels. All changes can be undone.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"

class VOREL_API VoConstraint : public VoObject, public VoAnimatable {
 public:
    ~VoConstraint() override;
    VoObjectType type() const override;
    VoStatusCode deleteObject() override;

    bool on() const;  ///< new ones are
    VoStatusCode setOn(bool on);
    double weight() const;  ///< at first 2; -1 for an invalid wrapper
    /// What is below 0 counts as 0.
    VoStatusCode setWeight(double weight);

    /// The destination is a place on a curve or surface.
    bool isUVConstraint() const;
    /// kFailure for other constraints.
    VoStatusCode uv(double uv[2]) const;
    VoStatusCode setUV(double uv[2]);

    // New wrappers, for the caller to delete.

    VoDagNode* sourceNode() const;
    VoDagNode* destinationNode() const;  ///< null when the node is gone
    /// The next one on the same source, from the newest to the eldest. Null at the end.
    VoConstraint* next() const;

 protected:
    VoConstraint();
    /// kFailure for sources that history makes.
    VoStatusCode makeAConstraint(VoDagNode* source, VoDagNode* destination, int kind, int aim, int up);
    VoStatusCode makeAConstraint(VoDagNode* source, VoDagNode* destination, int kind, int aim, int up,
                                 double* uv);

 private:
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
