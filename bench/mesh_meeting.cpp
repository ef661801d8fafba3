// Two balls of triangles that meet in a circle, beside Open CASCADE's section of the same; and one of them cut along it. Trees are
// sorted before, as they are kept with their mesh.
#include <benchmark/benchmark.h>

#include <BRepAlgoAPI_Section.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <TopExp_Explorer.hxx>

#include "../tests/meshes/bodies.h"
#include "meshes/cut.h"
#include "meshes/meeting.h"

namespace {

using namespace qxGeom;

// Times how fast two triangulated balls are intersected, and how fast one of them is cut along the
// result. Each benchmark builds the pair with its trees before its timed loop, so the loop holds
// little but the work measured. The rival gets the same triangles, first sewn into shapes, and
// both sides count the sides of the circle so that the results can be compared.
struct Balls {
    explicit Balls(int64_t triangles)
        : a(ballMesh(int(std::sqrt(double(triangles) / 12)), 5)),
          b(ballMesh(int(std::sqrt(double(triangles) / 12)), 5, {6, 0.1, 0.2})) {}
    std::vector<MeshChain> meet() const { return meetMeshes({a, treeA}, {b, treeB}, {}, 1e-4); }

    CompactMesh a, b;
    // Declared after the meshes, because members are initialised in that order and each tree is
    // built from its finished mesh.
    qx::BoxTree treeA = meshOctree(a), treeB = meshOctree(b);
};

void meet(benchmark::State& state) {
    const Balls balls(state.range(0));
    size_t sides = 0;
    for (auto _ : state) sides = balls.meet()[0].points.size() - 1;
    state.counters["sides"] = double(sides);
}
BENCHMARK(meet)
    ->Name("meshes meet")
    ->Arg(7'000)
    ->Arg(250'000)
    ->Arg(1'000'000)
    ->Arg(4'000'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

TopoDS_Shape shapeOf(const CompactMesh& mesh) {
    BRepBuilderAPI_Sewing sewing(1e-6);
    for (const Triangle& t : mesh.triangles) {
        const auto at = [&](int k) {
            const Float3& vertex = mesh.vertices[t[k]];
            return gp_Pnt(vertex[0], vertex[1], vertex[2]);
        };
        // The last argument closes the polygon, so three corners give three edges. Neighbouring
        // faces have separate edges until the sewing joins them within 1e-6.
        sewing.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(at(0), at(1), at(2), true).Wire()));
    }
    sewing.Perform();
    return sewing.SewedShape();
}

void meetByRival(benchmark::State& state) {
    const Balls balls(state.range(0));
    const TopoDS_Shape a = shapeOf(balls.a), b = shapeOf(balls.b);
    int sides = 0;
    for (auto _ : state) {
        // False puts off the computation, so that the parallel setting is in place before Build.
        BRepAlgoAPI_Section section(a, b, false);
        section.SetRunParallel(true);
        section.Build();
        sides = 0;
        for (TopExp_Explorer each(section.Shape(), TopAbs_EDGE); each.More(); each.Next()) ++sides;
    }
    state.counters["sides"] = sides;
}
BENCHMARK(meetByRival)
    ->Name("meshes meet | Open CASCADE")
    ->Arg(7'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void cut(benchmark::State& state) {
    const Balls balls(state.range(0));
    // Each chain point is a pair, and the cut needs just its first half. The lines are made once,
    // outside the timing.
    std::vector<MeshLine> lines;
    for (const MeshChain& chain : balls.meet()) {
        MeshLine& line = lines.emplace_back();
        for (const MeshChain::Point& point : chain.points) line.push_back(point.first);
    }
    const MeshPlaces places(balls.a);
    for (auto _ : state) benchmark::DoNotOptimize(meshCut(balls.a, places, lines, 1e-4));
}
BENCHMARK(cut)
    ->Name("mesh cut along a circle")
    ->Arg(250'000)
    ->Arg(1'000'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
