/*
 * Fits, interpolates and approximates curves, then measures how far the results stray from the
 * data behind them. Most tests turn a formula over [0, 1] into a point list with a fixed random
 * seed, fit it, and check the result twice: at the input points, and densely against the formula,
 * where a curve swinging between its points would show. Limits on the span count keep a fit from
 * meeting its tolerance merely by adding knots. Later tests compare by parameter instead of by
 * nearest point, which also tests how the curve is parametrized.
 */
#include "nurbs/fitting/fit.h"

#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/points.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "surface_fixtures.h"

namespace {

// Lets a unique_ptr own a zq_curve. zq_delete takes the address of a pointer, so it gets the
// address of the parameter, which is a local copy.
struct DeleteCurve {
    void operator()(zq_curve* c) const { zq_delete(&c); }
};
using Curve = std::unique_ptr<zq_curve, DeleteCurve>;
using Point = std::array<double, 3>;

// A formula to sample, with a name for failure messages. The function is a plain pointer, so the
// lambdas given to it cannot capture anything. Shapes built inside single tests set spans to 0,
// because those tests bring their own limits.
struct Shape {
    const char* name;
    Point (*at)(double);  ///< over [0, 1]
    int spans;            ///< what a fit within a thousandth may take
};
// Some tests pick entries by index, the arc as 0 and the wave as 1, so the order matters.
const Shape kShapes[] = {
    {"arc",
     [](double t) {
         // Radius 100 through 1.5 radians about the origin, so the arc is 150 long.
         return Point{100 * std::cos(1.5 * t), 100 * std::sin(1.5 * t), 0};
     },
     7},
    {"wave",
     [](double t) {
         return Point{100 * t, 10 * std::sin(12 * t), 5 * std::cos(7 * t)};
     },
     42},
    {"peak",
     [](double t) {
         // Reaches 10 at t = 0.4 and falls to half of that only 0.1 away, where 100 * 0.1 * 0.1 =
         // 1 doubles the denominator.
         return Point{100 * t, 10 / (1 + 100 * (t - .4) * (t - .4)), 0};
     },
     24},
    {"line",
     [](double t) {
         // Starts at x = 10000, so coordinates are large compared with the tolerance, yet one span
         // has to do.
         return Point{1e4 + 100 * t, 50 * t, 7};
     },
     1},
};

// Failure messages print these as integers, from 0 for Even to 3 for Repeated.
enum class Spacing { Even, Random, Crowded, Repeated };

// Samples a shape in order of ascending parameter. The seed is fixed, so equal arguments give the
// same list in each run. The count must be at least 2, since count - 1 is used as a divisor.
// Repeated returns more points than asked: 500 becomes 667, so callers there must loop over the
// count of the list.
zq_cpl sampled(const Shape& shape, Spacing spacing, int count, double noise) {
    std::mt19937 engine(7);
    std::uniform_real_distribution<double> unit(0, 1);
    std::vector<double> places;
    for (int i = 0; i < count; ++i) {
        const double even = i / (count - 1.0);
        // The remainder is 0 for the first and last index, which keeps both ends exactly at 0 and
        // 1. Elsewhere the shift is at most half of 1 / count, less than half a step, so
        // neighbours cannot change places. Cubing crowds the points towards the start: with 500 of
        // them the first step is about 8e-9 and the last about 0.006.
        places.push_back(spacing == Spacing::Random && i % (count - 1) ? even + (unit(engine) - 0.5) / count
                         : spacing == Spacing::Crowded                 ? std::pow(even, 3)
                                                                       : even);
        // Doubles each third place. The two copies get separate noise below, so they coincide
        // exactly only when the noise is 0.
        if (spacing == Spacing::Repeated && i % 3 == 0) places.push_back(places.back());
    }
    zq_cpl list;
    for (const double t : places) {
        Point p = shape.at(t);
        // Moves each coordinate by up to the noise either way, so a point can end up farther off
        // than the noise itself, by a factor of up to the square root of 3.
        for (double& x : p) x += noise * (2 * unit(engine) - 1);
        zq_cpl_app_pt(&list, p.data());
    }
    return list;
}

// Distance from a point with three coordinates to the nearest place on the spline. It ignores at
// which parameter that place lies, so a fit is free to choose its own parametrization.
double distanceTo(const zq_spline& spline, const double* point) {
    double t, at[3];
    // A failed search or evaluation counts as infinitely far, which makes the callers' upper
    // limits fail instead of comparing uninitialized values.
    if (zq_cls_pt_bs(&spline, point, &t) != 1 || zq_eval_bs_0(t, &spline, at) != 0) return HUGE_VAL;
    return zq_v_dist(at, point, 3);
}

}  // namespace

