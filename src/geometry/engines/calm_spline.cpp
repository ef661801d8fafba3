/*
 * Finds the spline over given breaks whose squared first, second and third derivatives, weighted
 * and integrated, are least while it is drawn towards places and meets linear conditions. The
 * constructor and pull gather the matrix in m_energy and the right side in m_pulled. setConditions
 * builds one system from m_energy and factors it; solve then takes only the conditions' values, so
 * new values need no new factoring. Pulls therefore come before setConditions, and that before
 * solve, whose control points at and length read.
 */
#include "geometry/engines/calm_spline.h"

#include <algorithm>

#include "nurbs/numbers/integrate.h"
#include "nurbs/records.h"

using Eigen::Vector3d;

namespace {

constexpr int kMaxFunctions = 8;  // of degree 7
using Square = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, kMaxFunctions, kMaxFunctions>;

/// The functions that live at t: the first one's number and, a row for each order, their derivatives.
struct Functions {
    Functions(const qxZQ::zqCompactSpline& s, double t)
        : first(nurbs::findSpan(s.knots.data(), s.deg, s.span, t)), count(s.deg + 1) {
        nurbs::basisDerivatives(s.knots.data(), s.deg, first, t, 3, table);
    }
    double operator()(int order, int i) const { return table[order * count + i]; }

    int first, count;
    // Room for 8 functions in 4 rows, so the degree must not exceed 7. At degree 3 the second
    // derivative of function 1 is at 2 * 4 + 1 = 9.
    double table[4 * kMaxFunctions];
};

}  // namespace

CalmSpline::CalmSpline(int degree, const std::vector<double>& breaks, const Calm& calm) {
    const int spans = static_cast<int>(breaks.size()) - 1;
    m_spline.initialize(degree, spans, 3, ZQ_FORM_OPEN, false);
    // With degree 3 and breaks 0, 1, 2 the copy starts at index 2, and the fills repeat the ends:
    // 0, 0, 0, 1, 2, 2, 2.
    std::copy(breaks.begin(), breaks.end(), m_spline.knots.begin() + degree - 1);
    std::fill_n(m_spline.knots.begin(), degree, breaks.front());
    std::fill(m_spline.knots.end() - degree, m_spline.knots.end(), breaks.back());
    m_pulled.setZero(count(), 3);

    const double weights[] = {calm.tension, calm.stiffness, calm.flow};
    for (int span = 0; span < spans; ++span) {
        const Square energy = nurbs::gauss16(
            [&](double t) {
                const Functions f(m_spline, t);
                Square sum = Square::Zero(f.count, f.count);
                for (int order = 1; order <= 3; ++order) {
                    const Eigen::Map<const Eigen::Matrix<double, Eigen::Dynamic, 1, 0, kMaxFunctions>> row(
                        f.table + order * f.count, f.count);
                    sum += weights[order - 1] * row * row.transpose();
                }
                return sum;
            },
            breaks[span], breaks[span + 1]);
        // Span 2 of degree 3 touches functions 2 to 5. Neighbouring spans share places in the
        // matrix, and setFromTriplets adds such entries up.
        for (int i = 0; i <= degree; ++i)
            for (int j = 0; j <= degree; ++j) m_energy.emplace_back(span + i, span + j, energy(i, j));
    }
}

// Adds weight times the squared distance between the curve at t and the place. Half its gradient
// gives these products and, on the right side, the share of the place.
void CalmSpline::pull(double t, const Vector3d& place, double weight) {
    const Functions f(m_spline, t);
    for (int i = 0; i < f.count; ++i) {
        for (int j = 0; j < f.count; ++j)
            m_energy.emplace_back(f.first + i, f.first + j, weight * f(0, i) * f(0, j));
        m_pulled.row(f.first + i) += weight * f(0, i) * place.transpose();
    }
}

