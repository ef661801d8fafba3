/*
 * Works out the colour of a surface point by laying an object's shaders over what is behind it.
 * AR_lamps_for gathers the lamps first; the look's layers keep references to that list and to the
 * surroundings, so both must outlive the look. For each point, a layer turns the normal by its
 * bumps, reads its maps, adds up the lamps, and covers the colour below as far as it isn't
 * transparent. The result is what the next layer lies on, and fog comes after the last one.
 * Surface colours run from 0 to 255, while transparency, coverage and blending factors are shares
 * of 1.
 */
#include "render/shading/looks.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "render/shading/reflectance.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

using Rgb = std::array<float, 3>;

Rgb rgbOf(const AR_Rgba& c) {
    return {c[0], c[1], c[2]};
}
void add(Rgb& sum, const Rgb& color, double share) {
    for (size_t i = 0; i < 3; ++i) sum[i] += color[i] * static_cast<float>(share);
}
Rgb times(const Rgb& a, const Rgb& b) {
    return {a[0] * b[0], a[1] * b[1], a[2] * b[2]};
}
Vector unit(Vector v) {
    return v.normalize() ? v : Vector();
}
// Both vectors point away from the surface, and the normal has to have length 1. An eye at (0.6,
// 0, 0.8) over the normal (0, 0, 1) gives (-0.6, 0, 0.8).
Vector mirrored(const Vector& eye, const Vector& normal) {
    return 2 * dot(normal, eye) * normal - eye;
}

/// A map of heights that turns normals, without moving anything.
class Bumps {
 public:
    // Without a texture, or with one that surrounds the scene, the map is dropped, and turn() then
    // leaves every normal as it is.
    Bumps(const AR_TextureMap& map, std::string_view object, bool areMoved)
        : m_map(map, object), m_areMoved(areMoved) {
        const AR_TextureInfo* texture = map.texture.get();
        if (!texture || texture->kind().form == AR_TextureForm::Environment) m_map.texture = nullptr;
        if (!m_map.texture) return;
        m_isSolid = texture->isInSpace();
        m_blur = texture->blurMultiplier, m_blurMore = texture->blurOffset;
    }

    // The caller passes the normal that belongs to the same point, so it may be written only at
    // the end: each height has to be read with the normal as it was.
    void turn(Vector& normal, const AR_ShadedPoint& at) const {
        if (!m_map.texture) return;
        const double lengthU = at.alongU.length(), lengthV = at.alongV.length();
        // Written as a negation so that lengths which aren't numbers end here too, before anything
        // is divided by them.
        if (!(lengthU > 0 && lengthV > 0)) return;
        const Vector u = at.alongU / lengthU, v = at.alongV / lengthV;
        double slopeU, slopeV;  // what the height loses on a unit of length
        if (m_isSolid) {
            // A solid texture is sampled to both sides in space, half the point's size away. The
            // lower bound keeps the division below finite. With a step of 0.5, heights of 0.6
            // before and 0.5 behind the point give 0.2 * 0.1 / 1 = 0.02.
            const double step = std::max(at.size / 2, 1e-6);
            constexpr double kWhite = 0.2;  // what a white map raises
            const auto slope = [&](const Vector& way) {
                return kWhite * (heightAt(at, 0, 0, way * -step) - heightAt(at, 0, 0, way * step)) /
                       (2 * step);
            };
            slopeU = slope(u), slopeV = slope(v);
        } else {
            const float width = std::max(at.uWidth, at.vWidth);
            const float step = std::max(1e-4F, 0.1F * (m_blur * width + m_blurMore));
            // Moved points would have a height by the surface's size. Bumps alone are as steep on all surfaces.
            const double size = std::sqrt(lengthU * lengthV) / 10;
            // For moved points the size here and the division by each length below cancel out, so
            // a surface scaled as a whole keeps its tilt. Lengths of 4 and 1 give a size of 0.2;
            // with a step of 0.01 the slope is 10, and a height difference of 0.1 becomes 1, then
            // 0.25 along u and 1 along v.
            const double slope = m_areMoved ? size / (2 * double{step}) : 0.02 / double{step};
            slopeU = slope * (heightAt(at, -step, 0, {}) - heightAt(at, step, 0, {}));
            slopeV = slope * (heightAt(at, 0, -step, {}) - heightAt(at, 0, step, {}));
            if (m_areMoved) slopeU /= lengthU, slopeV /= lengthV;
        }
        // The slopes are losses of height, so the normal leans downhill. If the sum isn't finite
        // or has no direction, the old normal stays.
        Vector turned = normal + u * slopeU + v * slopeV;
        if (std::isfinite(turned[0] + turned[1] + turned[2]) && turned.normalize()) normal = turned;
    }