// The noise is as large as the step of 0.1 between points and a thousand times the tolerance, so
// there is little to simplify. A curve through 100 points has 99 gaps, and the fit may not use
// more spans than that.
TEST(Fit, NoisyPointsTakeNoMoreSpansThanTheyAre) {
    std::mt19937 engine(3);
    std::uniform_real_distribution<double> noise(-0.1, 0.1);
    zq_cpl* points = zq_bld_cpl(2);
    for (int i = 0; i < 100; ++i) {
        const double point[2] = {0.1 * i, noise(engine)};
        zq_cpl_app_pt(points, point);
    }
    const Spline fit(zq_bs_cub_fit_cpl(points, 1e-4));
    // Freed before the assertion, which leaves the test at once when it fails and would otherwise
    // leak the list.
    zq_delete(&points);
    ASSERT_TRUE(fit);
    EXPECT_LT(fit->spans, 100);
}

TEST(Fit, KeepsTheToleranceBetweenThePointsToo) {
    constexpr double kTolerance = 1e-3;
    for (const Shape& shape : kShapes)
        for (const Spacing spacing : {Spacing::Even, Spacing::Random, Spacing::Crowded, Spacing::Repeated})
            for (const double noise : {0.0, 0.3 * kTolerance}) {
                SCOPED_TRACE(testing::Message() << shape.name << ", spacing " << static_cast<int>(spacing)
                                                << ", noise " << noise);
                const zq_cpl points = sampled(shape, spacing, 500, noise);
                const Spline fit(zq_bs_cub_fit_cpl(&points, kTolerance));
                ASSERT_TRUE(fit);
                // Noise earns half as many spans again, in integer division: 7 becomes 10 and 42
                // becomes 63, while the line stays at 1.
                EXPECT_LE(fit->spans, noise > 0 ? shape.spans * 3 / 2 : shape.spans);
                for (int i = 0; i < points.count(); ++i)
                    ASSERT_LE(distanceTo(*fit, points.point(i)), kTolerance) << i;
                // Compares with the shape free of noise, so the noise is added to the limit:
                // 1.1e-3 without it and 1.4e-3 with 3e-4 of it.
                for (int i = 0; i <= 2000; ++i)
                    ASSERT_LE(distanceTo(*fit, shape.at(i / 2000.0).data()), 1.1 * kTolerance + noise) << i;
                // The end control points have to equal the first and last points bit for bit,
                // noise included; the tolerance does not apply to them.
                EXPECT_EQ(zq_v_dist(fit->cv(0), points.point(0), 3), 0);
                EXPECT_EQ(zq_v_dist(fit->cv(fit->cvCount() - 1), points.point(points.count() - 1), 3), 0);
            }
}

TEST(Fit, HigherDegreesPassPointsThatJumpAbout) {
    constexpr double kTolerance = 1e-3;
    for (const int degree : {4, 5, 6})
        for (const Shape& shape : kShapes) {
            // The noise exceeds the tolerance, and the crowded start puts neighbours closer
            // together than the noise: the first step along the arc is about 7e-5 against 1.8e-3.
            // Successive points therefore jump back and forth, and the limits below apply only at
            // the points.
            const zq_cpl points = sampled(shape, Spacing::Crowded, 130, 1.8 * kTolerance);
            const Spline fit(zq_bs_fit_cpl(&points, degree, 0, kTolerance));
            ASSERT_TRUE(fit) << shape.name << " " << degree;
            EXPECT_EQ(fit->degree, degree);
            for (int i = 0; i < points.count(); ++i)
                ASSERT_LE(distanceTo(*fit, points.point(i)), kTolerance) << shape.name << " " << i;
        }
}

