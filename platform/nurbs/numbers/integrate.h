// Adaptive integration with Gauss's sixteen points. Smooth functions, such as the speed of a curve within a span,
// reach the last digits with a few of them.
#pragma once
#include <cmath>
#include <type_traits>
#include <vector>

namespace nurbs {

/// Of numbers, or of anything else that can be added up.
template <class Function>
auto gauss16(const Function& f, double a, double b) {
    static constexpr double x[8] = {0.0950125098376374401853193354250, 0.2816035507792589132304605014605,
                                    0.4580167776572273863424194429836, 0.6178762444026437484466717640488,
                                    0.7554044083550030338951011948474, 0.8656312023878317438804678977124,
                                    0.9445750230732325760779884155346, 0.9894009349916499325961541734503};
    static constexpr double w[8] = {0.1894506104550684962853967232083, 0.1826034150449235888667636679692,
                                    0.1691565193950025381893120790304, 0.1495959888165767320815017305474,
                                    0.1246289712555338720524762821920, 0.0951585116824927848099251076022,
                                    0.0622535239386478928628438369944, 0.0271524594117540948517805724560};
    const double middle = (a + b) / 2, half = (b - a) / 2;
    std::decay_t<decltype(f(a))> sum = w[0] * (f(middle - half * x[0]) + f(middle + half * x[0]));
    for (int i = 1; i < 8; ++i) sum += w[i] * (f(middle - half * x[i]) + f(middle + half * x[i]));
    return std::decay_t<decltype(f(a))>(sum * half);
}

/// Halves the interval until both halves say what the whole did, but for the share of it that rounding leaves. The depth
/// ends the search at kinks and cusps, where what is left is too short to matter, and the number of halvings where nothing
/// but noise is left to measure.
template <class Function>
double integrate(const Function& f, double a, double b, double whole, double tolerance, double rounding,
                 int depth, int& halvings) {
    const double middle = (a + b) / 2;
    const double left = gauss16(f, a, middle), right = gauss16(f, middle, b);
    const double off = std::abs(left + right - whole);
    if (!(off > tolerance && off > rounding * std::abs(whole)) || depth <= 0 || halvings <= 0)
        return left + right;
    --halvings;
    return integrate(f, a, middle, left, tolerance / 2, rounding, depth - 1, halvings) +
           integrate(f, middle, b, right, tolerance / 2, rounding, depth - 1, halvings);
}

template <class Function>
double integrate(const Function& f, double a, double b, double tolerance) {
    const double whole = gauss16(f, a, b);
    // Far from zero the arguments themselves are rounded, for the size of a short interval.
    const double rounding = 1e-15 * (4 + std::fmax(std::abs(a), std::abs(b)) / std::abs(b - a));
    int halvings = 4000;
    return integrate(f, a, b, whole, std::fmax(tolerance, 1e-15 * std::abs(whole)), rounding, 40, halvings);
}

/// Four of Gauss's points between every two neighbours of these bounds, and what counts there of a function that is smooth between them.
template <class Visit>
void forPlacesBetween(const std::vector<double>& bounds, const Visit& visit) {
    constexpr double x[] = {0.3399810435848563, 0.8611363115940526},
                     w[] = {0.6521451548625461, 0.3478548451374538};
    for (size_t i = 1; i < bounds.size(); ++i) {
        const double middle = (bounds[i - 1] + bounds[i]) / 2, half = bounds[i] - middle;
        if (half > 0)
            for (const int k : {0, 1})
                visit(middle - x[k] * half, w[k] * half), visit(middle + x[k] * half, w[k] * half);
    }
}
template <class Function>
double sumBetween(const std::vector<double>& bounds, const Function& f) {
    double sum = 0;
    forPlacesBetween(bounds, [&](double t, double weight) { sum += weight * f(t); });
    return sum;
}

}  // namespace nurbs
