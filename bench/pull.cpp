// A surface laid onto a scan. The time has to grow with the points, and with nothing else.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/pull.h"

namespace {

// Times two ways from measured points to a smooth surface: a sheet of 13 by 13 control vertices is
// pulled onto a grid of points, and a net with one control vertex per point is rebuilt. Both take
// their heights from this one function, a broad wave with a ripple of 0.01 on it, over a square of
// 100 by 100, and prepare their input before the clock starts.
double height(double x, double y) {
    return 8 * std::sin(x / 40) * std::cos(y / 50) + 0.01 * std::sin(91 * x + 57 * y);
}

ZqOwned<zq_surface> sheet() {
    ZqOwned<zq_surface> s(zq_bld_srf(3, 3, 3, 10, 10, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Divided by the 10 spans, so that the surface runs from 0 to 1 like the u and v given with
    // the points.
    for (zq_surface::Direction* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, 10) / 10.0;
    for (int j = 0; j < 13; ++j)
        for (int i = 0; i < 13; ++i) s->cv(i, j)[0] = 100 * i / 12.0, s->cv(i, j)[1] = 100 * j / 12.0;
    return s;
}

void pull(benchmark::State& state) {
    // The nearest whole root: 400,000 becomes 632 a side, or 399,424 points.
    const int side = static_cast<int>(std::lround(std::sqrt(state.range(0))));
    std::vector<nurbs::Pull> pulls;
    for (int j = 0; j < side; ++j)
        for (int i = 0; i < side; ++i) {
            const double u = i / (side - 1.0), v = j / (side - 1.0);
            pulls.push_back({u, v, qxLinear::Point(100 * u, 100 * v, height(100 * u, 100 * v)),
                             qxLinear::Normal(0.1, 0.2, 1)});
        }
    const ZqOwned<zq_surface> start = sheet();
    for (auto _ : state) {
        // The pull changes the surface it is given, so each round starts from a new copy of the
        // flat sheet.
        const ZqOwned<zq_surface> s(zq_srf_copy(start.get()));
        if (!nurbs::pullOnto(*s, pulls, {}, 1e-7)) state.SkipWithError("not laid");
    }
}
BENCHMARK(pull)
    ->Name("sheet onto points of a scan")
    ->Arg(10'000)
    ->Arg(400'000)
    ->Arg(4'000'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void rebuild(benchmark::State& state) {
    // At degree 1 there is one more control vertex than spans, so 10,000 points make 99 spans, and
    // the net passes through the points themselves.
    const int count = static_cast<int>(std::lround(std::sqrt(state.range(0)))) - 1;
    const ZqOwned<zq_surface> net(zq_bld_srf(3, 1, 1, count, count, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (int i = 0; i <= count; ++i) net->u.knots[i] = net->v.knots[i] = i;
    for (int j = 0; j <= count; ++j)
        for (int i = 0; i <= count; ++i) {
            const double x = 100.0 * i / count, y = 100.0 * j / count;
            double* cv = net->cv(i, j);
            cv[0] = x, cv[1] = y, cv[2] = height(x, y);
        }
    for (auto _ : state) ZqOwned<zq_surface>(nurbs::rebuilt(*net, {3, 10}, {3, 10}));
}
BENCHMARK(rebuild)
    ->Name("net of measured points rebuilt")
    ->Arg(10'000)
    ->Arg(400'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
