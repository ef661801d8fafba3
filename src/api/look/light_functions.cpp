#include "vorel/lightFunctions.h"

#include "api/core/guards.h"
#include "base/finite.h"
#include "shading/lights.h"
#include "vorel/VoLight.h"

static AR_LightType typeOf(int kind) {
    using enum AR_LightType;
    constexpr AR_LightType kTypes[] = {Volume, Area, Linear, Ambient, Directional, Spot};
    return kind >= 3 && kind <= 8 ? kTypes[kind - 3] : Point;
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
