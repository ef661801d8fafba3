// Basis functions are products of one in u and one in v, so products of two of them are, too. A span adds these up as a matrix:
// products in u times products in v, each of the latter times the few numbers that tell which directions count.
#include "nurbs/fitting/pull.h"

#include <Eigen/Dense>
#include <Eigen/Sparse>
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;
using Direction = zq_surface::Direction;

namespace {

using Sparse = Eigen::SparseMatrix<double>;
using Rows = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// The numbers of a symmetric matrix of directions, in the order xx, yy, zz, xy, xz, yz.
constexpr int kEntry[3][3] = {{0, 3, 4}, {3, 1, 5}, {4, 5, 2}};

/// Pulls of one span, so many that they are worth a task of their own.
struct Batch {
    int spanU, spanV;
    size_t from, to;
};

/// The pulls sorted by spans: no two tasks add to one place, and sums don't depend on who is first.
struct SortedPulls {
    std::vector<int> order;
    std::vector<Batch> batches;
};

SortedPulls sorted(const zq_surface& surface, std::span<const Pull> pulls) {
    const size_t spans = static_cast<size_t>(surface.u.spans) * surface.v.spans;
    std::vector<int> spanOf(pulls.size());
    qxUtil::parallelFor(pulls.size(), 4096, [&](size_t i) {
        const int u = findSpan(surface.u.knots.data(), surface.u.degree, surface.u.spans, pulls[i].u),
                  v = findSpan(surface.v.knots.data(), surface.v.degree, surface.v.spans, pulls[i].v);
        spanOf[i] = v * surface.u.spans + u;
    });
    std::vector<size_t> start(spans + 1);
    for (const int span : spanOf) ++start[span + 1];
    for (size_t k = 0; k < spans; ++k) start[k + 1] += start[k];

    SortedPulls result;
    const size_t most =
        std::max<size_t>(4096, 16 * (surface.u.degree + 1) * static_cast<size_t>(surface.v.degree + 1));
    for (size_t k = 0; k < spans; ++k)
        for (size_t from = start[k]; from < start[k + 1]; from += most)
            result.batches.push_back({static_cast<int>(k % surface.u.spans),
                                      static_cast<int>(k / surface.u.spans), from,
                                      std::min(from + most, start[k + 1])});
    result.order.resize(pulls.size());
    for (size_t i = 0; i < pulls.size(); ++i) result.order[start[spanOf[i]]++] = static_cast<int>(i);
    return result;
}

/// What the pulls of a batch say. A column of `products` stands for two functions of v and an entry of the directions' matrix,
/// one of `missing` for a function of v and a coordinate.
struct Sums {
    Eigen::MatrixXd products, missing;
    double weight = 0;
};

/// Which of its numbers a pull's matrix of directions has: one where all directions count alike.
int entriesOf(std::span<const Pull> pulls) {
    return std::ranges::all_of(pulls, [](const Pull& p) { return p.aside == 1; }) ? 1 : 6;
}

constexpr int pairs(int degree) {
    return (degree + 1) * (degree + 2) / 2;
}

/// Products of each function with itself and the ones behind it.
void multiplied(const double* basis, int degree, double* out) {
    for (int i = 0; i <= degree; ++i)
        for (int k = i; k <= degree; ++k) *out++ = basis[i] * basis[k];
}

Sums sumsOf(const zq_surface& s, std::span<const Pull> pulls, std::span<const int> order, int spanU,
            int spanV, int entries) {
    const int m = s.u.degree, n = s.v.degree, stride = s.stride();
    Sums sums{Eigen::MatrixXd::Zero(pairs(m), pairs(n) * entries), Eigen::MatrixXd::Zero(m + 1, 3 * (n + 1))};
    // Small matrices that stay in the cache.
    constexpr int kMany = 64;
    Eigen::MatrixXd alongU(pairs(m), kMany), alongV(pairs(n) * entries, kMany), basisU(m + 1, kMany),
        basisV(3 * (n + 1), kMany);
    std::vector<double> productsV(pairs(n));
    int filled = 0;
    const auto addUp = [&] {
        sums.products.noalias() += alongU.leftCols(filled) * alongV.leftCols(filled).transpose();
        sums.missing.noalias() += basisU.leftCols(filled) * basisV.leftCols(filled).transpose();
        filled = 0;
    };
    for (const int i : order) {
        const Pull& pull = pulls[i];
        double bu[kMaxDegree + 1], bv[kMaxDegree + 1], at[4] = {0, 0, 0, s.rational ? 0.0 : 1.0};
        quickBasisValues(s.u.knots.data(), m, spanU, pull.u, bu);
        quickBasisValues(s.v.knots.data(), n, spanV, pull.v, bv);
        for (int b = 0; b <= n; ++b) {
            const double* cv = s.cv(spanU, spanV + b);
            for (int a = 0; a <= m; ++a, cv += stride)
                for (int c = 0; c < stride; ++c) at[c] += bu[a] * bv[b] * cv[c];
        }
        // Control points move times their weight, which moves the place by that over the weight there.
        const double share = 1 / at[3], whole = pull.weight * share * share,
                     across = whole * pull.aside * pull.aside;
        const double* N = pull.normal.data();
        const double along = whole - across;
        const double matrix[6] = {across + along * N[0] * N[0], across + along * N[1] * N[1],
                                  across + along * N[2] * N[2], along * N[0] * N[1],
                                  along * N[0] * N[2],          along * N[1] * N[2]};
        double asked[3];
        for (int c = 0; c < 3; ++c) asked[c] = pull.to[c] * at[3] - at[c];
        std::copy_n(bu, m + 1, basisU.col(filled).data());
        multiplied(bu, m, alongU.col(filled).data());
        multiplied(bv, n, productsV.data());
        double* out = alongV.col(filled).data();
        for (const double product : productsV)
            for (int e = 0; e < entries; ++e) *out++ = product * matrix[e];
        double force[3] = {};
        for (int c = 0; c < 3; ++c)
            for (int d = 0; d < 3; ++d) force[c] += matrix[kEntry[c][d]] * asked[d];
        for (int b = 0; b <= n; ++b)
            for (int c = 0; c < 3; ++c) basisV(3 * b + c, filled) = bv[b] * force[c];
        sums.weight += pull.weight;
        if (++filled == kMany) addUp();
    }
    addUp();
    return sums;
}

/// Of a span: integrals of products of its basis functions' derivatives, over a domain of length 1.
using SpanIntegrals = std::array<Eigen::MatrixXd, 4>;

std::vector<SpanIntegrals> spanIntegrals(const Direction& d) {
    const int count = d.degree + 1;
    const double length = d.end() - d.start();
    const std::vector<GaussPoint> places = gaussPoints(count);
    Eigen::MatrixXd table(count, 4);
    std::vector<SpanIntegrals> result(d.spans);
    for (int span = 0; span < d.spans; ++span) {
        result[span].fill(Eigen::MatrixXd::Zero(count, count));
        const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
        for (const GaussPoint& place : places) {
            if (!(to > from)) break;
            basisDerivatives(d.knots.data(), d.degree, span, from + place.at * (to - from), 3, table.data());
            for (int order = 0; order < 4; ++order) {
                const double share = place.weight * (to - from) / length * std::pow(length, 2 * order);
                result[span][order] += share * table.col(order) * table.col(order).transpose();
            }
        }
    }
    return result;
}

/// Of each basis function with the ones up to a degree behind, over all spans.
std::vector<double> integrals(const std::vector<SpanIntegrals>& spans, int derivative) {
    const Eigen::Index count = spans[0][0].rows();
    std::vector<double> result((spans.size() + count - 1) * count);
    for (size_t span = 0; span < spans.size(); ++span)
        for (Eigen::Index i = 0; i < count; ++i)
            for (Eigen::Index k = i; k < count; ++k)
                result[(span + i) * count + k - i] += spans[span][derivative](i, k);
    return result;
}

/// What two control points have to do with each other hangs on how far apart they are.
class Neighbours {
 public:
    Neighbours(const zq_surface& s, int entries)
        : m_columns(s.u.cvCount()),
          m_reachU(s.u.degree),
          m_reachV(s.v.degree),
          m_entries(entries),
          m_values(static_cast<size_t>(m_columns) * s.v.cvCount() * (m_reachV + 1) * (2 * m_reachU + 1) *
                   entries) {}

