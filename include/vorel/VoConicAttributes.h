// A conic: a x² + b xy + c y² + d x + e y + f = 0 in a plane, and the part of it between two points.
#pragma once
#include "vorel/VoAttributes.h"

class VoTM;

enum VoConicType : int {
    kConicUnknown = 0,
    kConicEllipse = 1,
    kConicHyperbola = 2,
    kConicParabola = 3,
    kConicCircle = 4,
    kConicLine = 5,
};

class VOREL_API VoConicAttributes : public VoAttributes {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoConicType form() const;
    VoStatusCode coefficients(double& a, double& b, double& c, double& d, double& e, double& f) const;
    /// The height of the conic's plane, along the z axis of the space that `transform` leads from.
    double zDisplacement() const;
    VoStatusCode startPoint(double& x, double& y) const;
    VoStatusCode endPoint(double& x, double& y) const;
    VoStatusCode centerPoint(double& x, double& y) const;
    /// From the plane of the equation to the space of the node. kInvalidArgument for null.
    VoStatusCode transform(double matrix[4][4]) const;
    VoStatusCode transform(VoTM& matrix) const;

 protected:
    friend class VoFriend;
    using VoAttributes::VoAttributes;
};
