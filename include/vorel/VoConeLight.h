// A volume light in the shape of a cone.
#pragma once
#include "vorel/VoVolumeLight.h"

class VOREL_API VoConeLight : public VoVolumeLight {
 public:
    /// Stands for nothing yet.
    VoConeLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// How much of the way around the axis is there, in degrees from 0 to 360.
    double arc() const;
    VoStatusCode setArc(double degrees);
    /// At the cone's tip: 0 for a sharp one.
    double coneEndRadius() const;
    VoStatusCode setConeEndRadius(double radius);
};