    /// Of (i, j) and the one that lies that far behind, where `behindV` isn't negative.
    double* at(int i, int j, int behindU, int behindV) {
        const size_t point = static_cast<size_t>(j) * m_columns + i;
        return &m_values[((point * (m_reachV + 1) + behindV) * (2 * m_reachU + 1) + behindU + m_reachU) *
                         m_entries];
    }

 private:
    int m_columns, m_reachU, m_reachV, m_entries;
    std::vector<double> m_values;
};

void add(const Sums& sums, const Batch& batch, const zq_surface& s, int entries, Neighbours& neighbours,
         Rows& missing) {
    const int m = s.u.degree, n = s.v.degree;
    int pairV = 0;
    for (int j = 0; j <= n; ++j)
        for (int l = j; l <= n; ++l, ++pairV) {
            int pairU = 0;
            for (int i = 0; i <= m; ++i)
                for (int k = i; k <= m; ++k, ++pairU)
                    for (int e = 0; e < entries; ++e) {
                        const double product = sums.products(pairU, pairV * entries + e);
                        neighbours.at(batch.spanU + i, batch.spanV + j, k - i, l - j)[e] += product;
                        if (k > i && l > j)
                            neighbours.at(batch.spanU + k, batch.spanV + j, i - k, l - j)[e] += product;
                    }
        }
    for (int j = 0; j <= n; ++j)
        for (int i = 0; i <= m; ++i)
            missing.row(static_cast<Eigen::Index>(batch.spanV + j) * s.u.cvCount() + batch.spanU + i) +=
                sums.missing.block(i, 3 * j, 1, 3);
}

/// The unknown that each control point is; -1 for those that are held.
std::vector<int> unknowns(const zq_surface& s, std::span<const char> held, int& count) {
    const int columns = s.u.cvCount();
    std::vector<int> result(static_cast<size_t>(columns) * s.v.cvCount(), -1);
    count = 0;
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < columns; ++i) {
            const int firstI = s.u.form == ZQ_FORM_PERIODIC ? i % s.u.spans : i,
                      firstJ = s.v.form == ZQ_FORM_PERIODIC ? j % s.v.spans : j;
            const size_t at = static_cast<size_t>(j) * columns + i,
                         first = static_cast<size_t>(firstJ) * columns + firstI;
            if (first != at)
                result[at] = result[first];
            else if (held.empty() || !held[at])
                result[at] = count++;
        }
    return result;
}

