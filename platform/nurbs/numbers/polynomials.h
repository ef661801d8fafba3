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

    /// The point with its first two derivatives, one after the other. Answers the span; it is found at once next to a guess.
    int at(double t, double* out, int guess = -1) const {
        const int span = spanOf(t, guess);
        const double s = t - m_polygon.knots[m_polygon.degree - 1 + span];
        const double* top = of(span) + static_cast<size_t>(m_polygon.degree) * m_polygon.size;
        if (m_polygon.size == 3)
            evaluate<3>(top, s, out);
        else
            evaluate<0>(top, s, out);
        return span;
    }

 private:
    int spanOf(double t, int guess) const {
        const double* end = &m_polygon.knots[m_polygon.degree];
        for (const int span : {guess, guess + 1})
            if (span >= 0 && span < m_polygon.spans && end[span - 1] <= t && t < end[span]) return span;
        return findSpan(m_polygon.knots.data(), m_polygon.degree, m_polygon.spans, t);
    }

    /// With a size that is known beforehand it takes half the time.
    template <int Size>
    void evaluate(const double* top, double s, double* out) const {
        const int size = Size > 0 ? Size : m_polygon.size;
        for (int c = 0; c < size; ++c) {
            double value = top[c], first = 0, second = 0;
            for (int k = 1; k < m_order; ++k) {
                second = second * s + first;
                first = first * s + value;
                value = value * s + top[c - k * size];
            }
            out[c] = value, out[size + c] = first, out[2 * size + c] = 2 * second;
        }
    }

    const double* of(int span) const {
        return &m_coefficients[static_cast<size_t>(span) * m_order * m_polygon.size];
    }

    const Polygon& m_polygon;  ///< has to live as long
    const int m_order;
    std::vector<double> m_coefficients;
};

}  // namespace nurbs
