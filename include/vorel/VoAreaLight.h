// A rectangle that shines.
#pragma once
#include "vorel/VoDirectionLight.h"

class VOREL_API VoAreaLight : public VoDirectionLight {
 public:
    /// Stands for nothing yet.
    VoAreaLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // Its sides, in the light's own space. kInvalidArgument for one without a length.
    VoStatusCode longAxis(double& x, double& y, double& z) const;
    VoStatusCode setLongAxis(double x, double y, double z);
    VoStatusCode shortAxis(double& x, double& y, double& z) const;
    VoStatusCode setShortAxis(double x, double y, double z);
    /// The ends of the short and of the long side, in the world. Both begin at the light.
    VoStatusCode cornerPoints(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const;
};
