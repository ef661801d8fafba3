// Fills the corner where a rounded edge turns, between the rounding's straight parts, a round wall and the flat top, beside
// Open CASCADE's filling. The counters tell how far each is off along its edges at most, in degrees and length, and how many
// control points it takes.
#include <benchmark/benchmark.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepOffsetAPI_MakeFilling.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomLProp_SLProps.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/corner_patch.h"

namespace {

// Fits a patch into the same corner with two libraries and measures both against the exact shape,
// a piece of a torus with radii 20 and 5 that turns 90 degrees both ways. Each benchmark builds
// the four neighbouring surfaces first, then fits inside the timed loop and keeps its last patch.
// After the loop, alongTheJoints hands out exact places and normals, and the callback finds the
// nearest point of the patch and keeps the worst gap and angle. Both end in report, so their
// counters can be compared. The three constants tie the surfaces to the places that are checked,
// so they have to change together.
constexpr double kMajor = 20, kMinor = 5, kQuarter = std::numbers::pi / 2;

/// Visits places all round the corner, with the normal that the neighbours have there.
template <class Visit>
void alongTheJoints(Visit visit) {
    // The edges go round in order: v = 0, u = 90 degrees, v = 90 degrees, u = 0. Both ends of an
    // edge are visited, so a corner point comes up twice, which does no harm to a maximum.
    for (int edge = 0; edge < 4; ++edge)
        for (int k = 0; k <= 100; ++k) {
            // Even edges run along u and odd ones along v, while the other parameter stays at
            // `end`. Edge 1 with k = 50 gives u = 90 and v = 45 degrees.
            const double t = kQuarter * k / 100, end = edge == 1 || edge == 2 ? kQuarter : 0;
            const double u = edge % 2 == 0 ? t : end, v = edge % 2 == 0 ? end : t;
            // The normal of a torus points away from the circle in the middle of its tube, so the
            // place is that circle's point moved by kMinor along it: u = v = 0 gives (25, 0, 0),
            // and v = 90 degrees gives (20, 0, 5).
            const gp_Dir normal(std::cos(v) * std::cos(u), std::cos(v) * std::sin(u), std::sin(v));
            visit(gp_Pnt(kMajor * std::cos(u), kMajor * std::sin(u), 0).Translated(kMinor * gp_Vec(normal)),
                  normal);
        }
}

void report(benchmark::State& state, double gap, double degrees, int points) {
    state.counters["gap"] = gap;
    state.counters["degrees"] = degrees;
    state.counters["points"] = points;
}

double degreesBetween(const gp_Dir& a, const gp_Dir& b) {
    // The cross product of unit vectors is as long as the sine of their angle. Opposite normals
    // therefore count as equal, and it doesn't matter which way a patch faces. Without the
    // minimum, a length rounded to just above 1 would make asin return NaN.
    return std::asin(std::min(1.0, a.XYZ().Crossed(b.XYZ()).Modulus())) * 180 / std::numbers::pi;
}

void Ours(benchmark::State& state) {
    const double centre[3] = {}, axis[] = {0, 0, 1}, x[] = {1, 0, 0};
    const ZqOwned<zq_surface> torus(
        zq_srf_tor_seg(centre, axis, kMajor, kMinor, x, 0, kQuarter, 0, kQuarter));
    // In the order of the torus's edges: down for the wall, then along -x and -y for the straight
    // roundings at the two ends. The third entry stays unused, because the flat top is ruled
    // instead of extruded.
    const double ways[4][3] = {{0, 0, -1}, {-1, 0, 0}, {}, {0, -1, 0}};
    ZqOwned<zq_surface> around[4];
    PatchTask task;
    for (int e = 0; e < 4; ++e) {
        const ZqOwned<zq_spline> edge(zq_bs_srf_e(torus.get(), e)), inner(zq_bs_srf_e(torus.get(), e));
        // Halving x and y but not z shrinks the upper arc from radius 20 to 10 at the same height
        // of 5, so the sheet ruled between the two arcs is flat.
        for (int i = 0; i < inner->cvCount(); ++i) inner->cv(i)[0] /= 2, inner->cv(i)[1] /= 2;
        around[e].reset(e == 2 ? zq_srf_rule(edge.get(), inner.get(), 0, 1)
                               : zq_srf_extr_bs(edge.get(), ways[e], 10, 0, 1));
        // The surfaces stay in `around`, outside this loop, so they live on while the task with
        // their joints is used.
        task.neighbours[e].joint = jointOnEdge(*around[e], {true, false});
    }
    const int i = torus->u.cvCount() - 1, j = torus->v.cvCount() - 1;
    // The fit starts from the four corner points alone. They lie in one plane, x + y + z = 25, so
    // the start knows nothing of the roundness.
    const ZqOwned<zq_surface> start(
        zq_srf_bilin(torus->cv(0, 0), torus->cv(0, j), torus->cv(i, 0), torus->cv(i, j)));
    zq_srf_up_mu_mv(start.get(), 5, 5);

    CornerPatch patch;
    for (auto _ : state) patch = MS_fit_corner_patch(start.get(), task);
    if (!patch.closed) state.SkipWithError("the corner stays open");
    double gap = 0, degrees = 0;
    alongTheJoints([&](const gp_Pnt& place, const gp_Dir& normal) {
        double uv[2], P[3], N[3];
        const double at[] = {place.X(), place.Y(), place.Z()};
        zq_cls_pt_srf(patch.surface.get(), at, uv);
        // The nearest point's parameters are evaluated again for the place and the normal there.
        // gp_Dir brings the normal to unit length, which degreesBetween needs.
        zq_eval2_0normal(uv[0], uv[1], patch.surface.get(), P, N);
        gap = std::max(gap, place.Distance(gp_Pnt(P[0], P[1], P[2])));
        degrees = std::max(degrees, degreesBetween(normal, gp_Dir(N[0], N[1], N[2])));
    });
    report(state, gap, degrees, patch.surface->u.cvCount() * patch.surface->v.cvCount());
}

/// Adds the edge of a face that lies on the corner's.
void constrain(BRepOffsetAPI_MakeFilling& filling, const Handle(Geom_Surface) & surface, double v0,
               double v1) {
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, 0, kQuarter, v0, v1, 1e-7);
    // In all four surfaces v = 0 is the joint with the corner, and u runs over 90 degrees along
    // it, so this is the middle of the joint.
    const gp_Pnt middle = surface->Value(kQuarter / 2, 0);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
        const BRepAdaptor_Curve curve(TopoDS::Edge(edges.Current()));
        // An edge is recognised by its middle. For the wall, the arc at v = -10 has its middle 10
        // lower and the upright sides have theirs elsewhere, so one edge remains. It is added with
        // its face, so that G1 has something to be tangent to.
        if (curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).Distance(middle) < 1e-6)
            filling.Add(TopoDS::Edge(edges.Current()), face, GeomAbs_G1);
    }
}

