// Tubes along rails and skins through rings beside Open CASCADE's. The notes tell how many rows of control points each takes along the
// rail, and how far it is off the tube's radius.
#include <benchmark/benchmark.h>

#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepOffsetAPI_MakePipeShell.hxx>
#include <BRepOffsetAPI_ThruSections.hxx>
#include <BRep_Tool.hxx>
#include <GC_MakeCircle.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/rail_frames.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/sweeps/extrude.h"
#include "shapes/sweeps/skin.h"

namespace {

// Times tubes along a coiled rail, skins through circles, the fitting of curves to common knots
// and the search for the nearest pair of two curves. Tubes and skins run through Open CASCADE as
// well, on the same shapes. Both tubes are judged by offRadius, which asks for a point by its
// fraction along the rail first and around the ring second, whatever the surface calls these
// directions. The counters are read from the last result, after the timed loop.
constexpr double kTolerance = 1e-3, kRadius = 5;
using qxLinear::Point;

/// A coil that breathes, with so many spans.
ZqOwned<zq_spline> rail(int spans) {
    ZqOwned<zq_spline> made(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, spans, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < made->cvCount(); ++i) {
        // The radius stays between 45 and 75 and a full turn climbs 6 * 2 pi, about 37.7, so tubes
        // of radius 5 on neighbouring turns keep apart and a sample finds the rail of its own
        // turn.
        const double t = 0.4 * i, radius = 60 + 15 * std::sin(0.3 * t);
        const double place[] = {radius * std::cos(t), radius * std::sin(t), 6 * t};
        std::copy_n(place, 3, made->cv(i));
    }
    return made;
}

// Takes 401 places along the rail with 8 around each, finds the nearest point of the rail for each
// sample and returns the largest difference of that distance from kRadius. A sample for which the
// search finds nothing leaves the result as it was.
template <class At>
double offRadius(const zq_spline& along, At at) {
    const nurbs::CurveSearch search(&along);
    double off = 0;
    for (int i = 0; i <= 400; ++i)
        for (int j = 0; j < 8; ++j) {
            nurbs::CurvePoint nearest;
            // Runs from 0.02 to 0.98 and so keeps clear of the ends; i = 200 and j = 2 ask for the
            // middle of the rail, a quarter around. The last j gives 0.875, as 1 would be the
            // start of the ring again.
            const Point point = at(0.02 + 0.96 * i / 400, j / 8.);
            if (search.closest(point.data(), nearest))
                off = std::max(off, std::abs(nearest.distance - kRadius));
        }
    return off;
}

void tube(benchmark::State& state) {
    const ZqOwned<zq_spline> along = rail(static_cast<int>(state.range(0)));
    // The circle is set at the start of the rail, square to its direction there.
    const RailFrame first = RailFrames(*along).at(along->start());
    const ZqOwned<zq_spline> round(zq_bs_cir_CrN(first.origin.data(), kRadius, first.along.data()));
    Extruded made;
    for (auto _ : state)
        made = MO_extrude_surface(*round, *along, ExtrudeForm::Tube, first.origin, kTolerance);
    const zq_surface& s = *made.surface;
    state.counters["rows"] = s.v.cvCount();
    // The rail runs along v here, which is why the rows are counted in v and the fraction along
    // the rail comes first in the lambda but second in the evaluation.
    state.counters["off"] = offRadius(*along, [&](double v, double u) {
        Point point;
        zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), u), std::lerp(s.v.start(), s.v.end(), v), &s,
                      point.data());
        return point;
    });
}

void tubeRival(benchmark::State& state) {
    const ZqOwned<zq_spline> along = rail(static_cast<int>(state.range(0)));
    const RailFrame first = RailFrames(*along).at(along->start());
    TColgp_Array1OfPnt points(1, along->cvCount());
    TColStd_Array1OfReal knots(1, along->spans + 1);
    TColStd_Array1OfInteger copies(1, along->spans + 1);
    for (int i = 0; i < along->cvCount(); ++i)
        points(i + 1) = gp_Pnt(along->cv(i)[0], along->cv(i)[1], along->cv(i)[2]);
    // Open CASCADE wants each distinct knot once, with a count of its copies, in arrays that start
    // at 1. The ends get 4 copies, one more than the degree, so that the curve reaches its end
    // points: 8 spans make 4 + 7 + 4 = 15 knots for 11 points.
    for (int i = 0; i <= along->spans; ++i)
        knots(i + 1) = along->knots[i + 2], copies(i + 1) = i == 0 || i == along->spans ? 4 : 1;
    const TopoDS_Wire spine =
        BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(points, knots, copies, 3)));
    const gp_Ax2 axes(gp_Pnt(first.origin.x(), first.origin.y(), first.origin.z()),
                      gp_Dir(first.along.x(), first.along.y(), first.along.z()));
    const TopoDS_Wire round = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Circ(axes, kRadius)));
    TopoDS_Shape made;
    for (auto _ : state) {
        BRepOffsetAPI_MakePipeShell pipe(spine);
        pipe.SetDiscreteMode();
        pipe.SetTolerance(kTolerance, kTolerance, 1e-2);
        pipe.SetForceApproxC1(true);
        pipe.SetMaxSegments(4000);
        pipe.Add(round);
        pipe.Build();
        // A failed build leaves a null shape, which turns the row into an error after the loop.
        made = pipe.IsDone() ? pipe.Shape() : TopoDS_Shape();
    }
    if (made.IsNull()) return state.SkipWithError("fails");
    const TopoDS_Face face = TopoDS::Face(TopExp_Explorer(made, TopAbs_FACE).Current());
    const Handle(Geom_BSplineSurface) s = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(face));
    if (s.IsNull()) return state.SkipWithError("no spline");
    double u0, u1, v0, v1;
    s->Bounds(u0, u1, v0, v1);
    state.counters["rows"] = std::max(s->NbUPoles(), s->NbVPoles());
    // The direction with more poles is taken for the one along the rail, and an equal count goes
    // to u. The lambda swaps the two fractions to match, so offRadius need not know.
    const bool alongV = s->NbVPoles() > s->NbUPoles();
    state.counters["off"] = offRadius(*along, [&](double v, double u) {
        const gp_Pnt p = alongV ? s->Value(std::lerp(u0, u1, u), std::lerp(v0, v1, v))
                                : s->Value(std::lerp(u0, u1, v), std::lerp(v0, v1, u));
        return Point(p.X(), p.Y(), p.Z());
    });
}