/// The square of what the third derivatives of a move add up to in a span: of one coordinate, by its control points.
Eigen::MatrixXd unrest(const SpanIntegrals& u, const SpanIntegrals& v) {
    const Eigen::Index m = u[0].rows(), n = v[0].rows();
    Eigen::MatrixXd result(m * n, m * n);
    for (Eigen::Index j = 0; j < n; ++j)
        for (Eigen::Index l = 0; l < n; ++l)
            result.block(j * m, l * m, m, m) =
                u[3] * v[0](j, l) + 3 * u[2] * v[1](j, l) + 3 * u[1] * v[2](j, l) + u[0] * v[3](j, l);
    return result;
}

struct Spans {
    const std::vector<SpanIntegrals>&u, &v;
};

/// Each span is held the more, the less its third derivatives have changed: what noise does goes altogether, and what its points are sure
/// of stays nearly as it is.
void holdCalm(const zq_surface& s, const Fairness& fairness, const Spans& spans,
              const std::vector<int>& unknown, int own, std::vector<Eigen::Triplet<double>>& asked,
              Rows& missing) {
    const int m = s.u.degree + 1, n = s.v.degree + 1, columns = s.u.cvCount();
    constexpr double kQuadratics = 6, kLeast = 1e-4;
    const double perSpan =
        std::max(1., (double(columns) * s.v.cvCount() - kQuadratics) / s.u.spans / s.v.spans);
    const double noise2 = fairness.noise * fairness.noise;
    Eigen::MatrixXd move(m * n, 3);
    std::vector<int> points(static_cast<size_t>(m) * n);
    for (int spanV = 0; spanV < s.v.spans; ++spanV)
        for (int spanU = 0; spanU < s.u.spans; ++spanU) {
            for (int k = 0; k < m * n; ++k) {
                points[k] = (spanV + k / m) * columns + spanU + k % m;
                const size_t at = static_cast<size_t>(points[k]) * s.stride();
                for (int c = 0; c < 3; ++c) move(k, c) = s.cvs[at + c] - fairness.from[at + c];
            }
            const SpanIntegrals &u = spans.u[spanU], &v = spans.v[spanV];
            const Eigen::MatrixXd products = unrest(u, v), forces = products * move;
            const double area = u[0].sum() * v[0].sum(), changed = forces.cwiseProduct(move).sum();
            const double weight = perSpan * noise2 / (changed + kLeast * area * noise2);
            if (!std::isfinite(weight)) continue;  // an empty span
            for (int a = 0; a < m * n; ++a) {
                const int one = unknown[points[a]];
                missing.row(points[a]) -= weight * forces.row(a);
                for (int b = 0; b < m * n && one >= 0; ++b)
                    if (const int other = unknown[points[b]]; other >= 0 && other <= one)
                        for (int c = 0; c < own; ++c)
                            asked.emplace_back(own * one + c, own * other + c, weight * products(a, b));
            }
        }
}