TEST(Fit, FewPointsHoldACurveOfAnyDegree) {
    // The tolerance asks for nearly as many spans as there are points: nothing but care keeps it from straying between them.
    constexpr double kTolerance = 1e-5;
    for (const int degree : {2, 3, 4, 5, 7})
        for (int count = 10; count < 40; ++count) {
            SCOPED_TRACE(testing::Message() << "degree " << degree << ", " << count << " points");
            const zq_cpl points = sampled(kShapes[0], Spacing::Random, count, 0);
            const Spline fit(zq_bs_fit_cpl(&points, degree, 0, kTolerance));
            ASSERT_TRUE(fit);
            EXPECT_LT(fit->spans, count);
            for (int i = 0; i < count; ++i) ASSERT_LE(distanceTo(*fit, points.point(i)), kTolerance) << i;
            // Average distance between neighbours along the arc, whose length is 150. The allowed
            // deviation grows with its cube: 10 points are 15 apart and may stray about 0.034,
            // while 39 points may stray only about 0.0006.
            const double apart = 150.0 / count;
            for (int i = 0; i <= 500; ++i) {
                double P[3];
                // The arc is centred on the origin, so the length of (x, y) should be 100 anywhere
                // on the curve, with no search for the nearest point.
                zq_eval_bs_0(std::lerp(fit->start(), fit->end(), i / 500.0), fit.get(), P);
                ASSERT_NEAR(std::hypot(P[0], P[1]), 100, 1e-5 * std::pow(apart, 3)) << i;
            }
        }
}

TEST(Fit, LeavesInTheDirectionAsked) {
    const zq_cpl points = sampled(kShapes[1], Spacing::Even, 100, 0);
    // Neither vector has unit length, as only directions are compared. The wave itself sets out
    // along (100, 120, 0), at right angles to the start asked for, so a fit that merely followed
    // the points would fail.
    const double start[] = {0, 0, 3}, end[] = {5, 5, 0};
    // The first pair sets the type for the braces after it. Its tolerance must stay 0.0, since a
    // plain 0 would turn the tolerances into integers.
    for (const auto& [degree, tolerance] : {std::pair(3, 0.0), {3, 0.5}, {2, 100.0}, {2, 1e-4}}) {
        const Spline fit(zq_bs_fit_cpl(&points, degree, 0, tolerance, start, end));
        ASSERT_TRUE(fit);
        double P[3], tangent[3];
        zq_eval_bs_1(fit->start(), fit.get(), P, tangent);
        EXPECT_EQ(zq_q_V_parallel_tol(tangent, start, 3, 1e-10), 1);
        zq_eval_bs_1(fit->end(), fit.get(), P, tangent);
        EXPECT_EQ(zq_q_V_parallel_tol(tangent, end, 3, 1e-10), 1);
    }
}

TEST(Fit, PeriodicOnesHaveNoSeam) {
    const Shape circle{"circle",
                       [](double t) {
                           return Point{50 * std::cos(2 * M_PI * t), 50 * std::sin(2 * M_PI * t), 1};
                       },
                       0};
    for (const double tolerance : {0.0, 1e-3}) {
        // The last of the 201 points falls on the first again, apart from rounding.
        const zq_cpl points = sampled(circle, Spacing::Even, 201, 0);
        const Spline fit(zq_bsp_cub_fit_cpl(&points, tolerance));
        ASSERT_TRUE(fit);
        EXPECT_EQ(zq_q_bsp(fit.get(), 1e-9, 1e-9), ZQ_FORM_PERIODIC);
        // With a tolerance of 0 the number of spans is left unchecked.
        if (tolerance > 0) {
            EXPECT_LE(fit->spans, 26);
        }
        for (int i = 0; i < 1000; ++i) {
            double P[3];
            // Stops one step short of the end, which is the same place as the start on a closed
            // curve.
            zq_eval_bs_0(fit->start() + (fit->end() - fit->start()) * i / 1000, fit.get(), P);
            ASSERT_NEAR(std::hypot(P[0], P[1]), 50, std::max(tolerance, 1e-5));
        }
    }
}

