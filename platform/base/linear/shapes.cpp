/*
 * Finds feet, meeting points and carried shapes from dot and cross products. Points are measured
 * against a line through its parameter: the distance projects first, and that projection evaluates
 * the line at the parameter found here. The guards are phrased so that a NaN fails them and takes
 * the same way out as a degenerate shape.
 */
#include "base/linear/shapes.h"

#include "base/linear/matrix.h"

namespace qxLinear {

double distance(const Point& p, const ParamLine& line) {
    return distance(p, project(p, line));
}

double projectParam(const Point& p, const ParamLine& line) {
    const double square = line.vector().length2();
    return square > 0.0 ? dot(p - line.point(), line.vector()) / square : 0.0;
}

Point2 projectParam(const Point& p, const ParamPlane& plane) {
    const Vector across = cross(plane.u(), plane.v());
    const double square = across.length2();
    if (!(square > 0.0)) return {};
    const Vector d = p - plane.origin();
    // Crossing with one spanning vector cancels its share of d, and the dot with across drops any
    // part along the normal. With u = (2,0,0), v = (1,1,0) and d = (3,1,5), both parameters are 4
    // / 4 = 1.
    return {dot(cross(d, plane.v()), across) / square, dot(cross(plane.u(), d), across) / square};
}

std::optional<Point> intersect(const ParamLine& line, const Plane& plane, double tolerance) {
    const Normal direction(line.vector());
    const double cosine = dot(direction, plane.normal());
    if (!(std::abs(cosine) > tolerance)) return std::nullopt;
    // From 3 above the plane with a cosine of -0.5, the quotient is -6, so the point moves 6
    // forward.
    return line.point() - direction * (plane.eval(line.point()) / cosine);
}

std::optional<Point> intersect(const ParamLine& a, const ParamLine& b, double tolerance) {
    const Normal u(a.vector()), v(b.vector());
    const Vector across = cross(u, v);
    const double sine = across.length();
    if (!(sine > tolerance)) return std::nullopt;
    const Vector between = b.point() - a.point();
    // u and v have length 1, so the squared sine is the squared length of across.
    const Point onA = a.point() + u * (dot(cross(between, v), across) / (sine * sine));
    const Point onB = b.point() + v * (dot(cross(between, u), across) / (sine * sine));
    return onA + (onB - onA) * 0.5;
}

std::optional<Range1d> intersectCylinder(const ParamLine& line, const Line& axis, double radius) {
    // Past this check step has a length, so the divisions by its square below hold.
    if (!(cross(Normal(line.vector()), axis.direction()).length() > perpendicular2Tol)) return std::nullopt;
    // Seen along the axis, the cylinder is a circle and the line stays a line.
    const Vector toLine = line.point() - axis.point();
    const Vector start = toLine - project(toLine, axis.direction());
    const Vector step = line.vector() - project(line.vector(), axis.direction());
    const double nearest = -dot(start, step) / step.length2();
    const double halfChord2 = radius * radius - (start + step * nearest).length2();
    if (!(halfChord2 >= 0.0)) return std::nullopt;
    // Dividing by the step's length gives parameters, not lengths: radius 5 passed at distance 3
    // leaves 16, and a step of length 2 makes half 2. A tangent gives a range of one value.
    const double half = std::sqrt(halfChord2 / step.length2());
    return Range1d(nearest - half, nearest + half);
}

bool equivalent(const Plane& a, const Plane& b, double tolerance) {
    return equivalent(a.point(), b.point(), tolerance) && equivalent(a.normal(), b.normal(), tolerance);
}

Line operator*(const Line& line, const AffineMatrix& m) {
    return {line.point() * m, line.direction() * m};
}

ParamLine operator*(const ParamLine& line, const AffineMatrix& m) {
    return {line.point() * m, line.vector() * m};
}

Plane operator*(const Plane& plane, const AffineMatrix& m) {
    return {plane.point() * m, plane.normal() * m.normalMatrix()};
}

ParamPlane operator*(const ParamPlane& plane, const AffineMatrix& m) {
    // The normal is carried by itself, because the cross product of the carried u and v would
    // change sides under a mirroring matrix.
    return {plane.origin() * m, plane.normal() * m.normalMatrix(), plane.u() * m, plane.v() * m};
}

Range3d operator*(const Range3d& range, const AffineMatrix& m) {
    // The huge inverted bounds of an empty range would not survive the arithmetic.
    if (range.isEmpty()) return range;
    Point min = m.translation(), max = min;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            // A negative element swaps the ends: 1 to 2 times -3 adds -6 to min and -3 to max.
            const double a = range.min()[i] * m[i][j], b = range.max()[i] * m[i][j];
            min[j] += std::min(a, b);
            max[j] += std::max(a, b);
        }
    return {min, max};
}

}  // namespace qxLinear
