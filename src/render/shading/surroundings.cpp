/*
 * Prepares the background, mattes, fog, tone curve and image light, so that later questions only
 * read. AR_Surroundings builds them from the environment: behind() lays mattes over the backdrop
 * or background for the camera, while reflected() asks the image light first and the background
 * otherwise. AR_ImageLight samples its picture once into nine harmonics for diffuse(), whereas
 * from() reads the picture itself. Neither behind() nor reflected() applies fog or tones; callers
 * have to do that.
 */
#include "render/shading/surroundings.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "images/sampled.h"
#include "render/textures/pictures.h"
#include "shading/environment.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr double kPi = std::numbers::pi;

/// In proportion to the first nine spherical harmonics.
std::array<float, 9> harmonicsAt(const Vector& d) {
    const auto x = static_cast<float>(d[0]), y = static_cast<float>(d[1]), z = static_cast<float>(d[2]);
    return {0.282095F,
            0.488603F * y,
            0.488603F * z,
            0.488603F * x,
            1.092548F * x * y,
            1.092548F * y * z,
            1.092548F * x * z,
            0.315392F * (3 * z * z - 1),
            0.546274F * (x * x - y * y)};
}

}  // namespace

// ---- Tones

AR_ToneMap::AR_ToneMap(const AR_ImageLighting& settings)
    : m_exposure(std::exp2(settings.exposure)),
      m_saturation(settings.saturation),
      m_power(settings.gamma > 0 ? 1 / settings.gamma : 1) {}

std::array<float, 3> AR_ToneMap::operator()(const std::array<float, 3>& color) const {
    const float grey = 255 * AR_luminance({color[0], color[1], color[2], 0});
    std::array<float, 3> mapped;
    for (size_t i = 0; i < 3; ++i) {
        // A saturation above 1 can push a channel below 0. It is cut off there, since a broken
        // power of a negative number is no number.
        const float value = std::max(0.0F, grey + (color[i] - grey) * m_saturation) * m_exposure;
        // With a gamma of 2 the power is 0.5, and a value of 63.75 becomes 127.5; 0 and 255 stay
        // where they are.
        mapped[i] = m_power == 1 ? value : 255 * std::pow(value / 255, m_power);
    }
    return mapped;
}

// ---- Light from an image

AR_ImageLight::AR_ImageLight(std::shared_ptr<const SampledImage> image, float rotation)
    : m_image(std::move(image)), m_turn(rotation / 360) {
    // What surfaces gather is so smooth that few samples tell it all.
    constexpr int kColumns = 64, kRows = 32;
    // The factors by which a cosine lobe weakens the three bands of harmonics, divided by pi. An
    // evenly white image therefore gives exactly its own white in diffuse().
    constexpr float kGathered[] = {1, 2.0F / 3, 2.0F / 3, 2.0F / 3, 0.25F, 0.25F, 0.25F, 0.25F, 0.25F};
    double whole = 0;
    // The first pass only sums up the cosines of the rows, which shrink towards the poles. The
    // second divides by that sum, so that the weights of all samples add up to 4 pi, the whole
    // sphere.
    for (int pass = 0; pass < 2; ++pass)
        for (int row = 0; row < kRows; ++row) {
            const double height = ((row + 0.5) / kRows - 0.5) * kPi, share = std::cos(height);
            if (pass == 0) {
                whole += share * kColumns;
                continue;
            }
            for (int column = 0; column < kColumns; ++column) {
                const double turn = 2 * kPi * (column + 0.5) / kColumns;
                const Vector way(share * std::sin(turn), -share * std::cos(turn), std::sin(height));
                // Reads through from(), which needs m_image and m_turn to be set by now. The blur
                // is one column wide, so that details between the samples still count.
                const std::array<float, 3> color = from(way, 1.0F / kColumns);
                const std::array<float, 9> harmonics = harmonicsAt(way);
                const auto weight = static_cast<float>(4 * kPi * share / whole);
                for (size_t i = 0; i < 9; ++i)
                    for (size_t c = 0; c < 3; ++c)
                        m_harmonics[i][c] += harmonics[i] * kGathered[i] * weight * color[c];
            }
        }
}

std::array<float, 3> AR_ImageLight::diffuse(const Vector& normal) const {
    std::array<float, 3> sum{};
    const std::array<float, 9> harmonics = harmonicsAt(normal);
    for (size_t i = 0; i < 9; ++i)
        for (size_t c = 0; c < 3; ++c) sum[c] += harmonics[i] * m_harmonics[i][c];
    // Nine harmonics can swing below 0 opposite a strong light.
    for (float& channel : sum) channel = std::max(channel, 0.0F);
    return sum;
}

std::array<float, 3> AR_ImageLight::from(const Vector& way, float blur) const {
    const double aside = std::hypot(way[0], way[1]);
    // The way along -y meets the middle of the image at 0.5, and +x meets 0.75. Straight up gives
    // a v of 1. Only angles count, so `way` needn't have the length 1.
    const auto u = static_cast<float>(std::atan2(way[0], -way[1]) / (2 * kPi) + 0.5);
    const auto v = static_cast<float>(std::atan2(way[2], aside) / kPi + 0.5);
    const std::array<float, 4> color = m_image->at(u + m_turn, v, blur, true, false);
    return {color[0], color[1], color[2]};
}

