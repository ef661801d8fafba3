// Cubics within a thousandth of sampled points beside Open CASCADE's approximation, at several numbers of points. The counters
// tell how many spans each takes and how far the sampled curve lies from it at most, between the points too.
#include <benchmark/benchmark.h>

#include <GeomAPI_PointsToBSpline.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"

namespace {

constexpr double kTolerance = 1e-3;

gp_Pnt curveAt(double t) {
    return gp_Pnt(100 * t, 10 * std::sin(12 * t), 5 * std::cos(7 * t));
}

template <class DistanceTo>
double farthest(DistanceTo distanceTo) {
    double worst = 0;
    for (int i = 0; i <= 5000; ++i) worst = std::max(worst, distanceTo(curveAt(i / 5000.0)));
    return worst;
}

void Ours(benchmark::State& state) {
    const int count = static_cast<int>(state.range(0));
    zq_cpl points;
    for (int i = 0; i < count; ++i) {
        const gp_Pnt p = curveAt(i / (count - 1.0));
        const std::array<double, 3> point{p.X(), p.Y(), p.Z()};
        zq_cpl_app_pt(&points, point.data());
    }
    zq_spline* fit = nullptr;
    for (auto _ : state) {
        zq_delete(&fit);
        fit = zq_bs_cub_fit_cpl(&points, kTolerance);
    }
    state.counters["spans"] = fit->spans;
    state.counters["deviation"] = farthest([&](const gp_Pnt& p) {
        const double point[] = {p.X(), p.Y(), p.Z()};
        double t, at[3];
        zq_cls_pt_bs(fit, point, &t);
        zq_eval_bs_0(t, fit, at);
        return p.Distance(gp_Pnt(at[0], at[1], at[2]));
    });
    zq_delete(&fit);
}

void OpenCascade(benchmark::State& state) {
    const int count = static_cast<int>(state.range(0));
    TColgp_Array1OfPnt points(1, count);
    for (int i = 0; i < count; ++i) points(i + 1) = curveAt(i / (count - 1.0));
    Handle(Geom_BSplineCurve) fit;
    for (auto _ : state) fit = GeomAPI_PointsToBSpline(points, 3, 3, GeomAbs_C2, kTolerance).Curve();
    state.counters["spans"] = fit->NbKnots() - 1;
    state.counters["deviation"] =
        farthest([&](const gp_Pnt& p) { return GeomAPI_ProjectPointOnCurve(p, fit).LowerDistance(); });
}

BENCHMARK(Ours)
    ->Name("fit a curve to points")
    ->Arg(100)
    ->Arg(400)
    ->Arg(1600)
    ->Arg(6400)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(OpenCascade)
    ->Name("fit a curve to points | Open CASCADE")
    ->Arg(100)
    ->Arg(400)
    ->Arg(1600)
    ->Arg(6400)
    ->Unit(benchmark::kMillisecond);

}  // namespace
