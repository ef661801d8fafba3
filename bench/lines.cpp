// Curves as polylines: 1,000 cubics of 20 spans within 0.01, beside Open CASCADE's tangential deflection. `points` is what a curve
// takes on average, `deviation` the largest distance of a curve from its polyline.
#include <benchmark/benchmark.h>

#include <GCPnts_TangentialDeflection.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <cmath>
#include <memory>
#include <random>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "tessellation/lines.h"

namespace {

constexpr int kCurves = 1000, kSpans = 20;
constexpr double kTolerance = 0.01;

// Each curve is built twice from the same points, once for either side. The generator has a fixed
// seed, so runs can be compared.
struct Curves {
    Curves() {
        std::mt19937 engine(7);
        std::uniform_real_distribution<double> random(-1, 1);
        for (int n = 0; n < kCurves; ++n) {
            zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, kSpans, 0, ZQ_FORM_OPEN, 1);
            // A cubic with 20 single spans has 20 + 3 points.
            TColgp_Array1OfPnt points(1, kSpans + 3);
            for (int i = 0; i < kSpans + 3; ++i) {
                // Steady steps along x with random swings to the sides: the curve wriggles but
                // keeps going forward, which `deviation` makes use of.
                const double at[] = {10. * i, 8 * random(engine), 3 * random(engine)};
                std::copy_n(at, 3, curve->cv(i));
                points(i + 1) = gp_Pnt(at[0], at[1], at[2]);
            }
            TColStd_Array1OfReal knots(1, kSpans + 1);
            TColStd_Array1OfInteger times(1, kSpans + 1);
            // The stored vector has the end knots three times, so the distinct ones start at index
            // 2. Open CASCADE wants four at the ends: 4 + 19 + 4 = 27 = 23 points + degree + 1.
            for (int i = 0; i <= kSpans; ++i)
                knots(i + 1) = curve->knots[2 + i], times(i + 1) = i == 0 || i == kSpans ? 4 : 1;
            ours.emplace_back(curve);
            theirs.push_back(new Geom_BSplineCurve(points, knots, times, 3));
        }
    }
    std::vector<ZqOwned<zq_spline>> ours;
    std::vector<Handle(Geom_BSplineCurve)> theirs;
};
// Made on the first call, which the benchmarks do ahead of their loops, so that it is not timed.
const Curves& curves() {
    static const Curves all;
    return all;
}

using Polyline = std::vector<qxLinear::Point>;

// Compares 2001 points of the curve with the polyline, which needs at least two points.
double deviation(const zq_spline& curve, const Polyline& line) {
    constexpr int kSteps = 2000;
    double worst = 0;
    // Index of the end of the nearest segment so far. It only moves forward, as curve and polyline
    // run the same way, and stops as soon as the next segment is no nearer; this spares a search
    // through all segments for each point.
    size_t near = 1;
    for (int i = 0; i <= kSteps; ++i) {
        qxLinear::Point p;
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), double(i) / kSteps), &curve, p.data());
        const auto apart = [&](size_t k) {
            const qxLinear::Vector chord = line[k] - line[k - 1];
            // The foot on the chord is held between its ends, so the distance is to the segment
            // and not to the endless line.
            const double share = std::clamp(dot(p - line[k - 1], chord) / chord.length2(), 0.0, 1.0);
            return distance(p, line[k - 1] + chord * share);
        };
        while (near + 1 < line.size() && apart(near + 1) < apart(near)) ++near;
        worst = std::max(worst, apart(near));
    }
    return worst;
}

void report(benchmark::State& state, const std::vector<Polyline>& lines) {
    double points = 0, worst = 0;
    for (int i = 0; i < kCurves; ++i) {
        points += double(lines[i].size());
        // Both sides are held against our form of the curve, as the two describe the same shape.
        // This runs after the timed loop.
        worst = std::max(worst, deviation(*curves().ours[i], lines[i]));
    }
    state.SetItemsProcessed(state.iterations() * kCurves);
    state.counters["points"] = points / kCurves;
    state.counters["deviation"] = worst;
}

void ours(benchmark::State& state) {
    const Curves& all = curves();
    std::vector<Polyline> lines(kCurves);
    for (auto _ : state)
        for (int i = 0; i < kCurves; ++i)
            lines[i] = qxTess::drawLines(all.ours[i].get(), {kTolerance}).points;
    report(state, lines);
}

void openCascade(benchmark::State& state) {
    const Curves& all = curves();
    std::vector<Polyline> lines(kCurves);
    for (auto _ : state)
        for (int i = 0; i < kCurves; ++i) {
            // In radians, about 29 degrees. The algorithm wants a limit on the angle beside the
            // one on the distance, so its number of points can depend on both.
            constexpr double kAnyAngle = 0.5;
            const GCPnts_TangentialDeflection made(GeomAdaptor_Curve(all.theirs[i]), kAnyAngle, kTolerance);
            // Without this the points of earlier rounds would pile up; the memory is kept for the
            // next.
            lines[i].clear();
            for (int k = 1; k <= made.NbPoints(); ++k)
                lines[i].emplace_back(made.Value(k).X(), made.Value(k).Y(), made.Value(k).Z());
        }
    report(state, lines);
}

BENCHMARK(ours)->Name("draw 1,000 curves")->Unit(benchmark::kMillisecond);
BENCHMARK(openCascade)->Name("draw 1,000 curves | Open CASCADE")->Unit(benchmark::kMillisecond);

}  // namespace
