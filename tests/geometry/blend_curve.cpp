/*
 * Checks the curve that MO_blend_crv_geom_calculate lays through a row of points, some of which
 * ask it to continue a curve or surface, to keep a direction or merely to come near. The tests
 * fill a task, calculate, and look at the curve at the parameter that the calculation leaves in
 * each point. Smoothness is not read from derivatives: contact measures how fast the curve departs
 * from what it should follow, and turnOf and the length reveal loops. Curves and surfaces are
 * referred to by plain pointers, so they must outlive the task.
 */
#include "shapes/blends/blend_curve.h"

#include <gtest/gtest.h>

#include <Eigen/Dense>
#include <functional>
#include <random>

#include "../nurbs/surface_fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"

using namespace surface_tests;

namespace {

using Point = MO_Blend_Geom_Point;

Point through(double x, double y, double z = 0) {
    Point p;
    p.location.set(x, y, z);
    return p;
}

/// How many derivatives a distance from the curve's place at `t` has for zero, seen from how fast it grows. Whole orders, or 9
/// for one that isn't there.
int contact(const zq_spline& curve, double t, double size,
            const std::function<double(const double*)>& distance) {
    double off[2];
    for (int k = 0; k < 2; ++k) {
        // Steps go into the curve from either end, so that they don't leave its range.
        const double step = (k ? 1e-3 : 2e-3) * (t < (curve.start() + curve.end()) / 2 ? 1 : -1);
        double P[3];
        zq_eval_bs_0(t + step, &curve, P);
        off[k] = std::abs(distance(P)) / size;
    }
    // Too small to tell from rounding, so the order counts as higher than any that is asked for.
    if (off[0] < 1e-9) return 9;
    // With k derivatives zero, the distance grows like the step to the power k + 1, and doubling
    // the step multiplies it by 2^(k+1). A ratio of 8 has the logarithm 3 and means two zero
    // derivatives; a distance that isn't zero at t gives a ratio near 1 and so -1.
    return static_cast<int>(std::lround(std::log2(off[0] / off[1]))) - 1;
}

// Adds up the angles in radians between the tangents at 501 places: 0 for a straight line, pi for
// half a circle. Turns to either side add up and don't cancel, so a wavy curve shows.
double turnOf(const zq_spline& curve) {
    double turn = 0, P[3], before[3], now[3];
    zq_eval_bs_1(curve.start(), &curve, P, before);
    for (int k = 1; k <= 500; ++k) {
        zq_eval_bs_1(std::lerp(curve.start(), curve.end(), k / 500.0), &curve, P, now);
        // Rounding can bring the cosine of equal directions just above 1, where acos has no value;
        // hence the clamp.
        turn += std::acos(
            std::clamp(zq_v_dot(now, before, 3) / zq_v_len(now, 3) / zq_v_len(before, 3), -1.0, 1.0));
        zq_V_copy(now, before, 3);
    }
    return turn;
}

Spline line(double x0, double y0, double x1, double y1) {
    const double knots[] = {0, 1}, points[] = {x0, y0, 0, x1, y1, 0};
    return Spline(zq_bs_data(3, 1, 1, 0, knots, points));
}

}  // namespace

