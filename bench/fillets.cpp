// Fillets along edges, and all edges of a box rounded with their corners, beside Open CASCADE's. The counters tell how many control points
// each takes, and how far it is off the ball's way at most.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Tool.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/fillets/ball_paths.h"
#include "shapes/fillets/rounds.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;

// Shared by both libraries' fillets and by offBall(), which measures against it.
constexpr double kRadius = 0.8;

/// Hills and a bent wall that stand on one edge.
struct Valley {
    // Builds each side twice from the same control points, once for each library; index 0 is the
    // floor and 1 the wall. In the row j = 0 the rise is 0, so both sides have their points at (i,
    // 0, foot) there and share that edge exactly. Seven rows of points belong to the 4 spans
    // across.
    explicit Valley(int spans) : length(spans) {
        for (const bool isWall : {false, true}) {
            ZqOwned<zq_surface>& s = ours[isWall];
            s.reset(zq_bld_srf(3, 3, 3, spans, 4, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
            zq_set_srf_sim_knu(s.get()), zq_set_srf_sim_knv(s.get());
            TColgp_Array2OfPnt poles(1, spans + 3, 1, 7);
            for (int i = 0; i < spans + 3; ++i)
                for (int j = 0; j < 7; ++j) {
                    // The foot is the wave of the common edge. The rise grows with j, so the sides
                    // bend more the farther they are from it.
                    const double foot = 0.3 * std::sin(0.8 * i),
                                 rise = 0.15 * j * std::sin(0.6 * i + 0.4 * j);
                    // The floor goes out along y and the wall goes up along z; the rise bends each
                    // of them in the other direction.
                    const double place[] = {double(i), isWall ? rise : double(j), foot + (isWall ? j : rise)};
                    std::copy_n(place, 3, s->cv(i, j));
                    poles.SetValue(i + 1, j + 1, gp_Pnt(place[0], place[1], place[2]));
                }
            const auto knots = [](int count) {
                TColStd_Array1OfReal values(1, count + 1);
                for (int i = 0; i <= count; ++i) values.SetValue(i + 1, i);
                return values;
            };
            const auto copies = [](int count) {
                TColStd_Array1OfInteger values(1, count + 1);
                // For 4 spans this gives 4, 1, 1, 1, 4, in all 11, as 7 poles of degree 3 need: 7
                // + 3 + 1.
                for (int i = 0; i <= count; ++i) values.SetValue(i + 1, i == 0 || i == count ? 4 : 1);
                return values;
            };
            theirs[isWall] =
                new Geom_BSplineSurface(poles, knots(spans), knots(4), copies(spans), copies(4), 3, 3);
        }
    }
    /// The fillet's own surface has the radius's distance from the line of the ball's centres.
    template <class At>
    double offBall(const At& at) const {
        // Follows the ball along the valley, joins its centres into a line, and returns the most
        // by which the distance of the surface's points from that line differs from the radius.
        // The wall is marked true because its own normal, x cross z, points away from the floor;
        // the ball has to lie on the other side.
        const SideFace floor{ours[0].get()}, wall{ours[1].get(), nullptr, true};
        const FaceSide first({&floor, 1}), second({&wall, 1});
        const BallTask task{first, second, kRadius};
        // Takes the first path; at() throws if there is none, where an index would read past the
        // end.
        const BallPath path = MS_ball_paths(task).at(0);
        std::vector<Point> centres;
        constexpr int kCentres = 4000;
        // Runs to 4,000 inclusive, so there are 4,001 centres, and the loop over segments below
        // can use k + 1 up to its last round.
        for (int i = 0; i <= kCentres; ++i) {
            BallContact ball;
            path.contactAt(task, std::lerp(path.from(), path.to(), double(i) / kCentres), ball);
            // The centre is one radius from the foot on the floor, along the normal there.
            centres.push_back(ball.feet[0].at + kRadius * ball.feet[0].normal);
        }
        double most = 0;
        // Takes 11 places across the fillet and 91 along it, from 0.05 to 0.95. The ends are left
        // out, because the line of centres may stop there, and the nearest point would no longer
        // be straight across.
        for (int i = 0; i <= 10; ++i)
            for (int j = 5; j <= 95; ++j) {
                const Point place = at(i / 10., j / 100.);
                double least = HUGE_VAL;
                for (int k = 0; k < kCentres; ++k) {
                    const Vector way = centres[k + 1] - centres[k];
                    // The place's projection on the segment, as a share of its length, held to 0
                    // to 1 so that the nearest point stays on the segment. Consecutive centres
                    // have to differ, since the squared length is the divisor.
                    const double share = std::clamp(dot(place - centres[k], way) / way.length2(), 0., 1.);
                    least = std::min(least, distance(place, centres[k] + share * way));
                }
                // Counts both ways: a distance of 0.801 or of 0.799 is off by 0.001.
                most = std::max(most, std::abs(least - kRadius));
            }
        return most;
    }
    // The length of the parameter range along the edge, not one in space: the control points reach
    // on to x = spans + 2.
    double length;
    ZqOwned<zq_surface> ours[2];
    Handle(Geom_BSplineSurface) theirs[2];
};

// Makes the fillet with the document's own library, then measures the last one after the clock has
// stopped. The argument is the number of spans along the edge.
void fillet(benchmark::State& state) {
    const Valley valley(static_cast<int>(state.range(0)));
    FilletOptions options;
    options.radius = kRadius, options.gap = 2e-3, options.angle = 1e-2;
    double P[4];
    // The middle of the common edge, at v = 0; with 8 spans it is u = 4. It tells which fillet is
    // wanted.
    zq_eval_srf_0(valley.length / 2, 0, valley.ours[0].get(), P);
    options.near = Point(P);
    const SideFace floor{valley.ours[0].get()}, wall{valley.ours[1].get(), nullptr, true};
    std::vector<SurfaceFillet> made;
    for (auto _ : state) made = MS_fillet_sides(FaceSide({&floor, 1}), FaceSide({&wall, 1}), options);
    // The counters describe a single surface, so anything but one fillet counts as a failure.
    if (made.size() != 1) return state.SkipWithError("no fillet");
    const zq_surface& s = *made[0].surface;
    state.counters["points"] = s.u.cvCount() * s.v.cvCount();
    // offBall() asks with shares from 0 to 1, which are stretched here to the surface's own
    // ranges.
    state.counters["off"] = valley.offBall([&](double u, double v) {
        double Q[4];
        zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), u), std::lerp(s.v.start(), s.v.end(), v), &s, Q);
        return Point(Q);
    });
}

