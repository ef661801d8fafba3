// Lights by a plain function, and the lights that surfaces are judged by.
#pragma once
#include <array>

#include "vorel/export.h"

class VoLight;

/// With its nodes, at that place of the user's world. Kinds are 3 volume, 4 area, 5 linear, 6 ambient, 7 directional and 8 spot; all others
/// make point lights. A new wrapper, for the caller to delete. Null without a scene, and for places that are no numbers.
VOREL_API VoLight* make_light(int kind, double x, double y, double z);

/// Bands of light along the scene, to judge surfaces by their reflections.
struct DiagnosticLightTunnel {
    bool isShown = false;
    std::array<float, 3> color{255, 255, 255};
    float intensity = 1;
    int bands = 10;
    float bandWidth = 0.2F;
    float bandFringe = 0;
    double measures[8] = {1000, 100};
};
/// Kept for programs that draw diagnostic shading. Environments have tunnels of their own.
VOREL_API const DiagnosticLightTunnel* getDiagnosticLightTunnelInfo();
/// Null changes nothing.
VOREL_API void updateDiagnosticLightTunnelInfo(const DiagnosticLightTunnel* tunnel);