 private:
    // Flat textures are sampled aside by u and v, solid ones by moving the point. The height is
    // the fourth component of what the map gives.
    double heightAt(const AR_ShadedPoint& at, float u, float v, const Vector& aside) const {
        const AR_Spot spot{.point = at.point + aside,
                           .normal = at.normal,
                           .size = at.size,
                           .curvatures = {at.curvatures[0], at.curvatures[1]},
                           .toEven = at.toEven};
        return double{m_map.at(at.u + u, at.v + v, at.uWidth, at.vWidth, spot)[3]};
    }

    AR_PreparedMap m_map;
    bool m_areMoved, m_isSolid = false;
    float m_blur = 1, m_blurMore = 0;
};

}  // namespace

AR_Lamps AR_lamps_for(const AR_ObjectInfo& object, const AR_EnvironmentInfo* environment,
                      const AR_Shadows& shadows) {
    AR_Lamps lamps;
    const auto addLight = [&](const AR_LightInfo& light) {
        // A light without an entry among the shadows is prepared with a null pointer in its place.
        const auto its = shadows.find(&light);
        if (auto lamp = AR_prepare(light, environment, its == shadows.end() ? nullptr : its->second))
            lamps.push_back(std::move(lamp));
    };
    // Whether a light is exclusive isn't asked here: a link is how such a light reaches an object.
    for (const AR_LightLink& link : object.lights) addLight(*link.light);
    // The lamps that were made count, not the links. An object whose linked lights all yield no
    // lamp gets the scene's lights as well.
    if (!lamps.empty()) return lamps;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
        if (const AR_LightInfo* light = each.light(); light && light->look && !light->look->exclusive)
            addLight(*light);
    return lamps;
}

// ---- One shader

class AR_Look::Layer {
 public:
    Layer(const AR_ShaderInfo& shader, std::string_view object, const AR_Lamps& lamps,
          const AR_Surroundings& surroundings)
        : m_lamps(lamps),
          m_surroundings(surroundings),
          m_color(shader.color, object),
          m_transparency(shader.transparency, object),
          m_incandescence(shader.incandescence, object),
          m_diffuse(shader.shading.diffuse, object),
          m_specular(shader.shading.specular, object),
          m_reflectivity(shader.shading.reflectivity, object),
          m_reflection(shader.shading.reflection, object),
          m_shadingMap(shader.shadingMap, object),
          m_displacement(shader.displacement, object, true),
          m_bump(shader.bump, object, false),
          m_shading(shader.shading),
          m_highlight(shader.shading),
          m_blur(AR_ImageLight::blurOf(shader.shading)),
          m_translucence(double{shader.translucence}),
          m_translucenceDepth(double{shader.translucenceDepth}),
          m_opacityDepth(shader.opacityDepth),
          m_occlusion(shader, m_diffuse.texture != nullptr),
          m_matte(shader.matteFraction),
          m_reflectsBackground(shader.reflectBackground),
          m_showsBackground(shader.useBackgroundColor),
          m_coat(coatOf(shader)) {}

