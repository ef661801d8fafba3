// Faces cut by curves on them, and surfaces sewn together, beside Open CASCADE's splitter and sewing. The counters tell what came
// out.
#include <benchmark/benchmark.h>

#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <numbers>
#include <vector>

#include "nurbs/curves/conics.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/regions/uv_regions.h"

namespace {

// ---- A plate with rows of circles, each of which touches none and lies across one of the lines between them

constexpr double kRadius = 0.3;

// Cuts a square of side by side unit cells with a line through the middle of each row and a circle
// in each cell. Circles of radius 0.3 stand 1 apart, which leaves 0.4 between neighbours. With a
// side of 4, the 4 lines make 5 strips and halve 16 circles into 32 pieces, so 37 regions are to
// be expected; in general it is side + 1 + 2 * side * side.
void CutPlate(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    const double corners[4][3] = {
        {0, 0, 0}, {0, double(side), 0}, {double(side), 0, 0}, {double(side), double(side), 0}};
    const ZqOwned<zq_surface> plate(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
    // Both parameter ranges become 0 to side, so that the curves, which have two coordinates and
    // lie in the parameters, can be given in units of cells.
    zq_srf_chv_lnu(plate.get(), 0, side), zq_srf_chv_lnv(plate.get(), 0, side);
    const ZqOwnedFaces whole(zq_face_srf(plate.get()));
    // Owns the curves throughout the timed loop, while the list after it only borrows them.
    std::vector<ZqOwned<zq_spline>> made;
    std::vector<const zq_spline*> curves;
    const double up[] = {0, 0, 1};
    for (int i = 0; i < side; ++i) {
        const double from[] = {0, i + 0.5}, to[] = {double(side), i + 0.5};
        made.emplace_back(zq_bs_line_2pt(from, to, 2));
        for (int j = 0; j < side; ++j) {
            const double centre[] = {j + 0.5, i + 0.5, 0};
            made.emplace_back(zq_bs_cir_CrN(centre, kRadius, up, 2));
        }
    }
    for (const auto& curve : made) curves.push_back(curve.get());
    size_t regions = 0;
    for (auto _ : state) regions = MO_uv_regions(whole.get(), curves, 1e-6).size();
    state.counters["regions"] = static_cast<double>(regions);
}

// Counts visits, not distinct shapes: the explorer meets a subshape again under each parent that
// shares it. That does for the faces of a split plate, but an edge between two faces would count
// twice.
int countOf(const TopoDS_Shape& shape, TopAbs_ShapeEnum kind) {
    int count = 0;
    for (TopExp_Explorer each(shape, kind); each.More(); each.Next()) ++count;
    return count;
}

// The same plate, lines and circles as in CutPlate, but as edges in space instead of curves in the
// parameters. They are made once, before the clock starts, so only the splitting and the count of
// its faces are timed.
void CutPlateOpenCascade(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    const gp_Pln plane(gp_Pnt(0, 0, 0), gp_Dir(0, 0, 1));
    TopTools_ListOfShape plates, curves;
    plates.Append(BRepBuilderAPI_MakeFace(plane, 0, side, 0, side).Shape());
    for (int i = 0; i < side; ++i) {
        curves.Append(BRepBuilderAPI_MakeEdge(gp_Pnt(0, i + 0.5, 0), gp_Pnt(side, i + 0.5, 0)).Shape());
        for (int j = 0; j < side; ++j)
            curves.Append(BRepBuilderAPI_MakeEdge(
                              gp_Circ(gp_Ax2(gp_Pnt(j + 0.5, i + 0.5, 0), gp_Dir(0, 0, 1)), kRadius))
                              .Shape());
    }
    int regions = 0;
    for (auto _ : state) {
        // A splitter keeps its arguments and its result, so each round starts with a new one.
        BRepAlgoAPI_Splitter splitter;
        splitter.SetArguments(plates);
        splitter.SetTools(curves);
        splitter.SetRunParallel(true);
        splitter.Build();
        regions = countOf(splitter.Shape(), TopAbs_FACE);
    }
    state.counters["regions"] = regions;
}

// ---- Hills in square patches

double heightAt(double x, double y) {
    // Stays within 0.5 of zero. Stitch and StitchOpenCascade both take their control points from
    // it, so both libraries sew the same hills.
    return 0.5 * std::sin(0.9 * x) * std::cos(0.7 * y);
}

// Cuts one cubic surface into side by side patches at whole parameters and has them sewn together
// again. Neighbours come from the same surface, so their common edges agree but for rounding, far
// below the tolerance of 1e-4.
void Stitch(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    const ZqOwned<zq_surface> hills(zq_bld_srf(3, 3, 3, side, side, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(hills.get()), zq_set_srf_sim_knv(hills.get());
    // A cubic with side spans has side + 3 control points in each direction.
    for (int j = 0; j < side + 3; ++j)
        for (int i = 0; i < side + 3; ++i) {
            const double place[] = {double(i), double(j), heightAt(i, j)};
            std::copy_n(place, 3, hills->cv(i, j));
        }
    double joined = 0;
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<zq_face*> faces;
        for (int i = 0; i < side; ++i)
            for (int j = 0; j < side; ++j) {
                // partIn changes the surface it is given, so each patch starts from a copy of the
                // whole.
                const ZqOwned<zq_surface> patch(zq_srf_copy(hills.get()));
                nurbs::partIn(*patch, false, i, i + 1);
                nurbs::partIn(*patch, true, j, j + 1);
                faces.push_back(zq_face_srf(patch.get()));
            }
        state.ResumeTiming();
        const auto shells = nurbs::stitched(faces, 1e-4);
        state.PauseTiming();
        // Each patch has four edges. Those without a twin are on the border, and the others pair
        // up, two to a joint. With a side of 4 that is 64 edges, 16 of them on the border, and (64
        // - 16) / 2 = 24 joints. Only the first shell is looked at, so the number holds when all
        // patches end up in one.
        joined = (4.0 * side * side - zq_n_sh_null_twin(shells[0].get())) / 2;
        // The shells go out of scope after this, so freeing them is part of the time.
        state.ResumeTiming();
    }
    state.counters["joined"] = joined;
}

void StitchOpenCascade(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    // Open CASCADE's arrays are given bounds from 1 here, hence the + 1 at each index.
    TColgp_Array2OfPnt poles(1, side + 3, 1, side + 3);
    for (int j = 0; j < side + 3; ++j)
        for (int i = 0; i < side + 3; ++i) poles.SetValue(i + 1, j + 1, gp_Pnt(i, j, heightAt(i, j)));
    TColStd_Array1OfReal knots(1, side + 1);
    TColStd_Array1OfInteger copies(1, side + 1);
    for (int i = 0; i <= side; ++i) {
        knots.SetValue(i + 1, i);
        // The end knots of a cubic count four times here. With a side of 4 the copies are 4, 1, 1,
        // 1, 4, in all 11, which is what 7 poles of degree 3 need: 7 + 3 + 1.
        copies.SetValue(i + 1, i == 0 || i == side ? 4 : 1);
    }
    std::vector<TopoDS_Shape> faces;
    for (int i = 0; i < side; ++i)
        for (int j = 0; j < side; ++j) {
            // Segment cuts the surface in place, so each patch needs a whole one of its own.
            const Handle(Geom_BSplineSurface) patch =
                new Geom_BSplineSurface(poles, knots, knots, copies, copies, 3, 3);
            patch->Segment(i, i + 1, j, j + 1);
            faces.push_back(BRepBuilderAPI_MakeFace(patch, 1e-6).Shape());
        }
    int joined = 0;
    for (auto _ : state) {
        BRepBuilderAPI_Sewing sewing(1e-4);
        for (const TopoDS_Shape& face : faces) sewing.Add(face);
        sewing.Perform();
        // Counts edges shared between faces, to set beside the joints that Stitch works out: 24
        // for a side of 4.
        joined = sewing.NbContigousEdges();
    }
    state.counters["joined"] = joined;
}

// The largest plate has 30 lines and 900 circles, which should give 31 + 1800 = 1831 regions.
BENCHMARK(CutPlate)
    ->Name("cut a plate into regions")
    ->Arg(4)
    ->Arg(10)
    ->Arg(30)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(CutPlateOpenCascade)
    ->Name("cut a plate into regions | Open CASCADE")
    ->Arg(4)
    ->Arg(10)
    ->Arg(30)
    ->Unit(benchmark::kMillisecond);
// A side of 100 means 10,000 patches. Wall time is taken, so that work on other threads would
// count as well.
BENCHMARK(Stitch)
    ->Name("stitch patches")
    ->Arg(4)
    ->Arg(10)
    ->Arg(100)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(StitchOpenCascade)
    ->Name("stitch patches | Open CASCADE")
    ->Arg(4)
    ->Arg(10)
    ->Arg(100)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
