// A plane without borders that rests on construction points and follows them. When one of them is deleted, the plane stays.
#pragma once
#include "vorel/VoConstructionEntity.h"

class VoCanvas;
class VoPoint;

class VOREL_API VoConstructionPlane : public VoConstructionEntity {
 public:
    /// Stands for nothing yet.
    VoConstructionPlane();
    ~VoConstructionPlane() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // kAlreadyCreated for a wrapper that stands for a plane, kInvalidArgument for points in one place, or all in a line.

    /// The x axis leads from the first point to the second, and the third lies on the side of y.
    VoStatusCode create(const VoPoint* a, const VoPoint* b, const VoPoint* c);
    /// The x axis leads from one point to the other. The normal is as near to the direction as it can be; kInvalidArgument for a
    /// direction along the x axis. The direction turns with the node that the first point lies on.
    VoStatusCode create(const VoPoint* a, const VoPoint* b, const double* direction);
    /// The same at two places, with points that nobody sees.
    VoStatusCode create(const double* a, const double* b, const double* direction);

    // The points that it rests on. Null where there is none.
    VoPoint* first() const;
    VoPoint* second() const;
    VoPoint* third() const;
    /// The picture that lies on it. Null where there is none.
    VoCanvas* canvas() const;

    // All of it is in the world.

    /// 1 long, and at right angles to each other.
    VoStatusCode axes(double* x, double* y, double* z) const;
    VoStatusCode origin(double& x, double& y, double& z) const;
    /// Where three points have been mirrored with what they lie on, it is mirrored with them, and shows against the z axis.
    VoStatusCode normal(double& x, double& y, double& z) const;
    /// Its points are those with ax + by + cz + d = 0.
    VoStatusCode equation(double& a, double& b, double& c, double& d) const;
    /// Carries the origin to the plane's and the axes to its own.
    VoStatusCode transformationMatrix(double matrix[4][4]) const;
    // What a node would need to stand there; the angles in degrees, about x, then y, then z.
    VoStatusCode translate(double& x, double& y, double& z) const;
    VoStatusCode rotate(double& x, double& y, double& z) const;

    /// Moves its first point, which has to be one in space.
    VoStatusCode setOrigin(double x, double y, double z);
    /// Half of what is drawn of it, along x and y.
    VoStatusCode scale(double& u, double& v) const;
    VoStatusCode setScale(double u, double v);
};
