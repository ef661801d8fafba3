// Openings in a sphere are closed up to tangents and curvature, beside Open CASCADE's filling held to the same edges; fillets end in a
// corner; one of many corners follows a fillet; and grids of lines are filled. `off` tells how far the surfaces are from the sphere at most.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepLib.hxx>
#include <BRepOffsetAPI_MakeFilling.hxx>
#include <BRep_Tool.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomLProp_SLProps.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "application/change.h"
#include "commands/commands.h"
#include "commands/construction/corner_blend.h"
#include "commands/fillets/surface_fillet.h"
#include "events/events.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes/fillets/corner.h"
#include "shapes/networks/curve_network.h"
#include "universe/universe.h"

namespace {

// Times how openings, corners and grids are filled, and how one fillet is edited in a scene with
// many. The openings are polygons in the longitude and latitude of a sphere round the origin, and
// both libraries get the same corners, so the distance from that sphere can serve as the error.
// Inputs are mostly built before the timed loop, and quality is measured after it on the last
// result. The edit benchmark works through commands and update messages instead of direct calls.
constexpr double kRadius = 100;

/// In longitude and latitude.
std::array<double, 2> corner(int k, int sides) {
    // Corner k = sides comes round to corner 0 but for rounding, so callers may ask for k + 1
    // without wrapping. With 3 sides, corner 0 lies at 360 * 0.3 / 3 = 36 degrees.
    const double angle = 2 * std::numbers::pi * (k + 0.3) / sides;
    // An ellipse round (1, 0.2). Longitude stays within 0.6 to 1.4 and latitude within -0.15 to
    // 0.55, so the opening keeps clear of the sphere's seam and poles. The rival's check uses the
    // same centre and has to change with it.
    return {1 + 0.4 * std::cos(angle), 0.2 + 0.35 * std::sin(angle)};
}

void CloseAnOpening(benchmark::State& state) {
    const int sides = static_cast<int>(state.range(0));
    const double centre[] = {0, 0, 0};
    const ZqOwned<zq_surface> sphere(zq_srf_sph(centre, kRadius));
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<NetworkCurve> asked;
    for (int k = 0; k < sides; ++k) {
        const auto from = corner(k, sides), to = corner(k + 1, sides);
        // Degree 5 with one span has six control points: three at each end, just enough to set
        // place, first and second derivative there.
        curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
        // Straight in both angles, by its derivatives at the ends
        zq_spline& s = *curves.back();
        // Longitude and latitude change linearly as the parameter goes from 0 to 1, so a and b are
        // their constant rates and their second derivatives vanish.
        const double a = to[0] - from[0], b = to[1] - from[1];
        for (const int end : {0, 1}) {
            const double l = end ? to[0] : from[0], h = end ? to[1] : from[1], cl = std::cos(l),
                         sl = std::sin(l), ch = std::cos(h), sh = std::sin(h);
            const double P[] = {ch * cl, ch * sl, sh};
            // The chain rule on the unit sphere point (cos h cos l, cos h sin l, sin h). The
            // radius is multiplied in when the control points are stored.
            const double d1[] = {-b * sh * cl - a * ch * sl, -b * sh * sl + a * ch * cl, b * ch};
            const double d2[] = {-(a * a + b * b) * ch * cl + 2 * a * b * sh * sl,
                                 -(a * a + b * b) * ch * sl - 2 * a * b * sh * cl, -b * b * sh};
            for (int c = 0; c < 3; ++c) {
                // For degree 5 the first derivative is five times the first step between control
                // points, hence the fifth. Seen from the far end the step runs backwards, so its
                // sign flips.
                const double sign = end ? -1 : 1, first = P[c] + sign * d1[c] / 5;
                s.cv(end ? 5 : 0)[c] = kRadius * P[c];
                s.cv(end ? 4 : 1)[c] = kRadius * first;
                // The second derivative is 20 * (P2 - 2 * P1 + P0), solved here for P2. It has the
                // same sign from both ends. Between the ends the curve is close to the sphere but
                // not exactly on it.
                s.cv(end ? 3 : 2)[c] = kRadius * (2 * first - P[c] + d2[c] / 20);
            }
        }
        // Points at the spline itself, not at its owner in the vector, so it stays valid when the
        // vector grows.
        asked.push_back({&s, sphere.get()});
    }
    std::vector<NetworkFace> faces;
    for (auto _ : state) faces = MS_curve_network(asked);
    if (faces.empty()) return state.SkipWithError("it stays open");
    double off = 0, angle = 0;
    int points = 0;
    for (const NetworkFace& face : faces) {
        const zq_surface& s = *face.surface;
        points += s.u.cvCount() * s.v.cvCount(), angle = std::max(angle, face.left.angle);
        for (int i = 0; i <= 20; ++i)
            for (int j = 0; j <= 20; ++j) {
                double P[4];
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.),
                              std::lerp(s.v.start(), s.v.end(), j / 20.), &s, P);
                // The sphere is centred on the origin, so the length of the point less the radius
                // is its distance from the sphere.
                off = std::max(off, std::abs(std::hypot(P[0], P[1], P[2]) - kRadius));
            }
    }
    state.counters["off"] = off, state.counters["points"] = points;
    state.counters["degrees"] = angle * 180 / std::numbers::pi;
}
BENCHMARK(CloseAnOpening)
    ->Name("close an opening, by sides")
    ->Arg(3)
    ->Arg(4)
    ->Arg(5)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond);

