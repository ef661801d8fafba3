// A face: a flat region that a closed curve bounds. Faces of one node are drawn together.
//
// A face is a curve, and all that can be asked of curves can be asked of it (VoCurve.h). It belongs to no node until
// VoFaceNode::create or VoFaceNode::addFace puts it on one.
#pragma once
#include "vorel/VoCurve.h"

class VOREL_API VoFace : public VoCurve {
 public:
    /// Stands for nothing yet.
    VoFace();
    ~VoFace() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// As VoFaceNode::removeFace for a face on a node. One that belongs to no node is gone.
    VoStatusCode deleteObject() override;

    /// As those of VoCurve. kInvalidArgument for open curves.
    VoStatusCode create(int degree, curveFormType form, int numKnots, const double knots[], int numCVs,
                        const double CVs[][4], const int multiplicities[] = nullptr);

    /// Null for a face without a node.
    VoFaceNode* faceNode() const;
    /// The others of the node. Null where there is none.
    VoFace* nextFace() const;
    VoFace* prevFace() const;
    /// Let this wrapper stand for that face instead. kFailure, and no change, where there is none.
    VoStatusCode nextFaceD();
    VoStatusCode prevFaceD();

    /// Within the tolerance, which has to be above 0. kFailure for a curve that leaves its plane.
    VoStatusCode area(double& area, bool worldSpace, double tolerance) const;
    /// Of length 1. Seen from where it points to, the control vertices go round clockwise.
    VoStatusCode normal(double normal[3]) const;
};
