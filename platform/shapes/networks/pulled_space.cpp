// Each pull moves what is around it by a bump, and the bumps add up. Theirs is a positive definite function, so that there is always one
// sum that passes all pulls, and of all smooth ways to do so it is the one with the least energy (Wendland).
#include "shapes/networks/pulled_space.h"

#include <Eigen/Dense>

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Its first six derivatives go on at the centre and at the rim, where it ends.
double bump(double r) {
    if (!(r < 1)) return 0;
    const double x = 1 - r, x2 = x * x, x4 = x2 * x2;
    return x4 * x4 * (((32 * r + 25) * r + 8) * r + 1);
}

}  // namespace

PulledSpace::PulledSpace(std::vector<SpacePull> pulls, double reach) : m_reach(reach) {
    const auto count = static_cast<Eigen::Index>(pulls.size());
    Eigen::MatrixXd sums(count, count);
    Eigen::MatrixXd ways(count, 3);
    for (Eigen::Index i = 0; i < count; ++i) {
        for (Eigen::Index j = 0; j < i; ++j)
            sums(i, j) = bump(distance(pulls[i].from, pulls[j].from) / reach);
        sums(i, i) = 1 + pulls[i].slack;
        for (int c = 0; c < 3; ++c) ways(i, c) = pulls[i].way[c];
    }
    const Eigen::LLT<Eigen::Ref<Eigen::MatrixXd>> solver(sums);
    if (solver.info() != Eigen::Success) return;
    solver.solveInPlace(ways);
    if (!ways.allFinite()) return;
    for (Eigen::Index i = 0; i < count; ++i) {
        m_centres.push_back(pulls[i].from);
        m_shares.emplace_back(ways(i, 0), ways(i, 1), ways(i, 2));
    }
}

Vector PulledSpace::wayAt(const Point& point) const {
    Vector way;
    for (size_t i = 0; i < m_centres.size(); ++i) {
        const double r2 = distance2(point, m_centres[i]);
        if (r2 < m_reach * m_reach) way += bump(std::sqrt(r2) / m_reach) * m_shares[i];
    }
    return way;
}
