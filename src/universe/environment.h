// The settings of a scene's surroundings. Each universe has its own from the start.
#pragma once
#include <cstdint>

#include "base/fields.h"

struct VO_Universe;

struct EnvironmentSettings {
    int32_t count = 1;
    float scale = 1;
    float offset[3] = {0, 0, 0};
    double size = 32;
    float value = 0;  ///< counts only without the default
    bool useDefaultValue = true;

    bool operator==(const EnvironmentSettings&) const = default;
};

template <class Io>
void fields(Io& io, EnvironmentSettings& settings) {
    io("count", settings.count);
    io("scale", settings.scale);
    io("offset", settings.offset);
    io("size", settings.size);
    io("value", settings.value);
    io("useDefaultValue", settings.useDefaultValue);
}

/// Count and size as they are at the start.
void VO_resetEnvironmentSettings(VO_Universe* universe);
