// What lies around rendered surfaces: the background with what stands before it, fog, and the image that lights the scene. All of it is
// prepared once; any number of threads can ask.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "render/textures/prepared.h"

class SampledImage;
struct AR_EnvironmentInfo;
struct AR_Fog;
struct AR_ImageLighting;
struct AR_Shading;

/// Makes what images and lamps measured fit for a screen.
class AR_ToneMap {
 public:
    AR_ToneMap() = default;
    explicit AR_ToneMap(const AR_ImageLighting& settings);
    /// Red, green and blue from 0 to 255.
    std::array<float, 3> operator()(const std::array<float, 3>& color) const;

 private:
    float m_exposure = 1, m_saturation = 1, m_power = 1;
};

/// Light from an image that goes round the scene once, from the bottom to the top.
class AR_ImageLight {
 public:
    AR_ImageLight(std::shared_ptr<const SampledImage> image, float rotation);

    /// What a dull white surface shows that looks that way.
    std::array<float, 3> diffuse(const qxLinear::Vector& normal) const;
    /// What comes from around there; `blur` is how much of the whole round counts.
    std::array<float, 3> from(const qxLinear::Vector& way, float blur) const;
    /// How widely a shader blurs what it reflects. Negative where it reflects nothing.
    static float blurOf(const AR_Shading& shading);

 private:
    std::shared_ptr<const SampledImage> m_image;
    float m_turn;
    std::array<std::array<float, 3>, 9> m_harmonics{};  ///< of the light that surfaces gather
};

/// A texture that fills the picture or a part of it, before the background.
struct AR_MattePlane {
    const AR_TextureInfo* texture = nullptr;
    bool hasDepth = false;
    double depth = 0;  ///< from the eye, if it has one
    double order = 0;  ///< else: above 0 before everything, the higher the nearer; below 0 behind
};

class AR_PreparedFog {
 public:
    explicit AR_PreparedFog(const AR_Fog& fog);
    /// What of a colour at the one place arrives at the other.
    AR_Rgba seenThrough(const AR_Rgba& color, const qxLinear::Point& from, const qxLinear::Point& eye) const;

 private:
    double densityBetween(double heightA, double heightB) const;

    int m_type;
    AR_Rgba m_color;
    std::array<double, 3> m_depth;
    double m_low, m_high;        ///< altitudes, or distances from the eye
    std::vector<double> m_upTo;  ///< the density of layers, summed up from the lowest one
};

struct AR_PictureFrame {
    double near = 0.1, far = 1000;  ///< what the camera sees lies between
    double pixelAspect = 1;
};

class AR_Surroundings {
 public:
    /// `image` lights the scene; without a name there is none.
    explicit AR_Surroundings(const AR_EnvironmentInfo& environment, const std::string& image = {},
                             std::span<const AR_MattePlane> mattes = {}, const AR_PictureFrame& frame = {});

    /// What a camera sees where there is nothing else, at a place of its picture from 0 to 1. Only mattes that are nearer than `depth`.
    AR_Rgba behind(float x, float y, const qxLinear::Vector& way, double depth = 0) const;
    /// What surfaces reflect from there.
    AR_Rgba reflected(const qxLinear::Vector& way, const qxLinear::Point& from) const;

    const AR_PreparedFog fog;
    const AR_ToneMap tones;
    const std::unique_ptr<const AR_ImageLight> light;

 private:
    struct Matte {
        std::shared_ptr<const AR_PreparedTexture> texture;
        double depth;
    };
    AR_PreparedMap m_color;
    bool m_isAround = false;  ///< the background lies around the scene, not behind the picture
    bool m_onlyReflected;
    std::shared_ptr<const SampledImage> m_backdrop;
    std::vector<Matte> m_mattes;  ///< the farthest first
    double m_pixelAspect;
};

/// The picture is changed as a whole after it was rendered: by grain, or by a filter's colour.
bool AR_has_photo_effects(const AR_EnvironmentInfo& environment);
