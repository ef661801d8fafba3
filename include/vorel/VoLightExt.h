// How lights throw shadows. Area and linear lights have none of this, and nor has null: false.
#pragma once
#include "vorel/VoLight.h"

class VOREL_API VoLightExt {
 public:
    /// The ray tracer can make the light's shadows soft.
    static bool rayTracerSoftShadows(const VoLight* light);
    /// It does.
    static bool shadowSoft(const VoLight* light);
    /// How many rays it takes for that. kInvalidArgument for area and linear lights.
    static VoStatusCode shadowSamples(const VoLight* light, int& samples);
    /// Shadows come from a map instead.
    static bool shadowMap(const VoLight* light);
};