TEST(BlendCurve, GoesOnSmoothlyFromCurvesAndSurfaces) {
    // One engine serves all rounds, so the data of a seed depends on the rounds before it. To see
    // a failure again, the loop has to run from the start.
    std::mt19937 engine(5);
    std::uniform_real_distribution<double> unit(0, 1);
    const double O[] = {0, 0, 0}, axis[] = {0.3, 0.2, 1};
    for (int seed = 0; seed < 400; ++seed) {
        const double size = std::pow(10, 5 * unit(engine) - 1);  // a millimetre to a hundred metres
        MO_Blend_Geom_Curve task;
        task.degree = std::array{3, 5, 7}[seed % 3];
        task.isEven = seed % 5 == 0;
        const int n = 2 + seed % 4;
        // These own what the points refer to. They live until the end of the round, past the last
        // measurement.
        std::vector<Spline> curves;
        std::vector<Surface> surfaces;
        for (int i = 0; i < n; ++i) {
            // Along x, neighbours lie between 2 and 4 sizes apart, so no two points of a task
            // coincide.
            Point p =
                through(size * (3 * i + unit(engine)), size * 2 * unit(engine), size * 2 * unit(engine));
            // One draw decides the kind: below 0.3 a curve, below 0.7 a torus, and from there on a
            // plain point. Of the tori, those above 0.4 also get a direction, with a curvature
            // along the parameters below 0.55 and in a plane above it.
            const double kind = unit(engine);
            double moved[3], P[9];
            if (kind < 0.3) {
                Spline s = makeSpline({3 + i % 3, 3, seed % 2 == 1, Kind::Clamped}, 4, seed);
                for (int k = 0; k < s->cvCount(); ++k) {
                    const double w = s->weight(k);
                    const double at[] = {size * k, size * std::sin(1.3 * k + seed),
                                         size * std::cos(0.9 * k * seed)};
                    // Control points are stored multiplied by their weight, so the wanted place is
                    // scaled before it goes in.
                    zq_V_aA(w, at, s->cv(k), 3);
                }
                p.t = std::lerp(s->start(), s->end(), 0.3 + 0.4 * unit(engine));
                zq_eval_bs_0(p.t, s.get(), P);
                // The curve is made anywhere, evaluated at t and then shifted by the difference,
                // so that its place at t falls on the point. The torus below is brought to its
                // point in the same way.
                zq_V_AmB(p.location.data(), P, moved, 3);
                zq_translate(s.get(), moved);
                p.curve = s.get();
                curves.push_back(std::move(s));
            } else if (kind < 0.7) {
                Surface s(zq_srf_tor(O, axis, 3 * size, size));
                p.u = 6 * unit(engine), p.v = 6 * unit(engine);
                zq_eval_srf_1(p.u, p.v, s.get(), P, P + 3, P + 6);
                zq_V_AmB(p.location.data(), P, moved, 3);
                zq_translate(s.get(), moved);
                p.surface = s.get();
                surfaces.push_back(std::move(s));
                if (kind > 0.4) {
                    p.curvatureMode = kind < 0.55 ? Point::AlongParameters : Point::InPlane;
                    p.directionMode = Point::Parallel;
                    // The direction is the derivative by u plus 0.3 times that by v, so in
                    // parameters the curve should leave with v growing 0.3 times as fast as u. The
                    // last check below relies on this same 0.3.
                    zq_V_aApbB(1, P + 3, 0.3, P + 6, p.direction.data(), 3);
                    const double any[] = {unit(engine), unit(engine), 1 + unit(engine)};
                    // As a cross product with the direction, the normal is at right angles to it,
                    // so the plane contains the direction. It is not of length 1, which the check
                    // of the plane allows for.
                    zq_V_AxB(p.direction.data(), any, p.planeNormal.data());
                }
            }
            if (p.curve || p.surface)
                p.constraint = Point::Continuity, p.continuity = 1 + int(3 * unit(engine));
            task.points.push_back(p);
        }
        const auto curve = MO_blend_crv_geom_calculate(task);
        ASSERT_TRUE(curve) << seed;
        double chords = 0;
        for (int i = 1; i < n; ++i)
            chords += zq_v_dist(task.points[i].location.data(), task.points[i - 1].location.data(), 3);
        // Neither bound is sharp: the curve may be four times as long as the straight way and turn
        // by 4.5 radians for each point. Loops and swings would go beyond that.
        EXPECT_LT(zq_len_bs(curve.get(), 0), 4 * chords)
            << seed;  // no loops, though some directions lead astray
        EXPECT_LT(turnOf(*curve), 4.5 * n) << seed;

        for (const Point& p : task.points) {
            double at[3], P[6];
            zq_eval_bs_1(p.parameter, curve.get(), at, P);
            EXPECT_LT(zq_v_dist(at, p.location.data(), 3), 1e-9 * size) << seed;
            // A curve of degree d can be asked for d - 1 orders at most: with degree 3 and
            // continuity 3, two are expected.
            const int order = std::min(p.continuity, task.degree - 1);
            const auto expectContact = [&](double scale,
                                           const std::function<double(const double*)>& distance) {
                EXPECT_GE(contact(*curve, p.parameter, scale, distance), order) << seed;
            };
            if (p.curve) {
                const nurbs::CurveSearch nearest(p.curve);
                expectContact(size, [&](const double* Q) {
                    nurbs::CurvePoint found;
                    return nearest.closest(Q, found) ? found.distance : HUGE_VAL;
                });
            }
            if (!p.surface) continue;
            // The search starts from the point's own parameters, so it finds the foot nearby and
            // not one on another part of the torus. It leaves the foot in uv, which the check
            // along the parameters reads.
            const auto awayFrom = [&](const double* Q, double* uv) {
                uv[0] = p.u, uv[1] = p.v;
                zq_pt_nrm_srf_it3(p.surface, Q, uv);
                return zq_pt_to_srf_error(p.surface, Q, uv);
            };
            double uv[2];
            expectContact(size, [&](const double* Q) { return awayFrom(Q, uv); });
            if (p.curvatureMode == Point::InPlane)
                expectContact(size * zq_v_len(p.planeNormal.data(), 3), [&](const double* Q) {
                    return zq_v_difdot(Q, p.location.data(), p.planeNormal.data(), 3);
                });
            if (p.curvatureMode == Point::AlongParameters)
                expectContact(1, [&](const double* Q) {
                    awayFrom(Q, uv);
                    return (uv[1] - p.v) - 0.3 * (uv[0] - p.u);
                });
        }
    }
}

