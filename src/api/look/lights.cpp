// The kinds of lights: what each has for itself.
#include "api/look/lights.h"

#include <bit>
#include <cmath>
#include <memory>

#include "api/look/values.h"
#include "base/linear/points.h"
#include "scene/places/world_matrices.h"
#include "vorel/VoAmbientLight.h"
#include "vorel/VoAreaLight.h"
#include "vorel/VoBoxLight.h"
#include "vorel/VoConeLight.h"
#include "vorel/VoCylinderLight.h"
#include "vorel/VoLightNode.h"
#include "vorel/VoLinearLight.h"
#include "vorel/VoPointLight.h"
#include "vorel/VoSphereLight.h"
#include "vorel/VoSpotLight.h"
#include "vorel/VoTorusLight.h"

using api::any, api::atLeast, api::nearly, api::within;
using qxLinear::Point, qxLinear::Vector;

// ---- The classes

#define LIGHT_CLASS(Class, typeNumber)            \
    Class::Class() = default;                     \
    VoObjectType Class::type() const {            \
        return typeNumber;                        \
    }                                             \
    VoObject* Class::copyWrapper() const {        \
        return VoFriend::construct<Class>(key()); \
    }
#define LIGHT(Class, typeNumber)   \
    LIGHT_CLASS(Class, typeNumber) \
    VoStatusCode Class::create() { \
        return createLight();      \
    }

LIGHT(VoAmbientLight, kAmbientLightType)
LIGHT(VoPointLight, kPointLightType)
LIGHT(VoDirectionLight, kDirectionLightType)
LIGHT(VoSpotLight, kSpotLightType)
LIGHT(VoAreaLight, kAreaLightType)
LIGHT(VoLinearLight, kLinearLightType)
LIGHT_CLASS(VoVolumeLight, kVolumeLightType)
LIGHT(VoBoxLight, kBoxLightType)
LIGHT(VoSphereLight, kSphereLightType)
LIGHT(VoCylinderLight, kCylinderLightType)
LIGHT(VoConeLight, kConeLightType)
LIGHT(VoTorusLight, kTorusLightType)

VoNonAmbientLight::VoNonAmbientLight() = default;
VoObjectType VoNonAmbientLight::type() const {
    return kNonAmbientLightType;
}

// ---- Their values

namespace {

/// Turbulence is computed on a grid with a power of two cells to a side.
bool asGrid(int& cells) {
    if (cells < 1 || cells > 32) return false;
    cells = static_cast<int>(std::bit_ceil(static_cast<unsigned>(cells)));
    return true;
}

}  // namespace

#define LOOK_OF(wrapper) api::lookOf(wrapper)

VALUE(VoAmbientLight, double, intensity, setIntensity, intensity, -1, atLeast<0>)
VALUE(VoAmbientLight, double, shadeFactor, setShadeFactor, ambientShade, -1, nearly<0, 1>)

VALUE(VoNonAmbientLight, double, intensity, setIntensity, intensity, -1, nearly<0>)
VALUE(VoNonAmbientLight, bool, shadows, setShadows, shadows, false, any)

VALUE(VoSpotLight, double, spreadAngle, setSpreadAngle, spot.spread, -1, nearly<0>)
VALUE(VoSpotLight, double, dropOff, setDropOff, spot.dropoff, 0, any)
VALUE(VoSpotLight, double, penumbra, setPenumbra, spot.penumbra, 0, any)
VALUE(VoSpotLight, int, shadowSize, setShadowSize, spot.resolution, -1, any)
VALUE(VoSpotLight, int, multFactor, setMultFactor, spot.edgeQuality, 0, any)
VALUE(VoSpotLight, int, offset, setOffset, spot.shadowOffset, 0, any)
VALUE(VoSpotLight, double, minBias, setMinBias, spot.minDepth, 0,
      [&](double bias) { return static_cast<float>(bias) <= look->spot.blendOffset; })
VALUE(VoSpotLight, double, maxBias, setMaxBias, spot.blendOffset, 0,
      [&](double bias) { return static_cast<float>(bias) >= look->spot.minDepth; })

