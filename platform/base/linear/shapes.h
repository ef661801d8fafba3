// Lines, planes and ranges, and where they meet.
#pragma once
#include <algorithm>
#include <optional>

#include "base/linear/points.h"

namespace qxLinear {

/// A line measured in lengths: a point on it and its direction.
class Line {
 public:
    constexpr Line() = default;
    constexpr Line(const Point& point, const Normal& direction) : m_point(point), m_direction(direction) {}

    constexpr const Point& point() const { return m_point; }
    constexpr const Normal& direction() const { return m_direction; }
    constexpr Point eval(double distance) const { return m_point + m_direction * distance; }

 private:
    Point m_point;
    Normal m_direction;
};

/// A line with a parameter: 0 at its point, 1 a vector further on.
class ParamLine {
 public:
    constexpr ParamLine() : m_vector(1, 0, 0) {}
    constexpr ParamLine(const Point& point, const Vector& vector) : m_point(point), m_vector(vector) {}
    constexpr ParamLine(const Point& from, const Point& to) : m_point(from), m_vector(to - from) {}
    constexpr ParamLine(const Line& line) : m_point(line.point()), m_vector(line.direction()) {}

    constexpr const Point& point() const { return m_point; }
    constexpr const Vector& vector() const { return m_vector; }
    constexpr Point eval(double parameter) const { return m_point + m_vector * parameter; }

    template <class Io>
    void fields(Io& io) {
        io("point", m_point);
        io("vector", m_vector);
    }
    friend constexpr bool operator==(const ParamLine&, const ParamLine&) = default;

 private:
    Point m_point;
    Vector m_vector;
};

class Plane {
 public:
    constexpr Plane() = default;
    constexpr Plane(const Point& point, const Normal& normal) : m_point(point), m_normal(normal) {}

    constexpr const Point& point() const { return m_point; }
    constexpr const Normal& normal() const { return m_normal; }
    /// Distance from the plane, positive on the side the normal points to.
    constexpr double eval(const Point& p) const { return dot(p - m_point, m_normal); }
    /// d in `normal . p = d`, true for every point p of the plane.
    constexpr double constant() const { return dot(Vector(m_point), m_normal); }

 private:
    Point m_point;
    Normal m_normal;
};

/// A plane with parameters u and v along two vectors that span it. They needn't be perpendicular.
class ParamPlane {
 public:
    constexpr ParamPlane() : m_u(1, 0, 0), m_v(0, 1, 0), m_normal(Normal::axis(2)) {}
    /// The normal is that of u and v, right-handed.
    ParamPlane(const Point& origin, const Vector& u, const Vector& v)
        : ParamPlane(origin, Normal(cross(u, v)), u, v) {}
    constexpr ParamPlane(const Point& origin, const Normal& normal, const Vector& u, const Vector& v)
        : m_origin(origin), m_u(u), m_v(v), m_normal(normal) {}

    constexpr const Point& origin() const { return m_origin; }
    constexpr const Normal& normal() const { return m_normal; }
    constexpr const Vector& u() const { return m_u; }
    constexpr const Vector& v() const { return m_v; }
    constexpr Point eval(double u, double v) const { return m_origin + m_u * u + m_v * v; }
    constexpr Point eval(const Point2& uv) const { return eval(uv[0], uv[1]); }
    constexpr Plane plane() const { return {m_origin, m_normal}; }

 private:
    Point m_origin;
    Vector m_u, m_v;
    Normal m_normal;
};

/// From min to max, both included; holding nothing while min is above max, as at first.
class Range1d {
 public:
    constexpr Range1d() = default;
    constexpr Range1d(double min, double max) : m_min(min), m_max(max) {}

    constexpr double min() const { return m_min; }
    constexpr double max() const { return m_max; }
    constexpr bool isEmpty() const { return !(m_min <= m_max); }
    constexpr double length() const { return isEmpty() ? 0.0 : m_max - m_min; }
    constexpr double mid() const { return 0.5 * m_min + 0.5 * m_max; }
    constexpr bool contains(double t, double tolerance = 0.0) const {
        return t >= m_min - tolerance && t <= m_max + tolerance;
    }
    /// The value of the range nearest to t.
    constexpr double clamp(double t) const { return t < m_min ? m_min : t > m_max ? m_max : t; }

    constexpr void setUnbounded() { *this = Range1d(); }
    constexpr void include(double t) {
        m_min = std::min(m_min, t);
        m_max = std::max(m_max, t);
    }
    constexpr void include(const Range1d& other) {
        m_min = std::min(m_min, other.m_min);
        m_max = std::max(m_max, other.m_max);
    }

    friend constexpr bool operator==(const Range1d&, const Range1d&) = default;

