#include "nurbs/curves/queries.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "surface_fixtures.h"

using enum Kind::Ends;

namespace {

struct Off {
    double distance = 0, turn = 0;
};
Off off(const zq_surface& a, const zq_surface& b) {
    Off most;
    for (int i = 0; i <= 97; ++i)
        for (int j = 0; j <= 97; ++j) {
            const double u = a.u.start() + (a.u.end() - a.u.start()) * i / 97,
                         v = a.v.start() + (a.v.end() - a.v.start()) * j / 97;
            double P[3], Q[3], M[3], N[3];
            zq_eval_srf_0(u, v, &a, P), zq_eval_srf_0(u, v, &b, Q);
            most.distance = std::max(most.distance, zq_v_dist(P, Q, 3));
            if (zq_eval_srf_n(u, v, &a, M) == 0 && zq_eval_srf_n(u, v, &b, N) == 0)
                most.turn = std::max(most.turn, zq_v_dist(M, N, 3));
        }
    return most;
}

/// A surface without folds: hills over a plane, or around a cylinder where u is periodic.
Surface hills(const Kind& u, const Kind& v) {
    Surface s = makeSurface(u, v);
    const bool round = s->u.form == ZQ_FORM_PERIODIC;
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            double* cv = s->cv(i, j);
            const double weight = s->weightOf(cv), height = 0.2 * cv[2] / weight,
                         angle = 2 * M_PI * i / s->u.spans;
            const double place[] = {round ? (20 + height) * std::cos(angle) : 5.0 * i,
                                    round ? (20 + height) * std::sin(angle) : 5.0 * j,
                                    round ? 5.0 * j : height};
            zq_V_aA(weight, place, cv, 3);
        }
    return s;
}

}  // namespace

TEST(SurfaceFit, BicubicsKeepDistanceAndNormals) {
    const double O[] = {0, 0, 0}, Z[] = {0, 0, 1};
    struct Case {
        const char* name;
        Surface surface;
        int patches;
    };
    Case cases[] = {{"sphere", Surface(zq_srf_sph(O, 10)), 190},
                    {"torus", Surface(zq_srf_tor(O, Z, 10, 3)), 320},
                    {"creased", hills({1, 3, false, Clamped}, {5, 3, false, Clamped}), 220},
                    {"periodic", hills({3, 3, true, Periodic}, {4, 3, true, Clamped}), 1000}};
    for (const Case& c : cases) {
        const double tolerance = 1e-2, angle = 0.02;
        const Surface fit(zq_srf_fit_pts_norm_lsq(c.surface.get(), tolerance, std::cos(angle)));
        ASSERT_TRUE(fit) << c.name;
        EXPECT_EQ(fit->rational, 0);
        EXPECT_EQ(fit->u.degree, 3);
        const Off most = off(*c.surface, *fit);
        EXPECT_LE(most.distance, tolerance) << c.name;
        if (c.surface->u.degree > 1) {
            EXPECT_LE(most.turn, 1.1 * angle) << c.name;
        }
        EXPECT_LE(fit->u.spans * fit->v.spans, c.patches) << c.name;
    }
    EXPECT_EQ(zq_srf_fit_pts_norm_lsq(nullptr, 1e-3), nullptr);
    EXPECT_EQ(zq_srf_fit_pts_norm_lsq(cases[0].surface.get(), 0), nullptr);
}

TEST(SurfaceFit, PolesStayPoints) {
    const double O[] = {0, 0, 0};
    const Surface sphere(zq_srf_sph(O, 10)), fit(zq_srf_fit_pts_norm_lsq(sphere.get(), 1e-2));
    for (const int j : {0, fit->v.cvCount() - 1})
        for (int i = 0; i < fit->u.cvCount(); ++i)
            EXPECT_LT(zq_v_dist(fit->cv(i, j), fit->cv(0, j), 3), 1e-9);
    EXPECT_EQ(fit->v.pole, 3);
}

