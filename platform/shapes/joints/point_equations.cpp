#include "shapes/joints/point_equations.h"

#include <algorithm>
#include <cmath>

using Eigen::MatrixXd;
using Eigen::VectorXd;

PointEquations::PointEquations(int points, int reach)
    : m_reach(3 * std::min(reach, std::max(points - 1, 0)) + 2),
      m_rows(decltype(m_rows)::Zero(3 * points, m_reach + 3)),
      m_right(VectorXd::Zero(3 * points)) {}

void PointEquations::add(const std::vector<int>& points, const MatrixXd& changes, const VectorXd& off) {
    std::vector<int> moving;
    for (int i = 0; i < std::ssize(points); ++i)
        if (points[i] >= 0) moving.push_back(i);
    MatrixXd by(changes.rows(), 3 * std::ssize(moving));
    for (int i = 0; i < std::ssize(moving); ++i)
        by.middleCols<3>(3 * i) = changes.middleCols<3>(3 * moving[i]);
    constexpr int kSmall = 9;  // below, preparing a fast product costs more than it saves
    MatrixXd products(by.cols(), by.cols());
    if (by.rows() < kSmall)
        products.noalias() = by.transpose().lazyProduct(by);
    else
        products.noalias() = by.transpose() * by;
    const VectorXd pull = by.transpose() * off;
    for (int k = 0; k < pull.size(); ++k) {
        const int a = points[moving[k / 3]], row = 3 * a + k % 3;
        m_right[row] -= pull[k];
        for (int i = 0; i < std::ssize(moving); ++i)
            if (const int b = points[moving[i]]; b <= a)
                m_rows.row(row).segment<3>(3 * b - row + m_reach) +=
                    products.col(k).segment<3>(3 * i).transpose();
    }
}

void PointEquations::addForm(int a, int b, double value) {
    for (int c = 0; c < 3 && a >= b; ++c) at(3 * a + c, 3 * b + c) += value;
}

void PointEquations::holdAcross(int point, const Eigen::Vector3d& way) {
    const Eigen::Matrix3d others = Eigen::Matrix3d::Identity() - way * way.transpose();
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j <= i; ++j) at(3 * point + i, 3 * point + j) += others(i, j);
}

Eigen::Matrix3Xd PointEquations::solve() {
    constexpr double kLoose = 1e-14;  // a pivot this small is rounding
    const int size = static_cast<int>(m_right.size());
    // Where all points have to do with each other, whole blocks are multiplied at once, which is much faster.
    constexpr int kBlock = 32;
    const int most = m_reach + 1 < size ? size : kBlock;
    const auto columnsOf = [&](int row, int rows, int count) {
        return Eigen::Map<const MatrixXd, 0, Eigen::OuterStride<>>(&at(row, 0), count, rows,
                                                                   Eigen::OuterStride<>(m_rows.cols() - 1));
    };
    MatrixXd known;  // what columns to the left of these make of them
    for (int left = 0; left < size; left += most) {
        const int right = std::min(size, left + most);
        if (left > 0)
            known.noalias() =
                columnsOf(left, size - left, left).transpose() * columnsOf(left, right - left, left);
        for (int i = left; i < size; ++i) {
            const int first = std::max(left, i - m_reach);
            const auto part = [&](int row, int end) {
                return m_rows.row(row).segment(first - row + m_reach, end - first);
            };
            const auto less = [&](int j) {
                return at(i, j) - (left > 0 ? known(i - left, j - left) : 0) - part(i, j).dot(part(j, j));
            };
            for (int j = first; j < std::min(i, right); ++j) at(i, j) = less(j) / at(j, j);
            if (i < right) at(i, i) = std::sqrt(std::max(less(i), kLoose * at(i, i) + 1e-300));
        }
    }
    for (int i = 0; i < size; ++i) {
        const int count = std::min(i, m_reach);
        m_right[i] -= m_rows.row(i).segment(m_reach - count, count).dot(m_right.segment(i - count, count));
        m_right[i] /= at(i, i);
    }
    for (int i = size - 1; i >= 0; --i) {
        const int count = std::min(i, m_reach);
        m_right[i] /= at(i, i);
        m_right.segment(i - count, count) -=
            m_right[i] * m_rows.row(i).segment(m_reach - count, count).transpose();
    }
    return m_right.reshaped(3, size / 3);
}