TEST(Fit, ClosedCurvesTakeFewSpansWhereverTheyStart) {
    const Shape ellipse{"ellipse",
                        [](double t) {
                            return Point{50 * std::cos(2 * M_PI * t), 20 * std::sin(2 * M_PI * t), 1};
                        },
                        0};
    constexpr double kTolerance = 0.1;
    for (const Spacing spacing : {Spacing::Even, Spacing::Random, Spacing::Crowded})
        for (const double noise : {0.0, 0.2 * kTolerance})
            for (const int count : {60, 200, 900}) {
                SCOPED_TRACE(testing::Message() << "spacing " << static_cast<int>(spacing) << ", noise "
                                                << noise << ", " << count << " points");
                // With noise the last point misses the first by up to 0.04 along each axis, so the
                // list closes only roughly, yet the fit has to stay within the tolerance of both.
                const zq_cpl points = sampled(ellipse, spacing, count, noise);
                const Spline fit(zq_bsp_cub_fit_cpl(&points, kTolerance));
                ASSERT_TRUE(fit);
                // The same limit holds for 60 points and for 900: the spans should follow the
                // shape, not the density of the points.
                EXPECT_LE(fit->spans, 20);
                for (int i = 0; i < count; ++i) ASSERT_LE(distanceTo(*fit, points.point(i)), kTolerance) << i;
                for (int i = 0; i <= 2000; ++i)
                    ASSERT_LE(distanceTo(*fit, ellipse.at(i / 2000.0).data()), 1.2 * kTolerance + noise) << i;
            }
}

TEST(Fit, CornersTakeFewSpans) {
    const Shape angle{
        "angle",
        [](double t) {
            // Both branches give (37, 0, 0) at t = 0.37, so the path is unbroken and only its
            // direction jumps.
            return t < 0.37 ? Point{100 * t, 0, 0} : Point{37, 150 * (t - 0.37), 20 * (t - 0.37)};
        },
        0};
    for (const int count : {40, 200, 2000})
        for (const double tolerance : {1e-4, 1e-2})
            for (const double noise : {0.0, 0.3 * tolerance}) {
                SCOPED_TRACE(testing::Message()
                             << count << " points within " << tolerance << ", noise " << noise);
                const zq_cpl points = sampled(angle, Spacing::Random, count, noise);
                const Spline fit(zq_bs_cub_fit_cpl(&points, tolerance));
                ASSERT_TRUE(fit);
                // The limit depends on the noise alone, not on the count or the tolerance.
                EXPECT_LE(fit->spans, noise > 0 ? 18 : 9);
                for (int i = 0; i < count; ++i) ASSERT_LE(distanceTo(*fit, points.point(i)), tolerance) << i;
                // Between the points beside the corner the curve has to turn somehow.
                for (int i = 0; i <= 2000; ++i)
                    ASSERT_LE(distanceTo(*fit, angle.at(i / 2000.0).data()), 70.0 / count + 2 * tolerance)
                        << i;
            }
}

