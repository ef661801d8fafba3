// A hole in a free surface is closed up to curvature, beside Open CASCADE's filling held to the same edges; one edge of a panel follows
// its neighbour; and surfaces follow each other in a chain. The counters tell how far the joints are off at most.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepOffsetAPI_MakeFilling.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomLProp_SLProps.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <numbers>

#include "commands/commands.h"
#include "commands/editors/align.h"
#include "events/events.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes/joints/joints.h"
#include "universe/universe.h"

namespace {

using Surface = ZqOwned<zq_surface>;
// One span with 6 by 6 points.
constexpr int kDegree = 5;

/// 900 wide and long, waved by 40.
void place(int i, int j, double* P) {
    // These are places of control points, 180 apart, and the surface passes through the corner
    // ones but not through all. For i = 2, j = 0 the point is (360, 0, 37.3).
    const double x = 900. * i / kDegree, y = 900. * j / kDegree;
    P[0] = x, P[1] = y, P[2] = 40 * std::sin(x / 300) * std::cos(y / 250);
}
Surface whole() {
    Surface s(zq_bld_srf_Bez(3, kDegree, kDegree, 0));
    for (int j = 0; j <= kDegree; ++j)
        for (int i = 0; i <= kDegree; ++i) place(i, j, s->cv(i, j));
    return s;
}
// Cuts a piece out of the one surface, first along u, then along v. Since all pieces come from the
// same polynomial, neighbours fit together in every derivative, and so the hole is known to have a
// perfect filling.
Surface part(double u0, double u1, double v0, double v1) {
    Surface s = whole();
    nurbs::partIn(*s, false, u0, u1);
    nurbs::partIn(*s, true, v0, v1);
    return s;
}
// Ranges u0, u1, v0, v1 of the pieces around the middle square from 0.3 to 0.7, in the order
// below, right, above, left when u points right and v up. The tests on `e` further down rest on
// this order: even pieces join along a line of constant v, odd ones along constant u.
const double kParts[4][4] = {{0.3, 0.7, 0, 0.3}, {0.7, 1, 0.3, 0.7}, {0.3, 0.7, 0.7, 1}, {0, 0.3, 0.3, 0.7}};

struct Hole {
    Hole() {
        for (int e = 0; e < 4; ++e) {
            around[e] = part(kParts[e][0], kParts[e][1], kParts[e][2], kParts[e][3]);
            // The first flag picks a line of constant v, the second the end of the range rather
            // than its start. For e = 0 the patch gives its edge at the start of v and the piece
            // below its edge at the end of v; for e = 1 it is the end of u against the start of u.
            tasks.push_back(
                {{e % 2 == 0, e == 1 || e == 2}, jointOnEdge(*around[e], {e % 2 == 0, e == 0 || e == 3})});
        }
        // The true middle piece, whose 16 inner points are then pressed down to height 0. The
        // outer ring keeps its places, so the edges still fit at the outset while slope and
        // curvature across them are lost.
        flat = part(0.3, 0.7, 0.3, 0.7);
        for (int j = 1; j < kDegree; ++j)
            for (int i = 1; i < kDegree; ++i) flat->cv(i, j)[2] = 0;
    }
    Surface around[4], flat;
    std::vector<JointTask> tasks;
};
// Angles are in radians, 1.7e-4 being about a hundredth of a degree. Open CASCADE is given the
// same 1e-3, 1.7e-4 and 0.01 as its tolerances in space, angle and curvature; keep the two in
// step.
constexpr JointDeviation kAsked{1e-3, 1.7e-4, 0.01, 0.05};

// `points` is the size of the resulting net, a measure of what the accuracy was bought with.
void report(benchmark::State& state, const JointDeviation& left, int points) {
    state.counters["gap"] = left.gap;
    state.counters["degrees"] = left.angle * 180 / std::numbers::pi;
    state.counters["points"] = points;
}

void CloseAHole(benchmark::State& state) {
    const Hole hole;
    Surface patch;
    JointAlignment result;
    for (auto _ : state) {
        // `closeJoints` changes the patch in place, so each round needs a fresh copy; without it
        // the second round would start from a closed hole. The last patch is kept for the
        // counters.
        patch.reset(zq_srf_copy(hole.flat.get()));
        result = closeJoints(*patch, hole.tasks, kAsked);
    }
    if (!result.reached) state.SkipWithError("the hole stays open");
    state.counters["curvature"] = result.left.curvature;
    report(state, result.left, patch->u.cvCount() * patch->v.cvCount());
}
BENCHMARK(CloseAHole)->Name("close a hole to curvature")->Unit(benchmark::kMillisecond);

void OpenCascade(benchmark::State& state) {
    TColgp_Array2OfPnt points(1, kDegree + 1, 1, kDegree + 1);
    for (int j = 0; j <= kDegree; ++j)
        for (int i = 0; i <= kDegree; ++i) {
            double P[3];
            place(i, j, P);
            points(i + 1, j + 1) = gp_Pnt(P[0], P[1], P[2]);
        }
    // Two knots of multiplicity 6, the degree plus one, make a single span from 0 to 1, so that
    // `kParts` can be used as parameters here too.
    TColStd_Array1OfReal knots(1, 2);
    knots(1) = 0, knots(2) = 1;
    TColStd_Array1OfInteger multiplicities(1, 2);
    multiplicities.Init(kDegree + 1);
    const Handle(Geom_BSplineSurface) surface =
        new Geom_BSplineSurface(points, knots, knots, multiplicities, multiplicities, kDegree, kDegree);
    Handle(Geom_Surface) patch;
    for (auto _ : state) {
        // Arguments in order: degree 3, 15 points on each curve, 2 iterations, no anisotropy, the
        // tolerances in parameters, space, angle and curvature, then at most degree 8 and 16
        // segments.
        BRepOffsetAPI_MakeFilling filling(3, 15, 2, false, 1e-5, 1e-3, 1.7e-4, 0.01, 8, 16);
        for (int e = 0; e < 4; ++e) {
            const double* d = kParts[e];
            const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, d[0], d[1], d[2], d[3], 1e-7);
            // The middle of the edge that the piece shares with the hole: (0.5, 0.3), (0.7, 0.5),
            // (0.5, 0.7) and (0.3, 0.5) for e from 0 to 3.
            const double u = (e % 2 == 0) ? 0.5
                             : e == 1     ? 0.7
                                          : 0.3,
                         v = (e % 2 == 1) ? 0.5
                             : e == 2     ? 0.7
                                          : 0.3;
            const gp_Pnt middle = surface->Value(u, v);
            // Which of the face's four edges borders on the hole is told by its middle point; the
            // other three have theirs far away from it. The face goes along as support, because
            // curvature across an edge cannot be had from the edge alone.
            for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
                double from, to;
                const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edges.Current()), from, to);
                if (curve->Value((from + to) / 2).Distance(middle) < 1e-3)
                    filling.Add(TopoDS::Edge(edges.Current()), face, GeomAbs_G2);
            }
        }
        filling.Build();
        if (!filling.IsDone()) return state.SkipWithError("no filling");
        patch = BRep_Tool::Surface(TopoDS::Face(filling.Shape()));
    }
    JointDeviation left;
    // The result is measured here on 101 points along each of two edges of the hole, u = 0.3 and v
    // = 0.3, against the surface that the pieces were cut from.
    for (int i = 0; i <= 100; ++i)
        for (const bool atV : {false, true}) {
            const double t = 0.3 + 0.4 * i / 100, u = atV ? t : 0.3, v = atV ? 0.3 : t;
            const GeomAPI_ProjectPointOnSurf nearest(surface->Value(u, v), patch);
            // Without a foot point the calls below would throw.
            if (nearest.NbPoints() == 0) continue;
            double a, b;
            nearest.LowerDistanceParameters(a, b);
            left.gap = std::max(left.gap, nearest.LowerDistance());
            // The sine from the cross product has no sign, so a patch whose normal points the
            // other way is not counted as off. The minimum keeps rounding from pushing `asin` out
            // of its range.
            const gp_Dir n = GeomLProp_SLProps(patch, a, b, 1, 1e-9).Normal(),
                         m = GeomLProp_SLProps(surface, u, v, 1, 1e-9).Normal();
            left.angle = std::max(left.angle, std::asin(std::min(1.0, n.XYZ().Crossed(m.XYZ()).Modulus())));
        }
    // The cast gives null for any other kind of surface, and the counter then shows 0.
    const auto net = Handle(Geom_BSplineSurface)::DownCast(patch);
    report(state, left, net.IsNull() ? 0 : net->NbUPoles() * net->NbVPoles());
}
BENCHMARK(OpenCascade)->Name("close a hole to curvature | Open CASCADE")->Unit(benchmark::kMillisecond);