TEST(SurfaceFit, RebuiltSurfacesReproduceTheirKind) {
    // Even knots and a sufficient degree: the nearest surface is the surface itself.
    const Surface s = makeSurface({3, 3, false, Clamped}, {2, 3, false, Periodic}, 4, 5);
    zq_set_srf_sim_knu(s.get()), zq_set_srf_sim_knv(s.get());
    double deviation = 1;
    const Surface same(nurbs::rebuilt(*s, {4, 8}, {}, &deviation));
    EXPECT_EQ(same->u.spans, 8);
    EXPECT_EQ(same->v.degree, 2);
    // A quartic with simple knots can't follow a cubic's jumps exactly, but a cubic can.
    const Surface exact(nurbs::rebuilt(*s, {3, 8}, {2, 10}, &deviation));
    EXPECT_LT(deviation, 1e-9);
    EXPECT_LT(off(*s, *exact).distance, 1e-9);
    const Surface coarse(nurbs::rebuilt(*s, {3, 1}, {}, &deviation));
    EXPECT_NEAR(deviation, off(*s, *coarse).distance, 0.1 * deviation);
    for (const int i : {0, 1}) {
        const double u = i ? s->u.end() : s->u.start();
        double P[3], Q[3];
        zq_eval_srf_0(u, 0, s.get(), P), zq_eval_srf_0(u, 0, coarse.get(), Q);
        EXPECT_LT(zq_v_dist(P, Q, 3), 1e-9);
    }
}