    // The point is a copy because its normal gets turned. The displacement comes first, and the
    // bumps then start from the normal it left; all maps read afterwards see the final one.
    AR_Rgba over(const AR_Rgba& below, AR_ShadedPoint at) const {
        m_displacement.turn(at.normal, at);
        m_bump.turn(at.normal, at);
        const AR_Rgba clear = valueOf(m_transparency, at);
        Rgb passes;
        for (size_t i = 0; i < 3; ++i) passes[i] = std::clamp(clear[i] / 255, 0.0F, 1.0F);
        // Coverage needs a single number where colours have three: the brightness of a texture, or
        // the mean of a plain colour.
        const float clearness = m_transparency.texture ? std::clamp(AR_luminance(clear), 0.0F, 1.0F)
                                                       : (passes[0] + passes[1] + passes[2]) / 3;
        Rgb glow = rgbOf(valueOf(m_incandescence, at));
        // With an opacity depth, glow, highlights and reflections fade as the surface gets
        // clearer: if half of each colour passes, half of them remains. Otherwise they keep their
        // full strength even on clear surfaces.
        const float solid = m_opacityDepth != 0 ? 1 - (passes[0] + passes[1] + passes[2]) / 3 : 1;
        glow = {glow[0] * solid, glow[1] * solid, glow[2] * solid};

        // What the layer lets through keeps the coverage from below. A clearness of 0.25 over a
        // coverage of 0 gives 0.75, and over 0.5 it gives 0.875. The colours stay 0 until
        // coverWith sets them, which has to happen before anything is added to them.
        AR_Rgba shown{0, 0, 0, 1 + (below[3] - 1) * clearness};
        const auto coverWith = [&](const Rgb& color) {
            for (size_t i = 0; i < 3; ++i) shown[i] = color[i] + (below[i] - color[i]) * passes[i];
        };
        if (m_showsBackground) {
            // The direction leads from the eye straight on through the point, so the surface takes
            // on the background behind it. Lamps matter here only for the shadows they cast.
            coverWith(rgbOf(m_surroundings.reflected(-at.eye, at.point)));
            catchShadows(at, shown);
        } else {
            shade(at, passes, solid, shown, coverWith);
        }
        for (size_t i = 0; i < 3; ++i) shown[i] += glow[i];
        // The map looks up the finished colour, so it has to come after the glow. Coverage isn't
        // changed by it.
        if (m_shadingMap.texture) remap(shown);
        // The sign chooses the meaning. Below 0, the amount is added to the coverage: -0.3 turns
        // 0.5 into 0.8. Otherwise it takes away that share, but a wholly clear layer leaves the
        // coverage from below alone.
        if (m_matte < 0)
            shown[3] -= m_matte;
        else if (clearness < 1)
            shown[3] *= 1 - m_matte;
        return shown;
    }

 private:
    static std::optional<AR_ClearCoat> coatOf(const AR_ShaderInfo& shader) {
        if (!shader.useClearcoat) return {};
        return AR_ClearCoat{.index = std::max(double{shader.clearcoatIndex}, 0.01),
                            .scale = double{shader.clearcoatScale},
                            .bias = double{shader.clearcoatBias}};
    }

    // The normal in the point has to be turned already, as the mirrored direction and the facing
    // for the texture come from it.
    static AR_Rgba valueOf(const AR_PreparedMap& map, const AR_ShadedPoint& at) {
        if (!map.texture) return map.value;
        const AR_Spot spot{.point = at.point,
                           .normal = at.normal,
                           .direction = mirrored(at.eye, at.normal),
                           .size = at.size,
                           .facing = dot(at.normal, at.eye),
                           .curvatures = {at.curvatures[0], at.curvatures[1]},
                           .eye = Vector(at.point) + at.eye * at.distance,
                           .toEven = at.toEven};
        return map.at(at.u, at.v, at.uWidth, at.vWidth, spot);
    }

    bool isShiny() const {
        return m_shading.model == AR_ShadingModel::Blinn || m_shading.model == AR_ShadingModel::Phong;
    }

    template <class Cover>
    void shade(const AR_ShadedPoint& at, const Rgb& passes, float solid, AR_Rgba& shown,
               const Cover& coverWith) const {
        const Rgb color = rgbOf(valueOf(m_color, at));
        // This model shows its plain colour, without lamps, image light or reflections.
        if (m_shading.model == AR_ShadingModel::Lightsource) return coverWith(color);

        Rgb diffuse{}, highlights{};
        const AR_Occlusion seen = m_occlusion.at(valueOf(m_diffuse, at)[3]);
        for (const auto& lamp : m_lamps) gather(*lamp, at, seen, diffuse, highlights);
        // Lamp light is a share of 1 here and the colour runs to 255, so the product fits what
        // lies below.
        coverWith(times(diffuse, color));

        const AR_ImageLight* light = m_reflectsBackground ? m_surroundings.light.get() : nullptr;
        Rgb fromImage{};
        // Light from the image is added after covering, so it has to be weighted by what doesn't
        // pass through the surface here.
        const Rgb covered{1 - passes[0], 1 - passes[1], 1 - passes[2]};
        if (light)
            add(fromImage, times(times(light->diffuse(at.normal), color), covered), seen.diffuse / 255);
        if (isShiny()) addShine(at, color, highlights, solid, seen, light, covered, shown, fromImage);
        if (!light) return;
        // Tones are applied once, to the sum of diffuse light, shine and reflection, and not to
        // the parts. The light of lamps is left out of it.
        const Rgb mapped = m_surroundings.tones(fromImage);
        for (size_t i = 0; i < 3; ++i) shown[i] += mapped[i];
    }

