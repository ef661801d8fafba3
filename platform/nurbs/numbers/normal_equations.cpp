#include "nurbs/numbers/normal_equations.h"

#include <Eigen/Sparse>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "nurbs/numbers/basis.h"

namespace nurbs {

std::vector<GaussPoint> gaussPoints(int count) {
    std::vector<GaussPoint> points(count);
    for (int i = 0; i < count; ++i) {
        // The zeros of Legendre's polynomial, from a guess that is near enough for Newton's method.
        double x = std::cos(std::numbers::pi * (i + 0.75) / (count + 0.5)), slope = 1;
        for (int step = 0; step < 8; ++step) {
            double before = 1, value = x;
            for (int k = 2; k <= count; ++k)
                before = std::exchange(value, ((2 * k - 1) * x * value - (k - 1) * before) / k);
            slope = count * (x * value - before) / (x * x - 1);
            x -= value / slope;
        }
        points[count - 1 - i] = {(1 + x) / 2, 1 / ((1 - x * x) * slope * slope)};
    }
    return points;
}

NormalEquations::NormalEquations(const Polygon& p, bool periodic)
    : m_knots(p.knots),
      m_degree(p.degree),
      m_spans(p.spans),
      m_size(p.size),
      m_periodic(periodic),
      m_products(static_cast<size_t>(p.cvCount()) * (p.degree + 1)),
      m_right(static_cast<size_t>(p.cvCount()) * p.size),
      m_held(p.cvCount()) {}

void NormalEquations::add(double t, int derivative, const double* target, double weight) {
    const int n = m_degree + 1;
    double table[(kMaxOrder + 1) * (kMaxDegree + 1)];
    const int span = findSpan(m_knots.data(), m_degree, m_spans, t);
    if (derivative == 0)
        basisValues(m_knots.data(), m_degree, span, t, table);
    else
        basisDerivatives(m_knots.data(), m_degree, span, t, derivative, table);
    addRow(span, table + derivative * n, n, target, weight);
    m_weight += derivative == 0 ? weight : 0;
}

void NormalEquations::addRow(int first, const double* row, int count, const double* target, double weight) {
    const int n = m_degree + 1;
    for (int i = 0; i < count; ++i) {
        double* products = m_products.data() + static_cast<size_t>(first + i) * n;
        for (int j = i; j < count; ++j) products[j - i] += weight * row[i] * row[j];
        if (!target) continue;
        double* right = m_right.data() + static_cast<size_t>(first + i) * m_size;
        for (int c = 0; c < m_size; ++c) right[c] += weight * row[i] * target[c];
    }
}

void NormalEquations::stiffen(double weight) {
    const int count = m_spans + m_degree;
    const double straight[2] = {1, -1};
    if (m_degree == 1) {
        for (int i = 1; i < count; ++i) addRow(i - 1, straight, 2, nullptr, weight / count);
        return;
    }
    // Each point is drawn to its place between its neighbours.
    std::vector<double> places;
    for (int i = 0; i < count; ++i)
        places.push_back(std::accumulate(&m_knots[i], &m_knots[i] + m_degree, 0.0) / m_degree);
    for (int i = 1; i + 1 < count; ++i) {
        const double whole = places[i + 1] - places[i - 1];
        const double share = whole > 0 ? (places[i] - places[i - 1]) / whole : 0.5;
        const double row[3] = {1 - share, -1, share};
        addRow(i - 1, row, 3, nullptr, weight / count);
    }
}

void NormalEquations::smooth(int derivative, double weight) {
    if (derivative > std::min(m_degree, kMaxOrder) || !(weight > 0)) return;
    const auto gauss = gaussPoints(m_degree - derivative + 1);
    const double* knot = m_knots.data() + m_degree - 1;
    const double scale = std::pow(knot[m_spans] - knot[0], 2 * derivative - 1);
    for (int i = 0; i < m_spans; ++i) {
        const double length = knot[i + 1] - knot[i];
        if (!(length > 0)) continue;
        for (const auto& [at, share] : gauss)
            add(knot[i] + at * length, derivative, nullptr, weight * share * length * scale);
    }
}

namespace {

using Matrix = Eigen::SparseMatrix<double>;
using Rows = Eigen::MatrixXd;
using Point = Eigen::Map<const Eigen::RowVectorXd>;

}  // namespace

/// Products of basis functions as a matrix over the unknowns; what is held goes to the other side.
struct NormalEquations::System {
    System(const NormalEquations& equations, const Polygon& p, const std::vector<int>& place, int unknowns)
        : matrix(unknowns, unknowns), right(Rows::Zero(unknowns, p.size)) {
        const int n = p.degree + 1, count = p.cvCount();
        std::vector<Eigen::Triplet<double>> entries;
        entries.reserve(equations.m_products.size());
        for (int i = 0; i < count; ++i) {
            if (place[i] >= 0)
                right.row(place[i]) +=
                    Point(equations.m_right.data() + static_cast<size_t>(i) * p.size, p.size);
            for (int k = 0; k < n && i + k < count; ++k) {
                const double product = equations.m_products[static_cast<size_t>(i) * n + k];
                const int a = place[i], b = place[i + k];
                if (a >= 0 && b >= 0)
                    entries.emplace_back(std::max(a, b), std::min(a, b),
                                         a == b && k > 0 ? 2 * product : product);
                else if (a >= 0)
                    right.row(a) -= product * Point(p.cv(i + k), p.size);
                else if (b >= 0)
                    right.row(b) -= product * Point(p.cv(i), p.size);
            }
        }
        matrix.setFromTriplets(entries.begin(), entries.end());
    }

    Matrix matrix;  ///< its lower half
    Rows right;
};

bool NormalEquations::solve(Polygon& p) const {
    const int count = p.cvCount();
    std::vector<int> place(count, -1);  // of each control point among the unknowns
    int unknowns = 0;
    for (int i = 0; i < count; ++i)
        if (!m_held[i]) place[i] = unknown(i) < i ? place[unknown(i)] : unknowns++;
    if (unknowns == 0) return true;

    // Where nothing is asked the spline takes the smoothest way. The stiffness for that is taken back again where something
    // is asked, by solving for what it left.
    constexpr double kStiffness = 1e-9;
    NormalEquations stiffness(p, m_periodic);
    stiffness.stiffen(kStiffness * m_weight);
    const System asked(*this, p, place, unknowns), stiff(stiffness, p, place, unknowns);
    const Eigen::SimplicialLDLT<Matrix> solver(asked.matrix + stiff.matrix);
    if (solver.info() != Eigen::Success) return false;
    Rows points = solver.solve(asked.right + stiff.right);
    for (int round = 0; round < 2; ++round)
        points += solver.solve(asked.right - asked.matrix.selfadjointView<Eigen::Lower>() * points);
    if (!points.allFinite()) return false;
    for (int i = 0; i < count; ++i)
        if (place[i] >= 0) Eigen::Map<Eigen::RowVectorXd>(p.cv(i), p.size) = points.row(place[i]);
    return true;
}

}  // namespace nurbs
