// A point of a blend curve: see VoBlendCurve.h. It is free, or lies on a curve, a curve on surface, a surface or another blend
// curve, follows that, and says how smoothly the curve goes on from there.
#pragma once
#include "vorel/VoObject.h"

class VoBlendCurve;
class VoCurve;
class VoCurveOnSurface;
class VoSurface;

class VOREL_API VoBlendPoint : public VoObject {
 public:
    ~VoBlendPoint() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Nothing is left of a curve that would have a single point.
    VoStatusCode deleteObject() override;

    VoBlendCurve* blendCurve() const;
    /// Where it lies on its own curve.
    VoStatusCode param(double& t) const;

    VoStatusCode point(double& x, double& y, double& z) const;
    /// The nearest place on what it lies on.
    VoStatusCode setPoint(double x, double y, double z);

    // ---- The curve's direction there

    enum VoInterpolationDirectionType : int {
        kLocation = 0,  ///< as the curve likes
        kWorld = 1,     ///< the point's own
        kGeometry = 2,  ///< one that turns with what it lies on
    };
    VoStatusCode interpolationDirectionType(VoInterpolationDirectionType& type) const;
    /// The curve keeps its direction, or takes what the geometry suggests. kInvalidArgument for a free point's geometry.
    VoStatusCode setInterpolationDirectionType(VoInterpolationDirectionType type);

    /// 1 long. kFailure for a free direction while the curve has no shape.
    VoStatusCode tangent(double& x, double& y, double& z) const;
    /// kInvalidArgument for kLocation.
    VoStatusCode setTangent(double x, double y, double z);

    enum VoDirectionType : int {
        kRay = 0,       ///< the curve runs along it
        kParallel = 1,  ///< or against it, whichever is calmer
    };
    // kInvalidArgument for kLocation
    VoStatusCode directionType(VoDirectionType& type) const;
    VoStatusCode setDirectionType(VoDirectionType type);

    // ---- How it goes on from what the point lies on. At a corner of a curve, that is the way in which the curve leaves it.

    enum VoConstraintContinuityType : int { kPosition = 0, kTangent = 1, kCurvature = 2, kThirdOrder = 3 };
    // kInvalidArgument for kWorld
    VoStatusCode constraintContinuityType(VoConstraintContinuityType& continuity) const;
    VoStatusCode setConstraintContinuityType(VoConstraintContinuityType continuity);

    enum VoCurvatureType : int {
        kShape = 0,       ///< the surface's shape
        kParameters = 1,  ///< the straight way through its parameters
    };
    // Only for kGeometry on a surface, from kCurvature on; else kInvalidArgument
    VoStatusCode curvatureType(VoCurvatureType& type) const;
    VoStatusCode setCurvatureType(VoCurvatureType type);

    // ---- What it lies on. Parameters outside the range are a kInvalidArgument.

    VoStatusCode attachConstraint(VoCurve* curve, double t);
    VoStatusCode attachConstraint(VoCurveOnSurface* curve, double t);
    VoStatusCode attachConstraint(VoSurface* surface, double u, double v);
    /// The node of the curve or the surface, or the curve on surface, and the parameters there; curves only have the first.
    VoStatusCode attachedTo(VoObject*& object, double& p1, double& p2) const;
    /// It stays where it is. kFailure for a free point.
    VoStatusCode disassociateConstraint();

    /// It lies on another blend curve, and so follows it.
    bool isSlave() const;
    /// The other curve's free point in the same place follows this one instead. kFailure when there is none.
    VoStatusCode makeMaster();

    // Along the curve. The D forms let the wrapper stand for the neighbour.
    VoBlendPoint* next() const;
    VoBlendPoint* prev() const;
    VoStatusCode nextD();
    VoStatusCode prevD();

 protected:
    VoBlendPoint();
    friend class VoFriend;
};
