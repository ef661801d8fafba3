// Only points of neighbouring spans have to do with each other: the matrix is a band, factored without square roots (L D L')
// in a time that grows with the spans.
#include "nurbs/numbers/normal_equations.h"

#include <Eigen/Sparse>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "base/finite.h"
#include "nurbs/numbers/quick_basis.h"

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
        quickBasisValues(m_knots.data(), m_degree, span, t, table);
    else
        basisDerivatives(m_knots.data(), m_degree, span, t, derivative, table);
    addRow(span, table + derivative * n, n, target, weight);
    m_weight += derivative == 0 ? weight : 0;
}

namespace {

/// Nearly all are cubics in space: called with constants it takes half the time.
inline void accumulate(const double* row, int count, const double* target, int size, double weight,
                       double* products, int width, double* right) {
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
        const double share = weight * row[i];
#pragma GCC unroll 4
        for (int j = i; j < count; ++j) products[i * width + j - i] += share * row[j];
        if (!target) continue;
#pragma GCC unroll 4
        for (int c = 0; c < size; ++c) right[i * size + c] += share * target[c];
    }
}

}  // namespace

void NormalEquations::addRow(int first, const double* row, int count, const double* target, double weight) {
    const int width = m_degree + 1;
    double* products = m_products.data() + static_cast<size_t>(first) * width;
    double* right = m_right.data() + static_cast<size_t>(first) * m_size;
    if (target && count == 4 && width == 4 && m_size == 3)
        accumulate(row, 4, target, 3, weight, products, 4, right);
    else
        accumulate(row, count, target, m_size, weight, products, width, right);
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

namespace {

/// A symmetric matrix in which only neighbours have something to do with each other: of each row its diagonal and what lies
/// `width` - 1 to the right.
class Band {
 public:
    Band(int rows, int width) : m_rows(rows), m_width(width), m_values(static_cast<size_t>(rows) * width) {}

    double& at(int row, int offset) { return m_values[static_cast<size_t>(row) * m_width + offset]; }
    double at(int row, int offset) const { return m_values[static_cast<size_t>(row) * m_width + offset]; }

    /// Into a triangle and a diagonal, which take its place. False when it isn't positive.
    bool factor() {
        for (int i = 0; i < m_rows; ++i) {
            const double pivot = at(i, 0);
            if (!(pivot > 0)) return false;
            const int reach = std::min(m_width, m_rows - i);
            for (int j = 1; j < reach; ++j) {
                const double share = at(i, j) / pivot;
                for (int k = j; k < reach; ++k) at(i + j, k - j) -= share * at(i, k);
            }
            for (int j = 1; j < reach; ++j) at(i, j) /= pivot;
        }
        return true;
    }
    /// With what factor() made. `size` numbers for each row.
    void solve(std::vector<double>& right, int size) const {
        for (int i = 0; i < m_rows; ++i)
            for (int j = 1; j < std::min(m_width, m_rows - i); ++j)
                for (int c = 0; c < size; ++c) right[(i + j) * size + c] -= at(i, j) * right[i * size + c];
        for (int i = m_rows - 1; i >= 0; --i)
            for (int c = 0; c < size; ++c) {
                double value = right[i * size + c] / at(i, 0);
                for (int j = 1; j < std::min(m_width, m_rows - i); ++j)
                    value -= at(i, j) * right[(i + j) * size + c];
                right[i * size + c] = value;
            }
    }
    /// Takes the product with the points away from the right side.
    void subtractProduct(const std::vector<double>& points, int size, std::vector<double>& right) const {
        for (int i = 0; i < m_rows; ++i)
            for (int j = 0; j < std::min(m_width, m_rows - i); ++j)
                for (int c = 0; c < size; ++c) {
                    right[i * size + c] -= at(i, j) * points[(i + j) * size + c];
                    if (j > 0) right[(i + j) * size + c] -= at(i, j) * points[i * size + c];
                }
    }

 private:
    const int m_rows, m_width;
    std::vector<double> m_values;
};

}  // namespace

/// The same as below where no point comes twice: in a time that grows with the spans, and with next to no other work.
bool NormalEquations::solveOpen(Polygon& p, const NormalEquations& stiffness, const std::vector<int>& place,
                                int unknowns) const {
    const int width = m_degree + 1, count = p.cvCount(), size = m_size;
    Band asked(unknowns, width), stiff(unknowns, width);
    std::vector<double> right(static_cast<size_t>(unknowns) * size), stiffRight(right.size());
    const auto fill = [&](const NormalEquations& from, Band& band, std::vector<double>& side) {
        for (int i = 0; i < count; ++i) {
            const int a = place[i];
            for (int c = 0; a >= 0 && c < size; ++c)
                side[a * size + c] += from.m_right[static_cast<size_t>(i) * size + c];
            for (int k = 0; k < width && i + k < count; ++k) {
                const double product = from.m_products[static_cast<size_t>(i) * width + k];
                const int b = place[i + k];
                if (a >= 0 && b >= 0)
                    band.at(a, b - a) = product;
                else if (a >= 0 || b >= 0)
                    for (int c = 0; c < size; ++c)
                        side[std::max(a, b) * size + c] -= product * p.cv(a >= 0 ? i + k : i)[c];
            }
        }
    };
    fill(*this, asked, right);
    fill(stiffness, stiff, stiffRight);

    Band solver = asked;
    for (int i = 0; i < unknowns; ++i)
        for (int k = 0; k < width; ++k) solver.at(i, k) += stiff.at(i, k);
    if (!solver.factor()) return false;
    std::vector<double> points = right;
    for (size_t i = 0; i < points.size(); ++i) points[i] += stiffRight[i];
    solver.solve(points, size);
    for (int round = 0; round < 2; ++round) {
        std::vector<double> left = right;
        asked.subtractProduct(points, size, left);
        solver.solve(left, size);
        for (size_t i = 0; i < points.size(); ++i) points[i] += left[i];
    }
    if (!qx::areFinite(points)) return false;
    for (int i = 0; i < count; ++i)
        if (place[i] >= 0) std::copy_n(&points[static_cast<size_t>(place[i]) * size], size, p.cv(i));
    return true;
}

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
    if (!m_periodic) return solveOpen(p, stiffness, place, unknowns);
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
