#include "nurbs/fitting/function_fit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <span>

#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/vectors.h"

namespace {

using nurbs::Polygon;

/// From the span before or behind a knot, outside which a spline goes on as it is.
void derivativesAt(const Polygon& p, int span, double t, double* out) {
    double table[3 * 4];
    nurbs::basisDerivatives(p.knots.data(), p.degree, span, t, 2, table);
    std::fill_n(out, 9, 0.0);
    for (int d = 0; d < 3; ++d)
        for (int i = 0; i < 4; ++i) zq_V_ApbB(&out[3 * d], table[4 * d + i], p.cv(span + i), &out[3 * d], 3);
}

/// Long and calm, but for one place: spans belong there, and the spline is as smooth as elsewhere.
TEST(FunctionFit, SpansLieWhereTheFunctionBends) {
    constexpr double kTolerance = 1e-4, kLength = 20 * std::numbers::pi;
    for (const bool periodic : {false, true}) {
        nurbs::FittedFunction f;
        f.value = [](double t, double* out) {
            out[0] = std::cos(t / 10), out[1] = std::sin(t / 10),
            out[2] = std::exp(-50 * std::pow(t - 40, 2));
            return true;
        };
        f.to = kLength, f.periodic = periodic;
        double off = 0;
        const std::optional<Polygon> made = nurbs::fitFunction(f, kTolerance, 100, &off);
        ASSERT_TRUE(made);
        EXPECT_LE(off, kTolerance);
        EXPECT_LE(made->spans, 45);
        const double* knot = made->knots.data() + made->degree - 1;
        for (int i = 0; i < made->spans; ++i) {
            double here[9], last[9], exact[3];
            for (int k = 0; k < 50; ++k) {
                const double t = std::lerp(knot[i], knot[i + 1], k / 50.0);
                derivativesAt(*made, i, t, here);
                f.value(t, exact);
                EXPECT_LE(zq_v_dist(here, exact, 3), 1.001 * off) << t;
            }
            if (i == 0) continue;
            derivativesAt(*made, i, knot[i], here);
            derivativesAt(*made, i - 1, knot[i], last);
            EXPECT_LE(zq_v_dist(here, last, 9), 1e-8) << knot[i];
        }
    }
}

/// So both sides of a symmetric drawing get the same spans, also where these are found in several rounds. Where the function is all but a
/// polynomial, rounding mustn't choose.
TEST(FunctionFit, IsTheSameBackwards) {
    using At = std::function<void(double t, double* out)>;
    const At bump =
                 [](double t, double*out) {
                     out[0] = t, out[1] = std::exp(-200 * std::pow(t - 0.3, 2)),
                     out[2] = std::pow(std::max(t - 0.6, 0.), 3);  // as between a cubic's spans
                 },
             twoSpans = [](double t, double*out) {
                 out[0] = 91 + t * (7 - 46 * t), out[1] = 98 * t - t * t,
                 out[2] = 40 * t * (1 - t) - 13 * t + 30 * std::pow(std::max(t - 0.5, 0.), 3);
             };
    for (const At& at : {bump, twoSpans})
        for (const double tolerance : {1e-6, 1e-5, 1e-4}) {
            SCOPED_TRACE(tolerance);
            nurbs::FittedFunction there, back;
            there.value = [&](double t, double* out) { return at(t, out), true; };
            back.value = [&](double t, double* out) { return at(1 - t, out), true; };
            there.degree = back.degree = 5, there.isSameBackwards = back.isSameBackwards = true;
            const std::optional<Polygon> one = nurbs::fitFunction(there, tolerance),
                                         other = nurbs::fitFunction(back, tolerance);
            ASSERT_TRUE(one && other);
            ASSERT_EQ(one->spans, other->spans);
            for (size_t i = 0; i < one->knots.size(); ++i)
                EXPECT_NEAR(one->knots[i], 1 - other->knots[one->knots.size() - 1 - i], 1e-6);
        }
}

/// As where a curve has a knot and crosses a line of its surface next to it. From steps that fit between them, the last digits look like
/// corners.
TEST(FunctionFit, JointsSideBySideMakeNoCorner) {
    nurbs::FittedFunction f;
    f.value = [](double t, double* out) {
        const double angle = 0.3 * (t - 0.5), rounding = 1e-13 * std::sin(1e12 * t);
        out[0] = 200 * std::sin(angle), out[1] = -20 + rounding, out[2] = 200 * std::cos(angle) - 200;
        return true;
    };
    f.joints = {0.5, 0.5 + 6e-7};
    const std::optional<Polygon> made = nurbs::fitFunction(f, 5e-3);
    ASSERT_TRUE(made);
    const std::span inner(made->knots.data() + made->degree, made->spans - 1);
    EXPECT_EQ(std::ranges::adjacent_find(inner), inner.end());
}

/// Halves of a straight part may end a rounding before the next joint. What lies between them is no span.
TEST(FunctionFit, RoundingMakesNoSpan) {
    constexpr double kRadius = 20, kArc = std::numbers::pi * kRadius;
    for (int i = 0; i < 300; ++i) {
        const double length = 60 + 0.37 * i, all = 2 * (length + kArc);
        nurbs::FittedFunction f;
        f.value = [=](double t, double* out) {  // a slot, from the middle of an arc
            t = std::fmod(t + kArc / 2, all);
            const double side = t < all / 2 ? 1 : -1, along = t < all / 2 ? t : t - all / 2;
            const double angle = std::min(along, kArc) / kRadius, beyond = std::max(along - kArc, 0.0);
            out[0] = side * (kRadius * std::sin(angle) + length / 2 - beyond);
            out[1] = -side * kRadius * std::cos(angle), out[2] = 0;
            return true;
        };
        f.to = all, f.degree = 5, f.periodic = true;
        f.joints = {kArc / 2, kArc / 2 + length, 1.5 * kArc + length, 1.5 * kArc + 2 * length};
        const std::optional<Polygon> made = nurbs::fitFunction(f, 1e-3);
        ASSERT_TRUE(made);
        for (int k = 1; k < static_cast<int>(made->knots.size()); ++k) {
            const double span = made->knots[k] - made->knots[k - 1];
            ASSERT_TRUE(span == 0 || span > 1e-3) << length << ": " << span;
        }
    }
}

/// However steep it is, it can be followed, but not from one place to another in no time.
TEST(FunctionFit, ALeapHasNoSpline) {
    nurbs::FittedFunction f;
    f.size = f.dim = 1;
    for (const double leap : {0., 0.05, 1., 10.}) {
        f.value = [=](double t, double* out) {
            out[0] = std::cbrt(t - 0.3) + (t < 0.3 ? 0 : leap);
            return true;
        };
        f.mayLeap = false;
        EXPECT_EQ(nurbs::fitFunction(f, 0.01).has_value(), leap == 0) << leap;
    }
    f.mayLeap = true;
    EXPECT_TRUE(nurbs::fitFunction(f, 0.01));
}

}  // namespace
