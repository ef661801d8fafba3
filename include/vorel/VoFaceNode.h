// A node of the scene that shows one or more faces, which share its look.
#pragma once
#include "vorel/VoCurveNode.h"

class VOREL_API VoFaceNode : public VoCurveNode {
 public:
    /// Stands for nothing yet.
    VoFaceNode();
    ~VoFaceNode() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Puts a face into the scene, on a new node at the top level, which owns it from then on. kInvalidArgument for a face that
    /// there isn't, kAlreadyCreated for one that has a node, kFailure without a scene.
    VoStatusCode create(VoFace* face);
    /// Puts a face behind the others. The same answers.
    VoStatusCode addFace(VoFace* face);
    /// Takes the first face off the node; kFailure for others, and for the only one, with the same error. The wrapper stands
    /// for a face without a node then, others of it for nothing.
    VoStatusCode removeFace(VoFace* face);

    /// New wrappers, for the caller to delete. Null when the node is gone.
    VoFace* firstFace() const;
    /// The same, and the node's own transform is put in front of `tm`.
    VoFace* firstFace(VoTM& tm) const;

    /// Of the plane in which all faces lie. kFailure when there is none.
    VoStatusCode normal(double& x, double& y, double& z) const;
    /// The faces as a new trimmed surface that belongs to no node, where they are in the world or in the node's own space. The one around
    /// the largest area is the outline, the others are holes. Null for faces in different planes, and for bent ones.
    VoSurface* convertToTrimmedSurface(bool worldSpace) const;
};
