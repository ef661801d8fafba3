// Triangles from another camera, against a walk that does nothing but move their points.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "render/meshes/bodies.h"
#include "render/meshes/seen.h"

namespace {

using qxGeom::CompactMesh;

/// Hills, of which some sides face away.
AR_Body hills(int side) {
    auto mesh = std::make_shared<CompactMesh>();
    for (int j = 0; j <= side; ++j)
        for (int i = 0; i <= side; ++i) {
            // Maps the grid to -1 to 1 in both directions, whatever its fineness.
            const float x = float(i) / float(side) * 2 - 1, y = float(j) / float(side) * 2 - 1;
            mesh->vertices.push_back({x, y, 0.3F * std::sin(9 * x) * std::sin(9 * y)});
            const int here = j * (side + 1) + i, above = here + side + 1;
            // The last column and row have points but no cell beyond them, so this must come after
            // the point is stored. A grid of side cells gets (side + 1)² points and 2 * side²
            // triangles.
            if (i == side || j == side) continue;
            mesh->triangles.push_back({here, here + 1, above});
            mesh->triangles.push_back({here + 1, above + 1, above});
        }
    meshComputeNormals(*mesh);
    // The pointer moves into the body, so from here on the mesh is reached through it.
    AR_Body body{.mesh = std::move(mesh)};
    meshBoundingBox(*body.mesh, body.box.min, body.box.max);
    return body;
}
// Points are rows multiplied from the left: they turn about z, tilt about x and move by -3 along
// z. As 0.6² + 0.8² = 1, the tilt doesn't scale. With no turn, (0, 1, 0) goes to (0, 0.6, -2.2).
AR_View nextView(double turn) {
    AR_View view;
    view.fromWorld.set(std::cos(turn), std::sin(turn) * 0.6, std::sin(turn) * 0.8, -std::sin(turn),
                       std::cos(turn) * 0.6, std::cos(turn) * 0.8, 0, -0.8, 0.6, 0, 0, -3);
    return view;
}

void look(benchmark::State& state, bool showsBothSides, double nearClip) {
    AR_Body body = hills(int(state.range(0)));
    // Made before the loop, so its cost is not in the time.
    if (!showsBothSides) body.sides = std::make_shared<AR_Sides>(*body.mesh);
    // Kept over all rounds, so that its storage can be used again.
    AR_Seen seen;
    double turn = 0;
    for (auto _ : state) {
        // Another angle each round, so that no round repeats the view of the one before.
        AR_View view = nextView(turn += 0.1);
        view.nearClip = nearClip;
        AR_see(body, view, seen);
        benchmark::DoNotOptimize(seen.triangles.data());
    }
    state.SetItemsProcessed(state.iterations() * int64_t(body.mesh->triangles.size()));
}
// Moves three corners for each triangle, so a point shared by several triangles is moved several
// times; walkPoints moves it once.
void walk(benchmark::State& state) {
    const AR_Body body = hills(int(state.range(0)));
    std::vector<std::array<qxGeom::Float3, 3>> moved(body.mesh->triangles.size());
    double turn = 0;
    for (auto _ : state) {
        const qxLinear::AffineMatrixFlt matrix(nextView(turn += 0.1).fromWorld);
        for (size_t i = 0; i < moved.size(); ++i)
            for (size_t k = 0; k < 3; ++k) {
                const auto& p = body.mesh->vertices[size_t(body.mesh->triangles[i][k])];
                const auto at = qxLinear::PointFlt(p.data()) * matrix;
                moved[i][k] = {at[0], at[1], at[2]};
            }
        benchmark::DoNotOptimize(moved.data());
    }
    state.SetItemsProcessed(state.iterations() * int64_t(moved.size()));
}
void walkPoints(benchmark::State& state) {
    const AR_Body body = hills(int(state.range(0)));
    std::vector<qxGeom::Float3> moved(body.mesh->vertices.size());
    double turn = 0;
    for (auto _ : state) {
        const qxLinear::AffineMatrixFlt matrix(nextView(turn += 0.1).fromWorld);
        for (size_t i = 0; i < moved.size(); ++i) {
            const auto at = qxLinear::PointFlt(body.mesh->vertices[i].data()) * matrix;
            moved[i] = {at[0], at[1], at[2]};
        }
        benchmark::DoNotOptimize(moved.data());
    }
    // Counts in triangles, to compare with look(): a grid has nearly two for each point. With 707
    // cells a side that is 1,002,528 counted for 999,698 real ones.
    state.SetItemsProcessed(state.iterations() * 2 * int64_t(moved.size()));
}

}  // namespace

// Triangles: twice the square of these
BENCHMARK_CAPTURE(look, whole, true, 0.1)->Name("triangles from another camera")->Arg(70)->Arg(707);
// The middle of the hills is 3 away along z, so a near plane at 3 goes through them. At 0.1 it
// lies in front of everything.
BENCHMARK_CAPTURE(look, cut, true, 3)->Name("triangles from another camera, cut")->Arg(707);
BENCHMARK_CAPTURE(look, one, false, 0.1)->Name("one side of triangles from another camera")->Arg(707);
BENCHMARK(walk)->Name("one side of triangles from another camera | their corners moved")->Arg(707);
BENCHMARK(walkPoints)->Name("triangles from another camera | their points moved")->Arg(70)->Arg(707);
