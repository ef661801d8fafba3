/*
 * Turns a spline into a running sum of the spans it needs from its start on. The highest
 * derivative is worked out for each span, and its jumps become a density, which is added up over
 * the lengths. Lookups then go between m_bounds and m_sums, which have to match entry by entry and
 * ascend.
 */
#include "nurbs/numbers/span_needs.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/vectors.h"

namespace nurbs {

namespace {

/// The last derivative in each span: each derivative's points are differences of those of the one before.
std::vector<double> lastDerivatives(const Polygon& p) {
    std::vector<double> points = p.cvs;
    for (int order = 0; order < p.degree; ++order)
        for (int i = 0; i < p.cvCount() - order - 1; ++i) {
            const double apart = p.knots[i + p.degree] - p.knots[i + order];
            double* here = &points[static_cast<size_t>(i) * p.size];
            // This works in place: going upwards, the next point still holds the derivative
            // before. Knots that coincide give 0 instead of a division by zero.
            zq_V_AmB(here + p.size, here, here, p.size);
            zq_V_aA(apart > 0 ? (p.degree - order) / apart : 0, here, here, p.size);
        }
    return points;
}

}  // namespace

SpanNeeds::SpanNeeds(const Polygon& p, const std::vector<double>& fixed) {
    const double* knot = p.knots.data() + p.degree - 1;
    std::vector<double> last = lastDerivatives(p);
    m_bounds.push_back(knot[0]);
    for (int i = 0; i < p.spans; ++i) {
        if (!(knot[i + 1] > knot[i])) continue;
        // Closes the gaps left by empty spans, so that entries of last match those of m_bounds.
        std::copy_n(&last[static_cast<size_t>(i) * p.size], p.size, &last[(m_bounds.size() - 1) * p.size]);
        m_bounds.push_back(knot[i + 1]);
    }
    const int count = static_cast<int>(m_bounds.size()) - 1;
    std::vector<double> jumps(count + 1), density(count), jump(p.size), before(p.size);
    for (int i = 1; i < count; ++i, jump.swap(before)) {
        const double* here = &last[static_cast<size_t>(i) * p.size];
        zq_V_AmB(here, here - p.size, jump.data(), p.size);
        // The jump is divided by the distance between the middles of both spans, half of what they
        // cover together.
        jumps[i] = 2 * zq_v_len(jump.data(), p.size) / (m_bounds[i + 1] - m_bounds[i - 1]);
        if (std::ranges::binary_search(fixed, m_bounds[i])) jumps[i] = 0;
        if (zq_v_dot(jump.data(), before.data(), p.size) < 0) ++m_turns;
    }
    jumps.front() = count > 1 ? jumps[1] : 1, jumps.back() = count > 1 ? jumps[count - 1] : 1;
    // The error grows with the length to the power degree + 1, so for a cubic 16 times the jump
    // takes twice the spans.
    for (int i = 0; i < count; ++i)
        density[i] = std::pow((jumps[i] + jumps[i + 1]) / 2, 1.0 / (p.degree + 1));
    // Where it hardly bends some spans are needed all the same, but never many beside the others.
    double whole = 0;
    for (int i = 0; i < count; ++i) whole += density[i] * (m_bounds[i + 1] - m_bounds[i]);
    // The tiny bound keeps m_sums rising even where nothing bends, as placeOf() divides by its
    // steps.
    const double least = std::max(0.1 * whole / (m_bounds.back() - m_bounds.front()), 1e-100);
    for (int i = 0; i < count; ++i)
        m_sums.push_back(m_sums.back() + std::max(density[i], least) * (m_bounds[i + 1] - m_bounds[i]));
}

}  // namespace nurbs