TEST(BlendCurve, LeavesAnOpenEndOutwards) {
    // Two lines that end side by side are joined by what is nearly half a circle.
    const Spline a = line(-5, 0, 0, 0), b = line(0, 2, -5, 2);
    const double P[] = {-5, 0, -1}, Q[] = {0, 0, -1}, R[] = {-5, 0, 1}, P2[] = {-5, 2, -1}, Q2[] = {0, 2, -1},
                 R2[] = {-5, 2, 1};
    const Surface below(zq_srf_pln(P, Q, R)), above(zq_srf_pln(P2, Q2, R2));
    for (const bool onSurfaces : {false, true})
        for (int order = 1; order <= 3; ++order) {
            MO_Blend_Geom_Curve task;
            task.points = {through(0, 0), through(0, 2)};
            for (int i = 0; i < 2; ++i) {
                Point& p = task.points[i];
                p.constraint = Point::Continuity, p.continuity = order;
                if (onSurfaces) {
                    // The u direction of both planes runs from x = -5 to the open side at x = 0,
                    // and the middle of v is at z = 0. The points thus lie in the same places as
                    // the ends of the two lines.
                    p.surface = (i ? above : below).get();
                    p.u = p.surface->u.end(), p.v = (p.surface->v.start() + p.surface->v.end()) / 2;
                } else {
                    p.curve = (i ? b : a).get(), p.t = i ? 0 : 1;
                }
            }
            const auto curve = MO_blend_crv_geom_calculate(task);
            ASSERT_TRUE(curve);
            // The curve leaves towards +x and comes back towards -x, half a turn. More than pi
            // would mean that it first went inwards or swung about.
            EXPECT_NEAR(turnOf(*curve), std::numbers::pi, 1e-3) << order;
            double middle[3];
            zq_eval_bs_0((curve->start() + curve->end()) / 2, curve.get(), middle);
            // By symmetry the middle lies halfway between the lines. A true half circle would
            // reach x = 1 there; this curve is flatter.
            EXPECT_NEAR(middle[1], 1, 1e-9);
            EXPECT_NEAR(middle[0], 0.7, 0.05);
        }
}

