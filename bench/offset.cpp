// Offsets of several kinds of curves beside the approximation that Open CASCADE makes of the exact ones, both as cubics within a
// thousandth. Loops stay in, for only one side would cut them. Time is what all cores spend together, as long curves are offset in
// parts. The counters tell how many control points each takes, and how far it is off at most.
#include <benchmark/benchmark.h>

#include <GeomAPI_Interpolate.hxx>
#include <GeomConvert_ApproxCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_OffsetCurve.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <algorithm>
#include <cmath>
#include <string>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "shapes/offsets/offset.h"

namespace {

constexpr double kTolerance = 1e-3;

struct Family {
    const char* name;
    double distance;
    gp_Pnt (*at)(int i, int spans);
};

/// The first one has three points in each bend of radius 1 or so.
const Family kFamilies[] = {
    {"a wave", 0.4, [](int i, int) { return gp_Pnt(i, std::sin(i), 0); }},
    {"a calm curve", 3, [](int i, int n) { return gp_Pnt(100.0 * i / n, 20 * std::sin(3.0 * i / n), 0); }},
    {"a spiral", 0.3,
     [](int i, int) {
         return gp_Pnt((2 + 0.05 * i) * std::cos(0.3 * i), (2 + 0.05 * i) * std::sin(0.3 * i), 0);
     }},
};

/// The same spline for both.
struct Curve {
    Curve(const Family& family, int spans) {
        zq_cpl points;
        Handle(TColgp_HArray1OfPnt) corners = new TColgp_HArray1OfPnt(1, spans + 1);
        for (int i = 0; i <= spans; ++i) {
            const gp_Pnt p = family.at(i, spans);
            const double point[] = {p.X(), p.Y(), p.Z()};
            zq_cpl_app_pt(&points, point);
            corners->SetValue(i + 1, p);
        }
        ours.reset(zq_bs_cub_intp_cpl(&points));
        GeomAPI_Interpolate interpolation(corners, false, 1e-9);
        interpolation.Perform();
        theirs = interpolation.Curve();
    }
    ZqOwned<zq_spline> ours;
    Handle(Geom_BSplineCurve) theirs;
};

void offset(benchmark::State& state, const Family& family) {
    const Curve curve(family, static_cast<int>(state.range(0)));
    ZqOwned<zq_spline> offset;
    double off = 0;
    for (auto _ : state)
        offset =
            MC_offset_segment(curve.ours.get(), {.distance = family.distance, .tolerance = kTolerance}, &off);
    state.counters["points"] = offset->cvCount();
    state.counters["deviation"] = off;
}

void offsetRival(benchmark::State& state, const Family& family) {
    const Curve curve(family, static_cast<int>(state.range(0)));
    const Handle(Geom_OffsetCurve) exact =
        new Geom_OffsetCurve(curve.theirs, -family.distance, gp_Dir(0, 0, 1));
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

const bool kRegistered = [] {
    for (const Family& family : kFamilies) {
        const std::string name = "offset " + std::string(family.name);
        for (auto* row :
             {benchmark::RegisterBenchmark(name.c_str(), offset, family),
              benchmark::RegisterBenchmark((name + " | Open CASCADE").c_str(), offsetRival, family)})
            row->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
    }
    return true;
}();

}  // namespace
