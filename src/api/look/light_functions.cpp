#include "vorel/lightFunctions.h"

#include "api/core/guards.h"
#include "base/finite.h"
#include "shading/lights.h"
#include "vorel/VoLight.h"

static AR_LightType typeOf(int kind) {
    switch (kind) {
        case 3:
            return AR_LightType::Volume;
        case 4:
            return AR_LightType::Area;
        case 5:
            return AR_LightType::Linear;
        case 6:
            return AR_LightType::Ambient;
        case 7:
            return AR_LightType::Directional;
        case 8:
            return AR_LightType::Spot;
        default:
            return AR_LightType::Point;
    }
}

VoLight* make_light(int kind, double x, double y, double z) {
    const double place[] = {x, y, z};
    return qx::areFinite(place) ? VoFriend::constructLight(make_light(typeOf(kind), x, y, z)) : nullptr;
}

static DiagnosticLightTunnel diagnosticTunnel;

const DiagnosticLightTunnel* getDiagnosticLightTunnelInfo() {
    return &diagnosticTunnel;
}
void updateDiagnosticLightTunnelInfo(const DiagnosticLightTunnel* tunnel) {
    if (tunnel) diagnosticTunnel = *tunnel;
}
