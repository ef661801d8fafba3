// A volume light in the shape of a sphere.
#pragma once
#include "vorel/VoVolumeLight.h"

class VOREL_API VoSphereLight : public VoVolumeLight {
 public:
    /// Stands for nothing yet.
    VoSphereLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// How much of the way around the axis is there, in degrees from 0 to 360.
    double arc() const;
    VoStatusCode setArc(double degrees);
};