TEST(SurfaceFit, TellsNarrowBumpsBesideWideOnes) {
    for (const unsigned seed : {2184U, 2503U}) {
        std::mt19937 random(seed);
        const Surface s(zq_bld_srf(3, 5, 4, 4, 4, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        for (auto* d : {&s->u, &s->v})
            for (int i = d->degree; i < d->knotCount(); ++i)
                d->knots[i] = d->knots[i - 1] + (i < d->degree + d->spans ? std::exp2(random() % 10) : 0);
        for (int i = 0; i < s->u.cvCount(); ++i)
            for (int j = 0; j < s->v.cvCount(); ++j) {
                const double place[] = {1. * i, 1. * j, 1. * (random() % 9)};
                std::copy_n(place, 3, s->cv(i, j));
            }
        double told = 0;
        const Surface fit(nurbs::rebuilt(*s, {4, 2}, {4, 2}, &told));
        EXPECT_NEAR(told, off(*s, *fit).distance, 0.06 * told) << seed;
    }
}

TEST(SurfaceFit, LongRationalStripsTakeAsManySpansAsTheyNeed) {
    constexpr int kSpans = 400;
    const Surface strip(zq_bld_srf(3, 3, 1, kSpans, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (int i = 0; i < strip->u.knotCount(); ++i) strip->u.knots[i] = std::clamp(i - 2, 0, kSpans);
    strip->v.knots = {0, 1};
    for (int i = 0; i < strip->u.cvCount(); ++i)
        for (const int j : {0, 1}) {
            const double w = 0.8 + 0.2 * std::sin(1.3 * i),
                         weighted[] = {5. * i * w, 10. * j * w, std::sin(0.7 * i) * w, w};
            std::copy_n(weighted, 4, strip->cv(i, j));
        }
    const Surface fit(zq_srf_fit_pts_norm_lsq(strip.get(), 0.01));
    ASSERT_TRUE(fit);
    EXPECT_EQ(fit->rational, 0);
    EXPECT_LT(fit->u.spans, 3 * kSpans);
}

TEST(SurfaceFit, HermiteBicubicsMeetPointsAndDerivatives) {
    for (const bool rational : {false, true}) {
        const Surface s = makeSurface({4, 3, rational, Clamped}, {3, 3, rational, Loose}),
                      fit(zq_srf_hrm_knot(s.get()));
        ASSERT_TRUE(fit);
        for (const double u : s->u.knots)
            for (const double v : s->v.knots) {
                if (u <= s->u.start() || v <= s->v.start() || u >= s->u.end() || v >= s->v.end()) continue;
                double a[9], b[9];
                zq_eval_srf_1(u, v, s.get(), a, a + 3, a + 6);
                zq_eval_srf_1(u, v, fit.get(), b, b + 3, b + 6);
                EXPECT_LT(zq_v_dist(a, b, 9), 1e-10);
            }
    }
    // Bicubics with continuous derivatives come out as they are.
    const Surface cubic = makeSurface({3, 3, false, Clamped}, {3, 3, false, Clamped}),
                  same(zq_srf_hrm_knot(cubic.get()));
    EXPECT_LT(off(*cubic, *same).distance, 1e-12);
    // Creases too, with no more knots than they need.
    const Surface creased = makeSurface({1, 3, false, Clamped}, {3, 3, false, Clamped}),
                  sharp(zq_srf_hrm_knot(creased.get()));
    EXPECT_LT(off(*creased, *sharp).distance, 1e-12);
    EXPECT_EQ(sharp->v.cvCount(), same->v.cvCount());
}

TEST(SurfaceFit, AllPointsOfAMeasuredNetCount) {
    // The more points, the less of their noise is left. Rings stay closed, and edges that are points stay so.
    struct Case {
        const char* name;
        double (*at)(double u, double v, int axis);
        int forms, poles, spans;
    };
    const Case cases[] = {
        {"dome",
         [](double u, double v, int axis) {
             return axis == 0 ? 100 * u : axis == 1 ? 60 * v : 8 * std::sin(2 * u) * std::cos(v);
         },
         ZQ_FORM_OPEN, 0, 6},
        {"cone",
         [](double u, double v, int axis) {
             const double r = 30 * v, a = 2 * M_PI * u;
             return axis == 0 ? r * std::cos(a) : axis == 1 ? r * std::sin(a) : 20 * v;
         },
         ZQ_FORM_CLOSED, 1, 16}};
    for (const Case& c : cases) {
        double left[2];
        for (const int many : {0, 1}) {
            const int count = many ? 320 : 20;
            std::mt19937 engine(3);
            std::uniform_real_distribution<double> noise(-0.05, 0.05);
            const Surface net(zq_bld_srf(3, 1, 1, count, count, 0, c.forms, ZQ_FORM_OPEN));
            for (int i = 0; i <= count; ++i)
                net->u.knots[i] = net->v.knots[i] = i / static_cast<double>(count);
            for (int j = 0; j <= count; ++j)
                for (int i = 0; i <= count; ++i)
                    for (int axis = 0; axis < 3; ++axis)
                        net->cv(i, j)[axis] =
                            c.at(i / static_cast<double>(count), j / static_cast<double>(count), axis) +
                            (j == 0 && c.poles ? 0 : noise(engine));
            if (c.forms == ZQ_FORM_CLOSED)
                for (int j = 0; j <= count; ++j) std::copy_n(net->cv(0, j), 3, net->cv(count, j));
            zq_set_poleuv(net.get());
            const Surface fit(nurbs::rebuilt(*net, {3, c.spans}, {3, 3}));
            ASSERT_TRUE(fit);
            left[many] = 0;
            for (int i = 0; i <= 40; ++i)
                for (int j = 0; j <= 40; ++j) {
                    double P[3], squares = 0;
                    zq_eval_srf_0(i / 40.0, j / 40.0, fit.get(), P);
                    for (int axis = 0; axis < 3; ++axis)
                        squares += std::pow(P[axis] - c.at(i / 40.0, j / 40.0, axis), 2);
                    left[many] = std::max(left[many], std::sqrt(squares));
                }
            for (int j = 0; j < fit->v.cvCount() && c.forms == ZQ_FORM_CLOSED; ++j)
                EXPECT_LT(zq_v_dist(fit->cv(0, j), fit->cv(fit->u.cvCount() - 1, j), 3), 1e-12);
            EXPECT_EQ(fit->v.pole, c.poles);
        }
        EXPECT_LT(left[1], 0.25 * left[0]) << c.name;
        EXPECT_LT(left[1], 0.02) << c.name;
    }
}
