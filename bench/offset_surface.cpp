// The offset of hills beside the approximation that Open CASCADE makes of its exact one, both as bicubics. Asked for a thousandth it
// comes much nearer, so it is asked for less than ours, and both are off by about the same. The counters tell how many control points
// each takes, and how far it is off at most.
#include <benchmark/benchmark.h>

#include <GeomConvert_ApproxSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <algorithm>
#include <cmath>

#include "nurbs/surfaces/surface_knots.h"
#include "shapes/offsets/offset_surface.h"

namespace {

// Times the offset of a wavy bicubic surface at a fixed distance, for both libraries. Hills builds
// the surface twice from the same control points, so that both start from one shape. After timing,
// the last result gives the counters: our deviation is the one the offset reports itself, while
// the rival's is measured here against its exact offset surface.
constexpr double kTolerance = 5e-5, kTheirTolerance = 1e-3, kDistance = 0.4;

struct Hills {
    explicit Hills(int spans) {
        ours.reset(zq_bld_srf(3, 3, 3, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        zq_set_srf_sim_knu(ours.get()), zq_set_srf_sim_knv(ours.get());
        // A cubic with simple inner knots has three more control points than spans each way, so 3
        // spans make a net of 6 by 6.
        TColgp_Array2OfPnt poles(1, spans + 3, 1, spans + 3);
        for (int j = 0; j < spans + 3; ++j)
            for (int i = 0; i < spans + 3; ++i) {
                const double place[] = {double(i), double(j), 0.5 * std::sin(0.9 * i) * std::cos(0.7 * j)};
                std::copy_n(place, 3, ours->cv(i, j));
                poles.SetValue(i + 1, j + 1, gp_Pnt(place[0], place[1], place[2]));
            }
        TColStd_Array1OfReal knots(1, spans + 1);
        TColStd_Array1OfInteger copies(1, spans + 1);
        for (int i = 0; i <= spans; ++i) {
            knots.SetValue(i + 1, i);
            // End knots count four times, which clamps the surface to its border. For 3 spans the
            // sum is 4 + 1 + 1 + 4 = 10 = 6 poles + 3 + 1, as the constructor requires.
            copies.SetValue(i + 1, i == 0 || i == spans ? 4 : 1);
        }
        theirs = new Geom_BSplineSurface(poles, knots, knots, copies, copies, 3, 3);
    }
    ZqOwned<zq_surface> ours;
    Handle(Geom_BSplineSurface) theirs;
};

void Ours(benchmark::State& state) {
    const Hills hills(static_cast<int>(state.range(0)));
    OffsetSurface offset;
    for (auto _ : state)
        offset = MS_offset_surface_fit(*hills.ours,
                                       {.distance = kDistance, .tolerance = kTolerance, .spanFactor = 20});
    state.counters["points"] = offset.surface->u.cvCount() * offset.surface->v.cvCount();
    state.counters["deviation"] = offset.deviation;
}

void OpenCascade(benchmark::State& state) {
    const Hills hills(static_cast<int>(state.range(0)));
    // This one evaluates the offset from the base surface and its normals on demand. It is the
    // input of the approximation and later the measure of its error.
    const Handle(Geom_OffsetSurface) exact = new Geom_OffsetSurface(hills.theirs, kDistance);
    Handle(Geom_BSplineSurface) offset;
    for (auto _ : state) {
        const GeomConvert_ApproxSurface approximation(exact, kTheirTolerance, GeomAbs_C1, GeomAbs_C1, 3, 3,
                                                      10000, 0);
        offset = approximation.Surface();
    }
    double off = 0;
    // The knots run from 0 to the number of spans, so the argument is also the end of both
    // parameter ranges.
    const double end = static_cast<double>(state.range(0));
    for (int i = 0; i <= 300; ++i)
        for (int j = 0; j <= 300; ++j) {
            const double u = end * i / 300, v = end * j / 300;
            // Compares points of equal parameters, so a shift along the surface counts as error
            // too. With 6 spans, i = 150 looks at u = 3 on both.
            off = std::max(off, exact->Value(u, v).Distance(offset->Value(u, v)));
        }
    state.counters["points"] = offset->NbUPoles() * offset->NbVPoles();
    state.counters["deviation"] = off;
}

BENCHMARK(Ours)->Name("offset a surface")->Arg(3)->Arg(6)->Arg(10)->Unit(benchmark::kMillisecond);
BENCHMARK(OpenCascade)
    ->Name("offset a surface | Open CASCADE")
    ->Arg(3)
    ->Arg(6)
    ->Arg(10)
    ->Unit(benchmark::kMillisecond);

}  // namespace
