/*
 * Picks a shift from two boxes: the first one's lower corner, rounded per axis to a multiple of
 * the largest power of two within their joint size.
 */
#include "nurbs/meeting/far_shapes.h"

#include <algorithm>
#include <cmath>

nurbs::Vector3 nurbs::wayToFarShapes(const zq_mmbox& a, const zq_mmbox& b) {
    constexpr double kFar = 100;
    double size = 0, away = 0;
    for (int c = 0; c < 3; ++c) {
        size = std::max(size, std::max(a.max[c], b.max[c]) - std::min(a.min[c], b.min[c]));
        away = std::max({away, std::abs(a.min[c]), std::abs(a.max[c])});
    }
    if (!(size > 0 && away > kFar * size && std::isfinite(away))) return {};
    // A size of 3 gives unit 2, so 1001.5 becomes 1002.
    const double unit = std::exp2(std::floor(std::log2(size)));
    Vector3 way;
    for (int c = 0; c < 3; ++c) way[c] = unit * std::round(a.min[c] / unit);
    return way;
}
