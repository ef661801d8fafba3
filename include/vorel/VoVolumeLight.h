// A body of light with a shape. Numbers are -1 when the light is gone.
//
// All shapes are the same kind of light, and kLightVolumeShape (VoLight::setParameter) changes one into another. Each new one is a
// sphere, whichever class makes it.
#pragma once
#include "vorel/VoLight.h"

class VOREL_API VoVolumeLight : public VoLight {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    double intensity() const;
    VoStatusCode setIntensity(double intensity);
    bool shadows() const;
    VoStatusCode setShadows(bool on);
    /// Whether it makes highlights.
    bool specular() const;
    VoStatusCode setSpecular(bool on);

    // ---- From the middle to the surface

    double decay() const;
    VoStatusCode setDecay(double decay);
    double decayStart() const;
    VoStatusCode setDecayStart(double start);
    double dropoff() const;
    VoStatusCode setDropoff(double dropoff);
    double dropoffStart() const;
    VoStatusCode setDropoffStart(double start);

    // ---- Which way it shines: how much that counts, then around, along and away from the shape's axis

    double directionality() const;
    VoStatusCode setDirectionality(double directionality);
    double concentric() const;
    VoStatusCode setConcentric(double share);
    double directional() const;
    VoStatusCode setDirectional(double share);
    double radial() const;
    VoStatusCode setRadial(double share);

    // ---- Turbulence

    bool turbulenceDirectional() const;
    VoStatusCode setTurbulenceDirectional(bool on);
    bool turbulenceAnimated() const;
    VoStatusCode setTurbulenceAnimated(bool on);
    double turbulenceIntensity() const;
    VoStatusCode setTurbulenceIntensity(double intensity);
    double turbulenceSpread() const;
    VoStatusCode setTurbulenceSpread(double spread);
    double turbulencePersistance() const;
    VoStatusCode setTurbulencePersistance(double persistence);
    double turbulenceRoughness() const;
    VoStatusCode setTurbulenceRoughness(double roughness);
    double turbulenceVariability() const;
    VoStatusCode setTurbulenceVariability(double variability);
    double turbulenceGranularity() const;
    VoStatusCode setTurbulenceGranularity(double granularity);
    // 1 to 32, raised to the next of 1, 2, 4, 8, 16 and 32
    int turbulenceSpaceRes() const;
    VoStatusCode setTurbulenceSpaceRes(int resolution);
    int turbulenceTimeRes() const;
    VoStatusCode setTurbulenceTimeRes(int resolution);

 protected:
    VoVolumeLight();
    friend class VoFriend;
};
