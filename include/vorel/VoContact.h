// The place where a command touches what it is built on: a curve in space, a line of constant u or v on a surface, a curve that
// lies on one, or a trim edge.
//
//     VoCommandRef* input = command.userCommand()->firstConstructorRef();
//     VoContact* contact = input->contact();
//     VoCurve* curve = contact->curve();  // a copy
//
// Operations answer kInvalidWrapper, null or 0 when the command doesn't name the place any more. Wrappers that they answer are
// new ones, for the caller to delete.
#pragma once
#include "vorel/VoObject.h"

enum VoContactType : int {
    kContactInvalid = 0,
    kContactUIso = 1,  ///< u stays the same along it
    kContactVIso = 2,
    kContactCurveOnSurface = 3,
    kContactTrimEdge = 4,
    kContactFreeCurve = 5
};

class VOREL_API VoContact : public VoObject {
 public:
    /// Stands for nothing yet.
    VoContact();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// An empty contact, for which this wrapper stands from then on.
    VoStatusCode create();
    /// Of one that `create` has made. kFailure for a command's.
    VoStatusCode deleteObject() override;

    /// Fits its curves anew to the node that it lies on, in the world or in the node's own space. kFailure when it doesn't lie
    /// there, or has no curve.
    VoStatusCode calculate(VoDagNode* node, double tolerance, bool inWorld);
    /// The same place on the same node.
    bool areEqual(VoDagNode* node, VoContact* other, VoDagNode* otherNode) const;

    VoContactType contactType() const;
    /// Copies of its curve, in space and in the surface's parameters.
    VoCurve* curve() const;
    VoCurve* curveUV() const;
    VoCurveOnSurface* curveOnSurface() const;
    VoTrimCurve* trimCurve() const;

    /// The constant u or v; where a curve on surface was picked.
    double paramValue() const;
    double curveOnSurfaceParam() const;
    /// The part of the line, in its other parameter.
    double nonisoparamMin() const;
    double nonisoparamMax() const;
    /// Of the node's curves, from 1.
    int freeCurveIndex() const;

    // ---- Contacts stand alone, so the answers are always the same: one, kFailure and null.

    int numberContacts() const;
    VoStatusCode appendContact(VoContact* contact);
    VoContact* nextContact() const;
    VoContact* prevContact() const;
    VoStatusCode nextContactD();
    VoStatusCode prevContactD();
};
