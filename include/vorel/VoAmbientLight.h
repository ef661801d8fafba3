// Light that is everywhere.
#pragma once
#include "vorel/VoLight.h"

class VOREL_API VoAmbientLight : public VoLight {
 public:
    /// Stands for nothing yet.
    VoAmbientLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// From 0 on. -1 when the light is gone, here and below.
    double intensity() const;
    VoStatusCode setIntensity(double intensity);
    /// 0 shines alike from all sides, 1 from the light's place.
    double shadeFactor() const;
    VoStatusCode setShadeFactor(double factor);
};
