// What the classes of lights share.
#pragma once
#include <algorithm>
#include <limits>
#include <optional>

#include "api/core/guards.h"
#include "application/tolerances.h"
#include "base/linear/matrix.h"
#include "shading/lights.h"

namespace api {

/// Null for a light that is gone.
inline AR_LightLook* lookOf(const VoHashable* light) {
    auto* record = recordOf<AR_LightInfo>(light);
    return record ? Ir_light_look(record) : nullptr;
}

/// What a wrapper of that class makes.
AR_LightType lightTypeOf(VoObjectType type);

/// From the light's own space to the world. Nothing when it is gone, or has no node.
std::optional<qxLinear::AffineMatrix> worldMatrixOf(const VoHashable* light);

/// For setters: what is beyond the range by no more than computing makes of it becomes its end.
template <int least, auto most = std::numeric_limits<double>::infinity()>
bool nearly(double& value) {
    const double tolerance = get_machine_tolerance();
    if (!(value > least - tolerance && value < most + tolerance)) return false;
    value = std::clamp<double>(value, least, most);
    return true;
}

}  // namespace api
