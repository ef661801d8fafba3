#include "nurbs/fitting/pull.h"

#include <cmath>
#include <random>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "surface_fixtures.h"

using enum Kind::Ends;
using nurbs::Pull, nurbs::pullOnto, qxLinear::Point, qxLinear::Normal, qxLinear::Vector;

namespace {

/// A part of a shape that is known exactly.
struct Shape {
    const char* name;
    Point (*at)(double u, double v);
    double (*distance)(const Point& p);
};

const Shape kShapes[] = {
    {"plane", [](double u, double v) { return Point(100 * u, 100 * v, 0.0); },
     [](const Point& p) { return std::abs(p.z()); }},
    {"ball",
     [](double u, double v) {
         const double a = 2 * u - 1, b = v - 0.5;
         return Point(50 * std::cos(b) * std::cos(a), 50 * std::cos(b) * std::sin(a), 50 * std::sin(b));
     },
     [](const Point& p) { return std::abs(Vector(p).length() - 50); }},
    {"torus",
     [](double u, double v) {
         const double a = 1.5 * u, b = 3 * v, r = 50 + 20 * std::cos(b);
         return Point(r * std::cos(a), r * std::sin(a), 20 * std::sin(b));
     },
     [](const Point& p) { return std::abs(std::hypot(std::hypot(p.x(), p.y()) - 50, p.z()) - 20); }}};

/// A flat start: its corners are the shape's, and its parameters run about as those do.
Surface flat(const Shape& shape, int spans) {
    Surface s(zq_bld_srf(3, 3, 3, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (zq_surface::Direction* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i)
            d->knots[i] = std::clamp(i - d->degree + 1, 0, spans) / static_cast<double>(spans);
    const Point corners[] = {shape.at(0, 0), shape.at(1, 0), shape.at(0, 1), shape.at(1, 1)};
    const auto greville = [](const zq_surface::Direction& d, int i) {
        return (d.knots[i] + d.knots[i + 1] + d.knots[i + 2]) / 3;
    };
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            const double u = greville(s->u, i), v = greville(s->v, j);
            for (int c = 0; c < 3; ++c)
                s->cv(i, j)[c] = (1 - v) * ((1 - u) * corners[0][c] + u * corners[1][c]) +
                                 v * ((1 - u) * corners[2][c] + u * corners[3][c]);
        }
    return s;
}

/// How far a surface lies from the shape, on the average.
double off(const zq_surface& s, const Shape& shape) {
    double squares = 0;
    for (int i = 0; i <= 50; ++i)
        for (int j = 0; j <= 50; ++j) {
            double P[3];
            zq_eval_srf_0(i / 50.0, j / 50.0, &s, P);
            const double d = shape.distance(Point(P));
            squares += d * d;
        }
    return std::sqrt(squares / (51 * 51));
}

/// Lays a surface onto noisy points, which look for their nearest places after each round.
double offAfterPulls(const Shape& shape, int count, double noise) {
    std::mt19937 engine(5);
    std::uniform_real_distribution<double> unit(0, 1);
    std::normal_distribution<double> wrong(0, noise);
    std::vector<Pull> pulls(count);
    for (Pull& pull : pulls) {
        pull.u = unit(engine), pull.v = unit(engine);
        pull.to = shape.at(pull.u, pull.v) + Vector(wrong(engine), wrong(engine), wrong(engine));
        pull.aside = 1;
    }
    const Surface s = flat(shape, 5);
    for (int round = 0; round < 3; ++round) {
        EXPECT_TRUE(pullOnto(*s, pulls, {}, 1e-7));
        for (Pull& pull : pulls) {
            double uv[] = {pull.u, pull.v}, N[3];
            zq_pt_nrm_srf_it3(s.get(), pull.to.data(), uv);
            zq_eval_srf_n(uv[0], uv[1], s.get(), N);
            pull.u = uv[0], pull.v = uv[1], pull.normal.set(N), pull.aside = 0.01;
        }
    }
    return off(*s, shape);
}

}  // namespace

TEST(PullOnto, NoisyPointsTellTheShapeBehindThem) {
    constexpr double kNoise = 0.05;
    for (const Shape& shape : kShapes) {
        const double few = offAfterPulls(shape, 1000, kNoise), many = offAfterPulls(shape, 30'000, kNoise);
        EXPECT_LT(few, 0.5 * kNoise) << shape.name;
        EXPECT_LT(many, 0.12 * kNoise) << shape.name;
    }
}

TEST(PullOnto, WhatIsHeldStaysAndWhatIsFreeGoesAlong) {
    // Pulled up in one half, with two rows held at the other end: also with weights, in periodic surfaces, and 10 km away.
    for (const Kind& u : {Kind{3, 3, false, Clamped}, Kind{3, 3, true, Clamped}, Kind{2, 3, true, Periodic}})
        for (const double far : {0.0, 1e6}) {
            const Surface s = makeSurface(u, {4, 3, u.rational, Clamped});
            for (size_t i = 0; i < s->cvs.size(); i += s->stride())
                s->cvs[i] += far * (s->rational ? s->cvs[i + 3] : 1);
            std::vector<char> held(s->cvs.size() / s->stride());
            std::fill_n(held.begin(), 2 * s->u.cvCount(), 1);
            const std::vector<double> before = s->cvs;
            std::vector<Pull> pulls;
            const auto at = [](const zq_surface::Direction& d, double share) {
                return d.start() + share * (d.end() - d.start());
            };
            for (int i = 0; i < 40; ++i)
                for (int j = 0; j < 40; ++j) {
                    double P[3];
                    Pull pull{at(s->u, i / 40.0), at(s->v, 0.6 + j / 100.0), {}, {}, 1, 1};
                    zq_eval_srf_0(pull.u, pull.v, s.get(), P);
                    pull.to = Point(P) + Vector(0, 0, 2);
                    pulls.push_back(pull);
                }
            ASSERT_TRUE(pullOnto(*s, pulls, held));
            EXPECT_TRUE(std::equal(before.begin(), before.begin() + 2 * s->u.cvCount() * s->stride(),
                                   s->cvs.begin()));
            double worst = 0;
            for (const Pull& pull : pulls) {
                double P[3];
                zq_eval_srf_0(pull.u, pull.v, s.get(), P);
                worst = std::max(worst, qxLinear::distance(Point(P), pull.to));
            }
            EXPECT_LT(worst, 1e-5) << far;
            if (u.ends == Periodic) {
                EXPECT_EQ(zq_v_dist(s->cv(0, 5), s->cv(s->u.spans, 5), 4), 0);
            }
        }
}

TEST(PullOnto, OnlyTheWayAlongTheNormalCounts) {
    // Places that lie aside by 10 and above by 1: the surface rises, and hardly slides.
    const Surface s = flat(kShapes[0], 3);
    std::vector<Pull> pulls;
    for (int i = 0; i <= 30; ++i)
        for (int j = 0; j <= 30; ++j)
            pulls.push_back({i / 30.0, j / 30.0,
                             Point(100 * i / 30.0 + (i % 2 ? 10 : -10), 100 * j / 30.0, 1), Normal(0, 0, 1)});
    ASSERT_TRUE(pullOnto(*s, pulls));
    double P[3];
    zq_eval_srf_0(0.3, 0.7, s.get(), P);
    EXPECT_NEAR(P[2], 1, 1e-9);
    EXPECT_NEAR(P[0], 30, 1);
}

TEST(PullOnto, SaysWhenThereIsNothingToDo) {
    const Surface s = flat(kShapes[0], 2);
    const std::vector<double> before = s->cvs;
    const Pull one{0.5, 0.5, Point(50, 50, 1), Normal(0, 0, 1)};
    Pull wild = one, weightless = one;
    wild.to[1] = INFINITY, weightless.weight = 0;
    const std::vector<char> tooFew(3);
    EXPECT_FALSE(pullOnto(*s, {}));
    EXPECT_FALSE(pullOnto(*s, std::span(&wild, 1)));
    EXPECT_FALSE(pullOnto(*s, std::span(&weightless, 1)));
    EXPECT_FALSE(pullOnto(*s, std::span(&one, 1), tooFew));
    EXPECT_EQ(s->cvs, before);
    // A single point is enough to move the whole.
    EXPECT_TRUE(pullOnto(*s, std::span(&one, 1)));
    double P[3];
    zq_eval_srf_0(0.5, 0.5, s.get(), P);
    EXPECT_NEAR(P[2], 1, 1e-6);
}
