// A light that shines to all sides.
#pragma once
#include "vorel/VoNonAmbientLight.h"

class VOREL_API VoPointLight : public VoNonAmbientLight {
 public:
    /// Stands for nothing yet.
    VoPointLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
};
