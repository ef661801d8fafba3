// A surface of 16 by 16 spans that is pulled through points: a drag solves nothing anew.
#include "shapes/rebuild/shape_pull.h"

#include <benchmark/benchmark.h>

#include <cmath>

#include "nurbs/surfaces/surface_knots.h"

namespace {

// Times a pull on a sheet of 19 by 19 control points, as 16 spans of degree 3 need 16 + 3 points
// each way. One benchmark moves a single point of a pull built beforehand, the other builds the
// pull anew in each pass. Both start from the same sheet and the same three places.
ZqOwned<zq_surface> sheet() {
    ZqOwned<zq_surface> sheet(zq_bld_srf(3, 3, 3, 16, 16, 0, 0, 0));
    zq_set_srf_sim_knu(sheet.get()), zq_set_srf_sim_knv(sheet.get());
    for (int j = 0; j < 19; ++j)
        for (int i = 0; i < 19; ++i) {
            double* cv = sheet->cv(i, j);
            cv[0] = i, cv[1] = j, cv[2] = std::sin(i) * std::cos(j);
        }
    return sheet;
}
const PullPlace kPlaces[] = {
    {.u = 3.3, .v = 4.1}, {.u = 8.5, .v = 8.5, .hasTangents = true}, {.u = 12, .v = 3}};

void dragPulledPoint(benchmark::State& state) {
    ShapePull pull(*sheet(), kPlaces);
    double target[] = {3, 4, 0};
    for (auto _ : state) {
        // The target rises in each pass, so setPoint is not handed the place it was given last.
        target[2] += 0.01;
        pull.setPoint(0, target);
        benchmark::DoNotOptimize(pull.surface().cvs.data());
    }
}
BENCHMARK(dragPulledPoint);

void solvePulledPoints(benchmark::State& state) {
    const auto surface = sheet();
    for (auto _ : state) benchmark::DoNotOptimize(ShapePull(*surface, kPlaces).status());
}
BENCHMARK(solvePulledPoints)->Unit(benchmark::kMicrosecond);

}  // namespace
