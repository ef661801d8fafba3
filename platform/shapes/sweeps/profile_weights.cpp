#include "shapes/sweeps/profile_weights.h"

#include <Eigen/Dense>
#include <Eigen/SparseLU>
#include <algorithm>
#include <cmath>

double MO_ratio_slope(double ratio) {
    const double r = std::clamp(ratio, 0.17, 0.83), r2 = r * r, r3 = r2 * r;
    const double root = std::sqrt(std::max(0.0, 1 + 24 * r3 - 12 * r2 * r2 - 12 * r2));
    return (4 * r3 - 4 * r2) / (4 * r3 - 6 * r2 + 1 - root);
}
double MO_ratio_blend(double share, double ratio) {
    const double atStart = MO_ratio_slope(ratio), atEnd = 1 / atStart;
    return (((atEnd + atStart - 2) * share + 3 - 2 * atStart - atEnd) * share + atStart) * share;
}

namespace {

/// From 0 to 1 as the share does, but for what lies between: the ratio is halfway. Curvature goes on at both ends, whatever comes there.
double shifted(double share, double ratio) {
    constexpr double kLeast = 1. / 3;  // further aside it would turn back
    const double r = std::clamp(ratio, kLeast, 1 - kLeast);
    const auto bump = [](double x) { return std::pow(x * (1 - x), 3); };
    return share + (0.5 - r) * bump(share) / bump(r);
}

}  // namespace

ProfileWeights::ProfileWeights(std::vector<double> places, const ProfileReach& reach)
    : m_places(std::move(places)), m_reach(reach) {
    // Second derivatives of the cubic spline through values at the places: left * them = right * values.
    const int count = static_cast<int>(m_places.size());
    if (count < 2) return;
    Eigen::SparseMatrix<double> left(count, count);
    Eigen::MatrixXd right = Eigen::MatrixXd::Zero(count, count);
    const auto step = [&](int i) {
        const double length = m_places[(i + 1) % count] - m_places[i % count];
        return length > 0 ? length : length + 1;
    };
    const auto join = [&](int row, int before, int at, int behind, double h0, double h1) {
        left.coeffRef(row, before) += h0 / 6, left.coeffRef(row, at) += (h0 + h1) / 3;
        left.coeffRef(row, behind) += h1 / 6;
        right(row, before) += 1 / h0, right(row, at) -= 1 / h0 + 1 / h1, right(row, behind) += 1 / h1;
    };
    for (int i = 1; i + 1 < count; ++i) join(i, i - 1, i, i + 1, step(i - 1), step(i));
    const auto end = [&](int row, int beside, int next, double h0, double h1, bool isLevel) {
        if (isLevel) {
            left.coeffRef(row, row) = h0 / 3, left.coeffRef(row, beside) = h0 / 6;
            right(row, beside) = 1 / h0, right(row, row) = -1 / h0;
        } else {
            // The third derivative goes on through the next place. Of three, all lie on a parabola; two are joined evenly.
            left.coeffRef(row, row) = count > 3 ? h1 : 1;
            if (count > 3) left.coeffRef(row, next) = h0;
            if (count > 2) left.coeffRef(row, beside) = count > 3 ? -h0 - h1 : -1;
        }
    };
    if (m_reach.closed) {
        join(0, count - 1, 0, 1 % count, step(count - 1), step(0));
        join(count - 1, count - 2, count - 1, 0, step(count - 2), step(count - 1));
    } else {
        // Two count alike in the middle only if both ends are of a kind.
        const bool isEven = count == 2 && (m_reach.goesBefore || m_reach.goesBehind);
        end(0, 1, std::min(2, count - 1), step(0), count > 2 ? step(1) : 1, m_reach.goesBefore || isEven);
        end(count - 1, count - 2, std::max(count - 3, 0), step(count - 2), count > 2 ? step(count - 3) : 1,
            m_reach.goesBehind || isEven);
    }
    left.makeCompressed();
    const Eigen::MatrixXd bends = Eigen::SparseLU<Eigen::SparseMatrix<double>>(left).solve(right);
    for (int i = 0; i < count; ++i)
        for (int k = 0; k < count; ++k) m_bends.push_back(bends(i, k));
}

void ProfileWeights::at(double share, double* weights) const {
    const int count = static_cast<int>(m_places.size());
    std::fill_n(weights, count, 0.0);
    int from = static_cast<int>(std::ranges::upper_bound(m_places, share) - m_places.begin()) - 1,
        to = from + 1;
    double length = 0, into = 0;
    if (m_reach.closed && count > 1 && (from < 0 || to == count)) {
        from = count - 1, to = 0;
        length = m_places[0] + 1 - m_places[from];
        into = share - m_places[from] + (share < m_places[0] ? 1 : 0);
    } else {
        if (from < 0 || to >= count) {
            weights[std::clamp(from, 0, count - 1)] = 1;
            return;
        }
        length = m_places[to] - m_places[from], into = share - m_places[from];
    }
    double q = into / length;
    const bool isPair = count == 2 && !m_reach.closed;
    if (m_reach.middle != 0.5) q = isPair ? MO_ratio_blend(q, m_reach.middle) : shifted(q, m_reach.middle);
    const double p = 1 - q, scale = length * length / 6;
    weights[from] += p, weights[to] += q;
    for (int k = 0; k < count; ++k)
        weights[k] +=
            scale * ((p * p * p - p) * m_bends[from * count + k] + (q * q * q - q) * m_bends[to * count + k]);
}
