// A light from far away, with parallel rays. What the others have that shine to one side.
#pragma once
#include "vorel/VoNonAmbientLight.h"

class VOREL_API VoDirectionLight : public VoNonAmbientLight {
 public:
    /// Stands for nothing yet.
    VoDirectionLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// In the world. Only where the vector points to counts when it is set: the light is turned there, and for (0, 0, 0) along z. Spot
    /// lights answer the way to the point that they look at, and setting it moves that point. kInvalidArgument for what is no number.
    virtual VoStatusCode direction(double& x, double& y, double& z) const;
    virtual VoStatusCode setDirection(double x, double y, double z);
};
