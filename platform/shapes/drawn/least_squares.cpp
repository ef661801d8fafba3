/*
 * Solves for two factors by splitting y into a part along x and a rest at right angles to it, so
 * that each factor follows from a single division.
 */
#include "shapes/drawn/least_squares.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace {

// Runs over the length of a; b must not be shorter.
double dot(std::span<const double> a, std::span<const double> b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

}  // namespace

std::pair<double, double> MO_least_squares_2(std::span<const double> x, std::span<const double> y,
                                             std::span<const double> z) {
    // The longer one first, as in a QR decomposition with pivots
    if (dot(y, y) > dot(x, x)) {
        // Swapped once at most, as the second call finds the longer list first. The names are
        // swapped back here.
        const auto [b, a] = MO_least_squares_2(y, x, z);
        return {a, b};
    }
    const double length = std::sqrt(dot(x, x));
    const double nothing = std::clamp(length * 1e-6, 1e-9, 1e-5);
    if (!(length > nothing)) return {0, 0};

    const double alongX = dot(x, y) / (length * length);
    std::vector<double> rest(y.begin(), y.end());  // what y says beyond x
    for (size_t i = 0; i < rest.size(); ++i) rest[i] -= alongX * x[i];
    const double restLength = std::sqrt(dot(rest, rest));
    const double b = restLength > nothing ? dot(rest, z) / (restLength * restLength) : 0;
    // For x = (2, 0), y = (1, 1), z = (3, 1), `alongX` is 0.5 and b is 1, so a is 1.5 - 0.5 = 1.
    return {dot(x, z) / (length * length) - b * alongX, b};
}
