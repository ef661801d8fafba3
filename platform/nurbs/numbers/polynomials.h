// A polygon as a polynomial in each span: quick at many places in a row.
#pragma once
#include <vector>

#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {

class Polynomials {
 public:
    explicit Polynomials(const Polygon& p)
        : m_polygon(p),
          m_order(p.degree + 1),
          m_coefficients(static_cast<size_t>(p.spans) * m_order * p.size) {
        std::vector<double> table(m_order * m_order);
        for (int i = 0; i < p.spans; ++i) {
            const double* knot = &p.knots[p.degree - 1 + i];
            if (!(knot[1] > knot[0])) continue;
            basisDerivatives(p.knots.data(), p.degree, i, knot[0], p.degree, table.data());
            double factorial = 1, *out = const_cast<double*>(of(i));
            for (int k = 0; k < m_order; ++k, factorial *= k, out += p.size)
                for (int j = 0; j < m_order; ++j)
                    zq_V_ApbB(out, table[k * m_order + j] / factorial, p.cv(i + j), out, p.size);
        }
    }

    /// The point with its first two derivatives, one after the other. Answers the span.
    int at(double t, double* out) const {
        const int size = m_polygon.size,
                  span = findSpan(m_polygon.knots.data(), m_polygon.degree, m_polygon.spans, t);
        const double s = t - m_polygon.knots[m_polygon.degree - 1 + span];
        const double* top = of(span) + static_cast<size_t>(m_polygon.degree) * size;
        for (int c = 0; c < size; ++c) {
            double value = top[c], first = 0, second = 0;
            for (int k = 1; k < m_order; ++k) {
                second = second * s + first;
                first = first * s + value;
                value = value * s + top[c - k * size];
            }
            out[c] = value, out[size + c] = first, out[2 * size + c] = 2 * second;
        }
        return span;
    }

 private:
    const double* of(int span) const {
        return &m_coefficients[static_cast<size_t>(span) * m_order * m_polygon.size];
    }

    const Polygon& m_polygon;  ///< has to live as long
    const int m_order;
    std::vector<double> m_coefficients;
};

}  // namespace nurbs
