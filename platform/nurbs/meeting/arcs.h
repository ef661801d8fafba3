// Stretches of a curve with what bounds them: the points around them and the directions they take.
#pragma once
#include <array>
#include <vector>

#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

using Vector3 = std::array<double, 3>;

inline Vector3 operator-(const Vector3& a, const Vector3& b) {
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}
inline Vector3 operator+(const Vector3& a, const Vector3& b) {
    return {a[0] + b[0], a[1] + b[1], a[2] + b[2]};
}
inline Vector3 operator*(double f, const Vector3& a) {
    return {f * a[0], f * a[1], f * a[2]};
}
inline double dot(const Vector3& a, const Vector3& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
inline Vector3 cross(const Vector3& a, const Vector3& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
inline double length(const Vector3& a) {
    return std::sqrt(dot(a, a));
}
/// Of length 1, or all zero.
Vector3 unit(const Vector3& a);

/// Directions that differ from the axis by no more than the angle. Pi: nothing is known.
struct Cone {
    Vector3 axis = {};
    double angle = 0;
};
/// Around all directions that are longer than nothing.
Cone coneOf(const std::vector<Vector3>& directions);

/// Coordinates beyond this can't be searched: their products are no numbers any more.
constexpr double kFarthest = 1e100;

/// Part of one span. Curves in the plane have z = 0.
struct Arc {
    Arc(const SplineView& spline, int span, double from, double to);

    Vector3 at(double t, int derivative = 0) const;
    /// Large coordinates may keep an arc long when its parameters can't be told apart any more.
    bool canHalve() const {
        const double* t = spline->knots + spline->degree - 1;
        return to - from > 1e-14 * (t[spline->spans] - t[0]);
    }
    std::array<Arc, 2> halves() const;
    double size() const { return length(max - min); }

    const SplineView* spline;
    int span;
    double from, to;
    std::vector<Vector3> points;  ///< of the Bezier form
    Vector3 min, max;
    Cone directions;
};

/// Every span of a curve's pieces that isn't empty. The views have to stay.
std::vector<Arc> arcsOf(const std::vector<SplineView>& pieces);
/// A curve's pieces; nothing for null, damaged or weightless ones, or those neither in the plane nor in space.
std::vector<SplineView> piecesOf(const zq_curve* curve);
std::vector<SplineView> pieceOf(const zq_spline* spline);

/// How far two sets of points lie apart along a direction of length 1; negative when they overlap.
double gapAlong(const Vector3& axis, const std::vector<Vector3>& a, const std::vector<Vector3>& b);

}  // namespace nurbs