bool areUsable(std::span<const Pull> pulls) {
    return std::ranges::all_of(pulls, [](const Pull& p) {
        return p.weight >= 0 &&
               std::isfinite(p.u + p.v + p.weight + p.aside + p.to.x() + p.to.y() + p.to.z());
    });
}

}  // namespace

bool nurbs::pullOnto(zq_surface& s, std::span<const Pull> pulls, std::span<const char> held, double calm,
                     const Fairness* fairness) {
    if (!isSound(&s) || s.dim != 3 || s.rational < 0 || pulls.empty() || !(calm >= 0) || !areUsable(pulls))
        return false;
    if (fairness && (fairness->from.size() != s.cvs.size() || !(fairness->noise > 0))) return false;
    const int columns = s.u.cvCount(), entries = entriesOf(pulls);
    if (!held.empty() && held.size() != static_cast<size_t>(columns) * s.v.cvCount()) return false;
    int count = 0;
    const std::vector<int> unknown = unknowns(s, held, count);
    if (count == 0) return true;

    const SortedPulls order = sorted(s, pulls);
    std::vector<Sums> sums(order.batches.size());
    qxUtil::parallelFor(sums.size(), 1, [&](size_t k) {
        const Batch& batch = order.batches[k];
        sums[k] = sumsOf(s, pulls, std::span(order.order).subspan(batch.from, batch.to - batch.from),
                         batch.spanU, batch.spanV, entries);
    });
    Neighbours neighbours(s, entries);
    Rows missing = Rows::Zero(static_cast<Eigen::Index>(unknown.size()), 3);
    double weight = 0;
    for (size_t k = 0; k < sums.size(); ++k) {
        add(sums[k], order.batches[k], s, entries, neighbours, missing);
        weight += sums[k].weight;
    }
    if (!(weight > 0)) return false;

    // With one entry the coordinates don't know of each other: then they are columns, else unknowns of their own.
    const int own = entries == 1 ? 1 : 3;
    std::vector<Eigen::Triplet<double>> asked, still;
    const std::vector<SpanIntegrals> spansU = spanIntegrals(s.u), spansV = spanIntegrals(s.v);
    const std::vector<double> bendU[] = {integrals(spansU, 0), integrals(spansU, 1), integrals(spansU, 2)},
                              bendV[] = {integrals(spansV, 0), integrals(spansV, 1), integrals(spansV, 2)};
    // What nothing is asked of at all stays.
    constexpr double kStay = 1e-13;
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < columns; ++i) {
            const int one = unknown[static_cast<size_t>(j) * columns + i];
            if (one < 0) continue;
            for (int b = 0; b <= std::min(s.v.degree, s.v.cvCount() - 1 - j); ++b)
                for (int a = b ? -std::min(s.u.degree, i) : 0; a <= std::min(s.u.degree, columns - 1 - i);
                     ++a) {
                    const int other = unknown[static_cast<size_t>(j + b) * columns + i + a];
                    if (other < 0) continue;
                    const size_t atU =
                                     static_cast<size_t>(std::min(i, i + a)) * (s.u.degree + 1) + std::abs(a),
                                 atV = static_cast<size_t>(j) * (s.v.degree + 1) + b;
                    double bending = bendU[2][atU] * bendV[0][atV] + 2 * bendU[1][atU] * bendV[1][atV] +
                                     bendU[0][atU] * bendV[2][atV];
                    bending *= calm * weight;
                    if (a == 0 && b == 0) bending += kStay * weight / count;
                    const double* values = neighbours.at(i, j, a, b);
                    // Control points that are one in a periodic surface may meet themselves from both sides.
                    const bool isTwice = one == other && (a != 0 || b != 0);
                    for (int c = 0; c < own; ++c)
                        for (int d = 0; d < own; ++d) {
                            const int row = own * one + c, column = own * other + d;
                            if (one == other && row < column) continue;
                            const double factor = isTwice ? 2 : 1;
                            const auto [low, high] = std::minmax(row, column);
                            const double value = factor * values[own == 1 ? 0 : kEntry[c][d]];
                            if (value != 0) asked.emplace_back(high, low, value);
                            if (c == d) still.emplace_back(high, low, factor * bending);
                        }
                }
        }
    if (fairness) holdCalm(s, *fairness, {spansU, spansV}, unknown, own, asked, missing);
    Sparse data(own * count, own * count), stiffness(own * count, own * count);
    data.setFromTriplets(asked.begin(), asked.end());
    stiffness.setFromTriplets(still.begin(), still.end());
    const Eigen::SimplicialLDLT<Sparse> solver(data + stiffness);
    if (solver.info() != Eigen::Success) return false;

    Rows right = Rows::Zero(count, 3);
    for (size_t i = 0; i < unknown.size(); ++i)
        if (unknown[i] >= 0) right.row(unknown[i]) += missing.row(static_cast<Eigen::Index>(i));
    right.resize(own * count, 3 / own);
    // What is kept calm is the move, and only where the pulls don't decide.
    constexpr int kRounds = 3;
    Rows moves = Rows::Zero(own * count, 3 / own);
    for (int round = 0; round < kRounds; ++round)
        moves += solver.solve(right - data.selfadjointView<Eigen::Lower>() * moves);
    if (!moves.allFinite()) return false;
    moves.resize(count, 3);
    for (size_t i = 0; i < unknown.size(); ++i)
        for (int c = 0; unknown[i] >= 0 && c < 3; ++c) s.cvs[i * s.stride() + c] += moves(unknown[i], c);
    zq_boxdel(&s);
    return true;
}
