// Directions at right angles to others, for shapes that are drawn along axes.
#pragma once
#include <cmath>

#include "base/linear/points.h"
#include "base/rounding.h"

namespace qxLinear {

/// A unit vector across the direction, near the first axis that stands across it as much as any. With `orthogonalVector` roundings decide
/// between axes that do so alike, and what hangs on it jumps by a quarter turn when a shape is moved.
inline Vector steadyAcross(const Normal& direction) {
    int flattest = 0;
    for (const int i : {1, 2})
        if (std::abs(direction[i]) < std::abs(direction[flattest]) - qx::kNothing) flattest = i;
    Vector result = Vector::axis(flattest);
    result -= project(result, direction);
    result.normalize();
    return result;
}

}  // namespace qxLinear
