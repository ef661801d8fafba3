#include "warps/rest_box.h"

#include <Eigen/Eigenvalues>
#include <array>
#include <cmath>

#include "base/linear/shapes.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace qxWarp {
namespace {

using Axes = std::array<Vector, 3>;

/// At right angles, as near to the given ones as may be.
Axes squareAxes(const AffineMatrix& matrix) {
    const Vector x = matrix.axis(0) / matrix.axis(0).length();
    const Vector z = cross(x, matrix.axis(1)) / cross(x, matrix.axis(1)).length();
    return {x, cross(z, x), z};
}

/// From the one that the points spread along least.
Axes axesOfSpread(std::span<const Point> points) {
    Eigen::Vector3d middle = Eigen::Vector3d::Zero();
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    const auto at = [](const Point& point) { return Eigen::Vector3d(point.data()); };
    for (const Point& point : points) middle += at(point) / static_cast<double>(points.size());
    for (const Point& point : points) spread += (at(point) - middle) * (at(point) - middle).transpose();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(spread);
    const auto axis = [&](int i) { return Vector(solver.eigenvectors().col(i).data()); };
    return {axis(0), axis(1), axis(2)};
}

qxLinear::Range3d boxAlong(const Axes& axes, std::span<const Point> points) {
    qxLinear::Range3d box;
    for (const Point& point : points) {
        const Vector from = point - points[0];
        box.include(Point(dot(from, axes[0]), dot(from, axes[1]), dot(from, axes[2])));
    }
    return box;
}

/// The last one where sides are equal.
int flattest(const Vector& size) {
    return size.z() <= size.x() && size.z() <= size.y() ? 2 : size.y() <= size.x() ? 1 : 0;
}

}  // namespace

AffineMatrix drawnSpace(const AffineMatrix& drawn) {
    AffineMatrix space;
    if (!drawn.isInvertible()) return space;
    const auto [x, y, z] = squareAxes(drawn);
    space.setFrame(drawn.translation(), x, y, dot(z, drawn.axis(2)) < 0 ? -z : z);
    return space;
}

std::optional<RestBox> restBox(std::span<const Point> points, const AffineMatrix& drawn, const Vector& along,
                               const Vector& up) {
    if (points.empty()) return {};
    Axes axes = squareAxes(drawn.isInvertible() ? drawn : AffineMatrix());
    qxLinear::Range3d box = boxAlong(axes, points);
    Vector size = box.max() - box.min();

    constexpr double kMuchFlatter = 0.5;
    Axes lying = axesOfSpread(points);
    // Across its thickness, what is as wide as it is long spreads the same every way.
    const Vector way = along - lying[0] * dot(along, lying[0]);
    if (way.length() > kMuchFlatter * along.length()) lying[1] = way / way.length();
    lying[2] = cross(lying[0], lying[1]);
    const qxLinear::Range3d lyingBox = boxAlong(lying, points);
    const Vector lyingSize = lyingBox.max() - lyingBox.min();
    if (lyingSize[0] < kMuchFlatter * size[flattest(size)]) axes = lying, box = lyingBox, size = lyingSize;

    const int z = flattest(size);
    int x = (z + 1) % 3, y = (z + 2) % 3;
    if (std::abs(dot(along, axes[y])) > std::abs(dot(along, axes[x]))) std::swap(x, y);
    const Vector alongX = dot(along, axes[x]) < 0 ? -axes[x] : axes[x];
    const Vector alongZ = dot(up, axes[z]) < 0 ? -axes[z] : axes[z];
    const Point middle = box.mid();
    RestBox result;
    result.frame.setFrame(points[0] + axes[0] * middle.x() + axes[1] * middle.y() + axes[2] * middle.z(),
                          alongX, cross(alongZ, alongX), alongZ);
    result.size = Vector(size[x], size[y], size[z]);
    return result;
}

}  // namespace qxWarp