TEST(BlendCurve, RunsCalmlyThroughPlainPoints) {
    for (const int degree : {1, 2, 3, 5, 7}) {
        MO_Blend_Geom_Curve task;
        task.degree = degree;
        // The points mirror each other about x = 2, apart from the repeated one. It has no
        // distance to its twin, yet must neither stop the calculation nor pull the curve to its
        // side.
        task.points = {through(0, 0), through(1, 1), through(1, 1), through(3, 1),
                       through(4, 0)};  // one of them twice
        const auto curve = MO_blend_crv_geom_calculate(task);
        ASSERT_TRUE(curve);
        for (const Point& p : task.points) {
            double P[3];
            zq_eval_bs_0(p.parameter, curve.get(), P);
            EXPECT_LT(zq_v_dist(P, p.location.data(), 3), 1e-12);
        }
        for (int i = 0; i < curve->cvCount(); ++i) {
            // Mirroring maps x to 4 - x and keeps y, so the control points must match in pairs
            // from both ends. An extra one for the repeated point would upset this.
            const double *left = curve->cv(i), *right = curve->cv(curve->cvCount() - 1 - i);
            EXPECT_NEAR(left[0], 4 - right[0], 1e-9);
            EXPECT_NEAR(left[1], right[1], 1e-9);
        }
        // The straight legs turn twice by 45 degrees, about 1.57 in all. The bound leaves some
        // room for a smooth curve but none for a loop.
        EXPECT_LT(turnOf(*curve), 2.3);
    }
}

TEST(BlendCurve, LeavesAPoleLikeAnyOtherPlace) {
    const double centre[] = {1, 2, 3}, radius = 2;
    const Surface ball(zq_srf_sph(centre, radius));
    for (const int degree : {3, 5, 7})
        for (int way = 0; way < 8; ++way) {
            MO_Blend_Geom_Curve task;
            task.degree = degree;
            Point& p = task.points.emplace_back();
            // At the end of v every u gives the same place, and the derivative by u is zero there.
            // The curve still has to leave smoothly, whichever u the point names.
            p.surface = ball.get(), p.u = way, p.v = ball->v.end();
            zq_eval_srf_0(p.u, p.v, ball.get(), p.location.data());
            p.constraint = Point::Continuity, p.continuity = 3;
            // This can move the points in memory, so p must not be used from here on.
            task.points.push_back(through(9 * std::sin(way), 7 * std::cos(way), way - 3));
            const auto curve = MO_blend_crv_geom_calculate(task);
            ASSERT_TRUE(curve);
            EXPECT_GE(
                contact(*curve, 0, radius, [&](const double* Q) { return zq_v_dist(Q, centre, 3) - radius; }),
                std::min(3, degree - 1))
                << degree << ' ' << way;
        }
}

namespace {

/// One span of degree 4 each way, from 0 to 1, through what `place` says: exactly so where that has no higher degree.
template <class Place>
Surface drawn(const Place& place) {
    // Finds control points from 25 samples. With B as the matrix of the Bernstein polynomials at
    // 0, 1/4, 1/2, 3/4 and 1, the samples are B C B^T, so C is the inverse of B times the samples
    // times its transpose.
    Surface s = makeSurface({4, 3, false, Kind::Clamped}, {4, 3, false, Kind::Clamped}, 1, 1);
    Eigen::Matrix<double, 5, 5> powers, samples[3];
    for (int i = 0; i < 5; ++i)
        for (int j = 0; j < 5; ++j) {
            const double u = i / 4.0, choices[] = {1, 4, 6, 4, 1};
            // The factors 1, 4, 6, 4, 1 are the binomials of degree 4. Row i holds the five
            // polynomials at u = i/4, and the same matrix serves for v.
            powers(i, j) = choices[j] * std::pow(u, j) * std::pow(1 - u, 4 - j);
            const std::array<double, 3> P = place(u, j / 4.0);
            for (int c = 0; c < 3; ++c) samples[c](i, j) = P[c];
        }
    const Eigen::Matrix<double, 5, 5> back = powers.inverse();
    for (int c = 0; c < 3; ++c) {
        const Eigen::Matrix<double, 5, 5> cvs = back * samples[c] * back.transpose();
        for (int i = 0; i < 5; ++i)
            for (int j = 0; j < 5; ++j) s->cv(i, j)[c] = cvs(i, j);
    }
    for (zq_surface::Direction* d : {&s->u, &s->v})
        for (double& knot : d->knots) knot = knot > d->start();
    return s;
}

}  // namespace

