// Walls, rolled edges and tubes along the edge of a bent panel beside Open CASCADE's pipe, which is exact and knows neither angles nor
// lengths. A preview is one section. The notes tell how many rows of control points each takes along the edge.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepOffsetAPI_MakePipe.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/fillets/flanges.h"
#include "shapes/fillets/tubes.h"

namespace {

// Times sheets that are built along one edge of a slightly bent panel. Every benchmark takes a
// fresh panel from panel() and prepares its edge before the loop, so the time covers the making
// alone. The wall, the roll and the tube then hand their last surface to note, which counts its
// rows; the preview makes no surface and has no count. The pipe rebuilds the same panel's first
// row of control points as an Open CASCADE curve and sweeps an upright line of the same length
// along it.
constexpr double kLength = 25, kRadius = 4;
// A cubic with simple inner knots has three more control points than spans, here 7 for 4, the same
// in both directions.
constexpr int kSpans = 4, kRows = kSpans + 3;

/// A bonnet's corner, 400 by 400.
ZqOwned<zq_surface> panel() {
    ZqOwned<zq_surface> s(zq_bld_srf(3, 3, 3, kSpans, kSpans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(s.get()), zq_set_srf_sim_knv(s.get());
    for (int i = 0; i < kRows; ++i)
        for (int j = 0; j < kRows; ++j) {
            // These are places of control points, 400 / 6 or about 66.7 apart. The square term
            // shifts y by 32 at x = 400, which bends the edge sideways, and the cosines lower it
            // from 40 at the corner.
            const double x = 400. * i / (kRows - 1), y = 400. * j / (kRows - 1);
            const double place[] = {x, y + 2e-4 * x * x, 40 * std::cos(x / 300) * std::cos(y / 250)};
            std::copy_n(place, 3, s->cv(i, j));
        }
    return s;
}

void note(benchmark::State& state, const zq_surface* made) {
    // A null surface turns the row into an error instead of being read for its count.
    if (!made) return state.SkipWithError("nothing made");
    state.counters["rows"] = made->v.cvCount();
}

void wall(benchmark::State& state) {
    const auto surface = panel();
    const Joint edge = jointOnEdge(*surface, {true, false});
    WallTask task;
    // Laws that stay the same along the whole edge: length 25, angle 0.1 and a pull straight up.
    task.length = MS_even_law(kLength), task.angle = MS_even_law(0.1),
    task.pull = MS_even_direction({0, 0, 1});
    // As many copies of one side as the benchmark's argument says, 1 or 100, which shows what is
    // gained by making many at once.
    const std::vector<WallSide> sides(state.range(0), {edge, task, {}});
    std::vector<SheetAlong> made;
    for (auto _ : state) made = MS_walls(sides, false);
    // The sides are equal, so the last wall stands for the others.
    note(state, made.back().surface.get());
}

void rolled(benchmark::State& state) {
    const auto surface = panel();
    const Joint edge = jointOnEdge(*surface, {true, false});
    RolledEdge made;
    for (auto _ : state)
        made =
            MS_roll_edge(edge, MS_even_law(kRadius), MS_even_law(1.5), MS_even_law(kLength), false, {}, {});
    // Counts the rows of the roll, not of the sheet that goes with it.
    note(state, made.roll.get());
}

void tube(benchmark::State& state) {
    const auto surface = panel();
    const TubeSide side{jointOnEdge(*surface, {true, false}), MS_even_law(kRadius), {}};
    std::vector<SheetAlong> made;
    // The braces make a view of the single `side`, which has to outlive the call; as a local
    // outside the loop it does.
    for (auto _ : state) made = MS_offset_tubes({&side, 1}, false, {.aside = 1});
    note(state, made[0].surface.get());
}

void preview(benchmark::State& state) {
    const auto surface = panel();
    const Joint edge = jointOnEdge(*surface, {true, false});
    WallTask task;
    // The angle keeps its default here, unlike in wall.
    task.length = MS_even_law(kLength), task.pull = MS_even_direction({0, 0, 1});
    // Nothing reads the line afterwards, so without DoNotOptimize the compiler might drop the
    // work.
    for (auto _ : state) benchmark::DoNotOptimize(MS_wall_line(edge, task, 0.3));
}

void pipeRival(benchmark::State& state) {
    const auto surface = panel();
    TColgp_Array1OfPnt points(1, kRows);
    TColStd_Array1OfReal knots(1, kSpans + 1);
    TColStd_Array1OfInteger copies(1, kSpans + 1);
    for (int i = 0; i < kRows; ++i) {
        // Takes the control points with j = 0, those along one border of the net.
        const double* cv = surface->cv(i, 0);
        points(i + 1) = gp_Pnt(cv[0], cv[1], cv[2]);
    }
    // Knots 0 to 4, fourfold at both ends and single between: 4 + 1 + 1 + 1 + 4 = 11, which is
    // what 7 control points of degree 3 need (7 + 3 + 1). Open CASCADE refuses a curve whose
    // numbers don't match.
    for (int i = 0; i <= kSpans; ++i) knots(i + 1) = i, copies(i + 1) = i == 0 || i == kSpans ? 4 : 1;
    const TopoDS_Wire spine =
        BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(points, knots, copies, 3)));
    // With fourfold end knots the curve begins at its first control point, so the profile stands
    // right on the spine's start.
    const gp_Pnt start = points(1);
    const TopoDS_Edge profile =
        BRepBuilderAPI_MakeEdge(start, gp_Pnt(start.X(), start.Y(), start.Z() + kLength));
    TopoDS_Shape made;
    for (auto _ : state) made = BRepOffsetAPI_MakePipe(spine, profile).Shape();
    if (made.IsNull()) state.SkipWithError("fails");
}

BENCHMARK(wall)->Name("wall along edges")->Arg(1)->Arg(100)->Unit(benchmark::kMicrosecond);
BENCHMARK(pipeRival)->Name("wall along edges | Open CASCADE's pipe")->Unit(benchmark::kMicrosecond);
BENCHMARK(rolled)->Name("rolled edge with its sheet")->Unit(benchmark::kMicrosecond);
BENCHMARK(tube)->Name("tube beside an edge")->Unit(benchmark::kMicrosecond);
BENCHMARK(preview)->Name("one line of a wall")->Unit(benchmark::kMicrosecond);

}  // namespace
