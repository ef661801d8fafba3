// The shape that the car's curves are drawn from. Lengths are centimetres: x to the rear, y to the left, z up.
#pragma once
#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/linear/points.h"

namespace car {

using qxLinear::Point;

inline constexpr double kDoor = 140, kRear = 235;  ///< where the door begins and ends
inline constexpr double kBelt =
    0.82;  ///< the height on the flank at which the door ends and the cabin begins
inline constexpr double kHub[] = {78, 0, 29};

/// The flank: t from the middle of the nose to the rear, h from the sill to above the bonnet.
inline Point flank(double t, double h) {
    const double nose = 5 - 20 * h * (1 - h) + 6 * h * h * h, width = 81 + 32 * h * (1 - h) - 3 * h;
    const double back = 1 - std::pow(1 - t, 4);
    const double x = nose + (kRear - nose) * (0.25 * t * t + 0.75 * t * t * t), y = width * back;
    const double low = 22, high = 72 + 30 * (1 - std::pow(1 - x / kRear, 2));
    return {x, y, low + (high - low) * h};
}
/// Where along the flank x is reached at that height.
inline double whereOnFlank(double x, double h) {
    double low = 0, high = 1;
    for (int i = 0; i < 60; ++i) {
        const double middle = (low + high) / 2;
        (flank(middle, h)[0] < x ? low : high) = middle;
    }
    return low;
}

inline Point bonnet(double x, double y) {
    const double along = (x + 12) / 155;
    return {x, y,
            60 + 36 * (1 - std::pow(1 - along, 2)) - 9 * std::pow(y / 85, 2) -
                1.5 * std::cos(y / 85 * std::numbers::pi)};
}

/// The cabin: p from the cowl to the rear, t from its middle down to the belt. It begins below the bonnet, and ends inside the door.
inline Point cabin(double p, double t) {
    const double x = std::lerp(134., kRear, p), behind = (x - kDoor) / (kRear - kDoor);
    const double up = 1 - std::pow(1 - behind, 2.3);
    const Point door = flank(whereOnFlank(x, kBelt - 0.02), kBelt - 0.02);
    const double y = (door[1] - 0.6) * (0.84 * (1 - std::pow(1 - t, 3)) + 0.16 * t * t);
    const double roof = bonnet(139, y)[2] - 0.6 + 44 * up;
    return {x, y, std::lerp(roof, door[2], std::pow(t, std::lerp(7., 3.5, std::min(1., 3 * p))))};
}

}  // namespace car