float AR_ImageLight::blurOf(const AR_Shading& shading) {
    double exponent = shading.shinyness;
    if (shading.model == AR_ShadingModel::Blinn) {
        const double dullness = double{shading.eccentricity};
        const double width = dullness * (4 * dullness * dullness + 1.5);
        // Turns the eccentricity into a Phong exponent: 0.3 gives a width of 0.558, an exponent of
        // about 6.9 and a blur of about 0.14. At 0 the exponent is infinite, and the clamp below
        // makes it 100. That clamp keeps results between about 0.037 and 1/3.
        exponent = width > 0 ? 2 / (width * width) + 0.5 : HUGE_VAL;
    } else if (shading.model != AR_ShadingModel::Phong) {
        return -1;
    }
    // As wide as the highlight is where it has lost half of its light.
    return static_cast<float>(std::acos(std::pow(0.5, 1 / std::clamp(exponent, 1.0, 100.0))) / kPi);
}

// ---- Fog

AR_PreparedFog::AR_PreparedFog(const AR_Fog& fog)
    : m_type(fog.type),
      m_color(AR_plain(fog.color)),
      m_low(double{fog.type == 2 ? fog.minAltitude : fog.min}),
      m_high(double{fog.type == 2 ? fog.maxAltitude : fog.max}) {
    constexpr double kThickest = 1e-5;
    // seenThrough() divides by these, so they must not be 0.
    for (size_t i = 0; i < 3; ++i) m_depth[i] = std::max(double{fog.depth[i]}, kThickest);
    if (m_type == 3 && m_low > m_high) std::swap(m_low, m_high);
    // For other types m_upTo stays empty, and densityBetween() must not be called.
    if (m_type != 2) return;

    constexpr int kLayers = 512;
    constexpr float kWidth = 1.0F / kLayers;
    const AR_PreparedMap density(fog.density);
    // With the leading 0 there are 513 sums for 512 layers, and the density between two borders is
    // the difference of their sums.
    m_upTo.push_back(0);
    for (int i = 0; i < kLayers; ++i) {
        const float v = (float(i) + 0.5F) * kWidth;
        const Point at(fog.column, v, 0);
        const float alpha =
            density.texture ? density.at(fog.column, v, kWidth, kWidth, {.point = at, .size = kWidth})[3] : 1;
        m_upTo.push_back(m_upTo.back() + double{alpha * fog.alphaGain + fog.alphaOffset} * kWidth);
    }
}

/// The mean on a straight way between two altitudes. Layers that are looked along have their own density.
double AR_PreparedFog::densityBetween(double heightA, double heightB) const {
    // Also the answer where the altitudes are equal or the wrong way round, as only the distances
    // of type 3 are swapped.
    if (!(m_high > m_low)) return 0;
    constexpr double kFlat = 1e-3;
    double a = (std::min(heightA, heightB) - m_low) / (m_high - m_low);
    double b = (std::max(heightA, heightB) - m_low) / (m_high - m_low);
    // Ways that are almost level are widened to a thousandth of the range around their middle,
    // which keeps the division below away from 0.
    if (b - a < kFlat) a = (a + b - kFlat) / 2, b = a + kFlat;
    const auto upTo = [&](double t) {
        const auto layers = static_cast<double>(m_upTo.size() - 1);
        // Parts outside the range add nothing, yet they count for the length. With a density of 1
        // from 0 to 10, a way from 5 to 20 has a mean of 0.5 / 1.5, a third.
        const double at = std::clamp(t, 0.0, 1.0) * layers;
        // Held one below the last border, so that `below + 1` still exists at the very top.
        const auto below = static_cast<size_t>(std::min(at, layers - 1));
        return std::lerp(m_upTo[below], m_upTo[below + 1], at - double(below));
    };
    return (upTo(b) - upTo(a)) / (b - a);
}

AR_Rgba AR_PreparedFog::seenThrough(const AR_Rgba& color, const Point& from, const Point& eye) const {
    if (m_type == 0) return color;
    double length = distance(from, eye);
    if (m_type == 2) length *= densityBetween(from[2], eye[2]);
    // Only the stretch between the two distances is foggy: with 10 and 50, a point 30 away has 20
    // of fog before it, and one 80 away has 40.
    if (m_type == 3) length = std::max(0.0, std::min(length, m_high) - std::max(0.0, m_low));
    AR_Rgba seen = color;
    for (size_t i = 0; i < 3; ++i) {
        // Each channel has its own depth, and a length equal to it lets about 37 percent pass. A
        // gain or offset below 0 can make the length negative; held at 0, fog never amplifies a
        // colour.
        const auto passes = static_cast<float>(std::exp(-std::max(length, 0.0) / m_depth[i]));
        seen[i] = color[i] * passes + m_color[i] * (1 - passes);
    }
    return seen;
}

// ---- The background

