// Brings two things together: curves, a curve and a surface, two surfaces. Their difference in space is a function of N
// parameters, each kept in a window.
//
// Gauss-Newton steps, damped as Levenberg and Marquardt do it while they don't lead nearer. A parameter at the end of its window
// is held as long as it would leave. The walk ends where no parameter changes by more than rounding does.
#pragma once
#include <algorithm>
#include <cmath>

namespace nurbs {
namespace approach_detail {

template <int M>
double product(const double* a, const double* b) {
    double sum = 0;
    for (int c = 0; c < M; ++c) sum += a[c] * b[c];
    return sum;
}

/// Solves N equations with their right sides in the last column, which becomes the solution. They are positive definite:
/// elimination needs no pivots.
template <int N>
void solve(double (&a)[N][N + 1]) {
    for (int k = 0; k < N; ++k)
        for (int i = k + 1; i < N; ++i) {
            const double f = a[i][k] / a[k][k];
            for (int j = k; j <= N; ++j) a[i][j] -= f * a[k][j];
        }
    for (int i = N - 1; i >= 0; --i) {
        double by = a[i][N];
        for (int j = i + 1; j < N; ++j) by -= a[i][j] * a[j][N];
        a[i][N] = by / a[i][i];
    }
}

/// Takes a step from x and tells how much of the square it promises to take away. False where no parameter moves.
template <int N, int M>
bool takeStep(const double (&r)[M], const double (&columns)[N][M], double damping, const double* from,
              const double* to, double* x, double& promised) {
    // The diagonal grows by rounding's share at least, so that parallel derivatives can be solved for.
    constexpr double kDiagonal = 1e-14;
    double a[N][N + 1], scale[N], gradient[N];
    bool held[N];
    for (int i = 0; i < N; ++i) {
        for (int j = 0; j < N; ++j) a[i][j] = product<M>(columns[i], columns[j]);
        a[i][N] = -product<M>(columns[i], r);
        scale[i] = a[i][i];
        held[i] = (x[i] <= from[i] && a[i][N] <= 0) || (x[i] >= to[i] && a[i][N] >= 0) || scale[i] == 0;
    }
    for (int i = 0; i < N; ++i) {
        gradient[i] = held[i] ? 0 : a[i][N];
        a[i][i] += damping * scale[i] + kDiagonal * scale[i];
        if (!held[i]) continue;
        for (int j = 0; j < N; ++j) a[i][j] = a[j][i] = 0;
        a[i][i] = 1, a[i][N] = 0;
    }
    solve(a);

    bool moves = false;
    promised = 0;
    for (int i = 0; i < N; ++i) {
        promised += gradient[i] * a[i][N];
        const double next = std::clamp(x[i] + a[i][N], from[i], to[i]);
        moves = moves || std::abs(next - x[i]) > 1e-15 * (std::abs(x[i]) + to[i] - from[i]);
        x[i] = next;
    }
    return moves;
}

}  // namespace approach_detail

/// Walks x to where the difference is least and answers its length. `difference(x, r, columns)` fills the difference and
/// its derivative by each parameter and answers false where there is none. Fast where the least distance is small, as it
/// is between partners that meet. A fourth number of the difference may hold the way to one particular place.
template <int N, int M = 3, class Difference>
double approach(Difference difference, const double* from, const double* to, double* x) {
    constexpr int kSteps = 60;
    // The least damping that shortens a step, and what leaves nothing of it.
    constexpr double kLeastDamping = 1e-6, kMostDamping = 1e8;
    // Of the square, what rounding hides: no step that promised less was worth another try.
    constexpr double kHidden = 4e-16;
    double r[M], columns[N][M], last[N];
    double best = HUGE_VAL, damping = 0, promised = HUGE_VAL;
    std::copy_n(x, N, last);
    for (int step = 0; step < kSteps; ++step) {
        if (!difference(x, r, columns)) return HUGE_VAL;
        const double square = approach_detail::product<M>(r, r);
        if (square < best) {
            best = square;
            damping *= 0.1;
            std::copy_n(x, N, last);
            if (square == 0) break;
        } else {
            // No better: a shorter step from the last place, in a steeper direction.
            std::copy_n(last, N, x);
            if (damping > kMostDamping || promised <= kHidden * best) break;
            damping = std::max(10 * damping, kLeastDamping);
            if (!difference(x, r, columns)) break;
        }
        if (!approach_detail::takeStep(r, columns, damping, from, to, x, promised)) break;
    }
    if (best < HUGE_VAL) std::copy_n(last, N, x);
    return std::sqrt(best);
}

}  // namespace nurbs
