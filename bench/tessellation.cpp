// Triangles from surfaces: 200 faces of 20 by 20 bicubic points at a chord of 0.01, beside Open CASCADE's mesher on the first ten of
// them, which takes it long enough. `deviation` is the largest distance found on dense samples, `triangles` what one face takes on
// average. The second argument is how wavy the faces are, in tenths: 0 for styled panels, 20 for crumpled ones.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Poly_Triangulation.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopoDS_Face.hxx>
#include <cmath>
#include <map>
#include <memory>
#include <random>

#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/triangles/tessellate.h"

namespace {

// Meshes the same random wavy faces with our tessellator, on one thread or on many, and with Open
// CASCADE's. Faces builds each surface twice from one set of points, and faces() keeps a set for
// each waviness, so that building stays outside the timed loops. After timing, the triangles are
// counted and sent through deviation(), which compares them with our surface for both meshers.
// This works because both forms of a face share the parameters 0 to kSpans.
constexpr int kFaces = 200, kForTheRival = 10, kPoints = 20, kSpans = kPoints - 3;
constexpr double kChord = 0.01;

struct Faces {
    explicit Faces(double waves) {
        for (int f = 0; f < kFaces; ++f) {
            // Seeded by the number of the face, so a face has the same height, shift and phase in
            // each run and at each waviness.
            std::mt19937 engine(f);
            std::uniform_real_distribution<double> random(-1, 1);
            const double height = 3 + 3 * random(engine), shift = 3 * random(engine),
                         phase = 3 * random(engine);
            zq_surface* s = zq_bld_srf(3, 3, 3, kSpans, kSpans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
            // Gives 0, 0, 0, 1, 2 and so on up to 17, where the clamp holds the remaining knots.
            // The end knots stand three times here, not four as below.
            for (auto* d : {&s->u, &s->v})
                for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, kSpans);
            TColgp_Array2OfPnt points(1, kPoints, 1, kPoints);
            for (int i = 0; i < kPoints; ++i)
                for (int j = 0; j < kPoints; ++j) {
                    const double x = 100. * i / (kPoints - 1), y = 100. * j / (kPoints - 1);
                    const double z = height * std::sin(0.06 * x + phase) + 5 * std::cos(0.05 * y + shift) +
                                     waves * random(engine);
                    zq_V_set3(x, y, z, s->cv(i, j));
                    points(i + 1, j + 1) = gp_Pnt(x, y, z);
                }
            ours.push_back(s);
            TColStd_Array1OfReal knots(1, kSpans + 1);
            TColStd_Array1OfInteger times(1, kSpans + 1);
            // The same knots in the other form: 4 + 16 + 4 = 24 copies for 20 points of degree 3.
            // The values must agree with those above, or the uv of the other mesher would mean
            // other places on our surface.
            for (int i = 0; i <= kSpans; ++i) knots(i + 1) = i, times(i + 1) = i == 0 || i == kSpans ? 4 : 1;
            theirs.push_back(BRepBuilderAPI_MakeFace(
                new Geom_BSplineSurface(points, knots, knots, times, times, 3, 3), 1e-7));
        }
    }
    ~Faces() {
        for (zq_surface* s : ours) zq_delete(&s);
    }
    std::vector<zq_surface*> ours;
    std::vector<TopoDS_Face> theirs;
};

// Built on first request and kept until the program ends. The map holds pointers, so a reference
// handed out stays good when further sets are added. An argument of 5 stands for waves of 0.5.
const Faces& faces(int64_t tenths) {
    static std::map<int64_t, std::unique_ptr<Faces>> made;
    auto& here = made[tenths];
    if (!here) here = std::make_unique<Faces>(0.1 * tenths);
    return *here;
}

/// The largest distance of a surface from one of its triangles, at points spread over it.
double deviation(const zq_surface* surface, const double (*point)[3], const double (*uv)[2]) {
    constexpr int kSteps = 6;
    double a[3], b[3], normal[3], worst = 0;
    zq_V_AmB(point[1], point[0], a, 3), zq_V_AmB(point[2], point[0], b, 3);
    zq_V_AxB(a, b, normal);
    // A triangle without area has no normal to measure along and counts as 0.
    if (zq_V_unit(normal, 3) != 0) return 0;
    // Walks the triangle in weights that add up to 1: 28 points, corners and edges included. With
    // i = 2 and j = 2 all three weights are a third, which is the centre.
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; i + j <= kSteps; ++j) {
            const double x = double(i) / kSteps, y = double(j) / kSteps, z = 1 - x - y;
            double p[3];
            zq_eval2_0(x * uv[0][0] + y * uv[1][0] + z * uv[2][0], x * uv[0][1] + y * uv[1][1] + z * uv[2][1],
                       surface, p);
            // Measured along the unit normal, so this is the distance from the plane of the
            // triangle.
            worst = std::max(worst, std::abs(zq_v_difdot(p, point[0], normal, 3)));
        }
    return worst;
}

