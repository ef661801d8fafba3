// Waves of length 1 that patterns are shaped with.
#pragma once
#include <cmath>
#include <numbers>

inline double AR_sineOf(double turns) {
    return std::sin(2 * std::numbers::pi * turns);
}
/// Much like a sine, made of two parabolas.
inline float AR_wave(float turns) {
    const float part = turns - std::floor(turns);
    const float side = part < 0.5F ? part - 0.25F : part - 0.75F;
    return part < 0.5F ? 1 - 16 * side * side : 16 * side * side - 1;
}
