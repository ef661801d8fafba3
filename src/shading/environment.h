// The environment: what surrounds a whole scene, and what its shaders and lights have in common.
#pragma once
#include <string>

#include "shading/maps.h"
#include "shading/parameters.h"
#include "shading/plugin_data.h"

struct AR_EnvironmentInfo {
    std::string name;                 ///< its own from when it is filed
    IR_ShaderEntry* entry = nullptr;  ///< null while it isn't filed
    AR_PluginShaderInfo plugins;

    float intensity = 1;
    AR_Color lightColor{255, 255, 255};
    float aoContrast = 1;
};

template <class Io>
void fields(Io& io, AR_EnvironmentInfo& e) {
    io("name", e.name, NotCopied);
    io("entry", e.entry, ByHand);
    io("plugins", e.plugins, NotCompared);

    io("intensity", e.intensity, Code(494), Label("Intensity"), Section("Master Lighting Control"),
       Slider(0, 10));
    io("light_color", e.lightColor, Code(495), Label("Light Color"));
    io("ao_contrast", e.aoContrast, Code(618), Label("Ambient Occlusion Contrast"), Slider(0, 2));
}
/// Announces the environment's entry as modified.
void announceChange(AR_EnvironmentInfo* environment);
