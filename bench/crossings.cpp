// Cubics in the plane that cross each other, and one full of loops that crosses itself. `places` tells how many crossings
// each finds.
#include <benchmark/benchmark.h>

#include <Geom2dAPI_InterCurveCurve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/meeting/intersect.h"

namespace {

// Times the search for crossings on plane cubics, between two different curves and within one, by
// our own code and by Open CASCADE. Each Cubic holds one shape in both forms, with the same poles
// and knots, so that the counts in `places` can be compared. The curves are built before the timed
// loop, and the argument of a benchmark is the number of spans. Both sides get the same tolerance.
constexpr double kTolerance = 1e-6;

// The waves go steadily forward in x, with y between -3 and 3 for one and between -4 and 4 for the
// other. Loops swings back and forth in x faster than it advances, so it runs over itself.
enum Shape { Wave, OtherWave, Loops };

/// The same spline for both.
struct Cubic {
    Cubic(Shape shape, int spans) {
        zq_spline* spline = zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, spans, 0, ZQ_FORM_OPEN, 1);
        // A cubic with single inner knots has three poles more than spans: 13 for 10 spans.
        TColgp_Array1OfPnt2d poles(1, spans + 3);
        for (int i = 0; i < spans + 3; ++i) {
            const double x = shape == Loops ? 0.6 * i + 4 * std::sin(0.8 * i) : i;
            const double y = shape == Wave ? 3 * std::sin(0.7 * i) : 4 * std::cos(0.8 * i);
            spline->cv(i)[0] = x, spline->cv(i)[1] = y;
            poles(i + 1) = gp_Pnt2d(x, y);
        }
        TColStd_Array1OfReal knots(1, spans + 1);
        TColStd_Array1OfInteger times(1, spans + 1);
        // The first three knots of our spline are the same, so knot i + 2 is the i-th different
        // one: for 10 spans, those from 2 to 12. Multiplicity 4 at the ends stands for Open
        // CASCADE's extra knot there.
        for (int i = 0; i <= spans; ++i)
            knots(i + 1) = spline->knots[i + 2], times(i + 1) = i == 0 || i == spans ? 4 : 1;
        ours.reset(zq_crv_bs(spline));
        theirs = new Geom2d_BSplineCurve(poles, knots, times, 3);
    }
    ZqOwned<zq_curve> ours;
    Handle(Geom2d_BSplineCurve) theirs;
};

void cross(benchmark::State& state) {
    const int spans = static_cast<int>(state.range(0));
    const Cubic a(Wave, spans), b(OtherWave, spans);
    // The header carries both curves and the tolerance into the search, and the hits out of it. It
    // is built once, outside the timing.
    const auto header = zq_bld_ccxh_eps(a.ours.get(), b.ours.get(), kTolerance);
    for (auto _ : state) zq_x_crv_crv_eps(header.get());
    state.counters["places"] = header->hits.size();
}
void crossRival(benchmark::State& state) {
    const int spans = static_cast<int>(state.range(0));
    const Cubic a(Wave, spans), b(OtherWave, spans);
    int places = 0;
    // The constructor does the whole search, so a new object is made in each round.
    for (auto _ : state) places = Geom2dAPI_InterCurveCurve(a.theirs, b.theirs, kTolerance).NbPoints();
    state.counters["places"] = places;
}

void crossSelf(benchmark::State& state) {
    const Cubic curve(Loops, static_cast<int>(state.range(0)));
    // The same curve stands on both sides of the header for the search within one curve.
    const auto header = zq_bld_ccxh_eps(curve.ours.get(), curve.ours.get(), kTolerance);
    for (auto _ : state) zq_x_crv_self(header.get());
    state.counters["places"] = header->hits.size();
}
void crossSelfRival(benchmark::State& state) {
    const Cubic curve(Loops, static_cast<int>(state.range(0)));
    int places = 0;
    // Given a single curve, this constructor looks for the places where it crosses itself.
    for (auto _ : state) places = Geom2dAPI_InterCurveCurve(curve.theirs, kTolerance).NbPoints();
    state.counters["places"] = places;
}

void atAllSizes(benchmark::internal::Benchmark* row) {
    row->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
}
BENCHMARK(cross)->Name("crossings of two curves")->Apply(atAllSizes);
BENCHMARK(crossRival)->Name("crossings of two curves | Open CASCADE")->Apply(atAllSizes);
BENCHMARK(crossSelf)->Name("crossings of a curve with itself")->Apply(atAllSizes);
BENCHMARK(crossSelfRival)->Name("crossings of a curve with itself | Open CASCADE")->Apply(atAllSizes);

}  // namespace
