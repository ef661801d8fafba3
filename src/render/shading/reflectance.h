// How light comes back from surfaces.
#pragma once
#include "base/linear/points.h"
#include "shading/shaders.h"

/// Of light that comes from there, the share that goes to the eye as a highlight. All have the length 1.
class AR_Highlight {
 public:
    explicit AR_Highlight(const AR_Shading& shading);
    double of(const qxLinear::Vector& normal, const qxLinear::Vector& eye,
              const qxLinear::Vector& light) const;

 private:
    AR_ShadingModel m_model;
    double m_exponent;   ///< of Phong's
    double m_sharpness;  ///< of Blinn's
    double m_evenness;   ///< what is reflected straight on, of what is where the view grazes
};

/// Varnish reflects by its own.
struct AR_ClearCoat {
    double index = 1.8;  ///< of refraction
    double scale = 1, bias = 0;

    /// `cosine` is that between the normal and the way to the eye.
    double reflection(double cosine) const;
};
/// How much more surfaces without it reflect where the view grazes.
double AR_edge_reflection(const AR_Shading& shading, double cosine);

/// How much of each kind of light reaches a place that doesn't see all of its surroundings.
struct AR_Occlusion {
    double diffuse = 1;  ///< with what the surface scatters
    double ambient = 1, highlights = 1, reflections = 1;
};
/// A texture on a shader's diffuse value has the places that see little darker. A plain value darkens nothing else.
class AR_OcclusionMap {
 public:
    AR_OcclusionMap(const AR_ShaderInfo& shader, bool isMapped);
    /// `value` is what the texture has there, or the plain value.
    AR_Occlusion at(float value) const;

 private:
    bool m_isMapped;
    double m_diffuse, m_contrast, m_exponent;
};
