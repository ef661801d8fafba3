// A point on a curve on a surface, by the curve's parameter. It tells what curve and surface are like at that place, in the world,
// and stays there when they are moved or bent. Where the curve gets too short for it, it is at the end until that is undone. While the
// curve lies on no surface the point is gone: wrappers for it end, and it can be asked for anew once the curve lies on one again.
//
// Queries answer kInvalidWrapper when the point is gone, and kFailure where there is no answer.
#pragma once
#include "vorel/VoPoint.h"

class VoCurveOnSurface;

class VOREL_API VoCurveOnSurfacePoint : public VoPoint {
 public:
    /// Stands for nothing yet.
    VoCurveOnSurfacePoint();
    ~VoCurveOnSurfacePoint() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A parameter outside the curve's range becomes the nearest one inside. kAlreadyCreated for a wrapper that stands for a
    /// point, kFailure for a curve that lies on no surface.
    VoStatusCode create(const VoCurveOnSurface* curve, double t);
    VoCurveOnSurface* attachedTo() const;

    VoStatusCode parameter(double& t) const;
    /// Any number; but beyond its ends a curve goes on as nobody drew it.
    VoStatusCode setParameter(double t);

    VoStatusCode worldPosition(double& x, double& y, double& z) const override;
    // Directions are 1 long, and at right angles to each other.
    VoStatusCode tangent(double& x, double& y, double& z) const;
    /// The surface's.
    VoStatusCode normal1(double& x, double& y, double& z) const;
    VoStatusCode normal2(double& x, double& y, double& z) const;

    /// From the curve's start, and no further than to its end.
    VoStatusCode arcLength(double& length) const;
};
