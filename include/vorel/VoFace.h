// A face: a flat region that a closed curve bounds. Faces of one node are drawn together.
//
// A face is a curve, and all that can be asked of curves can be asked of it (VoCurve.h). It belongs to no node until
// VoFaceNode::create or VoFaceNode::addFace puts it on one.
#pragma once
#include "vorel/VoCurve.h"

struct VoRenderInfo;

class VOREL_API VoFace : public VoCurve {
 public:
    /// Stands for nothing yet.
    VoFace();
    ~VoFace() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// As VoFaceNode::removeFace for a face on a node. One that belongs to no node is gone. kFailure for the last one
    /// on its node.
    VoStatusCode deleteObject() override;

    /// As those of VoCurve. kInvalidArgument for open curves.
    VoStatusCode create(int degree, curveFormType form, int numKnots, const double knots[], int numCVs,
                        const double CVs[][4], const int multiplicities[] = nullptr);
    VoStatusCode create(int degree, curveFormType form, const double knots[], int numCVs,
                        const double CVs[][4]);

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
    /// Of length 1. Seen from where it points to, the control vertices go round counter-clockwise.
    VoStatusCode normal(double normal[3]) const;

    // ---- Its looks, which it shares with the others of its node. Layers are walked from the top down; null when there is none.

    VoShader* firstShader() const;
    /// The first one for null.
    VoShader* nextShader(const VoShader* shader) const;
    /// Lets the wrapper stand for the next one. kFailure at the end.
    VoStatusCode nextShaderD(VoShader* shader) const;
    /// Through which its shaders came.
    VoLayeredShader* getLayeredShader() const;
    VoSwitchShader* getSwitchShader() const;
    /// Of the node's first face; kFailure for others. Setting answers kInvalidArgument, and changes nothing, for numbers out of their
    /// ranges, and can't be undone.
    VoStatusCode renderInfo(VoRenderInfo& info) const;
    VoStatusCode setRenderInfo(const VoRenderInfo& info);
};
