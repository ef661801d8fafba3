// The offset of a wave beside the approximation that Open CASCADE makes of its exact one, both as cubics within a thousandth. Loops
// stay in, for only one side would cut them. The counters tell how many control points each takes, and how far it is off at most.
#include <benchmark/benchmark.h>

#include <GeomAPI_Interpolate.hxx>
#include <GeomConvert_ApproxCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_OffsetCurve.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <algorithm>
#include <cmath>

#include "geometry/curves/offset.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"

namespace {

constexpr double kTolerance = 1e-3, kDistance = 0.4;

/// Through three points in each bend of radius 1 or so.
struct Wave {
    explicit Wave(int spans) {
        zq_cpl points;
        Handle(TColgp_HArray1OfPnt) corners = new TColgp_HArray1OfPnt(1, spans + 1);
        for (int i = 0; i <= spans; ++i) {
            const double x = i, p[] = {x, std::sin(x), 0};
            zq_cpl_app_pt(&points, p);
            corners->SetValue(i + 1, gp_Pnt(p[0], p[1], 0));
        }
        ours.reset(zq_bs_cub_intp_cpl(&points));
        GeomAPI_Interpolate interpolation(corners, false, 1e-9);
        interpolation.Perform();
        theirs = interpolation.Curve();
    }
    ZqOwned<zq_spline> ours;
    Handle(Geom_BSplineCurve) theirs;
};

void Ours(benchmark::State& state) {
    const Wave wave(static_cast<int>(state.range(0)));
    ZqOwned<zq_spline> offset;
    double off = 0;
    for (auto _ : state)
        offset = MC_offset_segment(wave.ours.get(), {.distance = kDistance, .tolerance = kTolerance}, &off);
    state.counters["points"] = offset->cvCount();
    state.counters["deviation"] = off;
}

void OpenCascade(benchmark::State& state) {
    const Wave wave(static_cast<int>(state.range(0)));
    const Handle(Geom_OffsetCurve) exact = new Geom_OffsetCurve(wave.theirs, -kDistance, gp_Dir(0, 0, 1));
    Handle(Geom_BSplineCurve) offset;
    for (auto _ : state) {
        const GeomConvert_ApproxCurve approximation(exact, kTolerance, GeomAbs_C1, 100000, 3);
        offset = approximation.Curve();
    }
    double off = 0;
    for (int i = 0; i <= 5000; ++i) {
        const double t =
            exact->FirstParameter() + (exact->LastParameter() - exact->FirstParameter()) * i / 5000;
        off = std::max(off, exact->Value(t).Distance(offset->Value(t)));
    }
    state.counters["points"] = offset->NbPoles();
    state.counters["deviation"] = off;
}

BENCHMARK(Ours)->Name("offset a curve")->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(OpenCascade)
    ->Name("offset a curve | Open CASCADE")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