TEST(Fit, GapsBetweenPointsAreCrossedCalmly) {
    // A bend that begins and ends between points, many of which stand close together elsewhere.
    const Shape bend{"bend", [](double t) { return Point{100 * t, 20 * std::atan(60 * (t - 0.4)), 0}; }, 0};
    // Near the bend at t = 0.4, 65 crowded points stand about 0.025 apart in t, enough for y to
    // climb by up to some 26 units between two of them. The curve can only guess the way there,
    // hence 0.7. With 276 points the gap is about 0.006 and the guess has to be good to 1e-3.
    for (const int degree : {3, 5})
        for (const auto& [count, mayStray] : {std::pair(65, 0.7), std::pair(276, 1e-3)}) {
            const zq_cpl points = sampled(bend, Spacing::Crowded, count, 0);
            const Spline fit(zq_bs_fit_cpl(&points, degree, 0, 1e-4));
            ASSERT_TRUE(fit);
            for (int i = 0; i <= 2000; ++i)
                ASSERT_LE(distanceTo(*fit, bend.at(i / 2000.0).data()), mayStray) << degree << ", " << count;
        }
}

TEST(Fit, InterpolationPassesItsPoints) {
    // Neighbours a millionth of the way apart beside long steps.
    zq_cpl points;
    std::mt19937 engine(3);
    std::uniform_real_distribution<double> unit(-1, 1);
    double P[3] = {};
    for (int i = 0; i < 40; ++i) {
        // A random walk in which each fourth step, beginning with the first, is a million times
        // shorter than the others.
        for (double& x : P) x += unit(engine) * (i % 4 ? 1 : 1e-6);
        zq_cpl_app_pt(&points, P);
        // Appends an exact copy six times, giving 46 points of which 40 differ.
        if (i % 7 == 0) zq_cpl_app_pt(&points, P);
    }
    // The spline is built from the list with its duplicates, while the checks use this cleaned
    // copy. A repeated point must not add a span, so 39 are expected.
    zq_cpl distinct = points;
    zq_cpl_rem_dup(&distinct, 0);
    for (const bool uniform : {false, true}) {
        const Spline s(zq_bs_cub_intp_cpl(&points, nullptr, nullptr, uniform));
        ASSERT_TRUE(s);
        ASSERT_EQ(s->spans, distinct.count() - 1);
        for (int i = 0; i < distinct.count(); ++i) {
            // Knots have no superfluous end values here: a cubic has two knots before the one
            // where its domain starts, so point i belongs to knot i + 2. P serves only as a buffer
            // from here on.
            zq_eval_bs_0(s->knots[i + 2], s.get(), P);
            EXPECT_LT(zq_v_dist(P, distinct.point(i), 3), 1e-12) << i;
        }
        // Curvature runs on across the knots.
        for (int i = 1; i < s->spans; ++i) {
            // Each holds the point, the first and the second derivative, three numbers apiece, so
            // the second derivative starts at index 6.
            double before[9], behind[9];
            const nurbs::SplineView view(*s);
            // Evaluates the span that ends at the knot; the call after it uses the default side.
            // Comparing one side with itself would prove nothing.
            nurbs::evaluate(view, s->knots[i + 2], 2, before, nurbs::Side::Left);
            nurbs::evaluate(view, s->knots[i + 2], 2, behind);
            // The limit grows with the size of the second derivative, which gets large beside the
            // tiny steps.
            EXPECT_LT(zq_v_dist(before + 6, behind + 6, 3), 1e-6 * (1 + zq_v_len(before + 6, 3))) << i;
        }
    }
}

TEST(Fit, InterpolationIsOfFourthOrder) {
    const Shape& wave = kShapes[1];
    double errors[2];
    for (const int k : {0, 1}) {
        // 81 and 161 points make 80 and 160 intervals, so the second run halves the step.
        const zq_cpl points = sampled(wave, Spacing::Even, k ? 161 : 81, 0);
        const Spline s(zq_bs_cub_intp_cpl(&points));
        errors[k] = 0;
        for (int i = 0; i <= 3000; ++i)
            errors[k] = std::max(errors[k], distanceTo(*s, wave.at(i / 3000.0).data()));
    }
    // Halving the step divides an error of fourth order by about 16 and one of third order by only
    // 8, so a limit of 10 tells them apart.
    EXPECT_LT(errors[1], errors[0] / 10);
}

