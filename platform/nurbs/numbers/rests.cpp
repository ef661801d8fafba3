/*
 * Walks once over the control points for runs that share place and weight, makes each run of at
 * least the degree exactly equal in place, and reports the stretch of knots it holds still.
 */
#include "nurbs/numbers/rests.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/polygon.h"

namespace nurbs {

namespace {

bool liesOn(const double* a, const double* b, int stride, bool isRational, double slack) {
    constexpr double kSameWeight = 1e-9;
    const int dim = isRational ? stride - 1 : stride;
    const double weightA = isRational ? a[dim] : 1, weightB = isRational ? b[dim] : 1;
    if (!(std::abs(weightA - weightB) <= kSameWeight * std::abs(weightA))) return false;
    double square = 0;
    // Rational points are stored multiplied by their weight, so places compare only after
    // dividing.
    for (int c = 0; c < dim; ++c) square += std::pow(a[c] / weightA - b[c] / weightB, 2);
    return square <= slack * slack;
}

}  // namespace

std::vector<Rest> settleRests(Polygon& polygon, int stride, bool isRational, double slack) {
    std::vector<Rest> rests;
    const int count = polygon.cvCount(), degree = polygon.degree;
    if (degree < 2) return rests;
    const auto lieTogether = [&](int i, int j) {
        const double *a = polygon.cv(i), *b = polygon.cv(j);
        for (int at = 0; at < polygon.size; at += stride)
            if (!liesOn(a + at, b + at, stride, isRational, slack)) return false;
        return true;
    };
    for (int first = 0, next; first < count; first = next) {
        // Each is compared with the first of the run, not with the one before, so that a slow
        // drift can't add up.
        for (next = first + 1; next < count && lieTogether(first, next);) ++next;
        if (next - first < degree) continue;
        if (next - first == count) return {};
        // Ends stay where neighbours know them.
        const int kept = first == 0 ? 0 : next == count ? count - 1 : (first + next - 1) / 2;
        for (int i = first; i < next; ++i)
            if (i != kept) std::copy_n(polygon.cv(kept), polygon.size, polygon.cv(i));
        // A span stands still when all degree + 1 of its points are in the run. For a cubic,
        // points 4 to 6 give knot 6 alone, points 4 to 7 the span from knot 6 to knot 7.
        rests.push_back({polygon.knots[first + degree - 1], polygon.knots[next - 1]});
    }
    return rests;
}

}  // namespace nurbs
