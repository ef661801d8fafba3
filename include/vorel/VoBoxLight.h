// A volume light in the shape of a box.
#pragma once
#include "vorel/VoVolumeLight.h"

class VOREL_API VoBoxLight : public VoVolumeLight {
 public:
    /// Stands for nothing yet.
    VoBoxLight();

    /// A new one at the origin, which the wrapper stands for from now on. kNotCreated without a scene.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
};
