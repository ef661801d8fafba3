#include "shapes/networks/led_sections.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

using Eigen::Matrix3d;
using Eigen::Matrix3Xd;
using Eigen::MatrixXd;
using Eigen::Vector3d;

namespace curvenet {
namespace {

/// The normal of the planes in which sections lie; 0 where they are straight.
Vector3d acrossSections(const Matrix3d& spread) {
    const Eigen::SelfAdjointEigenSolver<Matrix3d> axes(spread);
    constexpr double kStraight = 1e-8;  // curves are hardly more exact
    if (axes.eigenvalues()[1] < kStraight * axes.eigenvalues()[2]) return Vector3d::Zero();
    return axes.eigenvectors().col(0);
}

/// 0 where the line runs through the centres: it tells nothing about how wide sections are.
double straightnessOf(const Matrix3Xd& centres, double radius, double size) {
    constexpr double kLeast = 1e-3;
    if (!(radius > kLeast * size)) return 0;
    const Vector3d way = (centres.rightCols<1>() - centres.col(0)).normalized();
    double bend = 0;
    for (Eigen::Index i = 1; i < centres.cols(); ++i)
        bend = std::max(bend, (centres.col(i) - centres.col(0)).cross(way).norm());
    constexpr double kSlightly = 0.1;
    return 1 / (1 + std::pow(bend / (kSlightly * radius), 2));
}

}  // namespace

LedSections::LedSections(const Ribs& ribs, How how)
    : m_up(acrossSections(ribs.spread)),
      m_size(ribs.size),
      m_risesAlike(how == How::Between && ribs.areLevel) {
    const Eigen::Index numbers = ribs.crossings.rows(), count = numbers / 3;
    const auto placesOf = [&](Eigen::Index line) -> Matrix3Xd {
        return ribs.crossings.middleRows<3>(3 * line);
    };
    const Eigen::VectorXd section = ribs.crossings.rowwise().mean();
    const Vector3d centre = ribs.centres.rowwise().mean();
    m_middle = count == 1 ? centre
                          : Vector3d(Eigen::Map<const Matrix3Xd>(section.data(), 3, count).rowwise().mean());
    m_straightness = straightnessOf(ribs.centres, (section.head<3>() - centre).norm(), m_size);
    m_ways.resize(numbers, kChanges + kMoves);
    for (Eigen::Index line = 0; line < count; ++line) m_ways.middleRows<3>(3 * line) = waysOf(placesOf(line));

    m_byChanges = MatrixXd::Zero(numbers, kChanges);
    if (how == How::Between || how == How::Changing) {
        constexpr double kHardly = 0.005;  // ribs that are nearly the same tell nothing
        const double little = static_cast<double>(count) * std::pow(kHardly * m_size, 2);
        const auto changes = m_ways.leftCols<kChanges>();
        const Eigen::Matrix2d products = changes.transpose() * changes;
        // The squares have others tell all of it: what was left would bulge between the lines.
        m_byChanges = changes *
                      (products * products + little * little * Eigen::Matrix2d::Identity()).inverse() *
                      products;
    }
    m_byMoves = MatrixXd::Zero(numbers, kMoves);
    if (how == How::Between) return;
    if (count == 1) {
        leadAlone(m_ways.rightCols<kMoves>());
        return;
    }
    constexpr double kAgree = 0.05;                      // what lines hardly tell stays as ribs have it
    const int known = how == How::Growing ? 4 : kMoves;  // without a turn
    Eigen::JacobiSVD<MatrixXd> solver(m_ways.middleCols(kChanges, known),
                                      Eigen::ComputeThinU | Eigen::ComputeThinV);
    solver.setThreshold(kAgree);
    m_byMoves.leftCols(known) = solver.solve(MatrixXd::Identity(numbers, numbers)).transpose();
}

/// A line alone tells how wide the sections round a straight axis are. Round a bent one it tells how that bends.
void LedSections::leadAlone(const Eigen::Matrix<double, 3, kMoves>& moves) {
    const Vector3d place = moves.col(3), outwards = place.normalized();
    m_byMoves.leftCols<3>() = Matrix3d::Identity() - m_straightness * outwards * outwards.transpose();
    if (m_straightness > 0) m_byMoves.col(3) = m_straightness / place.norm() * outwards;
}

MatrixXd LedSections::lead(MatrixXd& off) const {
    MatrixXd led(off.rows(), kChanges + kMoves);
    led.leftCols<kChanges>() = off * m_byChanges;
    off -= led.leftCols<kChanges>() * m_ways.leftCols<kChanges>().transpose();
    led.rightCols<kMoves>() = off * m_byMoves;
    off -= led.rightCols<kMoves>() * m_ways.rightCols<kMoves>().transpose();
    return led;
}

LedSections::Ways LedSections::waysOf(const Matrix3Xd& places) const {
    const Vector3d change = places.rightCols<1>() - places.col(0), across = m_up.dot(change) * m_up,
                   rise = m_risesAlike ? m_size * m_up : across,
                   place = (places.rowwise().mean() - m_middle) / m_size;
    Ways ways;
    ways << change - across, rise, Matrix3d::Identity(), place, Vector3d::UnitX().cross(place),
        Vector3d::UnitY().cross(place), Vector3d::UnitZ().cross(place);
    return ways;
}

}  // namespace curvenet
