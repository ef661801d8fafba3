// Points on B-splines beside Open CASCADE's. The surfaces are many more than the caches hold and visited in random
// order, as picking and trimming do.
#include <benchmark/benchmark.h>

#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_Array2OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <random>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"

namespace {

// Times evaluations at random parameters, on bicubic surfaces and on single curves, for this
// library and its rival. The visits are drawn before the clock starts and the timed loops go round
// them in a circle, so no random numbers are made while timing. Seeds are fixed: both sides make
// the same visits, and the rival's surfaces are converted from the same ones that makeSurface
// gives ours.
constexpr int kVisits = 1 << 16;
constexpr int kPoints = 20;
// A cubic with simple inner knots has three spans fewer than control points: 20 - 3 = 17.
// Parameters therefore run from 0 to 17.
constexpr int kSpans = kPoints - 3;

struct Visit {
    int surface;
    double u, v;
};

std::vector<Visit> visits(int surfaces) {
    std::mt19937 engine(3);
    // Both bounds are included, so there must be at least one surface. With one, each visit goes
    // to index 0.
    std::uniform_int_distribution<int> which(0, surfaces - 1);
    std::uniform_real_distribution<double> where(0, kSpans);
    std::vector<Visit> result(kVisits);
    for (Visit& visit : result) visit = {which(engine), where(engine), where(engine)};
    return result;
}

/// Bicubic and rational, with points on a wavy sheet.
zq_surface* makeSurface(std::mt19937& engine) {
    std::uniform_real_distribution<double> unit(0, 1);
    zq_surface* s = zq_bld_srf(3, 3, 3, kSpans, kSpans, 1, 0, 0);
    // Clamping i - 2 repeats the end knots three times: i = 0, 1, 2 give 0, i = 3 gives 1, and
    // from i = 19 on it stays at 17.
    for (auto* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, kSpans);
    for (int j = 0; j < kPoints; ++j)
        for (int i = 0; i < kPoints; ++i) {
            const double w = 0.5 + unit(engine);
            // Stored already multiplied by the weight. With w = 1.25 and i = 4, x is kept as 5,
            // and dividing by the weight gives 4 back. Weights lie between 0.5 and 1.5, so that
            // division is never by zero.
            const double point[4] = {w * i, w * j, w * unit(engine), w};
            std::copy_n(point, 4, s->cv(i, j));
        }
    return s;
}

Handle(Geom_BSplineSurface) makeRival(const zq_surface& s) {
    TColgp_Array2OfPnt poles(1, kPoints, 1, kPoints);
    TColStd_Array2OfReal weights(1, kPoints, 1, kPoints);
    for (int j = 0; j < kPoints; ++j)
        for (int i = 0; i < kPoints; ++i) {
            const double* p = s.cv(i, j);
            // Open CASCADE takes poles and weights apart, so the weight is divided out here. Its
            // arrays start at 1, hence the shifted indices.
            poles(i + 1, j + 1) = gp_Pnt(p[0] / p[3], p[1] / p[3], p[2] / p[3]);
            weights(i + 1, j + 1) = p[3];
        }
    TColStd_Array1OfReal knots(1, kSpans + 1);
    TColStd_Array1OfInteger multiplicities(1, kSpans + 1);
    // Here end knots count degree + 1 = 4 times, one more than in our own knot list. The sum has
    // to be poles + degree + 1: 4 + 16 + 4 = 24 = 20 + 3 + 1.
    for (int i = 0; i <= kSpans; ++i) knots(i + 1) = i, multiplicities(i + 1) = i == 0 || i == kSpans ? 4 : 1;
    return new Geom_BSplineSurface(poles, weights, knots, knots, multiplicities, multiplicities, 3, 3);
}

void surfaceFirstDerivatives(benchmark::State& state) {
    std::mt19937 engine(1);
    std::vector<zq_surface*> surfaces(state.range(0));
    for (auto& s : surfaces) s = makeSurface(engine);
    const auto where = visits(static_cast<int>(surfaces.size()));
    size_t i = 0;
    double p[3], pu[3], pv[3];
    for (auto _ : state) {
        // The loop may run more often than there are visits, so the index wraps. As kVisits is a
        // power of two, the remainder costs next to nothing.
        const Visit& visit = where[i++ % kVisits];
        zq_eval2_1(visit.u, visit.v, surfaces[visit.surface], p, pu, pv);
        benchmark::DoNotOptimize(p);
        benchmark::DoNotOptimize(pu);
        benchmark::DoNotOptimize(pv);
    }
    // The vector holds plain pointers, so the surfaces have to be deleted by hand.
    for (auto& s : surfaces) zq_delete(&s);
}
BENCHMARK(surfaceFirstDerivatives)->Name("surface point and derivatives")->Arg(1)->Arg(50)->Arg(2000);

void surfaceFirstDerivativesRival(benchmark::State& state) {
    // The same seed as for ours, and surfaces made in the same order, so equal indices mean equal
    // shapes.
    std::mt19937 engine(1);
    std::vector<Handle(Geom_BSplineSurface)> surfaces(state.range(0));
    for (auto& s : surfaces) {
        zq_surface* own = makeSurface(engine);
        s = makeRival(*own);
        // The rival has copied the numbers into arrays of its own, so the source can go at once.
        zq_delete(&own);
    }
    const auto where = visits(static_cast<int>(surfaces.size()));
    size_t i = 0;
    gp_Pnt p;
    gp_Vec pu, pv;
    for (auto _ : state) {
        const Visit& visit = where[i++ % kVisits];
        surfaces[visit.surface]->D1(visit.u, visit.v, p, pu, pv);
        benchmark::DoNotOptimize(p);
        benchmark::DoNotOptimize(pu);
        benchmark::DoNotOptimize(pv);
    }
}
BENCHMARK(surfaceFirstDerivativesRival)
    ->Name("surface point and derivatives | Open CASCADE")
    ->Arg(1)
    ->Arg(50)
    ->Arg(2000);

/// Second derivatives on one rational curve of a degree.
void curveSecondDerivatives(benchmark::State& state) {
    std::mt19937 engine(1);
    std::uniform_real_distribution<double> unit(0.5, 1.5);
    zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, state.range(0), kSpans, 1, 0, 1);
    // Fills the weights too, which stay between 0.5 and 1.5 and so cannot make the denominator
    // vanish.
    for (double& x : s->cvs) x = unit(engine);
    const auto where = visits(1);
    size_t i = 0;
    double p[3], p1[3], p2[3];
    for (auto _ : state) {
        zq_eval_bs_2(where[i++ % kVisits].u, s, p, p1, p2);
        benchmark::DoNotOptimize(p);
        benchmark::DoNotOptimize(p1);
        benchmark::DoNotOptimize(p2);
    }
    zq_delete(&s);
}
BENCHMARK(curveSecondDerivatives)->Name("curve to second derivatives")->Arg(3)->Arg(5);

