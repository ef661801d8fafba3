// A colour as files and records keep it.
#pragma once

namespace qxUtil {

/// Opaque black at first. Each part runs from 0 to 1.
struct Color {
    float red = 0.0F;
    float green = 0.0F;
    float blue = 0.0F;
    float alpha = 1.0F;

    friend constexpr bool operator==(const Color&, const Color&) = default;
};

}  // namespace qxUtil
