/*
 * Prepares the emission settings of particles for rendering. Frames become whole numbers, and the
 * four textures are sampled once from bottom to top into tables, so rendering can look colours up.
 */
#include "render/textures/particles.h"

#include <cmath>

#include "render/textures/prepared.h"
#include "shading/emission.h"
#include "shading/textures/textures.h"

namespace {

using Ramp = AR_PreparedEmission::Ramp;

std::unique_ptr<const Ramp> rampOf(const AR_TextureType& map) {
    constexpr float kWidth = 1e-5F;
    const AR_PreparedMap prepared(map);
    if (!prepared.texture) return nullptr;
    auto ramp = std::make_unique<Ramp>();
    // The last entry lies at 254/255, just short of the upper edge.
    for (size_t i = 0; i < ramp->size(); ++i) {
        const float way = static_cast<float>(i) / static_cast<float>(ramp->size());
        // Turns from z towards y on the way up. The two parts add up to 1, so the length is not 0.
        qxLinear::Vector across(0, way, 1 - way);
        across.normalize();
        const AR_Spot spot{
            .point = {0.5, way, 0.5}, .normal = across, .direction = across, .size = kWidth, .angle = kWidth};
        (*ramp)[i] = prepared.at(0.5F, way, kWidth, kWidth, spot);
    }
    return ramp;
}

/// Halves go away from 0.
int wholeFrame(float frame) {
    // Limited before the cast, which is undefined beyond the range of int.
    return static_cast<int>(std::round(std::clamp(frame, -1e9F, 1e9F)));
}

}  // namespace

std::unique_ptr<const AR_PreparedEmission> AR_prepare(const AR_Emission& e) {
    if (!e.isOn) return nullptr;
    return std::make_unique<AR_PreparedEmission>(AR_PreparedEmission{
        wholeFrame(e.startFrame), wholeFrame(e.endFrame), std::max(e.blobThreshold, 0.0F), rampOf(e.color),
        rampOf(e.incandescence), rampOf(e.transparency), rampOf(e.size)});
}
