/*
 * Shows as a colour how far and which way a projection shifts each place of a surface: it asks for
 * the projected parameters, takes them from the surface's own, and turns the difference into hue
 * and brightness.
 */
#include "render/textures/projection_moves.h"

#include <cmath>
#include <numbers>

namespace {

class Moves final : public AR_PreparedTexture {
 public:
    explicit Moves(std::shared_ptr<const AR_PreparedTexture> parameters)
        : m_parameters(std::move(parameters)) {}

    AR_Rgba at(float u, float v, float uWidth, float vWidth, const AR_Spot& spot,
               AR_Rgba under) const override {
        // The surface's own parameters lie below, so that places which the projection leaves out
        // count as unmoved and come out black.
        const AR_Rgba there = m_parameters->at(u, v, uWidth, vWidth, spot, {u, v, 0, 0});
        const float alongU = u - there[0], alongV = v - there[1];
        // An `alongU` of 0.3 alone gives -90, which becomes 270; an `alongV` of 0.3 alone gives
        // 180.
        const float hue = -std::atan2(alongU, -alongV) * 180 / std::numbers::pi_v<float>;
        const std::array<float, 3> color =
            AR_hsv_to_rgb({hue < 0 ? hue + 360 : hue, 1, std::min(std::hypot(alongU, alongV), 1.0F)});
        return {255 * color[0], 255 * color[1], 255 * color[2], under[3]};
    }

 private:
    std::shared_ptr<const AR_PreparedTexture> m_parameters;
};

}  // namespace

std::shared_ptr<const AR_PreparedTexture> AR_prepare_projection_moves(const AR_TextureInfo& projection) {
    auto parameters = AR_prepare_parameters(projection);
    return parameters ? std::make_shared<Moves>(std::move(parameters)) : nullptr;
}