void curveSecondDerivativesRival(benchmark::State& state) {
    const int degree = state.range(0);
    std::mt19937 engine(1);
    std::uniform_real_distribution<double> unit(0.5, 1.5);
    TColgp_Array1OfPnt poles(1, kSpans + degree);
    TColStd_Array1OfReal weights(1, kSpans + degree), knots(1, kSpans + 1);
    // Not the same curve as ours, whose numbers are stored with the weight multiplied in. Degree,
    // spans and the range of the random numbers are what they share.
    for (int i = 1; i <= kSpans + degree; ++i) {
        poles(i) = gp_Pnt(unit(engine), unit(engine), unit(engine));
        weights(i) = unit(engine);
    }
    TColStd_Array1OfInteger multiplicities(1, kSpans + 1);
    for (int i = 0; i <= kSpans; ++i) {
        knots(i + 1) = i;
        // For degree 5 the sum is 6 + 16 + 6 = 28, which matches 22 poles + 5 + 1.
        multiplicities(i + 1) = i == 0 || i == kSpans ? degree + 1 : 1;
    }
    const Geom_BSplineCurve curve(poles, weights, knots, multiplicities, degree);
    const auto where = visits(1);
    size_t i = 0;
    gp_Pnt p;
    gp_Vec p1, p2;
    for (auto _ : state) {
        curve.D2(where[i++ % kVisits].u, p, p1, p2);
        benchmark::DoNotOptimize(p);
        benchmark::DoNotOptimize(p1);
        benchmark::DoNotOptimize(p2);
    }
}
BENCHMARK(curveSecondDerivativesRival)->Name("curve to second derivatives | Open CASCADE")->Arg(3)->Arg(5);

}  // namespace
