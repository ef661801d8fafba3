// A light that shines from somewhere: what point, directional, spot, area and linear lights have in common.
#pragma once
#include "vorel/VoLight.h"

class VOREL_API VoNonAmbientLight : public VoLight {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override = 0;

    /// How light fades on its way: 0 not at all, 1 with the distance, 2 with its square, 3 with its cube. Always 0 for
    /// directional lights, where setting it has no effect. -1 when the light is gone.
    int decay() const;
    VoStatusCode setDecay(int decay);
    /// From 0 on. -1 when the light is gone.
    double intensity() const;
    VoStatusCode setIntensity(double intensity);
    bool shadows() const;
    VoStatusCode setShadows(bool on);

 protected:
    VoNonAmbientLight();
};