void AlignAnEdge(benchmark::State& state) {
    const Hole hole;
    // Takes edge and neighbour from the first task and replaces just the order, which is the
    // benchmark's argument from 0 to 3.
    const JointTask task{hole.tasks[0].edge, hole.tasks[0].joint, static_cast<JointOrder>(state.range(0))};
    JointAlignment result;
    for (auto _ : state) {
        const Surface panel(zq_srf_copy(hole.flat.get()));
        result = alignEdges(*panel, {&task, 1}, kAsked);
    }
    if (!result.reached) state.SkipWithError("the joint stays open");
    // The panel is gone with the loop, so this is the net it was copied with, 36 points.
    report(state, result.left, (kDegree + 1) * (kDegree + 1));
}
BENCHMARK(AlignAnEdge)->Name("align an edge, by order")->DenseRange(0, 3)->Unit(benchmark::kMicrosecond);

/// Each surface keeps to the one before, and all have to be looked at again.
void Chain(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    Dag_node* last = nullptr;
    // One panel more than the argument: 10 gives eleven panels and ten joints.
    for (int k = 0; k <= state.range(0); ++k) {
        // `release` gives the surface up to the node made from it below.
        zq_surface* shape = part(0, 1, 0, 1).release();
        for (int j = 0; j <= kDegree; ++j)
            for (int i = 0; i <= kDegree; ++i) shape->cv(i, j)[1] += 900. * k;
        Dag_node* node = DAG_new_surface_node(shape, "panel");
        DAG_insert_below(VO_getWorld(), node);
        if (last) {
            auto made = std::make_unique<Align>();
            made->setSlave(DagNodeInstance(node), 0);
            // The master is the far edge in v of the panel before, so a change there has to pass
            // through all later panels.
            made->setMasters(
                0, {MoContact(DagNodeInstance(last), MO_CmdContact::AtV, DAG_get_zq_surface(last)->v.end())});
            made->sides[0].order = JointOrder::Curvature;
            MO_cmd_install(MO_cmd_add(Align::kNumber, std::move(made)));
        }
        last = node;
    }
    // All are carried out once beforehand, so the loop times updates of a chain that is already
    // aligned.
    for (MO_Command* command : MO_commands()) MO_cmd_execute(command);
    for (auto _ : state) {
        for (MO_Command* command : MO_commands()) MO_cmd_modified(command);
        MSG_send_update();
    }
    state.SetComplexityN(state.range(0));
    // The commands refer to nodes in the universe and so go before it.
    MO_cmd_free_all();
    VO_freeUniverse(&universe, false);
}
BENCHMARK(Chain)
    ->Name("a chain of aligned surfaces is updated")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
