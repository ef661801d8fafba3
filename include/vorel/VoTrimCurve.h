// A trim curve: one edge of a trim region's boundary, as a NURBS in the parameters of the surface. The region lies to its
// left.
//
// Operations answer kInvalidWrapper, null, -1 or false when the curve is gone. Wrappers that they answer are new ones, for the
// caller to delete. Knots are as in VoCurve.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"

struct Spline_surface;
class VoTM;

class VOREL_API VoTrimCurve : public VoObject {
 public:
    ~VoTrimCurve() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoTrimBoundary* parentBoundary() const;
    VoTrimRegion* parentRegion() const;
    /// The node of the surface or shell.
    VoDagNode* parentDagNode() const;

    // ---- The others

    /// The same edge as the neighbouring region of a shell has it. Null where there is none.
    VoTrimCurve* getTwinCurve() const;
    /// Null when the boundary's first curve is reached, here and below.
    VoTrimCurve* nextCurve() const;
    VoTrimCurve* prevCurve() const;
    /// Let this wrapper stand for that curve instead. kFailure, and no change, where there is none.
    VoStatusCode nextCurveD();
    VoStatusCode prevCurveD();

    // ---- In the surface's parameters

    int degree() const;
    int numberOfSpans() const;
    int numberOfCVs() const;
    int numberOfKnots() const;
    int realNumberOfKnots() const;
    /// kOpen when the curve is gone.
    curveFormType form() const;
    /// u, v and the weight w; u and v are already multiplied by w. Either array may be null.
    VoStatusCode CVsUVPosition(double knots[], double CVs[][3]) const;
    VoStatusCode realKnotVector(double knots[]) const;
    /// u and v, and their first and second derivatives. kInvalidArgument when all three are null.
    VoStatusCode eval(double t, double* P, double* dP, double* ddP) const;
    /// kFailure for a curve that isn't periodic.
    VoStatusCode periodicToNonPeriodic();

    // ---- In space

    /// The edge's own curve in space runs against this one.
    bool isReversed() const;
    // New curves on new nodes of the scene, within the tolerance. Null when there is none.
    /// In the node's own space.
    VoCurve* unaffected3DCopy(double tolerance) const;
    /// The same in the direction of the edge's own curve in space.
    VoCurve* unaffected3DCopyNoReverse(double tolerance) const;
    /// Seen through a matrix.
    VoCurve* affected3DCopy(const VoTM& tm, double tolerance) const;
    VoCurve* worldSpace3DCopy(double tolerance) const;

 protected:
    friend class VoFriend;
    explicit VoTrimCurve(Spline_surface* surface);

 private:
    Spline_surface* m_parent;
};
