// A cone of light.
#pragma once
#include "vorel/VoDirectionLight.h"

class VOREL_API VoSpotLight : public VoDirectionLight {
 public:
    /// Stands for nothing yet.
    VoSpotLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode direction(double& x, double& y, double& z) const override;
    VoStatusCode setDirection(double x, double y, double z) override;

    /// The angle of the cone in degrees, from 0 on. -1 when the light is gone.
    double spreadAngle() const;
    VoStatusCode setSpreadAngle(double angle);
    /// How much darker it gets from the middle to the rim.
    double dropOff() const;
    VoStatusCode setDropOff(double dropOff);
    /// The angle in which the rim fades: inside the cone when it is negative.
    double penumbra() const;
    VoStatusCode setPenumbra(double angle);

    // ---- Shadow maps: how many pixels wide they are, and what keeps objects from throwing shadows on themselves

    int shadowSize() const;  ///< -1 when the light is gone
    VoStatusCode setShadowSize(int pixels);
    /// Never more than the maximum.
    double minBias() const;
    VoStatusCode setMinBias(double bias);
    double maxBias() const;
    VoStatusCode setMaxBias(double bias);
    int multFactor() const;
    VoStatusCode setMultFactor(int factor);
    int offset() const;
    VoStatusCode setOffset(int offset);
};