// The triangles are those of a single pass, hence the product with the iterations for the rate.
void report(benchmark::State& state, int64_t triangles, int faces, double worst) {
    state.SetItemsProcessed(state.iterations() * triangles);
    state.counters["triangles"] = double(triangles) / faces;
    state.counters["deviation"] = worst;
}

void ours(benchmark::State& state, bool parallel) {
    const Faces& all = faces(state.range(0));
    nurbs::MeshLimits limits;
    limits.chord = kChord;
    // Has its full size before the loop, so that parallel tasks write to slots of their own and
    // the vector never moves.
    std::vector<nurbs::FaceMesh> meshes(kFaces);
    const nurbs::Rectangle whole{0, 0, kSpans, kSpans};
    // The slot is emptied before it is passed on, so a pass starts without the triangles of the
    // one before.
    const auto mesh = [&](size_t i) { nurbs::meshFace(all.ours[i], whole, {}, limits, meshes[i] = {}); };
    for (auto _ : state) {
        if (parallel)
            qxUtil::parallelFor(kFaces, 1, mesh);
        else
            for (int i = 0; i < kFaces; ++i) mesh(i);
    }
    int64_t triangles = 0;
    double worst = 0;
    for (int f = 0; f < kFaces; ++f)
        for (const auto& t : meshes[f].triangles) {
            ++triangles;
            // Triangles are counted on all 200 faces, but the deviation comes from the first ten,
            // the same ones that the other mesher gets.
            if (f >= kForTheRival) continue;  // to look at all would take longer than to make them
            double point[3][3], uv[3][2];
            for (int i = 0; i < 3; ++i) {
                zq_V_copy(meshes[f].vertices[t[i]].point, point[i], 3);
                zq_V_copy(meshes[f].vertices[t[i]].uv, uv[i], 2);
            }
            worst = std::max(worst, deviation(all.ours[f], point, uv));
        }
    report(state, triangles, kFaces, worst);
}

void oneThread(benchmark::State& state) {
    ours(state, false);
}
void allCores(benchmark::State& state) {
    ours(state, true);
}

void openCascade(benchmark::State& state) {
    const Faces& all = faces(state.range(0));
    for (auto _ : state) {
        for (int f = 0; f < kForTheRival; ++f) {
            // The triangulation is stored with the face, and the faces are kept between runs.
            // Without this the mesher could find the earlier triangles good enough and have
            // nothing to do.
            BRepTools::Clean(all.theirs[f]);
            // The chord is absolute, not relative to the size of edges, and the last argument
            // keeps the mesher on one thread.
            BRepMesh_IncrementalMesh(all.theirs[f], kChord, false, 0.5, false);
        }
    }
    int64_t triangles = 0;
    double worst = 0;
    for (int f = 0; f < kForTheRival; ++f) {
        TopLoc_Location location;
        const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(all.theirs[f], location);
        // Triangles and nodes are numbered from 1 here.
        for (int t = 1; t <= mesh->NbTriangles(); ++t) {
            int corner[3];
            mesh->Triangle(t).Get(corner[0], corner[1], corner[2]);
            double point[3][3], uv[3][2];
            for (int i = 0; i < 3; ++i) {
                mesh->Node(corner[i]).Coord(point[i][0], point[i][1], point[i][2]);
                mesh->UVNode(corner[i]).Coord(uv[i][0], uv[i][1]);
            }
            // Measured against our form of the face, with the uv of the other mesher.
            worst = std::max(worst, deviation(all.ours[f], point, uv));
            ++triangles;
        }
    }
    report(state, triangles, kForTheRival, worst);
}

BENCHMARK(oneThread)
    ->Name("make triangles, one thread")
    ->Arg(0)
    ->Arg(5)
    ->Arg(20)
    ->Unit(benchmark::kMillisecond);
// Timed by the clock on the wall, as the processor time of the calling thread would leave out the
// work of the others.
BENCHMARK(allCores)
    ->Name("make triangles, all cores")
    ->Arg(0)
    ->Arg(20)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(openCascade)
    ->Name("make triangles, one thread | Open CASCADE")
    ->Arg(0)
    ->Arg(5)
    ->Arg(20)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

}  // namespace