VALUE(VoVolumeLight, double, intensity, setIntensity, intensity, -1, any)
VALUE(VoVolumeLight, bool, shadows, setShadows, shadows, false, any)
VALUE(VoVolumeLight, bool, specular, setSpecular, volume.specular, false, any)
VALUE(VoVolumeLight, double, decay, setDecay, volume.decay, -1, any)
VALUE(VoVolumeLight, double, decayStart, setDecayStart, volume.decayStart, -1, any)
VALUE(VoVolumeLight, double, dropoff, setDropoff, volume.dropoff, -1, any)
VALUE(VoVolumeLight, double, dropoffStart, setDropoffStart, volume.dropoffStart, -1, any)
VALUE(VoVolumeLight, double, directionality, setDirectionality, volume.directionality, -1, any)
VALUE(VoVolumeLight, double, concentric, setConcentric, volume.concentric, -1, any)
VALUE(VoVolumeLight, double, directional, setDirectional, volume.directional, -1, any)
VALUE(VoVolumeLight, double, radial, setRadial, volume.radial, -1, any)
VALUE(VoVolumeLight, bool, turbulenceDirectional, setTurbulenceDirectional, volume.directionalTurbulence,
      false, any)
VALUE(VoVolumeLight, bool, turbulenceAnimated, setTurbulenceAnimated, volume.turbulenceAnimated, false, any)
VALUE(VoVolumeLight, double, turbulenceIntensity, setTurbulenceIntensity, volume.turbulenceIntensity, -1, any)
VALUE(VoVolumeLight, double, turbulenceSpread, setTurbulenceSpread, volume.turbulenceSpread, -1, any)
VALUE(VoVolumeLight, double, turbulencePersistance, setTurbulencePersistance, volume.turbulencePersistence,
      -1, any)
VALUE(VoVolumeLight, double, turbulenceRoughness, setTurbulenceRoughness, volume.turbulenceRoughness, -1, any)
VALUE(VoVolumeLight, double, turbulenceVariability, setTurbulenceVariability, volume.turbulenceVariability,
      -1, any)
VALUE(VoVolumeLight, double, turbulenceGranularity, setTurbulenceGranularity, volume.turbulenceGranularity,
      -1, any)
VALUE(VoVolumeLight, int, turbulenceSpaceRes, setTurbulenceSpaceRes, volume.spaceResolution, -1, asGrid)
VALUE(VoVolumeLight, int, turbulenceTimeRes, setTurbulenceTimeRes, volume.timeResolution, -1, asGrid)

VALUE(VoSphereLight, double, arc, setArc, volume.arc, -1, within<0, 360>)
VALUE(VoCylinderLight, double, arc, setArc, volume.arc, -1, within<0, 360>)
VALUE(VoConeLight, double, arc, setArc, volume.arc, -1, within<0, 360>)
VALUE(VoConeLight, double, coneEndRadius, setConeEndRadius, volume.coneEndRadius, -1, any)
VALUE(VoTorusLight, double, arc, setArc, volume.arc, -1, within<0, 360>)
VALUE(VoTorusLight, double, torusRadius, setTorusRadius, volume.torusRadius, -1, atLeast<0>)

int VoNonAmbientLight::decay() const {
    const AR_LightLook* look = api::lookOf(this);
    if (!look) return -1;
    return type() == kDirectionLightType ? 0 : look->decay;
}
VoStatusCode VoNonAmbientLight::setDecay(int decay) {
    AR_LightLook* look = api::lookOf(this);
    if (!look) return kInvalidWrapper;
    if (decay < 0 || decay > 3) return kInvalidArgument;
    if (type() == kDirectionLightType) return kSuccess;
    return api::setValue(
        look, [](auto& l) -> auto& { return l.decay; }, decay);
}

// ---- Where they shine. Rays leave a light's node against its z axis.

namespace {

/// Users can make another kind of a light than that of a program's wrapper.
bool isOfItsClass(const VoLight* light) {
    return api::lookOf(light)->type == api::lightTypeOf(light->type());
}

void put(const Vector& from, double& x, double& y, double& z) {
    x = from[0], y = from[1], z = from[2];
}

Vector toWorld(const std::array<float, 3>& end, const qxLinear::AffineMatrix& matrix) {
    return Point(end[0], end[1], end[2]) * matrix - Point();
}

}  // namespace

VoStatusCode VoDirectionLight::direction(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    if (!isOfItsClass(this)) return fail(22000);
    const auto matrix = api::worldMatrixOf(this);
    if (!matrix) return fail(22001);
    return put(Vector(0, 0, -1) * *matrix, x, y, z), kSuccess;
}
VoStatusCode VoDirectionLight::setDirection(double x, double y, double z) {
    if (!isValid()) return kInvalidWrapper;
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    const std::unique_ptr<VoLightNode> node(lightNode());
    if (!node) return kFailure;
    const Vector way = Vector(x, y, z) * MO_inverse_global_affine(VoFriend::getDagNode(node.get()), false);
    return node->setRotation(qxLinear::toDegrees(std::atan2(way[1], std::hypot(way[0], way[2]))),
                             qxLinear::toDegrees(std::atan2(-way[0], -way[2])), 0);
}