void commonKnots(benchmark::State& state) {
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<const zq_spline*> all;
    for (int i = 0; i < state.range(0); ++i) {
        curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 73, 0, ZQ_FORM_OPEN, 1));
        for (int k = 0; k < curves[i]->cvCount(); ++k) {
            // Curve i is moved by 0.01 * i along x and has its own phase, so no two have the same
            // shape, though all start with 73 spans and 76 points.
            const double x = k + 0.01 * i, place[] = {x, 10. * i, 8 * std::sin(0.05 * x + 0.1 * i)};
            std::copy_n(place, 3, curves[i]->cv(k));
        }
        // Borrowed: the owners in curves have to outlive the timed loop.
        all.push_back(curves[i].get());
    }
    CurvesOnKnots made;
    for (auto _ : state) made = MC_on_common_knots(all, {.tolerance = kTolerance});
    state.counters["spans"] = made.curves[0]->spans;
}

void nearestPair(benchmark::State& state) {
    const ZqOwned<zq_spline> a = rail(static_cast<int>(state.range(0))), b(zq_bs_copy(a.get()));
    // The second curve is the first one lifted by 2.9 to 3.1 and stretched by one percent in x.
    // The gap therefore changes little along the curves, and many pairs come close to being the
    // nearest.
    for (int i = 0; i < b->cvCount(); ++i) b->cv(i)[2] += 3 + 0.1 * std::sin(0.01 * i), b->cv(i)[0] *= 1.01;
    NearestPair pair;
    for (auto _ : state) pair = MC_nearest_pair(*a, *b);
    state.counters["apart"] = pair.distance;
}

/// Rings that breathe, one over the other.
ZqOwned<zq_spline> ring(int number) {
    // Radii lie between 32 and 48: ring 1 has 40 + 8 * sin(0.7), about 45.15, at a height of 10.
    // skinRival writes out the same formula, so the two have to change together.
    const double centre[] = {0, 0, 10. * number}, up[] = {0, 0, 1};
    return ZqOwned<zq_spline>(zq_bs_cir_CrN(centre, 40 + 8 * std::sin(0.7 * number), up));
}

void skin(benchmark::State& state) {
    std::vector<ZqOwned<zq_spline>> rings;
    std::vector<const zq_spline*> all;
    for (int i = 0; i < state.range(0); ++i) all.push_back(rings.emplace_back(ring(i)).get());
    for (auto _ : state) benchmark::DoNotOptimize(MO_skin_surface(all, {}));
}

void skinRival(benchmark::State& state) {
    for (auto _ : state) {
        BRepOffsetAPI_ThruSections through(false, false, 1e-6);
        for (int i = 0; i < state.range(0); ++i)
            through.AddWire(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(
                gp_Circ(gp_Ax2(gp_Pnt(0, 0, 10. * i), gp_Dir(0, 0, 1)), 40 + 8 * std::sin(0.7 * i)))));
        through.Build();
        if (!through.IsDone()) return state.SkipWithError("fails");
    }
}

BENCHMARK(skin)->Name("skin through rings")->Arg(5)->Arg(20)->Arg(80)->Unit(benchmark::kMillisecond);
BENCHMARK(skinRival)
    ->Name("skin through rings | Open CASCADE")
    ->Arg(5)
    ->Arg(20)
    ->Arg(80)
    ->Unit(benchmark::kMillisecond);
// The argument is the number of spans of the rail: 200 spans have 203 control points and make
// nearly 13 turns.
BENCHMARK(tube)->Name("tube along a rail")->Arg(8)->Arg(40)->Arg(200)->Unit(benchmark::kMillisecond);
BENCHMARK(tubeRival)
    ->Name("tube along a rail | Open CASCADE")
    ->Arg(8)
    ->Arg(40)
    ->Arg(200)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(commonKnots)
    ->Name("common knots of curves")
    ->Arg(5)
    ->Arg(20)
    ->Arg(80)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(nearestPair)
    ->Name("nearest pair of two curves")
    ->Arg(100)
    ->Arg(10000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