namespace {

std::unique_ptr<const AR_ImageLight> lightOf(const std::string& image, float rotation) {
    auto picture = AR_picture(image);
    // Without a picture there is no light, and reflected() falls back on the background.
    return picture ? std::make_unique<AR_ImageLight>(std::move(picture), rotation) : nullptr;
}

/// Those with an order share the room before the nearest and behind the farthest thing.
std::vector<double> depthsOf(std::span<const AR_MattePlane> mattes, const AR_PictureFrame& frame) {
    double highest = 0, lowest = 0;
    for (const AR_MattePlane& matte : mattes)
        if (!matte.hasDepth) highest = std::max(highest, matte.order), lowest = std::min(lowest, matte.order);
    constexpr double kRoom = 0.1;
    // One entry for each matte, in the order given, because the constructor looks them up by
    // index. Orders of 1 and 2 lie 0.033 and 0.067 before the near plane; the 1 added to the
    // highest keeps them from using up the room.
    std::vector<double> depths;
    for (const AR_MattePlane& matte : mattes) {
        const double order = matte.order;
        depths.push_back(matte.hasDepth ? matte.depth
                         : order > 0    ? frame.near - kRoom * order / (highest + 1)
                         : order < 0    ? frame.far - kRoom * order / (lowest - 1)
                                        : frame.far - kRoom);
    }
    return depths;
}

}  // namespace

AR_Surroundings::AR_Surroundings(const AR_EnvironmentInfo& environment, const std::string& image,
                                 std::span<const AR_MattePlane> mattes, const AR_PictureFrame& frame)
    : fog(environment.fog),
      tones(environment.imageLighting),
      light(lightOf(image, environment.imageLighting.rotation)),
      m_color(environment.background.color),
      m_onlyReflected(std::getenv("VOREL_BACKGROUND_IN_REFLECTIONS_ONLY")),
      m_backdrop(AR_picture(environment.background.backdrop)),
      m_pixelAspect(frame.pixelAspect > 0 ? frame.pixelAspect : 1) {
    const AR_TextureInfo* texture = environment.background.color.texture.get();
    // The raw texture is followed only if a prepared one exists.
    m_isAround = m_color.texture && texture->kind().form == AR_TextureForm::Environment;
    const std::vector<double> depths = depthsOf(mattes, frame);
    // Mattes without a usable texture are dropped here.
    for (size_t i = 0; i < mattes.size(); ++i)
        if (auto prepared = mattes[i].texture ? AR_prepare(*mattes[i].texture) : nullptr)
            m_mattes.push_back({std::move(prepared), depths[i]});
    // behind() paints in this order, so nearer mattes cover farther ones. Of two at the same
    // depth, the one given later ends on top.
    std::ranges::stable_sort(m_mattes, std::greater(), &Matte::depth);
}

AR_Rgba AR_Surroundings::behind(float x, float y, const Vector& way, double depth) const {
    constexpr float kWidth = 0.001F;
    AR_Rgba color{0, 0, 0, 0};
    const AR_Spot spot{.point = Point(x, y, 1), .normal = way, .direction = way, .angle = kWidth};
    if (m_backdrop)
        color =
            AR_plain({m_backdrop->at(x, y, 0)[0], m_backdrop->at(x, y, 0)[1], m_backdrop->at(x, y, 0)[2]});
    else if (m_onlyReflected)
        color[3] = 1;
    else
        color = m_color.at(x, y, kWidth, kWidth, spot);
    for (const Matte& matte : m_mattes) {
        // A depth of 0 stands for no limit, and all mattes are shown.
        if (depth > 0 && matte.depth > depth) continue;
        // Stretches around the middle of the picture: with an aspect of 2, an x of 0.75 reads the
        // matte at 1, while 0.5 stays.
        const auto wide = static_cast<float>(0.5 + (double{x} - 0.5) * m_pixelAspect);
        const AR_Rgba over = matte.texture->at(wide, y, kWidth, kWidth, spot);
        color = AR_mix(color, {over[0], over[1], over[2], 1}, std::clamp(over[3], 0.0F, 1.0F));
    }
    return color;
}

AR_Rgba AR_Surroundings::reflected(const Vector& way, const Point& from) const {
    constexpr float kWidth = 0.001F;
    if (light) {
        const std::array<float, 3> color = light->from(way, kWidth);
        // With an image light, the background's own colour and texture are left out of
        // reflections.
        return AR_plain(color);
    }
    // A picture behind the scene isn't around it.
    if (m_color.texture && !m_isAround) return {};
    return m_color.at(0, 0, kWidth, kWidth,
                      {.point = from, .normal = way, .direction = way, .angle = kWidth});
}

bool AR_has_photo_effects(const AR_EnvironmentInfo& environment) {
    const AR_ColorMap& filter = environment.filter;
    // Compared exactly: even 254 in one channel counts as a filter.
    const bool isWhite = filter.value[0] == 255 && filter.value[1] == 255 && filter.value[2] == 255;
    return environment.filmGrain != 0 || !isWhite || (filter.texture && filter.texture->active);
}