VoStatusCode VoSpotLight::direction(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    const std::unique_ptr<VoLightNode> target(lookAtNode());
    double from[3], matrix[4][4];
    if (!target || worldPosition(from[0], from[1], from[2])) return kFailure;
    target->globalTransformationMatrix(matrix);
    x = matrix[3][0] - from[0], y = matrix[3][1] - from[1], z = matrix[3][2] - from[2];
    return kSuccess;
}
VoStatusCode VoSpotLight::setDirection(double x, double y, double z) {
    if (!isValid()) return kInvalidWrapper;
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    if (!isOfItsClass(this)) return fail(46000);
    const std::unique_ptr<VoLightNode> target(lookAtNode());
    double from[3];
    if (!target || worldPosition(from[0], from[1], from[2])) return fail(46001);
    return target->setWorldTranslation(from[0] + x, from[1] + y, from[2] + z);
}

// ---- Sides and ends

namespace {

using End = std::array<float, 3> AR_LightLook::*;

bool isAtLight(const std::array<double, 3>& place) {
    return std::ranges::all_of(place, [](double x) { return std::abs(x) < get_machine_tolerance(); });
}

VoStatusCode getEnd(const VoLight* light, End end, double& x, double& y, double& z) {
    const AR_LightLook* look = api::lookOf(light);
    if (!look) return kInvalidWrapper;
    x = (look->*end)[0], y = (look->*end)[1], z = (look->*end)[2];
    return kSuccess;
}
template <End end>
VoStatusCode setEnd(const VoLight* light, const std::array<double, 3>& place) {
    AR_LightLook* look = api::lookOf(light);
    if (!look) return kInvalidWrapper;
    const bool isNumber =
        std::ranges::all_of(place, [](double x) { return std::isfinite(static_cast<float>(x)); });
    if (!isNumber || isAtLight(place)) return kInvalidArgument;
    std::array<float, 3> wanted;
    std::ranges::copy(place, wanted.begin());
    return api::setValue(
        look, [](auto& l) -> auto& { return l.*end; }, wanted);
}

}  // namespace

VoStatusCode VoAreaLight::longAxis(double& x, double& y, double& z) const {
    return getEnd(this, &AR_LightLook::longSide, x, y, z);
}
VoStatusCode VoAreaLight::setLongAxis(double x, double y, double z) {
    return setEnd<&AR_LightLook::longSide>(this, {x, y, z});
}
VoStatusCode VoAreaLight::shortAxis(double& x, double& y, double& z) const {
    return getEnd(this, &AR_LightLook::shortSide, x, y, z);
}
VoStatusCode VoAreaLight::setShortAxis(double x, double y, double z) {
    return setEnd<&AR_LightLook::shortSide>(this, {x, y, z});
}
VoStatusCode VoAreaLight::cornerPoints(double& x1, double& y1, double& z1, double& x2, double& y2,
                                       double& z2) const {
    if (!isValid()) return kInvalidWrapper;
    if (!isOfItsClass(this)) return fail(3000);
    const auto matrix = api::worldMatrixOf(this);
    if (!matrix) return fail(3001);
    put(toWorld(api::lookOf(this)->shortSide, *matrix), x1, y1, z1);
    put(toWorld(api::lookOf(this)->longSide, *matrix), x2, y2, z2);
    return kSuccess;
}

VoStatusCode VoLinearLight::axis(double& x, double& y, double& z) const {
    return getEnd(this, &AR_LightLook::otherEnd, x, y, z);
}
VoStatusCode VoLinearLight::setAxis(double x, double y, double z) {
    if (isAtLight({x, y, z})) return kInvalidArgument;
    return setEnd<&AR_LightLook::otherEnd>(this, {x, y, z});
}
VoStatusCode VoLinearLight::endpoint(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    if (!isOfItsClass(this)) return fail(32000);
    const auto matrix = api::worldMatrixOf(this);
    if (!matrix) return fail(32001);
    return put(toWorld(api::lookOf(this)->otherEnd, *matrix), x, y, z), kSuccess;
}