/// As many lines each way, which cross. Faces grow with the square of their number, and the time with little more than that.
void DrawAGrid(benchmark::State& state) {
    const int lines = static_cast<int>(state.range(0));
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<NetworkCurve> asked;
    for (int i = 0; i < lines; ++i)
        for (const int c : {0, 1}) {
            curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
            zq_spline& s = *curves.back();
            // Coordinate c stays at 10 * i while the other runs from 0 to the last line. With 10
            // lines it goes from 0 to 90, so each line crosses all those of the other direction.
            for (const int end : {0, 1}) s.cv(end)[c] = 10 * i, s.cv(end)[1 - c] = 10 * end * (lines - 1);
            asked.push_back({&s});
        }
    std::vector<NetworkFace> faces;
    for (auto _ : state) faces = MS_curve_network(asked);
    // Ten lines each way enclose 9 * 9 = 81 cells. The comparison is between an unsigned and a
    // signed number, which cmp_not_equal does by value.
    if (std::cmp_not_equal(faces.size(), (lines - 1) * (lines - 1))) state.SkipWithError("faces are missing");
}
BENCHMARK(DrawAGrid)
    ->Name("draw a grid, by lines each way")
    ->Arg(10)
    ->Arg(20)
    ->Arg(40)
    ->Unit(benchmark::kMillisecond);

void OpenCascade(benchmark::State& state) {
    const int sides = static_cast<int>(state.range(0));
    const Handle(Geom_SphericalSurface) sphere = new Geom_SphericalSurface(gp_Ax3(), kRadius);
    const TopoDS_Face whole = BRepBuilderAPI_MakeFace(sphere, 1e-7);
    Handle(Geom_Surface) patch;
    for (auto _ : state) {
        // The angular tolerance of 1.7e-4 is in radians, about a hundredth of a degree.
        BRepOffsetAPI_MakeFilling filling(3, 15, 2, false, 1e-5, 1e-3, 1.7e-4, 0.01, 8, 16);
        for (int k = 0; k < sides; ++k) {
            const auto from = corner(k, sides), to = corner(k + 1, sides);
            const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(
                GCE2d_MakeSegment(gp_Pnt2d(from[0], from[1]), gp_Pnt2d(to[0], to[1])).Value(), sphere);
            // The edge is made from a line in the sphere's parameters and has no curve in space
            // until this call adds one.
            BRepLib::BuildCurve3d(edge);
            filling.Add(edge, whole, GeomAbs_G1);
        }
        filling.Build();
        if (!filling.IsDone()) return state.SkipWithError("no filling");
        patch = BRep_Tool::Surface(TopoDS::Face(filling.Shape()));
    }
    // Null if the patch is not a B-spline, and then no points are reported.
    const auto net = Handle(Geom_BSplineSurface)::DownCast(patch);
    state.counters["points"] = net.IsNull() ? 0 : net->NbUPoles() * net->NbVPoles();
    double off = 0, angle = 0;
    for (int k = 0; k < sides; ++k)
        for (int i = 0; i <= 10; ++i)
            for (int j = 1; j <= 10; ++j) {
                const auto from = corner(k, sides), to = corner(k + 1, sides);
                // Samples lie on rays from the middle of the opening to its side: i moves along
                // the side and j outwards. At j = 10 the sample is on the side itself.
                const double share = j / 10., l = std::lerp(1, std::lerp(from[0], to[0], i / 10.), share),
                             h = std::lerp(0.2, std::lerp(from[1], to[1], i / 10.), share);
                const gp_Pnt place = sphere->Value(l, h);
                // Projecting the sphere's point avoids any need to know how the patch is
                // parametrised or how far it reaches beyond the opening.
                const GeomAPI_ProjectPointOnSurf nearest(place, patch);
                if (nearest.NbPoints() == 0) continue;
                off = std::max(off, nearest.LowerDistance());
                // The angle matters where the patch meets the sphere, so it is taken on the sides
                // alone.
                if (j < 10) continue;
                double u, v;
                nearest.LowerDistanceParameters(u, v);
                const gp_Dir n = GeomLProp_SLProps(patch, u, v, 1, 1e-9).Normal();
                // For unit vectors the length of the cross product is the sine of their angle, and
                // it ignores which way the normal points. Rounding may take it just above 1, where
                // asin would give NaN.
                angle = std::max(angle,
                                 std::asin(std::min(1., n.XYZ().Crossed(place.XYZ() / kRadius).Modulus())));
            }
    state.counters["off"] = off, state.counters["degrees"] = angle * 180 / std::numbers::pi;
}
BENCHMARK(OpenCascade)
    ->Name("close an opening, by sides | Open CASCADE")
    ->Arg(3)
    ->Arg(4)
    ->Arg(5)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond);

