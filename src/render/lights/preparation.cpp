#include "render/lights/preparation.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "render/meshes/seen.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/layers/layers.h"
#include "scene/places/world_matrices.h"
#include "shading/environment.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

AR_LampColor::AR_LampColor(const AR_LightLook& look, const AR_EnvironmentInfo* environment,
                           const AffineMatrix& toWorld)
    : m_map(look.color), m_toLight(m_map.texture ? toWorld.inverse().value_or(AffineMatrix()) : toWorld) {
    const float intensity = look.intensity * (environment ? environment->intensity : 1);
    for (size_t i = 0; i < 3; ++i) {
        m_scale[i] = intensity * (environment ? environment->lightColor[i] / 255 : 1);
        m_plain[i] = m_scale[i] * m_map.value[i];
    }
}

std::array<float, 3> AR_LampColor::pictureAt(float u, float v, const AR_LitPlace& place, float blur) const {
    const float width = 0.001F + blur;
    const AR_Rgba color = m_map.at(u, v, width, width, {.point = place.point, .normal = place.normal});
    return {color[0] * m_scale[0], color[1] * m_scale[1], color[2] * m_scale[2]};
}

std::array<float, 3> AR_LampColor::pictureAround(const AR_LitPlace& place, int upright) const {
    Point at = place.point * m_toLight;
    std::swap(at[1], at[upright]);
    constexpr double kTurn = 2 * std::numbers::pi;
    return pictureAt(static_cast<float>(std::atan2(at[0], at[2]) / kTurn + 0.5),
                     static_cast<float>(2 * std::atan2(at[1], std::hypot(at[0], at[2])) / kTurn + 0.5),
                     place);
}

std::array<float, 3> AR_LampColor::pictureAcross(const AR_LitPlace& place) const {
    const Point at = place.point * m_toLight;
    return pictureAt(static_cast<float>(at[0]), static_cast<float>(at[1]), place);
}

namespace {

bool isHidden(const Dag_node* node) {
    for (; node; node = DAG_get_parent(node))
        if (DAG_get_disp_invisible(node) || !LY_layer_effectively_visible_of(DAG_get_layer_id(node)))
            return true;
    return false;
}

}  // namespace

std::optional<AR_View> AR_Lamp::view() const {
    return {};
}

std::unique_ptr<const AR_Lamp> AR_prepare(const AR_LightInfo& light, const AR_EnvironmentInfo* environment,
                                          std::shared_ptr<const AR_ShadowPicture> shadows) {
    return light.look && light.look->isOn ? AR_prepare_force(light, environment, std::move(shadows))
                                          : nullptr;
}

std::unique_ptr<const AR_Lamp> AR_prepare_force(const AR_LightInfo& light,
                                                const AR_EnvironmentInfo* environment,
                                                std::shared_ptr<const AR_ShadowPicture> shadows) {
    if (!light.look || isHidden(light.node)) return nullptr;
    const AR_LightLook& look = *light.look;
    const AffineMatrix toWorld = MO_true_global_affine(light.node, true);
    const DAG_LightNodes nodes = DAG_get_light_handles(light.node);
    const auto placeOf = [&](const Dag_node* handle, const Vector& otherwise) {
        return handle ? MO_true_global_affine(handle, true).translation()
                      : toWorld.translation() + otherwise * toWorld;
    };
    const Point target = placeOf(nodes.view, {0, 0, -1}), above = placeOf(nodes.up, {0, 1, 0});
    const AR_LampColor color(look, environment, toWorld);
    const AR_LampPreparation with{look, toWorld, target, above, color, shadows};
    switch (look.type) {
        case AR_LightType::Point:
            return AR_point_lamp(with);
        case AR_LightType::Spot:
            return AR_spot_lamp(with);
        case AR_LightType::Directional:
            return AR_directional_lamp(with);
        case AR_LightType::Ambient:
            return AR_ambient_lamp(with);
        case AR_LightType::Area:
            return AR_area_lamp(with);
        case AR_LightType::Linear:
            return AR_linear_lamp(with);
        case AR_LightType::Volume:
            return AR_volume_lamp(with);
    }
    return nullptr;
}
