// Which grounds of a row look to the other side than their neighbours.
#pragma once
#include "base/linear/points.h"

/// By the normals where two meet. At a right angle, as on a box, rounding must not tell: both stay as they were drawn.
inline bool liesBehind(const qxLinear::Vector& normal, const qxLinear::Vector& neighbours) {
    constexpr double kClearly = 1e-6;
    return dot(normal, neighbours) < -kClearly;
}