    AR_LitPlace litPlace(const AR_ShadedPoint& at) const {
        return {at.point, at.normal, at.eye, m_translucence != 0 ? m_translucenceDepth : 0};
    }

    /// Who puts the picture into another one covers that where there is a shadow, by how deep it is.
    void catchShadows(const AR_ShadedPoint& at, AR_Rgba& shown) const {
        // What the lamps would give without shadows, and what is left of it. If 3 in all shrinks
        // to 1.5, the coverage becomes 0.5; without any shadow it becomes 0. Where no lamp gives
        // anything, colour and coverage stay as they were, which also avoids dividing by 0.
        Rgb whole{}, left{};
        for (const auto& lamp : m_lamps) {
            const AR_Caught caught = lamp->caught(litPlace(at));
            add(whole, caught.whole, 1);
            add(left, caught.left, 1);
        }
        for (size_t i = 0; i < 3; ++i)
            if (whole[i] != 0) shown[i] *= left[i] / whole[i];
        const float all = whole[0] + whole[1] + whole[2];
        if (all != 0) shown[3] = 1 - (left[0] + left[1] + left[2]) / all;
    }

    /// As shares of 1.
    void gather(const AR_Lamp& lamp, const AR_ShadedPoint& at, const AR_Occlusion& seen, Rgb& diffuse,
                Rgb& highlights) const {
        const AR_Shine shine = lamp.shine(litPlace(at));
        if (!shine) return;
        if (shine.kind == AR_Shine::Kind::Ambient) add(diffuse, shine.color, seen.ambient / 255);
        if (shine.kind == AR_Shine::Kind::Direct)
            add(diffuse, shine.color, seen.diffuse * double{shine.diffuse} / 255);
        if (m_translucence != 0) {
            // What only the surface itself scatters fades out towards its edge of light.
            constexpr double kEdge = 0.2;
            // Without depth, a cosine of 0.1 gives half the light, and one of 0 or less gives
            // none. With depth, light may come through from elsewhere, so the angle doesn't count.
            const double share =
                m_translucenceDepth == 0 ? std::clamp(double{shine.cosine} / kEdge, 0.0, 1.0) : 1;
            add(diffuse, shine.color, m_translucence * share / 255);
        }
        // Unlike the diffuse sum, this one isn't divided by 255: addShine multiplies it by a blend
        // that is itself a share of 1.
        if (shine.hasHighlight && isShiny())
            add(highlights, shine.color, m_highlight.of(at.normal, at.eye, shine.way));
    }

