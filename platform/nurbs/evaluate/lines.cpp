#include "nurbs/evaluate/lines.h"

#include <utility>

#include "nurbs/records.h"

namespace nurbs {

SurfaceLines::SurfaceLines(const zq_surface& surface, bool alongV, std::vector<double> places)
    : m_view(surface), m_alongV(alongV), m_places(std::move(places)) {
    const int degree = alongV ? m_view.degreeV : m_view.degreeU,
              spans = alongV ? m_view.spansV : m_view.spansU;
    const double* knots = alongV ? m_view.knotsV : m_view.knotsU;
    m_basis.resize(m_places.size() * 2 * (degree + 1));
    double* basis = m_basis.data();
    for (const double t : m_places) {
        m_spans.push_back(findSpan(knots, degree, spans, t));
        basisDerivatives(knots, degree, m_spans.back(), t, 1, basis);
        basis += 2 * (degree + 1);
    }
    m_line.resize(static_cast<size_t>(degree + spans) * m_view.stride);
    m_slopes.resize(m_line.size());
}

void SurfaceLines::at(double constant, bool derivatives, double* out) {
    const int stride = m_view.stride, countU = m_view.degreeU + m_view.spansU;
    const int degree = m_alongV ? m_view.degreeV : m_view.degreeU,
              across = m_alongV ? m_view.degreeU : m_view.degreeV;
    const double* knots = m_alongV ? m_view.knotsU : m_view.knotsV;
    const int span = findSpan(knots, across, m_alongV ? m_view.spansU : m_view.spansV, constant);
    double table[2 * (kMaxDegree + 1)];
    basisDerivatives(knots, across, span, constant, 1, table);

    // From one control point of the line to the next, and from one that it is mixed of to the next.
    const size_t along = static_cast<size_t>(m_alongV ? countU : 1) * stride,
                 mixed = static_cast<size_t>(m_alongV ? 1 : countU) * stride;
    const int count = static_cast<int>(m_line.size()) / stride;
    for (int i = 0; i < count; ++i) {
        const double* cv = m_view.cvs + i * along + span * mixed;
        for (int c = 0; c < stride; ++c) {
            double value = 0, slope = 0;
            for (int k = 0; k <= across; ++k) {
                value += table[k] * cv[k * mixed + c];
                slope += table[across + 1 + k] * cv[k * mixed + c];
            }
            m_line[i * stride + c] = value, m_slopes[i * stride + c] = slope;
        }
    }

    const bool weighted = stride > m_view.dim;
    const double* basis = m_basis.data();
    for (const int at : m_spans) {
        const double *line = &m_line[at * stride], *slopes = &m_slopes[at * stride];
        double d[3][4] = {};  // the point, its derivative along the line, and that across
        for (int k = 0; k <= degree; ++k)
            for (int c = 0; c < stride; ++c) {
                d[0][c] += basis[k] * line[k * stride + c];
                d[1][c] += basis[degree + 1 + k] * line[k * stride + c];
                d[2][c] += basis[k] * slopes[k * stride + c];
            }
        basis += 2 * (degree + 1);
        const double scale = weighted ? 1 / d[0][3] : 1;
        for (int c = 0; c < 3; ++c) out[c] = d[0][c] * scale;
        if (derivatives)
            for (const int k : {1, 2})
                for (int c = 0; c < 3; ++c)
                    out[3 * ((k == 1) == m_alongV ? 2 : 1) + c] =
                        (d[k][c] - (weighted ? out[c] * d[k][3] : 0)) * scale;
        out += derivatives ? 9 : 3;
    }
}

}  // namespace nurbs
