/*
 * Finds a box at right angles about points, with z across its flattest side. It starts from the
 * axes of the drawing and changes to those of the points' own spread only where these make the box
 * much thinner. Then the two wide axes are turned in their plane if another rectangle leaves much
 * less empty, which is measured on the hull of the points seen along z. Last, the axes are ordered
 * and pointed by the wanted directions. Coordinates along axes are taken from the first point
 * throughout, so it has to be added again at the end.
 */
#include "warps/rest_box.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "base/linear/shapes.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace qxWarp {
namespace {

using Axes = std::array<Vector, 3>;

/// At right angles, as near to the given ones as may be.
Axes squareAxes(const AffineMatrix& matrix) {
    // The first axis keeps its direction and the second its plane with the first. The result is
    // right-handed even if the matrix mirrors. Axes that are 0 or parallel would divide by 0, so
    // callers pass only invertible matrices.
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
    // Eigen sorts eigenvalues upwards, so column 0 is the direction of least spread. The three
    // columns may form a mirrored frame.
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

using Place = std::array<double, 2>;

/// Twice the area, against the clock.
double areaOf(const Place& a, const Place& b, const Place& c) {
    return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
}

/// The corners of what encloses them all, against the clock.
std::vector<Place> hullOf(std::vector<Place> places) {
    // Sorted by x, then y, the places are walked once forth for the lower half and once back for
    // the upper one. At least one place is needed.
    std::ranges::sort(places);
    std::vector<Place> hull;
    for (int half = 0; half < 2; ++half) {
        const size_t start = hull.size();
        for (const Place& place : places) {
            // Corners that turn clockwise or lie straight on are dropped, and so are repeated
            // places. `start` keeps the second half from eating into the first.
            while (hull.size() > start + 1 && areaOf(hull.end()[-2], hull.back(), place) <= 0)
                hull.pop_back();
            hull.push_back(place);
        }
        // The end of each half is where the other one begins.
        hull.pop_back();
        std::ranges::reverse(places);
    }
    return hull;
}

/// The same of any number: most lie inside of what encloses the eight outermost ones.
std::vector<Place> hullAlong(const Vector& x, const Vector& y, std::span<const Point> points) {
    const auto placeOf = [&](const Point& point) {
        const Vector from = point - points[0];
        return Place{dot(from, x), dot(from, y)};
    };
    // Zeros are a true start, not a filler: the first point itself lies at 0, 0. Of a full grid of
    // 10 by 10 points, the four corners are found here and all the others are left out below.
    std::array<Place, 8> outermost{};
    std::array<double, 8> most{};
    for (const Point& point : points) {
        const Place place = placeOf(point);
        const double ways[] = {place[0], place[1], place[0] + place[1], place[0] - place[1]};
        for (int i = 0; i < 8; ++i)
            if (const double way = i < 4 ? ways[i] : -ways[i - 4]; way > most[i])
                most[i] = way, outermost[i] = place;
    }
    std::vector<Place> outer(outermost.begin(), outermost.end());
    const std::vector<Place> inner = hullOf(outer);
    for (const Point& point : points) {
        const Place place = placeOf(point);
        bool isInside = !inner.empty();
        for (size_t i = 0; i < inner.size() && isInside; ++i)
            isInside = areaOf(inner[i], inner[(i + 1) % inner.size()], place) >= 0;
        // What lies on an edge of the inner hull counts as inside, since it can't add a corner.
        if (!isInside) outer.push_back(place);
    }
    return hullOf(std::move(outer));
}

/// Turns both axes in their plane where what lies askew fills another rectangle much better than the one along them.
void turnToFit(Vector& x, Vector& y, std::span<const Point> points) {
    const std::vector<Place> hull = hullAlong(x, y, points);
    double filled = 0;
    // A fan of triangles from the first corner; it stays 0 when the hull has only two corners, as
    // for points in a line.
    for (size_t i = 2; i < hull.size(); ++i) filled += areaOf(hull[0], hull[i - 1], hull[i]) / 2;
    const auto rectangle = [&](double cosine, double sine) {
        double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
        for (const auto& [a, b] : hull)
            for (const int i : {0, 1}) {
                const double at = i ? cosine * b - sine * a : cosine * a + sine * b;
                low[i] = std::min(low[i], at), high[i] = std::max(high[i], at);
            }
        return (high[0] - low[0]) * (high[1] - low[1]);
    };
    constexpr double kMuchLess = 0.5, kRounding = 1e-9;
    const double now = rectangle(1, 0);
    // A unit square standing on its corner fills 1 of 2, so another rectangle has to leave less
    // than 0.5 empty; the one along its sides leaves 0. Where the present one is full already, the
    // part for rounding makes the limit negative, and the axes stay.
    double leastEmpty = kMuchLess * (now - filled) - kRounding * now, cosine = 1, sine = 0;
    // The best one has a side along one of the hull's. Finely cut round ones have many.
    std::vector<Place> sides;
    for (size_t i = 0; i < hull.size(); ++i) {
        const Place &a = hull[i], &b = hull[(i + 1) % hull.size()];
        sides.push_back({b[0] - a[0], b[1] - a[1]});
    }
    constexpr size_t kMost = 200;
    const auto lengthOf = [](const Place& side) { return std::hypot(side[0], side[1]); };
    std::ranges::sort(sides, std::greater(), lengthOf);
    // Sorted with the longest first, so only short sides are given up.
    sides.resize(std::min(sides.size(), kMost));
    for (const Place& side : sides) {
        const double length = lengthOf(side);
        if (!(length > 0)) continue;
        double c = side[0] / length, s = side[1] / length;
        // A quarter turn gives the same rectangle, so the turn is kept within 45 degrees and each
        // axis stays nearest to what it was: 0.6, 0.8 becomes 0.8, -0.6.
        if (std::abs(s) > std::abs(c)) c = std::exchange(s, -c);
        if (c < 0) c = -c, s = -s;
        if (const double empty = rectangle(c, s) - filled; empty < leastEmpty)
            leastEmpty = empty, cosine = c, sine = s;
    }
    // Both new axes need the old x, so it is replaced last.
    const Vector turned = x * cosine + y * sine;
    y = y * cosine - x * sine, x = turned;
}

}  // namespace

AffineMatrix drawnSpace(const AffineMatrix& drawn) {
    AffineMatrix space;
    if (!drawn.isInvertible()) return space;
    const auto [x, y, z] = squareAxes(drawn);
    // `squareAxes` never mirrors; turning z round brings back the mirroring of the drawing.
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
    // Holds when `along` is more than 30 degrees off the thin direction. Nearer to it, or when
    // `along` is 0, the axis of spread stays.
    if (way.length() > kMuchFlatter * along.length()) lying[1] = way / way.length();
    // Made anew, as the second axis may have been replaced and the solver's axes may be mirrored.
    lying[2] = cross(lying[0], lying[1]);
    const qxLinear::Range3d lyingBox = boxAlong(lying, points);
    const Vector lyingSize = lyingBox.max() - lyingBox.min();
    // A plate 10 by 10 by 0.1 that was drawn askew at 45 degrees is about 7 thick along the
    // drawing's axes, so it changes over. One drawn level has 0.1 both ways and keeps them.
    if (lyingSize[0] < kMuchFlatter * size[flattest(size)]) axes = lying, box = lyingBox, size = lyingSize;

    const int z = flattest(size);
    int x = (z + 1) % 3, y = (z + 2) % 3;
    turnToFit(axes[x], axes[y], points);
    // The turn left z alone, but the extents along the other two axes are out of date.
    box = boxAlong(axes, points), size = box.max() - box.min();
    if (std::abs(dot(along, axes[y])) > std::abs(dot(along, axes[x]))) std::swap(x, y);
    const Vector alongX = dot(along, axes[x]) < 0 ? -axes[x] : axes[x];
    const Vector alongZ = dot(up, axes[z]) < 0 ? -axes[z] : axes[z];
    const Point middle = box.mid();
    RestBox result;
    // `box` is in the order of `axes`, whatever x, y and z have become, and its middle is counted
    // from the first point.
    result.frame.setFrame(points[0] + axes[0] * middle.x() + axes[1] * middle.y() + axes[2] * middle.z(),
                          alongX, cross(alongZ, alongX), alongZ);
    // Lengths don't depend on which way an axis points, so the turned signs don't matter here.
    result.size = Vector(size[x], size[y], size[z]);
    return result;
}

}  // namespace qxWarp
