// Closest points on a bicubic surface beside Open CASCADE's, at several sizes. The points lie on both sides of it, as far
// off as picked ones do. `Once` pays for all preparation in every query; `Many` prepares the surface once.
#include <benchmark/benchmark.h>

#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"

namespace {

/// A sheet of so many spans each way, with hills and hollows.
zq_surface* makeSurface(int spans) {
    zq_surface* s = zq_bld_srf(3, 3, 3, spans, spans, 0, 0, 0);
    // For five spans the knots are 0, 0, 0, 1, 2, 3, 4, 5, 5, 5: the end values three times, the
    // inner ones once.
    for (auto* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, spans);
    for (int j = 0; j < spans + 3; ++j)
        for (int i = 0; i < spans + 3; ++i) {
            const double point[3] = {double(i), double(j), 2 * std::sin(0.7 * i) * std::cos(0.5 * j)};
            std::copy_n(point, 3, s->cv(i, j));
        }
    return s;
}

// The same surface in Open CASCADE's terms. Its arrays are given bounds from 1 here, hence the i +
// 1 and j + 1.
Handle(Geom_BSplineSurface) makeRival(const zq_surface& s, int spans) {
    TColgp_Array2OfPnt poles(1, spans + 3, 1, spans + 3);
    for (int j = 0; j < spans + 3; ++j)
        for (int i = 0; i < spans + 3; ++i)
            poles(i + 1, j + 1) = gp_Pnt(s.cv(i, j)[0], s.cv(i, j)[1], s.cv(i, j)[2]);
    TColStd_Array1OfReal knots(1, spans + 1);
    TColStd_Array1OfInteger multiplicities(1, spans + 1);
    for (int i = 0; i <= spans; ++i) {
        knots(i + 1) = i;
        // Open CASCADE counts the end knots of a cubic four times, one more than the knots above.
        // For five spans the multiplicities add up to 4 + 4 + 4 = 12, which is the 8 poles plus
        // degree plus 1, as it demands.
        multiplicities(i + 1) = i == 0 || i == spans ? 4 : 1;
    }
    return new Geom_BSplineSurface(poles, knots, knots, multiplicities, multiplicities, 3, 3);
}

// The fixed seed gives each contender the same points for a given size. They spread over the whole
// control net, which runs from 0 to spans + 2, and reach 4 up and down where the hills reach at
// most 2.
std::vector<gp_Pnt> points(int spans) {
    std::mt19937 engine(7);
    std::uniform_real_distribution<double> along(0, spans + 2), off(-4, 4);
    std::vector<gp_Pnt> result(1024);
    for (gp_Pnt& p : result) p = gp_Pnt(along(engine), along(engine), off(engine));
    return result;
}

// Passes each point in both forms, so that neither side has to convert inside its query, and goes
// round the 1,024 points as long as the benchmark runs. What the query returns only keeps the work
// from being optimised away.
template <class Query>
void run(benchmark::State& state, Query query) {
    const auto targets = points(static_cast<int>(state.range(0)));
    size_t i = 0;
    for (auto _ : state) {
        const gp_Pnt& p = targets[i++ % targets.size()];
        const double point[3] = {p.X(), p.Y(), p.Z()};
        benchmark::DoNotOptimize(query(p, point));
    }
}

void Once(benchmark::State& state) {
    zq_surface* s = makeSurface(static_cast<int>(state.range(0)));
    run(state, [&](const gp_Pnt&, const double* point) {
        double uv[2];
        // Gets nothing but the surface and the point, so no search object is carried from one
        // query to the next.
        zq_cls_pt_srf(s, point, uv);
        return uv[0];
    });
    zq_delete(&s);
}

void Many(benchmark::State& state) {
    zq_surface* s = makeSurface(static_cast<int>(state.range(0)));
    // Built before the clock starts; the queries below share it.
    const nurbs::SurfaceSearch search(s);
    run(state, [&](const gp_Pnt&, const double* point) {
        nurbs::SurfacePoint found;
        search.closest(point, found);
        return found.u;
    });
    zq_delete(&s);
}

void OpenCascadeOnce(benchmark::State& state) {
    const int spans = static_cast<int>(state.range(0));
    zq_surface* s = makeSurface(spans);
    const auto rival = makeRival(*s, spans);
    run(state, [&](const gp_Pnt& p, const double*) {
        // Made anew for each point, surface included, to match Once.
        GeomAPI_ProjectPointOnSurf projection(p, rival);
        // LowerDistance throws if no projection was found, so the number is asked for first.
        return projection.NbPoints() ? projection.LowerDistance() : 0;
    });
    zq_delete(&s);
}

void OpenCascadeMany(benchmark::State& state) {
    const int spans = static_cast<int>(state.range(0));
    zq_surface* s = makeSurface(spans);
    const auto rival = makeRival(*s, spans);
    GeomAPI_ProjectPointOnSurf projection;
    // The surface and its full parameter range, 0 to spans each way, are loaded once; Perform then
    // takes only the point.
    projection.Init(rival, 0, spans, 0, spans);
    run(state, [&](const gp_Pnt& p, const double*) {
        projection.Perform(p);
        return projection.NbPoints() ? projection.LowerDistance() : 0;
    });
    zq_delete(&s);
}

// The argument is the spans in one direction, so the surfaces have 25, 400 and 6,400 patches.
BENCHMARK(Once)->Name("closest point, one alone")->Arg(5)->Arg(20)->Arg(80);
BENCHMARK(OpenCascadeOnce)->Name("closest point, one alone | Open CASCADE")->Arg(5)->Arg(20)->Arg(80);
BENCHMARK(Many)->Name("closest point, one of many")->Arg(5)->Arg(20)->Arg(80);
BENCHMARK(OpenCascadeMany)->Name("closest point, one of many | Open CASCADE")->Arg(5)->Arg(20)->Arg(80);

}  // namespace