TEST(Fit, HermiteSplinesHaveTheirDerivatives) {
    const double t[] = {0, 0.5, 2};
    for (const int derivatives : {0, 1, 2, 3}) {
        std::vector<double> values;
        // Each derivative of the sine is the sine a quarter turn further on, which gives exact
        // values without separate formulas. They are laid out by parameter, then derivative, then
        // coordinate, the two coordinates being sines with phases 0 and 1.
        for (const double at : t)
            for (int k = 0; k <= derivatives; ++k)
                for (const double phase : {0.0, 1.0}) values.push_back(std::sin(at + phase + k * M_PI / 2));
        const Spline s(zq_bs_hrm_intp(2, derivatives, 3, t, values.data()));
        ASSERT_TRUE(s);
        // One control point for each value or derivative prescribed at the three parameters.
        EXPECT_EQ(s->cvCount(), 3 * (derivatives + 1));
        for (int i = 0; i < 3; ++i) {
            // Room for two coordinates of the value and up to three derivatives.
            double at[8];
            nurbs::evaluate(nurbs::SplineView(*s), t[i], derivatives, at);
            for (int k = 0; k < 2 * (derivatives + 1); ++k)
                EXPECT_NEAR(at[k], values[i * 2 * (derivatives + 1) + k], 1e-10) << derivatives;
        }
    }
}

TEST(Fit, CurvesOnSurfacesFollowThemAtEachParameter) {
    const double O[] = {0, 0, 0}, Z[] = {0, 0, 1};
    const Surface torus(zq_srf_tor(O, Z, 10, 3));
    const Surface loose = makeSurface({3, 3, true, Kind::Clamped}, {3, 3, false, Kind::Loose});
    const Surface ruled = makeSurface({1, 3, false, Kind::Clamped}, {2, 3, false, Kind::Clamped});
    for (const zq_surface* surface : {torus.get(), loose.get(), ruled.get()}) {
        const double size[] = {surface->u.end() - surface->u.start(), surface->v.end() - surface->v.start()};
        const Spline uv = makeSpline({3, 2, false, Kind::Clamped}, 3);
        for (int i = 0; i < uv->cvCount(); ++i) {
            // Moves the control points into the surface's domain: a coordinate of 0 lands in the
            // middle, and -5.5 and 5.5 land on its two ends.
            uv->cv(i)[0] = surface->u.start() + size[0] * (0.5 + uv->cv(i)[0] / 11);
            uv->cv(i)[1] = surface->v.start() + size[1] * (0.5 + uv->cv(i)[1] / 11);
        }
        for (const double tolerance : {1e-2, 1e-5}) {
            // Starts at a value other than 0, so the check below shows that success really writes
            // the code.
            int error = 7;
            const Curve image(zq_crv_fit_bs_uv(uv.get(), surface, tolerance, &error));
            ASSERT_TRUE(image) << surface->u.degree << ' ' << tolerance;
            EXPECT_EQ(error, 0);
            for (int i = 0; i <= 5000; ++i) {
                const double t = uv->start() + (uv->end() - uv->start()) * i / 5000;
                double place[2], P[3], Q[3];
                zq_eval_bs_0(t, uv.get(), place);
                zq_eval_srf_0(place[0], place[1], surface, P);
                zq_eval1_0(t, image.get(), Q);
                // Both points belong to the same t, which is stricter than closeness of the two
                // curves: the image has to keep the pace of the curve in the parameter plane.
                ASSERT_LE(zq_v_dist(P, Q, 3), tolerance) << t;
            }
            EXPECT_LE(image->first->spans, tolerance < 1e-3 ? 400 : 80);
        }
    }
    // Starts at 0 so that the -1 must come from the refused call.
    int error = 0;
    EXPECT_EQ(zq_crv_fit_bs_uv(static_cast<zq_spline*>(nullptr), torus.get(), 1e-3, &error), nullptr);
    EXPECT_EQ(error, -1);
}

