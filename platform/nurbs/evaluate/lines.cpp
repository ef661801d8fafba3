/*
 * Evaluates a surface in rows of points, one row for each call of at(). The constructor works out
 * span and basis values once for the places along a row. at() then mixes the control net across
 * the row into the control points of a single curve, and applies the stored basis to that. Weights
 * are carried along as a fourth coordinate and divided out last. The mixed curve lies in buffers
 * of the object, which the next call overwrites, so calls on one object can't overlap.
 */
#include "nurbs/evaluate/lines.h"

#include <algorithm>
#include <utility>

#include "nurbs/numbers/quick_basis.h"
#include "nurbs/records.h"

namespace nurbs {
namespace {
constexpr int kSize = 4;  ///< doubles in a point of a line: its weight is always there
}

SurfaceLines::SurfaceLines(const zq_surface& surface, bool alongV, std::vector<double> places)
    : m_view(surface), m_alongV(alongV), m_places(std::move(places)) {
    const int degree = alongV ? m_view.degreeV : m_view.degreeU,
              spans = alongV ? m_view.spansV : m_view.spansU;
    const double* knots = alongV ? m_view.knotsV : m_view.knotsU;
    // For each place degree + 1 basis values, then as many first derivatives: 8 doubles for a
    // cubic.
    m_basis.resize(m_places.size() * 2 * (degree + 1));
    double* basis = m_basis.data();
    for (const double t : m_places) {
        m_spans.push_back(findSpan(knots, degree, spans, t));
        quickBasisDerivatives(knots, degree, m_spans.back(), t, 1, basis);
        basis += 2 * (degree + 1);
    }
    // A line has degree + spans control points: a cubic with 5 spans has 8, in 32 doubles.
    m_line.resize(static_cast<size_t>(degree + spans) * kSize);
    m_slopes.resize(m_line.size());
}

void SurfaceLines::at(double constant, bool derivatives, double* out) {
    const int stride = m_view.stride, countU = m_view.degreeU + m_view.spansU;
    const int degree = m_alongV ? m_view.degreeV : m_view.degreeU,
              across = m_alongV ? m_view.degreeU : m_view.degreeV;
    const double* knots = m_alongV ? m_view.knotsU : m_view.knotsV;
    const int span = findSpan(knots, across, m_alongV ? m_view.spansU : m_view.spansV, constant);
    double table[2 * (kMaxDegree + 1)];
    quickBasisDerivatives(knots, across, span, constant, 1, table);

    // From one control point of the line to the next, and from one that it is mixed of to the next.
    const size_t along = static_cast<size_t>(m_alongV ? countU : 1) * stride,
                 mixed = static_cast<size_t>(m_alongV ? 1 : countU) * stride;
    const int count = static_cast<int>(m_line.size()) / kSize;
    for (int i = 0; i < count; ++i) {
        const double* cv = m_view.cvs + i * along + span * mixed;
        double value[kSize] = {0, 0, 0, 1}, slope[kSize] = {};
        // Without a stored weight it stays 1 and its slope 0, so the division below changes
        // nothing. A stored one is summed up like the coordinates and has to begin at 0.
        if (stride == kSize) value[3] = 0;
        for (int k = 0; k <= across; ++k)
            for (int c = 0; c < stride; ++c) value[c] += table[k] * cv[k * mixed + c];
        std::copy_n(value, kSize, &m_line[i * kSize]);
        if (!derivatives) continue;
        for (int k = 0; k <= across; ++k)
            for (int c = 0; c < stride; ++c) slope[c] += table[across + 1 + k] * cv[k * mixed + c];
        std::copy_n(slope, kSize, &m_slopes[i * kSize]);
    }

    const double* basis = m_basis.data();
    for (const int at : m_spans) {
        const double* line = &m_line[at * kSize];
        const double* slopes = &m_slopes[at * kSize];
        double point[kSize] = {}, changes[2][kSize] = {};  // along the line and across it
        for (int k = 0; k <= degree; ++k, line += kSize)
            for (int c = 0; c < kSize; ++c) point[c] += basis[k] * line[c];
        const double scale = 1 / point[3];
        for (int c = 0; c < 3; ++c) out[c] = point[c] * scale;
        if (derivatives) {
            line = &m_line[at * kSize];
            for (int k = 0; k <= degree; ++k, line += kSize, slopes += kSize)
                for (int c = 0; c < kSize; ++c) {
                    changes[0][c] += basis[degree + 1 + k] * line[c];
                    changes[1][c] += basis[k] * slopes[c];
                }
            for (const int v : {0, 1}) {
                // Pu is written first whichever way the line runs: with `alongV`, v = 0 takes
                // changes[1], the derivative across the line. Then the quotient rule is applied to
                // the point already divided.
                const double* change = changes[(v == 1) != m_alongV];
                for (int c = 0; c < 3; ++c) out[3 + 3 * v + c] = (change[c] - out[c] * change[3]) * scale;
            }
        }
        basis += 2 * (degree + 1);
        out += derivatives ? 9 : 3;
    }
}

}  // namespace nurbs
