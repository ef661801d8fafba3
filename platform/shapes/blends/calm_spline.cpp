#include "shapes/blends/calm_spline.h"

#include <Eigen/Dense>
#include <algorithm>
#include <numeric>

#include "base/finite.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/records.h"

using qxLinear::Vector;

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
    double table[4 * kMaxFunctions];
};

}  // namespace

CalmSpline::CalmSpline(int degree, const std::vector<double>& breaks, const Calm& calm) {
    const int spans = static_cast<int>(breaks.size()) - 1;
    m_spline.initialize(degree, spans, 3, ZQ_FORM_OPEN, false);
    std::copy(breaks.begin(), breaks.end(), m_spline.knots.begin() + degree - 1);
    std::fill_n(m_spline.knots.begin(), degree, breaks.front());
    std::fill(m_spline.knots.end() - degree, m_spline.knots.end(), breaks.back());
    m_pulled.resize(count());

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
        for (int i = 0; i <= degree; ++i)
            for (int j = 0; j <= degree; ++j) m_energy.push_back({span + i, span + j, energy(i, j)});
    }
}

void CalmSpline::pull(double t, const Vector& place, double weight) {
    const Functions f(m_spline, t);
    for (int i = 0; i < f.count; ++i) {
        for (int j = 0; j < f.count; ++j)
            m_energy.push_back({f.first + i, f.first + j, weight * f(0, i) * f(0, j)});
        m_pulled[f.first + i] += weight * f(0, i) * place;
    }
}

bool CalmSpline::setConditions(std::vector<Condition> conditions) {
    if (m_isSolvable && conditions == m_conditions) return true;
    m_conditions = std::move(conditions);
    // Where no condition links them, x, y and z have the same equations, and one solution serves all.
    m_linked = std::ranges::any_of(m_conditions, [](const Condition& c) { return !c.isWhole(); }) ? 3 : 1;
    const auto rowsOf = [&](const Condition& c) { return c.isWhole() ? m_linked : 1; };

    // What belongs together stands together: each condition behind the middle one of the control points that it rules. So the
    // equations are a narrow band, and solving them takes a time that grows as the spline does.
    const int n = count();
    std::vector<Functions> functions;
    std::vector<int> behind(n + 1);  // so many rows of conditions stand before each control point
    functions.reserve(m_conditions.size());
    for (const Condition& c : m_conditions) {
        const Functions& f = functions.emplace_back(m_spline, c.t);
        behind[f.first + m_spline.deg / 2 + 1] += rowsOf(c);
    }
    std::partial_sum(behind.begin(), behind.end(), behind.begin());
    m_rowOfPoint.resize(n);
    for (int i = 0; i < n; ++i) m_rowOfPoint[i] = m_linked * i + behind[i];
    const int rows = m_linked * n + behind[n];

    // Least energy under conditions: its gradient is a sum of theirs.
    std::vector<BandSolver::Entry> entries;
    entries.reserve(m_linked * (m_energy.size() + 2 * m_conditions.size() * (m_spline.deg + 1)));
    for (const auto& e : m_energy)
        for (int c = 0; c < m_linked; ++c)
            entries.push_back({m_rowOfPoint[e.row] + c, m_rowOfPoint[e.column] + c, e.value});
    m_rowOfCondition.clear();
    for (size_t k = 0; k < m_conditions.size(); ++k) {
        const Condition& condition = m_conditions[k];
        const Functions& f = functions[k];
        const int middle = f.first + m_spline.deg / 2, row = m_linked * (middle + 1) + behind[middle];
        behind[middle] += rowsOf(condition);
        m_rowOfCondition.push_back(row);
        for (int i = 0; i < f.count; ++i)
            for (int c = 0; c < m_linked; ++c) {
                const double share = f(condition.order, i) * (condition.isWhole() ? 1 : condition.along[c]);
                if (share == 0) continue;
                const int at = condition.isWhole() ? row + c : row, point = m_rowOfPoint[f.first + i] + c;
                entries.push_back({at, point, share});
                entries.push_back({point, at, share});
            }
    }
    return m_isSolvable = m_solver.setEquations(rows, std::move(entries));
}

bool CalmSpline::solve(const std::vector<Vector>& values) {
    // One right side for each coordinate, or one with all of them
    std::vector<double> numbers(static_cast<size_t>(m_solver.rows()) * (3 / m_linked));
    const auto place = [&](int row, int c) -> double& {
        return numbers[m_linked == 1 ? 3 * row + c : row + c];
    };
    for (int i = 0; i < count(); ++i)
        for (int c = 0; c < 3; ++c) place(m_rowOfPoint[i], c) = m_pulled[i][c];
    for (size_t k = 0; k < m_conditions.size(); ++k)
        for (int c = 0; c < (m_conditions[k].isWhole() ? 3 : 1); ++c)
            place(m_rowOfCondition[k], c) = values[k][c];
    numbers = m_solver.solve(std::move(numbers));
    if (!qx::areFinite(numbers)) return false;
    for (int i = 0; i < count(); ++i)
        for (int c = 0; c < 3; ++c) m_spline.CV(i)[c] = place(m_rowOfPoint[i], c);
    return true;
}

Vector CalmSpline::at(double t, int order) const {
    const Functions f(m_spline, t);
    Vector sum;
    for (int i = 0; i < f.count; ++i) sum += f(order, i) * Vector(m_spline.CV(f.first + i));
    return sum;
}

double CalmSpline::length(double from, double to) const {
    double sum = 0;
    int span = nurbs::findSpan(m_spline.knots.data(), m_spline.deg, m_spline.span, from);
    for (double a = from; a < to && span < m_spline.span; ++span) {
        const double b = std::min(to, m_spline.spanKnot(span + 1));
        sum += nurbs::gauss16([&](double t) { return at(t, 1).length(); }, a, b);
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
        const int parts = 1 + std::max(0, static_cast<int>(std::ceil(missing(i) + missing(i + 1))));
        for (int k = 0; k < parts; ++k)
            breaks.push_back(std::lerp(places[i], places[i + 1], static_cast<double>(k) / parts));
    }
    breaks.push_back(places[last]);
    return breaks;
}