/// Chains would find corners there.
TEST(Fit, CurvesOnSurfacesRunOnSmoothly) {
    const double O[] = {0, 0, 0};
    const Surface sphere(zq_srf_sph(O, 20));
    // Both lines follow the same diagonal, but the second is nine times as long, 0.09 against 0.01
    // in each coordinate. The direction therefore stays the same at the joint while the lengths
    // differ greatly.
    const double from[] = {1, 1}, middle[] = {1.01, 1.01}, to[] = {1.1, 1.1};
    const Spline uv(zq_bs_line_2pt(from, middle, 2)), fast(zq_bs_line_2pt(middle, to, 2));
    ASSERT_EQ(zq_bs_tmerge(uv.get(), fast.get()), 0);
    const Curve image(zq_crv_fit_bs_uv(uv.get(), sphere.get(), 5e-3));
    ASSERT_TRUE(image);
    // The merged line has degree 1, so its domain starts at knot 0 and knot 1 is where the two
    // pieces meet.
    const double joint = uv->knots[uv->degree];
    // Looks into the curve from both ends and at the joint from either side, where a corner would
    // show as two different directions.
    for (const auto& [t, side] : {std::pair(uv->start(), 1), {joint, -1}, {joint, 1}, {uv->end(), -1}}) {
        double place[3], P[3], du[3], dv[3], way[3];
        zq_eval_bs_0(t, uv.get(), place);
        zq_eval_srf_1(place[0], place[1], sphere.get(), P, du, dv);
        zq_eval1_0tk(t, image.get(), side, P, way);
        // The path moves equally in u and v, so the sum of the two partial derivatives points
        // along its image. The sum overwrites du.
        zq_V_ApbB(du, 1, dv, du, 3);
        // The cosine of the angle between the two. Being near 1 rules out the opposite direction
        // as well, while lengths are left out of the comparison.
        EXPECT_NEAR(zq_v_dot(du, way, 3) / zq_v_len(du, 3) / zq_v_len(way, 3), 1, 1e-10) << t << ' ' << side;
    }
}

TEST(Fit, LinesOfConstantParameterAreExact) {
    const double O[] = {0, 0, 0}, from[] = {0.5, 5}, to[] = {0.5, 1};
    const Surface sphere(zq_srf_sph(O, 10));
    const double v0 = sphere->v.start(), v1 = sphere->v.end();
    // Both ends share u = 0.5, and v runs backwards from 80 to 10 percent of its domain.
    const double a[] = {from[0], v0 + 0.8 * (v1 - v0)}, b[] = {to[0], v0 + 0.1 * (v1 - v0)};
    const Spline line(zq_bs_line_2pt(a, b, 2));
    const Curve image(zq_crv_fit_bs_uv(line.get(), sphere.get(), 1e-3));
    for (int i = 0; i <= 100; ++i) {
        double place[2], P[3], Q[3];
        zq_eval_bs_0(i / 100.0, line.get(), place);
        zq_eval_srf_0(place[0], place[1], sphere.get(), P);
        zq_eval1_0(i / 100.0, image.get(), Q);
        // Far tighter than the 1e-3 asked for: along such a line the image has to be the surface's
        // own curve, at the same parameters, and not an approximation.
        EXPECT_LT(zq_v_dist(P, Q, 3), 1e-12);
    }
}

