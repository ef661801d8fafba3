// What tests ask of curves.
#pragma once
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <vector>

#include "vorel/VoCurve.h"

namespace curve_tests {

using Point = std::array<double, 3>;

constexpr double kExact = 1e-9;
constexpr double kO[] = {0, 0, 0}, kX[] = {1, 0, 0}, kY[] = {0, 1, 0}, kZ[] = {0, 0, 1},
                 kMinusX[] = {-1, 0, 0};
inline const double kRoot = std::sqrt(0.5);

inline void expectNear(const Point& a, const Point& b, double tolerance = kExact) {
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(a[i], b[i], tolerance) << "coordinate " << i;
}

inline Point at(const VoCurve& curve, double t, bool derivative = false) {
    Point P, D;
    EXPECT_EQ(curve.eval(t, false, P.data(), D.data()), kSuccess);
    return derivative ? D : P;
}
inline double startOf(const VoCurve& curve) {
    std::vector<double> knots(curve.numberOfKnots());
    EXPECT_EQ(curve.knotVector(knots.data()), kSuccess);
    return knots.front();
}
inline double endOf(const VoCurve& curve) {
    std::vector<double> knots(curve.numberOfKnots());
    EXPECT_EQ(curve.knotVector(knots.data()), kSuccess);
    return knots.back();
}
inline double lengthOf(const VoCurve& curve, bool inWorld = false) {
    double length = 0;
    EXPECT_EQ(curve.length(length, inWorld, 1e-9), kSuccess);
    return length;
}
inline Point unit(Point v) {
    const double length = std::hypot(v[0], v[1], v[2]);
    for (double& x : v) x /= length;
    return v;
}

}  // namespace curve_tests
