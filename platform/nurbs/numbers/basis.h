// B-spline basis functions on a knot array. Everything that evaluates stands on these; nothing here allocates.
//
// The recurrence is that of Cox and de Boor, in the order of Piegl and Tiller's A2.2, which divides by no empty span as long
// as the span that holds t is full. So no tolerance is needed.
#pragma once
#include <algorithm>
#include <cmath>

namespace nurbs {

constexpr int kMaxDegree = 40;
constexpr int kMaxOrder = 3;  ///< highest derivative

/// Which of two spans counts when a parameter lies on the knot between them.
enum class Side { Right, Left };

/// The span that holds t; the first or last one for parameters outside. Empty spans are never chosen while a full
/// one exists. `knots` are the kernel's: spans + 2 degree - 1 of them, the domain starts at knots[degree - 1].
inline int findSpan(const double* knots, int degree, int spans, double t, Side side = Side::Right) {
    if (spans == 1) return 0;
    const double* first = knots + degree;  // end of span 0
    // Most knots are spaced evenly: then the proportion tells the span.
    const double share = (t - first[-1]) / (first[spans - 1] - first[-1]) * spans;
    if (share >= 0 && share < spans) {
        const int guess = static_cast<int>(share);
        if (first[guess - 1] < t && t < first[guess]) return guess;
    }
    int low = 0, count = spans - 1;
    while (count > 0) {
        const int half = count / 2;
        const bool beyond = side == Side::Right ? first[low + half] <= t : first[low + half] < t;
        low = beyond ? low + half + 1 : low;
        count = beyond ? count - half - 1 : half;
    }
    while (low > 0 && first[low] <= first[low - 1]) --low;
    while (low < spans - 1 && first[low] <= first[low - 1]) ++low;
    return low;
}

/// The degree + 1 basis functions of a span at t: values only.
inline void basisValues(const double* knots, int degree, int span, double t, double* values) {
    const double* k = knots + span + degree;  // k[-1] <= t < k[0]
    values[0] = 1;
    for (int j = 1; j <= degree; ++j) {
        double carried = 0;
        for (int r = 0; r < j; ++r) {
            const double right = k[r] - t, left = t - k[r - j];
            const double part = values[r] / (right + left);
            values[r] = carried + right * part;
            carried = left * part;
        }
        values[j] = carried;
    }
}

/// Values and derivatives up to `order`: table[k * (degree + 1) + i] is the k-th derivative of function i.
inline void basisDerivatives(const double* knots, int degree, int span, double t, int order, double* table) {
    const int n = degree + 1;
    std::fill(table, table + (order + 1) * n, 0.0);
    table[0] = 1;
    const double* k = knots + span + degree;
    double perLength[kMaxDegree];
    for (int j = 1; j <= degree; ++j) {
        for (int r = 0; r < j; ++r) perLength[r] = 1 / (k[r] - k[r - j]);
        // A derivative is the difference of the next lower one's functions of one degree less. Only the last steps
        // of the recursion matter for it; the highest goes first, as it reads what the others overwrite.
        for (int d = std::min(order - degree + j, j); d > 0; --d) {
            const double* lower = table + (d - 1) * n;
            double* own = table + d * n;
            double carried = 0;
            for (int r = 0; r < j; ++r) {
                const double part = j * lower[r] * perLength[r];
                own[r] = carried - part;
                carried = part;
            }
            own[j] = carried;
        }
        double carried = 0;
        for (int r = 0; r < j; ++r) {
            const double part = table[r] * perLength[r];
            table[r] = carried + (k[r] - t) * part;
            carried = (t - k[r - j]) * part;
        }
        table[j] = carried;
    }
}

}  // namespace nurbs
