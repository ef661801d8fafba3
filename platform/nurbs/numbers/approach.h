// Brings two things together: curves, a curve and a surface, two surfaces. Their difference in space is a function of N
// parameters, each kept in a window.
//
// Gauss-Newton steps, damped as Levenberg and Marquardt do it while they don't lead nearer. A parameter at the end of its window
// is held as long as it would leave. The walk ends where no parameter changes by more than rounding does.
#pragma once
#include <algorithm>
#include <cmath>

namespace nurbs {

/// Walks x to where the difference is least and answers its length. `difference(x, r, columns)` fills the difference and
/// its derivative by each parameter and answers false where there is none. Fast where the least distance is small, as it
/// is between partners that meet. A fourth number of the difference may hold the way to one particular place.
template <int N, int M = 3, class Difference>
double approach(Difference difference, const double* from, const double* to, double* x) {
    constexpr int kSteps = 60;
    // The least damping that shortens a step, and what leaves nothing of it. The diagonal grows by rounding's share at least, so that
    // parallel derivatives can be solved for.
    constexpr double kLeastDamping = 1e-6, kMostDamping = 1e8, kDiagonal = 1e-14;
    const auto product = [](const double* a, const double* b) {
        double sum = 0;
        for (int c = 0; c < M; ++c) sum += a[c] * b[c];
        return sum;
    };
    // Of the square, what rounding hides: no step that promised less was worth another try.
    constexpr double kHidden = 4e-16;
    double r[M], columns[N][M];
    double best = HUGE_VAL, damping = 0, promised = HUGE_VAL;
    double last[N];
    std::copy_n(x, N, last);
    for (int step = 0; step < kSteps; ++step) {
        if (!difference(x, r, columns)) return HUGE_VAL;
        const double square = product(r, r);
        if (!(square < best)) {
            // No better: a shorter step from the last place, in a steeper direction.
            std::copy_n(last, N, x);
            if (damping > kMostDamping || promised <= kHidden * best) break;
            damping = std::max(10 * damping, kLeastDamping);
            if (!difference(x, r, columns)) break;
        } else {
            best = square;
            damping *= 0.1;
            std::copy_n(x, N, last);
            if (square == 0) break;
        }

        double a[N][N + 1], scale[N];
        bool held[N];
        for (int i = 0; i < N; ++i) {
            for (int j = 0; j < N; ++j) a[i][j] = product(columns[i], columns[j]);
            a[i][N] = -product(columns[i], r);
            scale[i] = a[i][i];
            held[i] = (x[i] <= from[i] && a[i][N] <= 0) || (x[i] >= to[i] && a[i][N] >= 0) || scale[i] == 0;
        }
        double gradient[N];
        for (int i = 0; i < N; ++i) {
            gradient[i] = held[i] ? 0 : a[i][N];
            a[i][i] += damping * scale[i] + kDiagonal * scale[i];
            if (!held[i]) continue;
            for (int j = 0; j < N; ++j) a[i][j] = a[j][i] = 0;
            a[i][i] = 1, a[i][N] = 0;
        }
        // Positive definite: elimination needs no pivots.
        for (int k = 0; k < N; ++k)
            for (int i = k + 1; i < N; ++i) {
                const double f = a[i][k] / a[k][k];
                for (int j = k; j <= N; ++j) a[i][j] -= f * a[k][j];
            }
        bool moves = false;
        for (int i = N - 1; i >= 0; --i) {
            double by = a[i][N];
            for (int j = i + 1; j < N; ++j) by -= a[i][j] * a[j][N];
            a[i][N] = by / a[i][i];
        }
        promised = 0;
        for (int i = 0; i < N; ++i) {
            promised += gradient[i] * a[i][N];
            const double next = std::clamp(x[i] + a[i][N], from[i], to[i]);
            moves = moves || std::abs(next - x[i]) > 1e-15 * (std::abs(x[i]) + to[i] - from[i]);
            x[i] = next;
        }
        if (!moves) break;
    }
    if (best < HUGE_VAL) std::copy_n(last, N, x);
    return std::sqrt(best);
}

}  // namespace nurbs
