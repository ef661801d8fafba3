// A line that shines.
#pragma once
#include "vorel/VoDirectionLight.h"

class VOREL_API VoLinearLight : public VoDirectionLight {
 public:
    /// Stands for nothing yet.
    VoLinearLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// From the light to the other end, in the light's own space. kInvalidArgument for one without a length.
    VoStatusCode axis(double& x, double& y, double& z) const;
    VoStatusCode setAxis(double x, double y, double z);
    /// The other end, in the world.
    VoStatusCode endpoint(double& x, double& y, double& z) const;
};