void OpenCascade(benchmark::State& state) {
    const gp_Dir x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    const Handle(Geom_Surface) wall =
        new Geom_CylindricalSurface(gp_Ax3(gp_Pnt(0, 0, 0), z, x), kMajor + kMinor);
    // The line starts above the tube's middle and runs towards the axis, so v from 0 to 10 covers
    // the ring between radius 20 and 10, as in Ours.
    const Handle(Geom_Surface) top = new Geom_SurfaceOfRevolution(
        new Geom_Line(gp_Pnt(kMajor, 0, kMinor), x.Reversed()), gp_Ax1(gp_Pnt(0, 0, 0), z));
    // With the axis along -y and x as the first direction, u = 0 points outwards and u = 90
    // degrees points up, like v on the torus.
    const Handle(Geom_Surface) before =
        new Geom_CylindricalSurface(gp_Ax3(gp_Pnt(kMajor, 0, 0), y.Reversed(), x), kMinor);
    const Handle(Geom_Surface) behind =
        new Geom_CylindricalSurface(gp_Ax3(gp_Pnt(0, kMajor, 0), x, y), kMinor);

    Handle(Geom_Surface) patch;
    for (auto _ : state) {
        // A filling is built once, so each turn makes a new one and adds its edges again. The
        // angular tolerance of 1.7e-4 radians is about 0.01 degrees; the last two numbers cap the
        // degree at 8 and the segments at 16.
        BRepOffsetAPI_MakeFilling filling(3, 15, 2, false, 1e-5, 1e-4, 1.7e-4, 0.1, 8, 16);
        constrain(filling, wall, -10, 0);
        constrain(filling, behind, -10, 0);
        constrain(filling, top, 0, 10);
        constrain(filling, before, 0, 10);
        filling.Build();
        if (!filling.IsDone()) return state.SkipWithError("no filling");
        patch = BRep_Tool::Surface(TopoDS::Face(filling.Shape()));
    }
    double gap = 0, degrees = 0;
    alongTheJoints([&](const gp_Pnt& place, const gp_Dir& normal) {
        const GeomAPI_ProjectPointOnSurf nearest(place, patch);
        // A place without a perpendicular foot on the patch is left out of both maxima.
        if (nearest.NbPoints() == 0) return;
        double u, v;
        nearest.LowerDistanceParameters(u, v);
        gap = std::max(gap, nearest.LowerDistance());
        degrees = std::max(degrees, degreesBetween(normal, GeomLProp_SLProps(patch, u, v, 1, 1e-9).Normal()));
    });
    // The cast gives null for a surface that is no B-spline, and the counter then shows 0.
    const auto net = Handle(Geom_BSplineSurface)::DownCast(patch);
    report(state, gap, degrees, net.IsNull() ? 0 : net->NbUPoles() * net->NbVPoles());
}

BENCHMARK(Ours)->Name("fill a corner")->Unit(benchmark::kMillisecond);
BENCHMARK(OpenCascade)->Name("fill a corner | Open CASCADE")->Unit(benchmark::kMillisecond);

}  // namespace
