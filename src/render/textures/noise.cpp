/*
 * Computes repeatable noise from a table of pseudo-random values that is built at compile time.
 * The functions for one, two and three dimensions read the same table as a row, as a plane of 32
 * by 32 or as a cube of 32 by 32 by 32 values. They blend three neighbours along each axis with
 * quadratic B-splines; the blends leave out the factor 1/2, so the results are scaled once at the
 * end.
 */
#include "render/textures/noise.h"

#include <cmath>
#include <cstdlib>

namespace {

constexpr int kSize = 65535, kCells = 32, kJitters = 3731;

constexpr auto makeLattice() {
    std::array<float, kSize> lattice{};
    uint32_t state = 2413;
    for (float& value : lattice) {
        // The state stays within 16 bits, so values run from -1 to 1. The first state is 4426,
        // which gives about -0.865.
        state = (state * 25173 + 13849) & 0xFFFF;
        value = static_cast<float>(2 * (state / 65535.0) - 1);
    }
    return lattice;
}
constexpr auto kLattice = makeLattice();

constexpr auto makeJitters() {
    std::array<float, kJitters> jitters{};
    uint64_t state = 0x1234ABCD330E;
    for (float& value : jitters) {
        // Overflow in 64 bits does no harm, since just the lowest 48 are kept. The upper 24 of
        // those fit a float exactly, and the result stays below 1.
        state = (state * 0x5DEECE66D + 0xB) & ((uint64_t{1} << 48) - 1);
        value = static_cast<float>(state >> 24) / static_cast<float>(1 << 24);
    }
    return jitters;
}
constexpr auto kJitterTable = makeJitters();

/// Where a coordinate lies: the point of the lattice with its neighbours, and how far behind it.
struct Cell {
    explicit Cell(double at) {
        // Taking the floor off makes negative places wrap too: -0.25 becomes 0.75 and lands on
        // point 24. Rounding can yield 32 for tiny negative ones, which the masks below turn into
        // point 0.
        const double place = (at - std::floor(at)) * kCells;
        const int i = static_cast<int>(place);
        behind = static_cast<float>(place - i);
        points[0] = (i - 1) & (kCells - 1);
        points[1] = i & (kCells - 1);
        points[2] = (i + 1) & (kCells - 1);
    }
    int points[3];
    float behind;
};

/// Twice the quadratic B-spline of three values in a row.
float blend(float a, float b, float c, float t) {
    // Gives a + b at t = 0 and b + c at t = 1, so neighbouring cells meet without a step.
    return ((a - 2 * b + c) * t - 2 * (a - b)) * t + a + b;
}
/// Half of how it rises.
float rise(float a, float b, float c, float t) {
    return (a - 2 * b + c) * t - (a - b);
}
float blendRow(const float* row, const Cell& x) {
    return blend(row[x.points[0]], row[x.points[1]], row[x.points[2]], x.behind);
}
float blendPlane(const float* plane, const Cell& x, const Cell& y) {
    return blend(blendRow(plane + kCells * y.points[0], x), blendRow(plane + kCells * y.points[1], x),
                 blendRow(plane + kCells * y.points[2], x), y.behind);
}

}  // namespace

double AR_noise1(double x) {
    const double place = (x - std::floor(x)) * kCells;
    const int i = static_cast<int>(place);
    const float before = kLattice[static_cast<size_t>(i ? i - 1 : kSize - 1)];
    return 0.25 * blend(before, kLattice[static_cast<size_t>(i)], kLattice[static_cast<size_t>(i + 1)],
                        static_cast<float>(place - i));
}

float AR_noise2(double x, double y) {
    return 0.25F * blendPlane(kLattice.data(), Cell(x), Cell(y));
}

float AR_noise3(double x, double y, double z) {
    const Cell across(x), along(y), up(z);
    const auto plane = [&](int i) {
        return blendPlane(kLattice.data() + kCells * kCells * up.points[i], across, along);
    };
    return 0.125F * blend(plane(0), plane(1), plane(2), up.behind);
}

std::array<float, 2> AR_noise2_gradient(double x, double y) {
    const Cell across(x), along(y);
    float values[3], rises[3];
    for (int i = 0; i < 3; ++i) {
        const float* row = kLattice.data() + kCells * along.points[i];
        values[i] = blendRow(row, across);
        rises[i] = rise(row[across.points[0]], row[across.points[1]], row[across.points[2]], across.behind);
    }
    // Both parts carry the same factor: they are twice the rise per lattice step, or 1/16 of the
    // rise per unit.
    return {blend(rises[0], rises[1], rises[2], along.behind),
            rise(values[0], values[1], values[2], along.behind)};
}

float AR_noise_table_value(int64_t n) {
    // Negative numbers mirror the table: -3 reads the same value as 3.
    return kLattice[static_cast<size_t>(std::abs(n % kSize))];
}

float AR_JitterRow::next() {
    // Steps before reading, so a new row starts with entry 1 and reaches entry 0 last.
    m_place = (m_place + 1) % kJitters;
    return kJitterTable[static_cast<size_t>(m_place)];
}
