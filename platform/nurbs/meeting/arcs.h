// Stretches of a curve with what bounds them: the points around them and the directions they take.
#pragma once
#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

struct CurvePoint;
using Vector3 = std::array<double, 3>;

inline Vector3 vectorOf(const double* v) {
    return {v[0], v[1], v[2]};
}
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
Cone coneOf(std::span<const Vector3> directions);

/// Coordinates beyond this can't be searched: their products are no numbers any more.
constexpr double kFarthest = 1e100;

/// Coordinates are only known to their last digits: no closer can shapes of this size be said to meet.
inline double withinReach(double tolerance, const Vector3& min, const Vector3& max) {
    double largest = 0;
    for (int c = 0; c < 3; ++c) largest = std::max({largest, std::abs(min[c]), std::abs(max[c])});
    return std::max(tolerance, 1e-13 * largest);
}

/// What rounding leaves of a parameter between these, in shares of them. Far from zero that is more than the range tells.
inline double roundingBetween(double from, double to, double share = 1e-14) {
    return std::max(share * (to - from), 4e-16 * std::max(std::abs(from), std::abs(to)));
}
inline double roundingOf(const SplineView& spline) {
    const double* t = spline.knots + spline.degree - 1;
    return roundingBetween(t[0], t[spline.spans]);
}

/// Part of one span. Curves in the plane have z = 0.
struct Arc {
    Arc(const SplineView& spline, int span, double from, double to);

    Vector3 at(double t, int derivative = 0) const;
    /// Large coordinates may keep an arc long when its parameters can't be told apart any more.
    bool canHalve() const { return to - from > roundingOf(*spline); }
    std::array<Arc, 2> halves() const;
    double size() const { return length(max - min); }

    const SplineView* spline;
    int span;
    double from, to;
    std::vector<Vector3> points;  ///< of the Bezier form
    Vector3 min, max;
    Cone directions;
};

/// A curve in the plane or in space with positive weights, as its splines; each starts where the one before it ends.
struct CurveView {
    CurveView() = default;
    /// Empty for null, damaged or weightless ones, or those neither in the plane nor in space.
    explicit CurveView(const zq_curve* curve);
    explicit CurveView(const zq_spline* spline);

    bool isEmpty() const { return pieces.empty(); }
    int dim() const { return pieces.front().dim; }
    double start() const;
    double end() const;
    Vector3 at(double t, int derivative = 0) const;
    /// Looks between two parameters for a place that is nearer to the point than the one known.
    bool comesNearer(const Vector3& point, double from, double to, CurvePoint& known) const;
    /// It ends where it starts, and isn't just short.
    bool isClosed(double tolerance) const;
    /// Every span that isn't empty. The view has to stay.
    std::vector<Arc> arcs() const;
    /// The tolerance, or what the size of the coordinates lets be told.
    double withinReach(double tolerance) const;

    std::vector<SplineView> pieces;
};

/// Boxes around the boxes of arcs that follow each other: finds those near another one without asking each.
class ArcTree {
 public:
    explicit ArcTree(const std::vector<Arc>& arcs);
    /// Of the arcs with numbers from `first` to before `last`.
    std::vector<const Arc*> near(const Arc& arc, double reach, size_t first, size_t last) const;

 private:
    struct Box {
        Vector3 min, max;
    };
    void collect(size_t level, size_t i, const Arc& arc, double reach, size_t first, size_t last,
                 std::vector<const Arc*>& found) const;

    const std::vector<Arc>& m_arcs;
    std::vector<std::vector<Box>> m_levels;  ///< each box holds two of the level below, the lowest two arcs
};

/// How far two sets of points lie apart along a direction, in its length; negative when they overlap.
double gapAlong(const Vector3& axis, const std::vector<Vector3>& a, const std::vector<Vector3>& b);

}  // namespace nurbs