void filletOfTheirs(benchmark::State& state) {
    const Valley valley(static_cast<int>(state.range(0)));
    // The two faces are made separately, so each has its own copy of the common edge. Sewing makes
    // it one edge with two faces, which the fillet maker needs.
    BRepBuilderAPI_Sewing sewing(1e-6);
    for (const auto& surface : valley.theirs) sewing.Add(BRepBuilderAPI_MakeFace(surface, 1e-6).Face());
    sewing.Perform();
    TopTools_IndexedDataMapOfShapeListOfShape edges;
    TopExp::MapShapesAndAncestors(sewing.SewedShape(), TopAbs_EDGE, TopAbs_FACE, edges);
    TopoDS_Edge edge;
    // The edge that was sewn is the one with two faces; those on the border have one. The map
    // counts from 1.
    for (int i = 1; i <= edges.Extent(); ++i)
        if (edges(i).Extent() == 2) edge = TopoDS::Edge(edges.FindKey(i));
    if (edge.IsNull()) return state.SkipWithError("no edge");
    Handle(Geom_BSplineSurface) surface;
    for (auto _ : state) {
        // Open CASCADE can fail by throwing as well as by not being done, and both end the
        // benchmark with an error.
        try {
            BRepFilletAPI_MakeFillet maker(sewing.SewedShape());
            maker.Add(kRadius, edge);
            maker.Build();
            if (!maker.IsDone()) return state.SkipWithError("not done");
            const TopTools_ListOfShape& faces = maker.Generated(edge);
            // The handle keeps the surface after the maker is gone, for the counters below.
            // Turning it into a B-spline is part of the time.
            surface = GeomConvert::SurfaceToBSplineSurface(BRep_Tool::Surface(TopoDS::Face(faces.First())));
        } catch (const Standard_Failure&) {
            return state.SkipWithError("it throws");
        }
    }
    double u0, u1, v0, v1;
    surface->Bounds(u0, u1, v0, v1);
    state.counters["points"] = surface->NbUPoles() * surface->NbVPoles();
    state.counters["off"] = valley.offBall([&](double u, double v) {
        const gp_Pnt P = surface->Value(std::lerp(u0, u1, u), std::lerp(v0, v1, v));
        return Point(P.X(), P.Y(), P.Z());
    });
}

constexpr double kBox[] = {100, 60, 40}, kRound = 6;

