/*
 * Works out what share of light a surface sends to the eye, from cosines between unit vectors.
 * AR_Highlight turns the shader's settings into constants once, and of() then picks Phong or Blinn
 * for each light; other models have no highlight. The clear coat follows the angle of refraction,
 * and the occlusion map turns one texture value into four shares.
 */
#include "render/shading/reflectance.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using qxLinear::Vector;

AR_Highlight::AR_Highlight(const AR_Shading& shading)
    : m_model(shading.model),
      m_exponent(std::max(shading.shinyness, 0)),
      m_evenness(1 - std::clamp(double{shading.specularRolloff}, 0.0, 1.0)) {
    // At 0 there would be a highlight in one point, and at 1 none at all.
    const double dullness = std::clamp(double{shading.eccentricity}, 0.001, 0.999);
    // Below 0 for every dullness. With an eccentricity of 0.5 it is -4/3, and `spread` in of()
    // falls from 1 along the normal to 0.25 at right angles to it.
    m_sharpness = 1 / (dullness * dullness - 1);
}

double AR_Highlight::of(const Vector& normal, const Vector& eye, const Vector& light) const {
    constexpr double kFaint = 1e-5;
    const double toEye = dot(normal, eye), toLight = dot(normal, light);
    if (m_model == AR_ShadingModel::Phong) {
        // The cosine between the eye and the light's mirrored way, without building that vector.
        const double mirrored = 2 * toEye * toLight - dot(eye, light);
        const double share = mirrored > 0 ? std::pow(std::min(mirrored, 1.0), m_exponent) : 0;
        return share > kFaint ? share : 0;
    }
    if (m_model != AR_ShadingModel::Blinn || !(toLight > 0)) return 0;
    Vector half = light + eye;
    if (!half.normalize()) return 0;
    const double up = std::max(0.0, dot(normal, half)), across = dot(eye, half);
    if (!(across > 0)) return 0;
    const double spread = (m_sharpness + 1) / (up * up + m_sharpness);
    // Small facets shade each other. Divided by the view's cosine: where the view grazes, that has a limit.
    const double lower = std::clamp(toLight, 0.0, std::max(toEye, 0.0)), view = std::max(toEye, 1e-9);
    // Where the light stands higher than the eye, `lower` equals the view's cosine and cancels
    // out, so nothing is divided by a tiny number.
    const double facets = toLight > toEye ? std::min(1 / view, 2 * up / across)
                                          : std::min(1 / view, 2 * up * lower / (across * view));
    const double edge = std::pow(1 - across, 3);
    const double share = (edge + (1 - edge) * m_evenness) * spread * spread * facets;
    return share > kFaint ? share : 0;
}

double AR_ClearCoat::reflection(double cosine) const {
    const double in = std::acos(std::clamp(cosine, 0.0, 1.0));
    const double through = std::asin(std::min(std::sin(in) / index, 1.0));
    const double less = in - through, sum = in + through;
    const auto square = [](double x) { return x * x; };
    double share;
    constexpr double kStraight = 1e-4;
    // Both angles go to 0 here, and the quotients of sines and tangents below would become 0/0.
    if (in < kStraight)
        share = 2 * square((index - 1) / (index + 1));
    else if (sum < std::numbers::pi / 2)
        share = square(std::sin(less) / std::sin(sum)) + square(std::tan(less) / std::tan(sum));
    else
        share = square(std::sin(less));
    return std::clamp(scale * share + bias, 0.0, 1.0);
}

double AR_edge_reflection(const AR_Shading& shading, double cosine) {
    if (shading.model != AR_ShadingModel::Blinn) return 1;
    const double edge = std::pow(1 - std::clamp(cosine, 0.0, 1.0), 3);
    // With a rolloff of 0.7, this is 0.3 straight on, 0.3875 at a cosine of 0.5 and 1 at the edge.
    return edge + (1 - edge) * (1 - std::clamp(double{shading.specularRolloff}, 0.0, 1.0));
}

AR_OcclusionMap::AR_OcclusionMap(const AR_ShaderInfo& shader, bool isMapped)
    : m_isMapped(isMapped),
      m_diffuse(double{shader.shading.diffuse.number()}),
      m_contrast(double{shader.aoContrast}),
      m_exponent(std::pow(8, -double{shader.aoConcentration})) {}

AR_Occlusion AR_OcclusionMap::at(float value) const {
    const double open = std::clamp(double{value}, 0.0, 1.0);
    if (!m_isMapped) return {.diffuse = open};
    // A contrast of 0 gives 1 for any value. With contrast and concentration 1, the exponent is
    // 1/8: a value of 0.5 leaves 0.917 of the diffuse value but 0.5 of the ambient light.
    const auto share = [&](double exponent) {
        return m_contrast * std::pow(open, exponent) + 1 - m_contrast;
    };
    return {.diffuse = share(m_exponent) * m_diffuse,
            .ambient = share(1),
            .highlights = share(std::pow(m_exponent, 1.2)),
            .reflections = share(std::pow(m_exponent, 1.5))};
}