struct Room {
    explicit Room(double x) {
        // The walls follow each other in a ring: 0 and 1 share the edge to Y, 1 and 2 the one to
        // Z, 2 and 0 the one to X. That is why i and (i + 1) % 3 always name two walls that meet.
        const double O[] = {x, 0, 0}, X[] = {x + 100, 0, 0}, Y[] = {x, 100, 0}, Z[] = {x, 0, 100};
        walls[0].reset(zq_srf_pln(O, X, Y)), walls[1].reset(zq_srf_pln(O, Y, Z)),
            walls[2].reset(zq_srf_pln(O, Z, X));
    }
    ZqOwned<zq_surface> walls[3];
};

void CloseACorner(benchmark::State& state) {
    const Room room(0);
    std::vector<ZqOwned<zq_surface>> fillets;
    std::vector<const zq_surface*> blends;
    for (int i = 0; i < 3; ++i) {
        const SideFace first{room.walls[i].get()}, second{room.walls[(i + 1) % 3].get()};
        FilletOptions options;
        // Radii of 8, 12 and 16, so the corner is not symmetric.
        options.radius = 8 + 4 * i;
        fillets.push_back(
            std::move(MS_fillet_sides(FaceSide({&first, 1}), FaceSide({&second, 1}), options).at(0).surface));
        // A bare pointer into what fillets owns, so fillets has to outlive blends.
        blends.push_back(fillets.back().get());
    }
    ClosedCorner closed;
    for (auto _ : state) closed = MS_close_corner(blends, room.walls[0].get(), {});
    if (!closed.isClosed) state.SkipWithError("it stays open");
    state.counters["degrees"] = closed.left.angle * 180 / std::numbers::pi;
    state.counters["points"] = closed.surface->u.cvCount() * closed.surface->v.cvCount();
}
BENCHMARK(CloseACorner)->Name("close the corner of three fillets")->Unit(benchmark::kMillisecond);

/// One fillet gets another radius.
void EditOneOfMany(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    FilletSrf* edited = nullptr;
    for (int k = 0; k < state.range(0); ++k) {
        // Rooms start 200 apart and are 100 wide, so they do not touch.
        Room room(200. * k);
        Dag_node* walls[3];
        for (int i = 0; i < 3; ++i) {
            walls[i] = DAG_new_surface_node(room.walls[i].release(), "wall");
            DAG_insert_below(VO_getWorld(), walls[i]);
        }
        auto corner = std::make_unique<CornerBlend>();
        for (int i = 0; i < 3; ++i) {
            auto made = std::make_unique<FilletSrf>();
            // Taken before the object moves into its command, since made is empty afterwards. When
            // the loops end it points to the last fillet of the last room, the one that is edited
            // below.
            edited = made.get();
            made->first = {walls[i]}, made->second = {walls[(i + 1) % 3]};
            MO_Command* command = MO_cmd_add(FilletSrf::kNumber, std::move(made));
            MO_cmd_install(command), MO_cmd_execute(command);
            // The fillet has its surface only once the command has been executed, so the corner
            // can be joined to it no earlier.
            corner->blends.emplace_back(DagNodeInstance(edited->surfaces.at(0)));
        }
        corner->base = {DagNodeInstance(walls[0])};
        MO_Command* command = MO_cmd_add(CornerBlend::kNumber, std::move(corner));
        MO_cmd_install(command), MO_cmd_execute(command);
    }
    // Sent before timing, so that updates left over from building the scene do not fall into the
    // first iteration.
    MSG_send_update();
    double radius = 10;
    for (auto _ : state) {
        auto settings = edited->settings;
        // Alternates between 11 and 10, since 21 - 10 = 11 and 21 - 11 = 10. Each pass thus makes
        // a real change, without the radius drifting.
        settings.radius = radius = 21 - radius;
        change(edited, &FilletSrf::settings, settings);
        MSG_send_update();
    }
    // The commands refer to nodes of the universe, so they are freed first.
    MO_cmd_free_all();
    VO_freeUniverse(&universe, false);
}
BENCHMARK(EditOneOfMany)
    ->Name("edit a fillet beside so many corners")
    ->Arg(1)
    ->Arg(100)
    ->Arg(1000)
    ->Iterations(50)  // or all corners would be closed several times, to find how many
    ->Unit(benchmark::kMillisecond);

}  // namespace
