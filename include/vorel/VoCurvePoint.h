// A point on a curve, by its parameter there. It tells what the curve is like at that place, in the world, and stays there when
// the curve is moved, bent or turned round. Where the curve gets too short for it, it is at the end until that is undone.
//
// Queries answer kInvalidWrapper when the point is gone, and kFailure where the curve has no answer.
#pragma once
#include "vorel/VoPoint.h"

class VoCurve;
class VoCurveNode;

class VOREL_API VoCurvePoint : public VoPoint {
 public:
    /// Stands for nothing yet.
    VoCurvePoint();
    ~VoCurvePoint() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A parameter outside the curve's range becomes the nearest one inside. kAlreadyCreated for a wrapper that stands for a
    /// point, kFailure for a curve without a node.
    VoStatusCode create(const VoCurve* curve, double t);
    /// The node with the curve.
    VoCurveNode* attachedTo() const;

    VoStatusCode parameter(double& t) const;
    /// Any number; but beyond its ends a curve goes on as nobody drew it.
    VoStatusCode setParameter(double t);

    VoStatusCode worldPosition(double& x, double& y, double& z) const override;
    // Directions are 1 long, and at right angles to each other.
    VoStatusCode tangent(double& x, double& y, double& z) const;
    /// Away from the centre of curvature.
    VoStatusCode normal1(double& x, double& y, double& z) const;
    VoStatusCode normal2(double& x, double& y, double& z) const;

    /// Of curvature; 1e15 where the curve is straight.
    VoStatusCode radius(double& radius) const;
    /// From the curve's start, and no further than to its end.
    VoStatusCode arcLength(double& length) const;
};
