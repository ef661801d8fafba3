// What the types of lights are made from. Each type is a class of its own in one of this room's files.
#pragma once
#include "base/linear/matrix.h"
#include "render/lights/lamps.h"
#include "render/textures/prepared.h"
#include "shading/lights.h"

/// A light's colour, or the picture that it throws.
class AR_LampColor {
 public:
    AR_LampColor(const AR_LightLook& look, const AR_EnvironmentInfo* environment,
                 const qxLinear::AffineMatrix& toWorld);

    bool isPlain() const { return !m_map.texture; }
    /// `blur` is how much of the picture arrives there mixed.
    std::array<float, 3> at(float u, float v, const AR_LitPlace& place, float blur = 0) const {
        return isPlain() ? m_plain : pictureAt(u, v, place, blur);
    }
    /// Without the picture.
    const std::array<float, 3>& plain() const { return m_plain; }
    /// The picture lies around the light, with that of its axes upright.
    std::array<float, 3> around(const AR_LitPlace& place, int upright) const {
        return isPlain() ? m_plain : pictureAround(place, upright);
    }
    /// It lies across the light's z axis.
    std::array<float, 3> across(const AR_LitPlace& place) const {
        return isPlain() ? m_plain : pictureAcross(place);
    }

 private:
    std::array<float, 3> pictureAt(float u, float v, const AR_LitPlace& place, float blur = 0) const;
    std::array<float, 3> pictureAround(const AR_LitPlace& place, int upright) const;
    std::array<float, 3> pictureAcross(const AR_LitPlace& place) const;

    AR_PreparedMap m_map;
    std::array<float, 3> m_scale, m_plain;
    qxLinear::AffineMatrix m_toLight;  ///< for pictures alone
};

struct AR_LampPreparation {
    const AR_LightLook& look;
    const qxLinear::AffineMatrix& toWorld;
    const qxLinear::Point& target;  ///< that a spot light looks at
    const qxLinear::Point& above;   ///< the place that it has above it
    const AR_LampColor& color;
    const std::shared_ptr<const AR_ShadowPicture>& shadows;  ///< null for none
};

inline std::array<float, 3> AR_scaled(const std::array<float, 3>& color, double factor) {
    const auto by = static_cast<float>(factor);
    return {color[0] * by, color[1] * by, color[2] * by};
}

/// What distance leaves of a light: its nearest unit is free.
inline double AR_decayed(int decay, double distance) {
    if (decay == 0 || !(distance > 1)) return 1;
    return 1 / (decay == 1 ? distance : decay == 2 ? distance * distance : distance * distance * distance);
}

/// Any way.
qxLinear::Vector AR_random_way(const AR_Random& random);
/// With its place on a map that lies around the light.
AR_Beam AR_beam_around(const qxLinear::Point& from, const qxLinear::Vector& way);

using AR_LampOwner = std::unique_ptr<const AR_Lamp>;
AR_LampOwner AR_point_lamp(const AR_LampPreparation& with);
AR_LampOwner AR_directional_lamp(const AR_LampPreparation& with);
AR_LampOwner AR_ambient_lamp(const AR_LampPreparation& with);
AR_LampOwner AR_spot_lamp(const AR_LampPreparation& with);
AR_LampOwner AR_linear_lamp(const AR_LampPreparation& with);
AR_LampOwner AR_area_lamp(const AR_LampPreparation& with);
AR_LampOwner AR_volume_lamp(const AR_LampPreparation& with);
