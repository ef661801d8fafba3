// A point on a surface, by its parameters there. It tells what the surface is like at that place, in the world, and stays there
// when the surface is moved or bent. On a new surface in place of the old one it goes to the nearest place.
//
// Queries answer kInvalidWrapper when the point is gone, and kFailure where the surface has no answer.
#pragma once
#include "vorel/VoPoint.h"

class VOREL_API VoSurfacePoint : public VoPoint {
 public:
    /// Stands for nothing yet.
    VoSurfacePoint();
    ~VoSurfacePoint() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Parameters outside the surface's range become the nearest ones inside. kAlreadyCreated for a wrapper that stands for a
    /// point, kFailure for a surface without a node.
    VoStatusCode create(const VoSurface* surface, double u, double v);
    /// The node with the surface.
    VoSurfaceNode* attachedTo() const;

    VoStatusCode parameter(double& u, double& v) const;
    /// Any numbers; but beyond its sides a surface goes on as nobody drew it.
    VoStatusCode setParameter(double u, double v);

    VoStatusCode worldPosition(double& x, double& y, double& z) const override;
    // Directions are 1 long.
    VoStatusCode uTangent(double& x, double& y, double& z) const;
    VoStatusCode vTangent(double& x, double& y, double& z) const;
    VoStatusCode normal(double& x, double& y, double& z) const;

    // One over the curvature, in the unit that the user has chosen. Radii are negative where the surface bends away from its
    // normal, and DBL_MAX where it is flat.

    VoStatusCode meanRadius(double& radius) const;
    VoStatusCode gaussianRadius(double& radius) const;
    /// Minimum and maximum are those of the curvature: the first is the larger radius (DBL_MAX on a cylinder), the second the smaller
    /// one (the cylinder's).
    VoStatusCode principalMinimumRadius(double& radius) const;
    VoStatusCode principalMaximumRadius(double& radius) const;

    /// Of the whole line of constant u, or v, through the point.
    VoStatusCode uArcLength(double& length) const;
    VoStatusCode vArcLength(double& length) const;
};
