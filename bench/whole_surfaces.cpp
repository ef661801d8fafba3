// Trimmed faces that become whole surfaces within 0.001 of 100, beside Open CASCADE's filling of the same four sides.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepOffsetAPI_MakeFilling.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_PointsToBSpline.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/rebuild/whole_surface.h"

namespace {

constexpr double kTolerance = 1e-3;
constexpr int kPoints = 12;

double heightAt(double x, double y) {
    return 8 * std::sin(0.05 * x) * std::cos(0.06 * y);
}

ZqOwned<zq_surface> makeHill() {
    ZqOwned<zq_surface> hill(zq_bld_srf(3, 3, 3, kPoints - 3, kPoints - 3, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(hill.get()), zq_set_srf_sim_knv(hill.get());
    for (int j = 0; j < kPoints; ++j)
        for (int i = 0; i < kPoints; ++i) {
            const double x = 100.0 * i / (kPoints - 1), y = 100.0 * j / (kPoints - 1);
            const double point[] = {x, y, heightAt(x, y)};
            std::copy_n(point, 3, hill->cv(i, j));
        }
    return hill;
}

constexpr double kCorners[][2] = {{4.5, 1.5}, {7.5, 4.5}, {4.5, 7.5}, {1.5, 4.5}};

/// A square of the parameter plane, turned by 45 degrees.
ZqOwnedFaces makeFace(const zq_surface& hill) {
    ZqOwnedFaces face(zq_face_srf(&hill));
    face->outer = zq_bld_bnd(nullptr, nullptr, face.get(), 0);
    for (int i = 0; i < 4; ++i) {
        zq_spline* side = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
        std::copy_n(kCorners[i], 2, side->cv(0)), std::copy_n(kCorners[(i + 1) % 4], 2, side->cv(1));
        zq_bld_te(nullptr, nullptr, face->outer, nullptr, 0, 0, 0, 0, zq_crv_bs(side), 0);
    }
    return face;
}

void makeWhole(benchmark::State& state) {
    const ZqOwned<zq_surface> hill = makeHill();
    const ZqOwnedFaces face = makeFace(*hill);
    WholeSurface whole;
    for (auto _ : state) whole = MS_whole_surface(face.get(), {.tolerance = kTolerance});
    state.counters["off"] = whole.deviation;
    state.counters["points"] = whole.surface ? whole.surface->u.cvCount() * whole.surface->v.cvCount() : 0;
}

void makeWholeByFilling(benchmark::State& state) {
    const ZqOwned<zq_surface> hill = makeHill();
    const auto at = [&](double s, double t) {  // in the square
        double point[3];
        zq_eval_srf_0(4.5 + 3 * (s - t), 1.5 + 3 * (s + t), hill.get(), point);
        return gp_Pnt(point[0], point[1], point[2]);
    };
    constexpr int kAlong = 40, kInside = 12;
    Handle(Geom_Surface) patch;
    for (auto _ : state) {
        BRepOffsetAPI_MakeFilling filling(3, 15, 2, false, 1e-5, kTolerance, 0.01, 0.1, 8, 16);
        for (int side = 0; side < 4; ++side) {
            TColgp_Array1OfPnt points(0, kAlong);
            for (int i = 0; i <= kAlong; ++i) {
                const double t = double(i) / kAlong;
                points(i) = side == 0   ? at(t, 0)
                            : side == 1 ? at(1, t)
                            : side == 2 ? at(1 - t, 1)
                                        : at(0, 1 - t);
            }
            const Handle(Geom_BSplineCurve) curve =
                GeomAPI_PointsToBSpline(points, 3, 8, GeomAbs_C2, kTolerance / 3).Curve();
            filling.Add(BRepBuilderAPI_MakeEdge(curve).Edge(), GeomAbs_C0);
        }
        for (int i = 1; i < kInside; ++i)
            for (int j = 1; j < kInside; ++j) filling.Add(at(double(i) / kInside, double(j) / kInside));
        filling.Build();
        if (!filling.IsDone()) return state.SkipWithError("no filling");
        patch = BRep_Tool::Surface(TopoDS::Face(filling.Shape()));
    }
    double off = 0;
    for (int i = 0; i <= 30; ++i)
        for (int j = 0; j <= 30; ++j) {
            const GeomAPI_ProjectPointOnSurf nearest(at(i / 30.0, j / 30.0), patch);
            if (nearest.NbPoints() > 0) off = std::max(off, nearest.LowerDistance());
        }
    const auto net = Handle(Geom_BSplineSurface)::DownCast(patch);
    state.counters["off"] = off;
    state.counters["points"] = net.IsNull() ? 0 : net->NbUPoles() * net->NbVPoles();
}

BENCHMARK(makeWhole)->Name("make a face whole")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(makeWholeByFilling)
    ->Name("make a face whole | Open CASCADE")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