TEST(BlendCurve, KnowsHowASurfaceBendsWhereItsParametersDoNotTell) {
    // Height has degree 2 in x and y, and the planes below have at most degree 2 in each
    // parameter. Together that is degree 4 at most, so drawn gives the surface exactly and z -
    // height(x,y) is zero all over it.
    const auto height = [](double x, double y) { return 0.1 * x * x + 0.07 * x * y - 0.06 * y * y; };
    using Plane = std::pair<double, double>;
    struct Case {
        const char* what;
        // Says where in x and y a pair of parameters goes. For (u - v, u * v) at the origin the
        // derivatives are (1,0) and (-1,0): they point opposite ways and span no plane, although
        // the surface is smooth there.
        Plane (*plane)(double u, double v);
        double u;
    };
    const Case cases[] = {
        {"a collapsed side", [](double u, double v) { return Plane(v * (1 - u), v * u); }, 0.4},
        {"the corner there", [](double u, double v) { return Plane(v * (1 - u), v * u); }, 0},
        {"two rows collapsed", [](double u, double v) { return Plane(v * v * (1 - u), v * v * u); }, 0.4},
        {"it comes to rest at a side", [](double u, double v) { return Plane(u, v * v); }, 0.4},
        {"in both directions", [](double u, double v) { return Plane(u * u, v * v); }, 0},
        {"a corner of 180 degrees", [](double u, double v) { return Plane(u - v, u * v); }, 0},
        {"a corner of none", [](double u, double v) { return Plane(u, v * v + u * v); }, 0},
    };
    for (const Case& each : cases) {
        // The shape in space is the same height for all cases; just the parameters run differently
        // over it. So the curve must follow it equally well in each.
        const Surface s = drawn([&](double u, double v) {
            const auto [x, y] = each.plane(u, v);
            return std::array{x, y, height(x, y)};
        });
        // The second point goes round in eight directions, so the curve leaves towards different
        // sides of the degenerate place.
        for (int way = 0; way < 8; ++way)
            for (int order = 1; order <= 3; ++order) {
                MO_Blend_Geom_Curve task;
                Point& p = task.points.emplace_back();
                p.surface = s.get(), p.u = each.u, p.constraint = Point::Continuity, p.continuity = order;
                zq_eval_srf_0(p.u, p.v, s.get(), p.location.data());
                // After this p may refer to memory that has been given back; it is not used again.
                task.points.push_back(through(3 * std::sin(way), 2 * std::cos(way), 1));
                const auto curve = MO_blend_crv_geom_calculate(task);
                ASSERT_TRUE(curve) << each.what;
                EXPECT_GE(contact(*curve, 0, 1, [&](const double* P) { return P[2] - height(P[0], P[1]); }),
                          order)
                    << each.what << ' ' << way;
            }
    }
}