 private:
    double m_min = std::numeric_limits<double>::max();
    double m_max = std::numeric_limits<double>::lowest();
};

/// An upright box between two corners: `Range2d` and `Range3d`. Unbounded, as it is at first, it holds
/// nothing and takes its bounds from the first thing included.
template <class P>
class BoxRange {
 public:
    constexpr BoxRange() { setUnbounded(); }
    constexpr BoxRange(const P& min, const P& max) : m_min(min), m_max(max) {}

    constexpr const P& min() const { return m_min; }
    constexpr const P& max() const { return m_max; }
    constexpr Range1d side(int i) const { return {m_min[i], m_max[i]}; }
    constexpr bool isEmpty() const { return side(0).isEmpty(); }
    constexpr P mid() const {
        P result;
        for (int i = 0; i < kSides; ++i) result[i] = side(i).mid();
        return result;
    }
    constexpr bool contains(const P& p, double tolerance = 0.0) const {
        for (int i = 0; i < kSides; ++i)
            if (!side(i).contains(p[i], tolerance)) return false;
        return true;
    }
    constexpr bool overlaps(const BoxRange& other, double tolerance = 0.0) const {
        for (int i = 0; i < kSides; ++i)
            if (!(m_min[i] <= other.m_max[i] + tolerance && other.m_min[i] <= m_max[i] + tolerance))
                return false;
        return true;
    }

    constexpr void setUnbounded() {
        for (int i = 0; i < kSides; ++i) setSide(i, Range1d());
    }
    constexpr void include(const P& p) { include(BoxRange(p, p)); }
    constexpr void include(const BoxRange& other) {
        for (int i = 0; i < kSides; ++i) {
            Range1d wider = side(i);
            wider.include(other.side(i));
            setSide(i, wider);
        }
    }

    friend constexpr bool operator==(const BoxRange&, const BoxRange&) = default;

 private:
    static constexpr int kSides = sizeof(P) / sizeof(double);
    constexpr void setSide(int i, const Range1d& range) {
        m_min[i] = range.min();
        m_max[i] = range.max();
    }

    P m_min, m_max;
};

// Distances and feet

inline double distance(const Point& p, const Plane& plane) {
    return std::abs(plane.eval(p));
}
double distance(const Point& p, const ParamLine& line);
/// The square of how far a point is from a box; 0 inside.
inline double distance2(const Range3d& box, const Point& point) {
    double sum = 0;
    for (int k = 0; k < 3; ++k) {
        const double away = std::max({box.min()[k] - point[k], point[k] - box.max()[k], 0.0});
        sum += away * away;
    }
    return sum;
}
/// Of the gap between two boxes; 0 where they touch.
inline double distance2(const Range3d& a, const Range3d& b) {
    double sum = 0;
    for (int k = 0; k < 3; ++k) {
        const double apart = std::max({a.min()[k] - b.max()[k], b.min()[k] - a.max()[k], 0.0});
        sum += apart * apart;
    }
    return sum;
}

/// The nearest point of the plane or line, and its parameters. Where they are not determined they are 0.
inline Point project(const Point& p, const Plane& plane) {
    return p - plane.normal() * plane.eval(p);
}
inline Point project(const Point& p, const ParamLine& line);
double projectParam(const Point& p, const ParamLine& line);
Point2 projectParam(const Point& p, const ParamPlane& plane);

inline Point project(const Point& p, const ParamLine& line) {
    return line.eval(projectParam(p, line));
}

// Meetings

/// Nothing when the line runs along the plane: when the cosine between it and the normal is within the
/// tolerance.
std::optional<Point> intersect(const ParamLine& line, const Plane& plane,
                               double tolerance = perpendicular2Tol);
/// Halfway between the lines where they are nearest to each other, since lines in space seldom meet exactly.
/// Nothing when they are parallel: when the sine between them is within the tolerance.
std::optional<Point> intersect(const ParamLine& a, const ParamLine& b, double tolerance = perpendicular2Tol);
/// The line's parameters from where it enters the endless cylinder to where it leaves. Nothing when it passes
/// by or runs along the axis.
std::optional<Range1d> intersectCylinder(const ParamLine& line, const Line& axis, double radius);

/// The same point and the same normal, each within the tolerance. One plane given by two points far apart is
/// two planes here, which lets planes be sorted by their values.
bool equivalent(const Plane& a, const Plane& b, double tolerance = epsilonTol);

// Carried along by a matrix. A normal stays perpendicular to its plane and on the same side.

Line operator*(const Line& line, const AffineMatrix& m);
ParamLine operator*(const ParamLine& line, const AffineMatrix& m);
Plane operator*(const Plane& plane, const AffineMatrix& m);
ParamPlane operator*(const ParamPlane& plane, const AffineMatrix& m);
/// The smallest upright box around the carried one.
Range3d operator*(const Range3d& range, const AffineMatrix& m);

}  // namespace qxLinear