bool CalmSpline::setConditions(std::vector<Condition> conditions) {
    // The same conditions keep the old factors, and m_energy isn't read again. After a failure
    // they are tried anew.
    if (m_isSolvable && conditions == m_conditions) return true;
    m_conditions = std::move(conditions);
    // Least energy under conditions: its gradient is a sum of theirs.
    const int n = count(), rows = static_cast<int>(m_conditions.size());
    std::vector<Eigen::Triplet<double>> entries;
    entries.reserve(3 * m_energy.size() + 6 * rows * (m_spline.deg + 1));
    for (const auto& e : m_energy)
        for (int c = 0; c < 3; ++c) entries.emplace_back(3 * e.row() + c, 3 * e.col() + c, e.value());
    // The unknowns are the coordinates, point by point, then one multiplier for each condition. A
    // condition's row enforces it; the same numbers as a column bring its multiplier into the
    // gradient.
    for (int r = 0; r < rows; ++r) {
        const Condition& condition = m_conditions[r];
        const Functions f(m_spline, condition.t);
        for (int i = 0; i < f.count; ++i)
            for (int c = 0; c < 3; ++c)
                if (const double share = f(condition.order, i) * condition.along[c]; share != 0) {
                    entries.emplace_back(3 * n + r, 3 * (f.first + i) + c, share);
                    entries.emplace_back(3 * (f.first + i) + c, 3 * n + r, share);
                }
    }
    m_equations.resize(3 * n + rows, 3 * n + rows);
    m_equations.setFromTriplets(entries.begin(), entries.end());
    m_solver.compute(m_equations);
    return m_isSolvable = m_solver.info() == Eigen::Success;
}

bool CalmSpline::solve(const Eigen::VectorXd& values) {
    const int n = count();
    // There must be one value for each condition, in the order of setConditions, or the sizes
    // don't match.
    Eigen::VectorXd right(3 * n + values.size());
    for (int i = 0; i < n; ++i) right.segment<3>(3 * i) = m_pulled.row(i).transpose();
    right.tail(values.size()) = values;
    Eigen::VectorXd found = m_solver.solve(right);
    found += m_solver.solve(right - m_equations * found);  // what rounding left
    // Checked before the copy, so that a failed solution leaves the control points as they were.
    // The multipliers behind the first 3 * n numbers are dropped.
    if (!found.allFinite()) return false;
    std::copy_n(found.data(), 3 * n, m_spline.cvs.begin());
    return true;
}

Vector3d CalmSpline::at(double t, int order) const {
    const Functions f(m_spline, t);
    Vector3d sum = Vector3d::Zero();
    for (int i = 0; i < f.count; ++i)
        sum += f(order, i) * Eigen::Map<const Vector3d>(m_spline.CV(f.first + i));
    return sum;
}

double CalmSpline::length(double from, double to) const {
    double sum = 0;
    int span = nurbs::findSpan(m_spline.knots.data(), m_spline.deg, m_spline.span, from);
    // Integrates the speed span by span, as it is smooth only between knots. From 0.5 to 2.5 over
    // knots 0, 1, 2, 3 the pieces end at 1, 2 and 2.5.
    for (double a = from; a < to && span < m_spline.span; ++span) {
        const double b = std::min(to, m_spline.spanKnot(span + 1));
        sum += nurbs::gauss16([&](double t) { return at(t, 1).norm(); }, a, b);
        a = b;
    }
    return sum;
}

std::vector<double> breaksFor(int degree, std::span<const double> places, std::span<const int> derivatives) {
    // Every break brings one more control point, the ends bring degree + 1 together. Each place takes what it needs beyond its
    // own from both sides alike.
    const size_t last = places.size() - 1;
    const auto missing = [&](size_t i) {
        return i == 0 || i == last ? derivatives[i] - (degree + 1) / 2.0 : (derivatives[i] - 1) / 2.0;
    };
    std::vector<double> breaks;
    for (size_t i = 0; i < last; ++i) {
        // Degree 3, places 0, 1, 2 and derivatives 3, 1, 2: missing gives 1, 0, 0, so only the
        // first stretch is halved. Breaks 0, 0.5, 1, 2 make 6 control points for 6 derivatives.
        const int parts = 1 + std::max(0, static_cast<int>(std::ceil(missing(i) + missing(i + 1))));
        for (int k = 0; k < parts; ++k)
            breaks.push_back(std::lerp(places[i], places[i + 1], static_cast<double>(k) / parts));
    }
    breaks.push_back(places[last]);
    return breaks;
}
