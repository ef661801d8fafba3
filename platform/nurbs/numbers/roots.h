// Where a function that rises all the way, or stays level for a while, passes 0.
#pragma once
#include <algorithm>
#include <cmath>
#include <numeric>

namespace nurbs {

/// From a guess, by Newton's steps, and halves where these would leave the bounds. The function answers its value and its slope.
template <class Function>
double rootNear(const Function& f, double low, double high, double guess, double same) {
    constexpr int kMostSteps = 60;
    double t = guess;
    for (int i = 0; i < kMostSteps && high - low > same; ++i) {
        const auto [value, slope] = f(t);
        (value < 0 ? low : high) = t;
        const double next = t - value / slope;
        if (std::abs(next - t) <= same) return std::clamp(next, low, high);
        t = next > low && next < high ? next : std::midpoint(low, high);
    }
    return std::clamp(t, low, high);
}

/// From a place where it isn't above 0 to one where it isn't below. A value within `nothing` counts as 0.
template <class Function>
double rootBetween(const Function& f, double from, double to, double nothing = 0) {
    double below = f(from), above = f(to);
    if (!(below < 0)) return from;
    if (!(above > 0)) return to;
    constexpr double kSame = 1e-15;
    constexpr int kMostSteps = 200;
    // The chord finds it at once where the function is nearly straight; every third step halves what is left.
    for (int i = 0; i < kMostSteps && std::abs(to - from) > kSame * (std::abs(from) + std::abs(to)); ++i) {
        const double chord = from - below * (to - from) / (above - below);
        const double middle = i % 3 == 2 ? std::midpoint(from, to) : chord;
        const double value = f(middle);
        if (std::abs(value) <= nothing) return middle;
        if (value < 0)
            from = middle, below = value, above *= i % 3 == 0 ? 0.5 : 1;
        else
            to = middle, above = value, below *= i % 3 == 0 ? 0.5 : 1;
    }
    return std::midpoint(from, to);
}

}  // namespace nurbs