    void addShine(const AR_ShadedPoint& at, const Rgb& color, const Rgb& highlights, float solid,
                  const AR_Occlusion& seen, const AR_ImageLight* light, const Rgb& covered, AR_Rgba& shown,
                  Rgb& fromImage) const {
        // Plain colours of highlights are shares of 1, those of textures aren't.
        const AR_Rgba own = valueOf(m_specular, at);
        const float scale = m_specular.texture ? 1.0F / 255 : 1;
        const Rgb specular{own[0] * scale, own[1] * scale, own[2] * scale};
        Rgb blend;
        for (size_t i = 0; i < 3; ++i)
            blend[i] = (color[i] / 255 * (1 - m_shading.gloss) + specular[i] * m_shading.gloss) *
                       m_shading.specularity * solid * static_cast<float>(seen.highlights);
        // Gloss leads the blend from the surface's own colour at 0 to the specular one at 1.
        // Highlights are added whatever passes through the surface, so clear ones show them too;
        // only solid weakens them.
        for (size_t i = 0; i < 3; ++i) shown[i] += highlights[i] * blend[i];

        const double cosine = dot(at.normal, at.eye);
        const double edge = m_coat ? m_coat->reflection(cosine) : AR_edge_reflection(m_shading, cosine);
        const Vector way = unit(mirrored(at.eye, at.normal));
        // A negative blur means no shine from the image, though the mirror reflection below can
        // still add to it.
        if (light && m_blur >= 0)
            add(fromImage, times(times(light->from(way, m_blur), blend), covered), edge);
        const float reflectivity = std::clamp(valueOf(m_reflectivity, at)[3], 0.0F, 1.0F) * solid;
        if (reflectivity == 0 || (!m_reflectsBackground && !m_reflection.texture)) return;
        const AR_Rgba reflected =
            m_reflectsBackground ? m_surroundings.reflected(way, at.point) : valueOf(m_reflection, at);
        const Rgb mirror = times(specular, rgbOf(reflected));
        // With an image light, the reflection joins its sum and goes through the same tones;
        // otherwise it is added to the picture directly.
        for (size_t i = 0; i < 3; ++i)
            (light ? fromImage[i] : shown[i]) +=
                mirror[i] * reflectivity * static_cast<float>(edge * seen.reflections);
    }

    /// The map's colours in place of those that come out, by their brightness.
    void remap(AR_Rgba& shown) const {
        // Red alone chooses u, and the mean of all three colours v, which is capped at 1. The
        // colour (255, 127.5, 0) is looked up at u = 1 and v = 0.5.
        const float u = shown[0] / 255, v = std::min(1.0F, (shown[0] + shown[1] + shown[2]) / 765);
        constexpr float kWidth = 0.0001F;
        const AR_Rgba color =
            m_shadingMap.texture->at(u, v, kWidth, kWidth, {.point = {v, u, 0}, .size = kWidth}, shown);
        std::copy_n(color.begin(), 3, shown.begin());
    }

    const AR_Lamps& m_lamps;
    const AR_Surroundings& m_surroundings;
    AR_PreparedMap m_color, m_transparency, m_incandescence, m_diffuse, m_specular, m_reflectivity,
        m_reflection, m_shadingMap;
    Bumps m_displacement, m_bump;
    AR_Shading m_shading;
    AR_Highlight m_highlight;
    float m_blur;
    double m_translucence, m_translucenceDepth;
    float m_opacityDepth;
    // Has to stay declared after m_diffuse, since members are initialised in this order and its
    // constructor asks whether that map has a texture.
    AR_OcclusionMap m_occlusion;
    float m_matte;
    bool m_reflectsBackground, m_showsBackground;
    std::optional<AR_ClearCoat> m_coat;
};

// ---- All of them

AR_Look::AR_Look(const AR_ObjectInfo& object, const AR_Lamps& lamps, const AR_Surroundings& surroundings,
                 bool hidesGlowSources)
    : m_surroundings(surroundings), m_isBare(true) {
    // The slots are walked backwards, so the last one becomes the lowest layer and the first one
    // is laid on top.
    const std::string_view name = object.node ? std::string_view(object.node->name) : std::string_view();
    for (auto slot = object.shaders.rbegin(); slot != object.shaders.rend(); ++slot)
        if (const AR_ShaderInfo* shader = slot->shader()) {
            // Set even if the shader is left out below as a glow source. Such an object then shows
            // what is behind it, not the grey of one without shaders.
            m_isBare = false;
            if (!hidesGlowSources || !shader->hideGlowSource || !(shader->glowIntensity > 0))
                m_layers.push_back(std::make_unique<Layer>(*shader, name, lamps, surroundings));
        }
}
// Defined here because the layers can only be destroyed where Layer is a complete type.
AR_Look::~AR_Look() = default;

AR_Rgba AR_Look::at(const AR_ShadedPoint& point, const AR_Rgba& behind) const {
    constexpr AR_Rgba kBare = {170, 170, 170, 1};
    // All shaders were left out, so what is behind is returned unchanged, without fog for this
    // point.
    if (m_layers.empty() && !m_isBare) return behind;
    AR_Rgba color = m_isBare ? kBare : behind;
    for (const auto& layer : m_layers) color = layer->over(color, point);
    return m_surroundings.fog.seenThrough(color, point.point, point.point + point.eye * point.distance);
}
