// Each pull moves what is around it by a bump, and the bumps add up. Theirs is a positive definite function, so that there is always one
// sum that passes all pulls, and of all smooth ways to do so it is the one with the least energy (Wendland).
#include "shapes/networks/pulled_space.h"

#include <Eigen/Dense>
#include <Eigen/Sparse>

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
    const qx::BoxTree tree(pulls.size(), [&](int32_t i) { return qx::Box(pulls[i].from, pulls[i].from); });
    std::vector<Eigen::Triplet<double>> sums;
    Eigen::MatrixXd ways(count, 3);
    for (Eigen::Index i = 0; i < count; ++i) {
        sums.emplace_back(i, i, 1 + pulls[i].slack);
        for (int c = 0; c < 3; ++c) ways(i, c) = pulls[i].way[c];
    }
    tree.forPairs([&](const qx::Box& a, const qx::Box& b) { return distance2(a, b) < reach * reach; },
                  [&](int32_t a, int32_t b) {
                      if (const double sum = bump(distance(pulls[a].from, pulls[b].from) / reach); sum > 0)
                          sums.emplace_back(b, a, sum);
                  });
    const auto solveBy = [&](const auto& solver) {
        if (solver.info() != Eigen::Success) return false;
        ways = solver.solve(ways).eval();
        return ways.allFinite();
    };
    constexpr double kFull = 0.1;
    if (static_cast<double>(sums.size()) > kFull * static_cast<double>(count * count)) {
        Eigen::MatrixXd full = Eigen::MatrixXd::Zero(count, count);
        for (const auto& sum : sums) full(sum.row(), sum.col()) = sum.value();
        if (!solveBy(Eigen::LLT<Eigen::Ref<Eigen::MatrixXd>>(full))) return;
    } else {
        Eigen::SparseMatrix<double> sparse(count, count);
        sparse.setFromTriplets(sums.begin(), sums.end());
        if (!solveBy(Eigen::SimplicialLLT<Eigen::SparseMatrix<double>>(sparse))) return;
    }
    for (Eigen::Index i = 0; i < count; ++i) {
        m_centres.push_back(pulls[i].from);
        m_shares.emplace_back(ways(i, 0), ways(i, 1), ways(i, 2));
    }
    m_tree = tree;
}

Vector PulledSpace::wayAt(const Point& point) const {
    Vector way;
    m_tree.find([&](const qx::Box& box) { return distance2(box, point) < m_reach * m_reach; },
                [&](int32_t i) {
                    way += bump(distance(point, m_centres[i]) / m_reach) * m_shares[i];
                    return false;
                });
    return way;
}

bool PulledSpace::reaches(const qx::Box& box) const {
    return m_tree.find([&](const qx::Box& its) { return distance2(its, box) < m_reach * m_reach; },
                       [&](int32_t i) { return distance2(box, m_centres[i]) < m_reach * m_reach; });
}