// Builds a box from six separate faces and twelve lines, and has all its edges rounded in one
// call. A face is found at 2 * axis + end, so the order of this first loop is what the edges below
// rely on.
void rounds(benchmark::State& state) {
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    for (int axis = 0; axis < 3; ++axis)
        for (const int end : {0, 1}) {
            // The other two axes in cyclic order, so that a cross b points along axis.
            const int a = (axis + 1) % 3, b = (axis + 2) % 3;
            double P[3] = {}, Q[3], R[3];
            P[axis] = end * kBox[axis];
            std::copy_n(P, 3, Q), std::copy_n(P, 3, R);
            Q[a] = kBox[a], R[b] = kBox[b];
            // Swapping the two directions at end 0 turns the normal round, so that all six point
            // out of the box.
            const ZqOwned<zq_surface> s(zq_srf_pln(P, end ? Q : R, end ? R : Q));
            faces.push_back(owned.emplace_back(zq_face_srf(s.get())).get());
        }
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<RoundEdge> edges;
    for (int axis = 0; axis < 3; ++axis)
        for (const int atA : {0, 1})
            for (const int atB : {0, 1}) {
                const int a = (axis + 1) % 3, b = (axis + 2) % 3;
                auto& line = curves.emplace_back(zq_bld_bs(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN));
                line->knots = {0, 1};
                for (const int i : {0, 1})
                    line->cv(i)[axis] = i * kBox[axis], line->cv(i)[a] = atA * kBox[a],
                    line->cv(i)[b] = atB * kBox[b];
                // Names the two faces that meet in the line. For axis 0 with atA = 1 and atB = 0
                // these are 3 and 4, the faces at y = 60 and z = 0. The pointer stays good while
                // the vector grows, since only the owners move.
                edges.push_back({{2 * a + atA, 2 * b + atB}, line.get(), kRound});
            }
    Rounds made;
    for (auto _ : state) made = MS_round_edges(faces, edges, {});
    // A box has eight corners, and each must have got its own patch where three rounds meet.
    if (made.corners.size() != 8) state.SkipWithError("corners are missing");
}

/// Separate blocks, one edge each.
void manyEdges(benchmark::State& state) {
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<RoundEdge> edges;
    for (int i = 0; i < state.range(0); ++i) {
        // The blocks are 20 apart and their sheets reach 10 from the edge, so with a radius of 3
        // no round comes near the next block.
        const double y = 20 * i, a[] = {0, y, 0}, b[] = {50, y, 0}, along[] = {0, y + 10, 0},
                     up[] = {0, y, 10};
        for (const double* other : {along, up}) {
            const ZqOwned<zq_surface> s(zq_srf_pln(a, b, other));
            faces.push_back(owned.emplace_back(zq_face_srf(s.get())).get());
        }
        auto& line = curves.emplace_back(zq_bld_bs(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN));
        line->knots = {0, 1};
        std::copy_n(a, 3, line->cv(0)), std::copy_n(b, 3, line->cv(1));
        // Each block adds two faces, so block 3 has the faces 6 and 7.
        edges.push_back({{2 * i, 2 * i + 1}, line.get(), 3});
    }
    Rounds made;
    for (auto _ : state) made = MS_round_edges(faces, edges, {});
    // Only the last edge's status is checked, after the clock has stopped.
    if (made.edges.back().status != RoundStatus::Done) state.SkipWithError("an edge is missing");
}

// The same box and radius as in rounds(), but as a finished solid that already knows which faces
// share an edge. It is made once, outside the time.
void roundsOfTheirs(benchmark::State& state) {
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(kBox[0], kBox[1], kBox[2]).Shape();
    for (auto _ : state) {
        BRepFilletAPI_MakeFillet maker(box);
        // The explorer meets an edge once from each of its two faces, so Add is called 24 times
        // for the 12 edges, with the same radius both times.
        for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next())
            maker.Add(kRound, TopoDS::Edge(edge.Current()));
        maker.Build();
        if (!maker.IsDone()) return state.SkipWithError("not done");
    }
}

// More spans make the edge longer and give it more waves, so the fillet needs more control points
// to follow it.
BENCHMARK(fillet)->Name("fillet along an edge")->Arg(4)->Arg(8)->Arg(16)->Unit(benchmark::kMillisecond);
BENCHMARK(filletOfTheirs)
    ->Name("fillet along an edge | Open CASCADE")
    ->Arg(4)
    ->Arg(8)
    ->Arg(16)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(rounds)->Name("edges of a box rounded")->Unit(benchmark::kMillisecond);
BENCHMARK(manyEdges)->Name("separate edges rounded")->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(roundsOfTheirs)->Name("edges of a box rounded | Open CASCADE")->Unit(benchmark::kMillisecond);

}  // namespace
