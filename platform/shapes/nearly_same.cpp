/*
 * Compares two surfaces by their knots and control points, each array with a tolerance scaled to
 * its own numbers.
 */
#include "shapes/nearly_same.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/records.h"

/// Of the largest number among them: mirror images have more of it.
static bool areNear(const std::vector<double>& these, const std::vector<double>& those) {
    constexpr double kRounding = 1e-9;
    double size = 0;
    for (const double number : these) size = std::max(size, std::abs(number));
    // Arrays of different lengths are unequal. If the largest number is 1000, two numbers may
    // differ by 1e-6.
    return std::ranges::equal(these, those,
                              [=](double a, double b) { return std::abs(a - b) <= kRounding * size; });
}

bool MS_is_nearly_same(const zq_surface& a, const zq_surface& b) {
    return areNear(a.u.knots, b.u.knots) && areNear(a.v.knots, b.v.knots) && areNear(a.cvs, b.cvs);
}
