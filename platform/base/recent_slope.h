// How fast a value has risen of late, for tools that watch one while it changes.
#pragma once
#include <array>
#include <optional>

namespace qxUtil {

/// Per step, over the last ten values, as the line rises that comes nearest to them. Value number j, counted from 1, stands at j mod 10 of
/// the ring. Nothing before there are ten.
inline std::optional<double> recentSlope(const std::array<double, 10>& ring, int count) {
    constexpr int kValues = 10;
    constexpr double kMiddle = 5.5, kSpread = 82.5;  // of 1 .. 10, and the sum of their squares about it
    if (count < kValues) return std::nullopt;
    double sum = 0;
    for (int k = 1; k <= kValues; ++k) sum += (k - kMiddle) * ring[(count - kValues + k) % kValues];
    return sum / kSpread;
}

}  // namespace qxUtil