// The two inner points ask for opposite directions across a line, over a gap as short as 0.001.
// Derivatives sized for the neighbouring stretches of length 10 would throw the curve far out
// between them.
TEST(BlendCurve, TurnsOnAShortStretchWithoutSwingingOut) {
    for (const int degree : {2, 3, 5, 7})
        for (const double gap : {1.0, 0.1, 1e-3}) {
            MO_Blend_Geom_Curve task;
            task.degree = degree;
            task.points = {through(0, 0), through(10, 0), through(10 + gap, 0), through(20, 0)};
            for (int i = 1; i < 3; ++i) {
                task.points[i].directionMode = Point::Ray;
                task.points[i].direction.set(0, i == 1 ? 1 : -1, 0);
            }
            const auto curve = MO_blend_crv_geom_calculate(task);
            ASSERT_TRUE(curve);
            // The straight way is 20 long, so the detours for both turns may at most double it.
            EXPECT_LT(zq_len_bs(curve.get(), 0), 40) << degree << ' ' << gap;
        }
}

TEST(BlendCurve, IsDrawnToPointsByTheirWeight) {
    // The straight line between the outer points passes the middle one at distance 1, so even the
    // weakest pull has to do better than that. Each greater weight then has to beat the one
    // before.
    double before = 1;
    for (const double weight : {0.1, 10.0, 1e3, 1e6}) {
        MO_Blend_Geom_Curve task;
        task.points = {through(0, 0), through(5, 1), through(10, 0)};
        // A pulled point need not be met, but it still has a parameter, at which the distance is
        // taken.
        task.points[1].constraint = Point::Pull, task.points[1].weight = weight;
        const auto curve = MO_blend_crv_geom_calculate(task);
        ASSERT_TRUE(curve);
        double P[3];
        zq_eval_bs_0(task.points[1].parameter, curve.get(), P);
        const double off = zq_v_dist(P, task.points[1].location.data(), 3);
        EXPECT_LT(off, before);
        before = off;
    }
    EXPECT_LT(before, 1e-3);
}

TEST(BlendCurve, DerivativesGrowAsAsked) {
    const auto derivatives = [](double first, double second, double third) {
        MO_Blend_Geom_Curve task;
        // Degree 7 leaves enough freedom to change three derivatives at the first point and still
        // reach the others.
        task.degree = 7;
        task.points = {through(0, 0), through(5, 1), through(10, 0)};
        Point& p = task.points[0];
        p.directionMode = Point::Ray, p.direction.set(0, 2, 0);
        p.derivativeShifts[0] = first, p.derivativeShifts[1] = second, p.derivativeShifts[2] = third;
        const auto curve = MO_blend_crv_geom_calculate(task);
        std::array<double, 12> P;
        zq_eval1_3(p.parameter, curve.get(), &P[0], &P[3], &P[6], &P[9]);
        EXPECT_NEAR(P[3], 0, 1e-9);
        // The y parts of the first, second and third derivative. The ray points along y, so the x
        // part of the first must vanish.
        return std::array{P[4], P[7], P[10]};
    };
    const auto usual = derivatives(0, 0, 0), fast = derivatives(1, 0, 0);
    // A shift of 1 adds the usual first derivative once more: it becomes 1 + 1 = 2 times as long.
    // For the higher ones it is just asked that they grow by more than 1.
    EXPECT_NEAR(fast[0], 2 * usual[0], 1e-9);
    EXPECT_GT(derivatives(0, 1, 0)[1], usual[1] + 1);
    EXPECT_GT(derivatives(0, 0, 1)[2], usual[2] + 1);
}

// Three tasks without a curve: no points, two points in one place with no length between them, and
// a coordinate that is no number. The result is empty each time.
TEST(BlendCurve, RefusesWhatHasNoCurve) {
    MO_Blend_Geom_Curve task;
    EXPECT_FALSE(MO_blend_crv_geom_calculate(task));
    task.points = {through(1, 1), through(1, 1)};
    EXPECT_FALSE(MO_blend_crv_geom_calculate(task));
    task.points = {through(1, 1), through(1, NAN)};
    EXPECT_FALSE(MO_blend_crv_geom_calculate(task));
}
