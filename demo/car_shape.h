// The shape that the car's curves are drawn from. Lengths are centimetres: x to the rear, y to the left, z up.
#pragma once
#include <algorithm>
#include <cmath>

#include "base/linear/points.h"

namespace car {

using qxLinear::Point;

inline constexpr double kDoor[] = {141, 262};  ///< where the door begins and ends
inline constexpr double kAxles[] = {76, 324}, kHubHeight = 29;

/// From above: t from the middle of the front (0) past the widest place (1) to the middle of the rear (2).
inline Point around(double t, double front, double rear, double width) {
    const double u = t - 1, along = u * (1.8125 - 1.125 * u * u + 0.3125 * std::pow(u, 4));
    return {std::lerp(front, rear, (1 + along) / 2), width * (1 - std::pow(u, 4)), 0};
}
inline double hill(double x, double middle, double length) {
    return std::exp(-std::pow((x - middle) / length, 2));
}
/// 1 over the wheels, where the body swells.
inline double swell(double x) {
    return hill(x, kAxles[0], 55) + 1.3 * hill(x, kAxles[1], 65);
}

/// The bonnet, and what lies behind it as far as the tail.
inline Point top(double x, double y) {
    const double ahead = std::max(0., 1 - x / 200), behind = std::max(0., x / 200 - 1);
    return {x, y,
            90 - 32 * std::pow(ahead, 2.4) - 9 * std::pow(behind, 3) - 9 * std::pow(y / 85, 2) +
                3 * swell(x) * (hill(y, 72, 32) + hill(y, -72, 32))};
}
/// The flank: t as from above, h from the sill to a little above the bonnet.
inline Point flank(double t, double h) {
    Point at = around(t, 4 - 22 * h * (1 - h) + 8 * h * h * h, 402 + 20 * h * (1 - h),
                      79 + 30 * h * (1 - h) - 3 * h);
    at[1] *= 1 + 0.035 * swell(at[0]);
    at[2] = std::lerp(20, top(at[0], at[1])[2] + 5, h);
    return at;
}
/// Where along the flank x is reached at that height.
inline double whereOnFlank(double x, double h) {
    double low = 0, high = 2;
    for (int i = 0; i < 60; ++i) {
        const double middle = (low + high) / 2;
        (flank(middle, h)[0] < x ? low : high) = middle;
    }
    return low;
}

/// Windows and pillars: t as from above, h from below the bonnet to above the roof.
inline Point cabin(double t, double h) {
    Point at = around(t, 112 + 76 * h, 400 - 130 * h, 75 - 14 * h - 6 * h * h);
    at[2] = 78 + 50 * h;
    return at;
}
inline Point roof(double x, double y) {
    return {x, y, 122 - 7 * std::pow((x - 215) / 100, 2) - 5 * std::pow(y / 60, 2)};
}

}  // namespace car
