// Least squares for the control points of a spline whose knots are given. A "point" is any number of doubles: that of a
// curve, or a whole row of a surface at once.
#pragma once
#include <vector>

#include "nurbs/numbers/polygon.h"

namespace nurbs {

/// Places and weights for an integral over [0, 1], exact for polynomials of degree 2 count - 1.
struct GaussPoint {
    double at, weight;
};
std::vector<GaussPoint> gaussPoints(int count);

class NormalEquations {
 public:
    /// Reads knots, degree and spans of the polygon. A periodic one repeats its first points at the end.
    NormalEquations(const Polygon& polygon, bool periodic);

    /// The derivative of this order at t should be the target; null stands for zeros.
    void add(double t, int derivative, const double* target, double weight);
    /// The same for a place whose span and basis functions are known.
    void add(int span, const double* basis, const double* target, double weight) {
        addRow(span, basis, m_degree + 1, target, weight);
        m_weight += weight;
    }
    /// Keeps the integral of a squared derivative low. It is measured on a domain of length 1, so that its weight compares to
    /// that of points.
    void smooth(int derivative, double weight);
    /// The control point stays what it is in the polygon.
    void hold(int point) { m_held[point] = 1; }

    /// Fills the polygon's points. Spans that nothing is asked of take the smoothest way.
    bool solve(Polygon& polygon) const;

 private:
    struct System;
    void addRow(int first, const double* row, int count, const double* target, double weight);
    void stiffen(double weight);
    bool solveOpen(Polygon& polygon, const NormalEquations& stiffness, const std::vector<int>& place,
                   int unknowns) const;
    int unknown(int point) const { return m_periodic ? point % m_spans : point; }

    const std::vector<double>& m_knots;
    const int m_degree, m_spans, m_size;
    const bool m_periodic;
    std::vector<double> m_products;  ///< of each basis function with itself and the ones behind it
    std::vector<double> m_right;
    std::vector<char> m_held;
    double m_weight = 0;  ///< of all points
};

}  // namespace nurbs
