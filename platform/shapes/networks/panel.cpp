#include "shapes/networks/panel.h"

#include <Eigen/Dense>
#include <algorithm>

using Eigen::Vector3d;
using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

// On balls, cylinders and planes normals change evenly with the place. So the panel is p A p / 2 + b p + c = 0, and A p + b its normal.
Panel::Panel(std::span<const Point> side, const std::array<Corner, 2>& corners)
    : m_middle((Vector(corners[0].at.data()) + Vector(corners[1].at.data())) / 2) {
    constexpr int kUnknown = 10;
    constexpr double kHardly = 1e-4, kRather = 10;  // what the side hardly tells is as on a ball
    double size = 0;
    for (const Point& place : side) size = std::max(size, (Vector(place.data()) - m_middle).length());
    const auto seen = [&](const Point& place) {
        return Vector3d(((Vector(place.data()) - m_middle) / size).data());
    };
    /// The normal's equations: xx, yy, zz, xy, yz and zx of A, then b.
    const auto normalRows = [](const Vector3d& p) {
        Eigen::Matrix<double, 3, kUnknown> rows = Eigen::Matrix<double, 3, kUnknown>::Zero();
        rows.leftCols<3>() = p.asDiagonal();
        rows.middleCols<3>(3) << p[1], 0, p[2], p[0], p[2], 0, 0, p[1], p[0];
        rows.middleCols<3>(6).setIdentity();
        return rows;
    };
    const Eigen::Index count = std::ssize(side);
    Eigen::MatrixXd rows = Eigen::MatrixXd::Zero(count + 6, kUnknown);
    Eigen::VectorXd wanted = Eigen::VectorXd::Zero(count + 6);
    for (Eigen::Index i = 0; i < count; ++i) {
        const Vector3d p = seen(side[i]);
        rows.row(i) << p.transpose() * normalRows(p);
        rows.row(i).head<6>() /= 2, rows(i, kUnknown - 1) = 1;
    }
    for (const Eigen::Index end : {0, 1}) {
        rows.middleRows<3>(count + 3 * end) = normalRows(seen(corners[end].at));
        wanted.segment<3>(count + 3 * end) = Vector3d(corners[end].up.data());
    }
    Eigen::MatrixXd freely = Eigen::MatrixXd::Identity(kUnknown, kUnknown + 1);
    freely.topRightCorner<3, 1>().setConstant(kRather);
    Eigen::JacobiSVD<Eigen::MatrixXd> solver(rows * freely, Eigen::ComputeThinU | Eigen::ComputeThinV);
    solver.setThreshold(kHardly);
    const Eigen::VectorXd its = freely * solver.solve(wanted);
    m_turns = {Vector(its[0], its[3], its[5]) / size, Vector(its[3], its[1], its[4]) / size,
               Vector(its[5], its[4], its[2]) / size};
    m_up = Vector(its[6], its[7], its[8]);
}

Vector Panel::upAt(const Point& place) const {
    const Vector off = Vector(place.data()) - m_middle;
    Vector up = m_up;
    for (int i = 0; i < 3; ++i) up += off[i] * m_turns[i];
    up.normalize();
    return up;
}

OverPanel::OverPanel(const Upside& upside, const Vector& way)
    : m_upside(upside), m_up(upside.below + upside.above), m_turn(upside.above - upside.below) {
    m_up.normalize();
    m_height = dot(way, m_up), m_level = way - m_height * m_up;
}

Vector OverPanel::placeOver(const Vector& level, double height) const {
    return level + (groundAt(level) + height) * m_up + leanAt(level, height);
}

Vector OverPanel::flattened(const Vector& place) const {
    constexpr int kRounds = 8;
    const double rise = dot(place, m_up);
    const Vector aside = place - rise * m_up;
    double height = rise;
    Vector level = aside;
    for (int round = 0; round < kRounds; ++round)
        height = rise - groundAt(level), level = aside - leanAt(level, height);
    return level + height * m_up;
}

bool OverPanel::isBent() const {
    constexpr double kFlat = 1e-5;  // radians
    return m_turn.length() > kFlat;
}

double OverPanel::shareOf(const Vector& level) const {
    constexpr double kUpright = 1e-3;
    const double whole = m_level.length2();
    return whole > kUpright * kUpright * m_height * m_height ? dot(level, m_level) / whole : 0;
}

/// The panel's normal changes evenly on the way.
double OverPanel::groundAt(const Vector& level) const {
    const double share = shareOf(level);
    return ((1 - 2 * share) * dot(level, m_turn) + share * share * dot(m_level, m_turn)) / 2;
}

/// It is the same whichever end the way begins at.
Vector OverPanel::leanAt(const Vector& level, double height) const {
    return ((shareOf(level) - 0.5) * (height - m_height / 2) - m_height / 4) * m_turn;
}

}  // namespace curvenet
