#include "shapes/networks/half_ball.h"

#include <Eigen/Dense>

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A (x, x) + 2 b x + c, 0 near the places
struct Quadric {
    Eigen::Matrix3d A;
    Eigen::Vector3d b;
    double c;

    /// The trace of A is 3. Where the places leave a choice, as a ring and one line do, A comes as near to a ball's as they let it.
    explicit Quadric(const Eigen::Matrix3Xd& places) {
        constexpr int kUnknown = 9;
        constexpr double kRound = 1e-6;
        const Eigen::Index count = places.cols();
        Eigen::MatrixXd rows(count, kUnknown);
        for (Eigen::Index i = 0; i < count; ++i) {
            const double x = places(0, i), y = places(1, i), z = places(2, i);
            rows.row(i) << x * x - z * z, y * y - z * z, 2 * x * y, 2 * x * z, 2 * y * z, 2 * x, 2 * y, 2 * z,
                1;
        }
        Eigen::MatrixXd products = rows.transpose() * rows / count;
        products.diagonal().head<5>().array() += kRound;
        products(0, 1) += kRound / 2, products(1, 0) += kRound / 2;
        const Eigen::VectorXd found =
            products.ldlt().solve(-rows.transpose() * places.colwise().squaredNorm().transpose() / count);
        A << 1 + found[0], found[2], found[3], found[2], 1 + found[1], found[4], found[3], found[4],
            1 - found[0] - found[1];
        b = found.segment<3>(5), c = found[8];
    }
};

}  // namespace

std::optional<HalfBall> HalfBall::near(std::span<const Point> places, const Point& middle, const Vector& up,
                                       bool isUpright) {
    Eigen::Matrix3Xd at(3, std::ssize(places));
    for (Eigen::Index i = 0; i < at.cols(); ++i)
        at.col(i) = Eigen::Vector3d((places[static_cast<size_t>(i)] - middle).data());
    const Eigen::Vector3d between = at.rowwise().mean();
    if (isUpright) {
        const Eigen::Vector3d across = Eigen::Vector3d(up.data()).normalized();
        const Eigen::Matrix3Xd images = at - 2 * across * (across.transpose() * at);
        at.conservativeResize(Eigen::NoChange, 2 * at.cols());
        at.rightCols(images.cols()) = images;
    }
    // In measures in which they spread alike to all sides it doesn't matter how flat the whole is.
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> spread(at * at.transpose() / at.cols());
    constexpr double kFlat = 1e-8;
    if (!(spread.eigenvalues()[0] > kFlat * spread.eigenvalues()[2])) return std::nullopt;
    const Eigen::Matrix3d even = spread.operatorInverseSqrt();
    const Quadric its(even * at);
    if (!(its.c < 0)) return std::nullopt;  // the middle lies outside
    // The same is B (x, x) = -c (1 + b x / c)^2.
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> round(its.A - its.b * its.b.transpose() / its.c);
    constexpr double kOpen = 1e-3;
    if (!(round.eigenvalues()[0] > kOpen)) return std::nullopt;
    const Eigen::Matrix3d toBall = round.operatorSqrt() / std::sqrt(-its.c) * even;

    Eigen::Vector3d top = toBall.transpose().inverse() * Eigen::Vector3d(up.data());
    if (top.dot(toBall * between) < 0) top = -top;
    const Eigen::Matrix3d upright =
        Eigen::Quaterniond::FromTwoVectors(top, Eigen::Vector3d::UnitZ()).toRotationMatrix() * toBall;
    const Eigen::Matrix3d back = upright.inverse();
    HalfBall ball;
    ball.m_middle = middle;
    for (int k = 0; k < 3; ++k) {
        ball.m_rows[k] = Vector(Eigen::Vector3d(upright.row(k)).data());
        ball.m_columns[k] = Vector(Eigen::Vector3d(back.col(k)).data());
    }
    ball.m_nearing = Vector(Eigen::Vector3d(-even * its.b / its.c).data());
    return ball;
}

Vector HalfBall::onBall(const Point& place) const {
    const Vector from = place - m_middle;
    return Vector(dot(m_rows[0], from), dot(m_rows[1], from), dot(m_rows[2], from)) /
           (1 - dot(m_nearing, from));
}

/// Lines from the ball's foot lead its places into the plane through its middle: (x, y) comes from (2 x, 2 y, 1 - x^2 - y^2) / (1 + x^2 +
/// y^2). What lies below the ball has a larger divisor: by h.
Point HalfBall::spread(const Point& place) const {
    const Vector way = onBall(place);
    const double length = way.length(), x = way[0] / (length + way[2]), y = way[1] / (length + way[2]);
    return {x, y, (1 + x * x + y * y) * (1 / length - 1)};
}
Point HalfBall::beside(const Point& place, double angle) const {
    const Point rim = spread(place);
    const double far = std::cos(angle) / (1 + std::sin(angle)), square = far * far;
    const auto [x, y, z, weight] = bent({far * rim[0], far * rim[1], rim[2] * (1 + square) / 2}, square);
    return Point(x / weight, y / weight, z / weight);
}
std::array<double, 4> HalfBall::bent(const Point& spread, double square) const {
    const Vector from =
        2 * spread[0] * m_columns[0] + 2 * spread[1] * m_columns[1] + (1 - square) * m_columns[2];
    const double weight = 1 + square + spread[2] + dot(m_nearing, from);
    const Vector point = weight * Vector(m_middle) + from;
    return {point[0], point[1], point[2], weight};
}

}  // namespace curvenet
