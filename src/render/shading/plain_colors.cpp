/*
 * Gives one flat opaque colour for a normal or for an object's first shader, and asks no lights or
 * textures.
 */
#include "render/shading/plain_colors.h"

#include <cmath>

#include "shading/render_info.h"
#include "shading/shaders.h"

AR_Rgba AR_normal_color(const qxLinear::Vector& normal, bool countsBackward) {
    AR_Rgba color{0, 0, 0, 1};
    for (int i = 0; i < 3; ++i)
        if (normal[i] > 0 || countsBackward) color[size_t(i)] = static_cast<float>(255 * std::abs(normal[i]));
    return color;
}

AR_Rgba AR_plain_color(const AR_ObjectInfo& object) {
    const AR_ShaderInfo* shader = object.shaders.empty() ? nullptr : object.shaders.front().shader();
    // Objects without any shader, or whose first entry has none, get an even grey.
    if (!shader) return {170, 170, 170, 1};
    const auto& [red, green, blue, alpha] = shader->color.value;
    return {red, green, blue, 1};
}
