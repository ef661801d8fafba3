// Surfaces that follow a warp of space, beside Open CASCADE's fit of a grid of warped points that is fine enough for the same
// tolerance. The note tells how many control points each takes and how far it is off.
#include <benchmark/benchmark.h>

#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <algorithm>
#include <cmath>
#include <vector>

#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/warp.h"
#include "nurbs/surfaces/primitives.h"
#include "warps/conform.h"

namespace {

using qxLinear::Point, qxLinear::Vector;
constexpr double kTolerance = 1e-3;

/// Part of a panel of 1000 by 800, in one span for each 250 by 200.
ZqOwned<zq_surface> patch(int spans, double fromX, double fromY) {
    constexpr int kDegree = 5;
    ZqOwned<zq_surface> s(zq_bld_srf(3, kDegree, kDegree, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (zq_surface::Direction* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - kDegree + 1, 0, spans);
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            double x = 0, y = 0;
            for (int k = 0; k < kDegree; ++k) x += s->u.knots[i + k], y += s->v.knots[j + k];
            x = fromX + x * 250 / kDegree, y = fromY + y * 200 / kDegree;
            const double place[] = {x, y, 150 * std::sin(x / 400) * std::cos(y / 500)};
            std::copy_n(place, 3, s->cv(i, j));
        }
    return s;
}

bool bulge(std::span<Point> points) {
    for (Point& p : points)
        p += 60 * std::exp(-(p - Point(430, 390, 50)).length2() / (400 * 400)) * Vector(0.2, -0.1, 1);
    return true;
}

void follow(benchmark::State& state, int spans) {
    const ZqOwned<zq_surface> s = patch(spans, 250, 200);
    double off = 0;
    ZqOwned<zq_surface> fit;
    for (auto _ : state) fit = nurbs::fitWarped(*s, bulge, nurbs::WarpKnots::AsNeeded, kTolerance, off);
    state.counters["points"] = static_cast<double>(fit->cvs.size() / 3);
    state.counters["off"] = off;
}

void followRival(benchmark::State& state, int spans, int count) {
    const ZqOwned<zq_surface> s = patch(spans, 250, 200);
    TColgp_Array2OfPnt grid(1, count, 1, count);
    Handle(Geom_BSplineSurface) fit;
    for (auto _ : state) {
        for (int i = 0; i < count; ++i)
            for (int j = 0; j < count; ++j) {
                Point p;
                zq_eval_srf_0(spans * i / (count - 1.0), spans * j / (count - 1.0), s.get(), p.data());
                bulge({&p, 1});
                grid(i + 1, j + 1).SetCoord(p.x(), p.y(), p.z());
            }
        fit = GeomAPI_PointsToBSplineSurface(grid, 3, 8, GeomAbs_C2, kTolerance).Surface();
    }
    state.counters["points"] = fit->NbUPoles() * fit->NbVPoles();
    double off = 0;
    for (int i = 0; i <= 30; ++i)
        for (int j = 0; j <= 30; ++j) {
            Point p;
            zq_eval_srf_0(spans * i / 30.0, spans * j / 30.0, s.get(), p.data());
            bulge({&p, 1});
            off = std::max(off, GeomAPI_ProjectPointOnSurf(gp_Pnt(p.x(), p.y(), p.z()), fit).LowerDistance());
        }
    state.counters["off"] = off;
}
BENCHMARK_CAPTURE(follow, patch, 1)->Name("patch follows a bulge");
BENCHMARK_CAPTURE(followRival, patch, 1, 10)->Name("patch follows a bulge | Open CASCADE");
BENCHMARK_CAPTURE(follow, panel, 4)->Name("panel of 16 spans follows a bulge");
BENCHMARK_CAPTURE(followRival, panel, 4, 30)->Name("panel of 16 spans follows a bulge | Open CASCADE");

void followAll(benchmark::State& state) {
    std::vector<ZqOwned<zq_surface>> patches, fits(state.range(0));
    for (int i = 0; i < state.range(0); ++i) patches.push_back(patch(1, 250 * (i % 4), 200 * (i / 4 % 4)));
    for (auto _ : state)
        qxUtil::parallelFor(patches.size(), 1, [&](size_t i) {
            double off = 0;
            fits[i] = nurbs::fitWarped(*patches[i], bulge, nurbs::WarpKnots::AsNeeded, kTolerance, off);
        });
}
void lieDown(benchmark::State& state) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 500};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(from, to, 200)), plate = patch(1, 0, 0);
    const qxWarp::FlatShape flat(*cylinder);
    qxLinear::AffineMatrix plane;
    plane.translate(Vector(125, 100, 0));
    const nurbs::Warp warp = conformWarp(plane, flat);
    double off = 0;
    for (auto _ : state) {
        const ZqOwned<zq_surface> fit =
            nurbs::fitWarped(*plate, warp, nurbs::WarpKnots::AsNeeded, kTolerance, off);
        if (!fit) state.SkipWithError("no place");
    }
    state.counters["off"] = off;
}
BENCHMARK(lieDown)->Name("patch lies down on a cylinder");

void layFlat(benchmark::State& state) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 500};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(from, to, 200));
    for (auto _ : state) benchmark::DoNotOptimize(qxWarp::FlatShape(*cylinder));
}
BENCHMARK(layFlat)->Name("cylinder is laid flat")->UseRealTime()->Unit(benchmark::kMillisecond);

BENCHMARK(followAll)
    ->Name("patches follow a bulge")
    ->Arg(1000)
    ->Arg(10'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
