/*
 * Fits a quadratic to 25 samples by least squares and answers questions from its coefficients
 * alone. The constructor measures the error last, since at() reads all the coefficients. The other
 * methods describe the quadratic, not the samples, so the error comes on top.
 */
#include "nurbs/meeting/gap_model.h"

#include <algorithm>
#include <cmath>

namespace nurbs {

GapModel::GapModel(const Samples& gaps) {
    // 1, s and s² - 1/2 are orthogonal over these places, and their products with the same in t.
    constexpr double kSquares[3] = {5, 2.5, 0.875};
    const auto term = [](int k, double s) { return k == 0 ? 1 : k == 1 ? s : s * s - 0.5; };
    double share[3][3] = {};
    for (int k = 0; k < 3; ++k)
        for (int l = 0; k + l < 3; ++l) {
            // Because the terms are orthogonal, each share is a projection that doesn't depend on
            // the others.
            for (int i = 0; i < kSteps; ++i)
                for (int j = 0; j < kSteps; ++j)
                    share[k][l] += term(k, kPlaces[i]) * term(l, kPlaces[j]) * gaps[i][j];
            share[k][l] /= kSquares[k] * kSquares[l];
        }
    // The -1/2 in each square term goes into the constant, and bends double because at() halves
    // them: samples of s² give shares 0.5 and 1, so constant 0 and bend[0] 2.
    constant = share[0][0] - 0.5 * (share[2][0] + share[0][2]);
    slope[0] = share[1][0], slope[1] = share[0][1];
    bend[0] = 2 * share[2][0], bend[1] = 2 * share[0][2];
    twist = share[1][1];
    for (int i = 0; i < kSteps; ++i)
        for (int j = 0; j < kSteps; ++j)
            error = std::max(error, std::abs(gaps[i][j] - at(kPlaces[i], kPlaces[j])));
}

GapModel::Range GapModel::range() const {
    Range range{HUGE_VAL, -HUGE_VAL};
    const auto offer = [&](double s, double t) {
        // A zero bend or determinant gives an infinite or NaN place, which fails this test.
        if (!(std::abs(s) <= 1 && std::abs(t) <= 1)) return;
        range.low = std::min(range.low, at(s, t)), range.high = std::max(range.high, at(s, t));
    };
    for (const double edge : {-1.0, 1.0}) {
        offer(edge, -1), offer(edge, 1);
        offer(edge, -(slope[1] + twist * edge) / bend[1]);
        offer(-(slope[0] + twist * edge) / bend[0], edge);
    }
    const double det = bend[0] * bend[1] - twist * twist;
    offer((twist * slope[1] - bend[1] * slope[0]) / det, (twist * slope[0] - bend[0] * slope[1]) / det);
    return range;
}

bool GapModel::rises(double hidden) const {
    const double size = std::hypot(slope[0], slope[1]);
    for (const double s : {-1.0, 1.0})
        for (const double t : {-1.0, 1.0}) {
            // The slope is linear in s and t, so its least part along the middle's slope is at a
            // corner.
            const double here[2] = {slope[0] + bend[0] * s + twist * t, slope[1] + bend[1] * t + twist * s};
            if (!(here[0] * slope[0] + here[1] * slope[1] > size * hidden)) return false;
        }
    return true;
}

GapModel::Axes GapModel::axes() const {
    // Turns the axes until the mixed term vanishes: twist 1 alone gives 45 degrees and bends 1 and
    // -1.
    const double angle = 0.5 * std::atan2(2 * twist, bend[0] - bend[1]), c = std::cos(angle),
                 s = std::sin(angle);
    const double first = bend[0] * c * c + 2 * twist * c * s + bend[1] * s * s;
    const double second = bend[0] + bend[1] - first;
    if (std::abs(first) >= std::abs(second)) return {{{c, s}, {-s, c}}, {first, second}};
    return {{{-s, c}, {c, s}}, {second, first}};
}

}  // namespace nurbs
