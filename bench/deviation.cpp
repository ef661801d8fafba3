// How far a curve is from another one, measured at five points in each span, beside the same with Open CASCADE's projections.
// Time per span: it hardly grows with the curves.
#include <benchmark/benchmark.h>

#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "shapes/curves/samples.h"

namespace {

// Measures the greatest distance from samples of one winding cubic to a second one, once by
// MO_crv_deviation and once by projecting each sample with Open CASCADE. Both benchmarks build the
// same two curves with makeCurve() and use this constant for the sampling. Both count spans as
// items and report the distance found as `deviation`, which lets the results be checked against
// each other.
constexpr int kInSpan = 4;

/// A cubic that winds along x, moved aside.
ZqOwned<zq_spline> makeCurve(int spans, double aside) {
    ZqOwned<zq_spline> s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, spans, 0, ZQ_FORM_OPEN, 1));
    // x is the index of the control vertex, so a longer curve has more windings of the same size,
    // not larger ones.
    for (int i = 0; i < s->cvCount(); ++i) {
        const double point[] = {double(i), 3 * std::sin(0.8 * i) + aside, 2 * std::cos(0.5 * i)};
        std::copy_n(point, 3, s->cv(i));
    }
    return s;
}

void Ours(benchmark::State& state) {
    const int spans = static_cast<int>(state.range(0));
    // Adding 0.01 to y in each control vertex shifts the whole curve by that much. No point is
    // therefore farther than 0.01 from the reference, and the nearest place may be closer than
    // that.
    const auto curve = makeCurve(spans, 0), reference = makeCurve(spans, 0.01);
    double deviation = 0;
    for (auto _ : state) deviation = MO_crv_deviation(curve.get(), reference.get(), kInSpan);
    state.SetItemsProcessed(state.iterations() * spans);
    state.counters["deviation"] = deviation;
}

void OpenCascade(benchmark::State& state) {
    const int spans = static_cast<int>(state.range(0));
    const auto curve = makeCurve(spans, 0), reference = makeCurve(spans, 0.01);
    TColgp_Array1OfPnt poles(1, spans + 3);
    for (int i = 0; i < spans + 3; ++i) {
        const double* cv = reference->cv(i);
        poles(i + 1) = gp_Pnt(cv[0], cv[1], cv[2]);
    }
    TColStd_Array1OfReal knots(1, spans + 1);
    TColStd_Array1OfInteger multiplicities(1, spans + 1);
    // One knot for each span border, at 0, 1, 2 and so on, with fourfold ends. For 10 spans the
    // multiplicities add up to 4 + 9 + 4 = 17, that is 13 poles plus degree plus one.
    for (int i = 0; i <= spans; ++i) {
        knots(i + 1) = i;
        multiplicities(i + 1) = i == 0 || i == spans ? 4 : 1;
    }
    GeomAPI_ProjectPointOnCurve projection;
    // The curve and its full range are set once; only the point changes with each Perform.
    projection.Init(new Geom_BSplineCurve(poles, knots, multiplicities, 3), 0, spans);
    double deviation = 0;
    for (auto _ : state) {
        // Starting again at 0 makes each round find the maximum by itself.
        deviation = 0;
        const zq_cpl points = MC_cpl_sample_bs(curve.get(), kInSpan);
        for (int i = 0; i < points.count(); ++i) {
            const double* p = points.point(i);
            projection.Perform(gp_Pnt(p[0], p[1], p[2]));
            // A point may have no perpendicular foot on the curve. LowerDistance would then throw,
            // so such a point is passed over.
            if (projection.NbPoints()) deviation = std::max(deviation, projection.LowerDistance());
        }
    }
    state.SetItemsProcessed(state.iterations() * spans);
    state.counters["deviation"] = deviation;
}

BENCHMARK(Ours)->Name("deviation of curves, per span")->Arg(10)->Arg(100)->Arg(1000);
// Iterations(1) fixes a single round in place of the count that the library would choose.
BENCHMARK(OpenCascade)
    ->Name("deviation of curves, per span | Open CASCADE")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Iterations(1);

}  // namespace
