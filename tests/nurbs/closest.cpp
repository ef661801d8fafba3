#include "nurbs/closest.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "nurbs/build.h"
#include "nurbs/evaluate.h"
#include "nurbs/vectors.h"
#include "meeting_fixtures.h"

namespace {

/// The smallest distance a dense grid finds, each promising place improved by small steps.
double bruteForce(const zq_surface& s, const double* point, int samples) {
    const double u0 = s.u.start(), u1 = s.u.end(), v0 = s.v.start(), v1 = s.v.end();
    const auto distance = [&](double u, double v) {
        double p[3];
        return zq_eval2_0(std::clamp(u, u0, u1), std::clamp(v, v0, v1), &s, p) == 0 ? zq_v_dist(p, point, 3)
                                                                                    : HUGE_VAL;
    };
    double least = HUGE_VAL, u = 0, v = 0;
    for (int i = 0; i <= samples; ++i)
        for (int j = 0; j <= samples; ++j) {
            const double a = u0 + (u1 - u0) * i / samples, b = v0 + (v1 - v0) * j / samples;
            if (const double d = distance(a, b); d < least) least = d, u = a, v = b;
        }
    for (double step = 1.0 / samples; step > 1e-13;) {
        bool better = false;
        for (int i = -1; i <= 1; ++i)
            for (int j = -1; j <= 1; ++j) {
                const double a = u + i * step * (u1 - u0), b = v + j * step * (v1 - v0);
                if (const double d = distance(a, b); d < least) least = d, u = a, v = b, better = true;
            }
        if (!better) step /= 2;
    }
    return least;
}

double distanceAt(const zq_surface& s, const double* uv, const double* point) {
    double p[3];
    EXPECT_EQ(zq_eval2_0(uv[0], uv[1], &s, p), 0);
    return zq_v_dist(p, point, 3);
}

TEST(ClosestOnSurface, IsNeverALocalOne) {
    std::mt19937 engine(11);
    std::uniform_real_distribution<double> place(-9, 9);
    for (const WildKind& kind : wildKinds()) {
        const Surface s = makeWild(kind);
        const nurbs::SurfaceSearch search(s.get());
        for (int i = 0; i < 12; ++i) {
            double point[3] = {place(engine), place(engine), place(engine)}, uv[2] = {-1, -1};
            if (i % 3 == 0) zq_eval2_0(0.3 * i, 0.7 * i, s.get(), point);  // on the surface itself
            ASSERT_EQ(zq_cls_pt_srf(s.get(), point, uv), 1) << kind;
            const double found = distanceAt(*s, uv, point);
            EXPECT_LE(found, bruteForce(*s, point, 60) + 1e-9) << kind << " point " << i;
            nurbs::SurfacePoint again;
            ASSERT_TRUE(search.closest(point, again));
            EXPECT_NEAR(again.distance, found, 1e-11);
        }
    }
}

TEST(ClosestOnSurface, WhereEveryPlaceIsEquallyNear) {
    const Surface sphere = makeSphere(2);
    const double centre[3] = {0, 0, 0}, pole[3] = {0, 0, 5}, nearCentre[3] = {0, 1e-9, 0},
                 onAxis[3] = {0, 0, 0.5};
    for (const double* point : {centre, pole, nearCentre, onAxis}) {
        double uv[2];
        ASSERT_EQ(zq_cls_pt_srf(sphere.get(), point, uv), 1);
        EXPECT_NEAR(distanceAt(*sphere, uv, point), std::abs(2 - zq_v_len(point, 3)), 1e-10);
    }
}

TEST(ClosestOnCurve, IsNeverALocalOne) {
    std::mt19937 engine(11);
    std::uniform_real_distribution<double> place(-9, 9);
    for (const Kind& kind : allKinds()) {
        const Spline s = makeSpline(kind);
        for (int i = 0; i < 8; ++i) {
            double point[5], p[5], t = 0;
            for (double& x : point) x = place(engine);
            if (i == 0) zq_eval_bs_0(1.234, s.get(), point);
            ASSERT_EQ(zq_cls_pt_bs(s.get(), point, &t), 1) << kind;
            ASSERT_EQ(zq_eval_bs_0(t, s.get(), p), 0);
            const double found = zq_v_dist(p, point, kind.dim);
            double least = HUGE_VAL;
            for (int k = 0; k <= 5000; ++k) {
                zq_eval_bs_0(s->start() + (s->end() - s->start()) * k / 5000, s.get(), p);
                least = std::min(least, zq_v_dist(p, point, kind.dim));
            }
            EXPECT_LE(found, least + 1e-10) << kind;
        }
    }
}

TEST(ClosestOnCurve, CentreOfACircle) {
    const Spline circle = makeCircle(3);
    const double centre[3] = {0, 0, 1};
    double t, p[3];
    ASSERT_EQ(zq_cls_pt_bs(circle.get(), centre, &t), 1);
    ASSERT_EQ(zq_eval_bs_0(t, circle.get(), p), 0);
    EXPECT_NEAR(zq_v_dist(p, centre, 3), std::sqrt(10), 1e-12);
}

}  // namespace