TEST(Fit, LeastSquaresFindTheSplineThePointsComeFrom) {
    for (const Kind kind : {Kind{3, 3, false, Kind::Clamped},
                            {2, 2, false, Kind::Periodic},
                            {5, 3, false, Kind::Loose},
                            {1, 1, false, Kind::Clamped}}) {
        const Spline original = makeSpline(kind), s(zq_bs_copy(original.get()));
        std::vector<double> parameters, values;
        std::vector<const double*> points;
        for (int i = 0; i <= 300; ++i) parameters.push_back(s->start() + (s->end() - s->start()) * i / 300);
        // Sized before any address is taken, because points keeps pointers into this buffer and
        // growing it later would leave them dangling.
        values.resize(301 * static_cast<size_t>(kind.dim));
        for (int i = 0; i <= 300; ++i) {
            points.push_back(&values[static_cast<size_t>(i) * kind.dim]);
            zq_eval_bs_0(parameters[i], original.get(), &values[static_cast<size_t>(i) * kind.dim]);
        }
        // Only the control points are wiped. The knots stay those of the original, so the fit can
        // recover the same spline.
        std::fill(s->cvs.begin(), s->cvs.end(), 0.0);
        ASSERT_EQ(zq_bs_lsq_fit_1(s.get(), 301, points.data(), parameters.data()), 0);
        EXPECT_LT(deviation(*original, *s), 1e-8) << kind;

        // The end conditions below have three coordinates. The one cubic in the list has them too.
        if (kind.degree != 3) continue;
        const double P0[] = {9, 9, 9}, D0[] = {1, 2, 3}, P1[] = {-9, 9, 0}, D1[] = {0, 0, 5};
        // The prescribed ends do not come from the samples, yet they must be met to rounding, not
        // merely balanced against the points.
        ASSERT_EQ(zq_bs_lsq_fit_1(s.get(), 301, points.data(), parameters.data(), {P0, D0, P1, D1}, 0.02), 0);
        double P[3], D[3];
        zq_eval_bs_1(s->start(), s.get(), P, D);
        EXPECT_LT(zq_v_dist(P, P0, 3) + zq_v_dist(D, D0, 3), 1e-12);
        // Reuses the sample buffer for the end point and its derivative, which is fine only
        // because no further fit reads the points.
        nurbs::evaluate(nurbs::SplineView(*s), s->end(), 1, values.data(), nurbs::Side::Left);
        EXPECT_LT(zq_v_dist(values.data(), P1, 3) + zq_v_dist(&values[3], D1, 3), 1e-12);
    }
}

TEST(Fit, BadPointsMakeNoCurve) {
    const double P[] = {1, 2, 3}, nan[] = {NAN, 0, 0};
    // No points, one point, five equal points, and equal points with a NaN in the fourth. None of
    // these describes a curve, so each call has to return null whatever the tolerance, NaN
    // included.
    zq_cpl none, one, same, broken;
    zq_cpl_app_pt(&one, P);
    for (int i = 0; i < 5; ++i) zq_cpl_app_pt(&same, P);
    for (int i = 0; i < 5; ++i) zq_cpl_app_pt(&broken, i == 3 ? nan : P);
    for (const zq_cpl* list : {static_cast<const zq_cpl*>(nullptr), static_cast<const zq_cpl*>(&none),
                               static_cast<const zq_cpl*>(&one), static_cast<const zq_cpl*>(&same),
                               static_cast<const zq_cpl*>(&broken)})
        for (const double tolerance : {0.0, 1e-3, static_cast<double>(NAN)}) {
            EXPECT_EQ(zq_bs_cub_intp_cpl(list), nullptr);
            EXPECT_EQ(zq_bs_cub_fit_cpl(list, tolerance), nullptr);
            EXPECT_EQ(zq_bsp_cub_fit_cpl(list, tolerance), nullptr);
            EXPECT_EQ(zq_crv_cub_fit_cpl(list, tolerance), nullptr);
        }
    // The copy shows that a refused call leaves the spline's control points exactly as they were,
    // without partial results.
    const Spline s = makeSpline({3, 3, false, Kind::Clamped}), before(zq_bs_copy(s.get()));
    const double* points[] = {P, nan};
    const double parameters[] = {0, 1};
    EXPECT_EQ(zq_bs_lsq_fit_1(s.get(), 2, points, parameters), -1);
    EXPECT_EQ(zq_bs_cub_intp_kn(&one, s.get()), -1);
    EXPECT_EQ(s->cvs, before->cvs);
}
