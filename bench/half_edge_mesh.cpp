// Meshes that users edit: building one, and what an edit costs that undo can take back, beside a full copy.
#include <benchmark/benchmark.h>

#include <vector>

#include "meshes/half_edge_mesh.h"

namespace {

using Mesh = qxGeom::HalfEdgeMesh<std::array<double, 3>, float, int32_t>;

// Rows come from whole division, so faces should be a multiple of 100: 1000 gives 10 rows and 11 *
// 101 = 1111 vertices.
Mesh grid(int64_t faces) {
    Mesh mesh;
    const int32_t columns = 100, rows = int32_t(faces) / columns;
    for (int32_t i = 0; i < (rows + 1) * (columns + 1); ++i) mesh.addVertex({double(i), 0, 0});
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x) {
            // The corners go round the face, for the first one 0, 1, 102, 101, so neighbouring
            // faces run along their shared edge in opposite directions.
            const int32_t a = y * (columns + 1) + x;
            mesh.addFace(std::array{a, a + 1, a + columns + 2, a + columns + 1});
        }
    return mesh;
}

void build(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(grid(state.range(0)));
}
BENCHMARK(build)->Name("cage built")->Arg(1000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

void edit(benchmark::State& state) {
    Mesh mesh = grid(state.range(0));
    int32_t v = 0;
    for (auto _ : state) {
        // The old state stays alive while the vertex is edited, so whatever it costs to keep both
        // falls within the timed loop.
        const Mesh before = mesh;
        // The stride shares no factor with 1111 or 101101, the vertex counts here, so edits jump
        // about the mesh and reach each vertex before one repeats.
        mesh.editVertex(v = (v + 7919) % mesh.vertexEnd())[2] += 1;
        benchmark::DoNotOptimize(before);
    }
}
BENCHMARK(edit)->Name("cage kept, vertex moved")->Arg(1000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

void copy(benchmark::State& state) {
    const Mesh mesh = grid(state.range(0));
    // At 24 bytes of place and 48 of links, 1111 vertices take about 80 kB a copy.
    struct Plain {
        std::array<double, 3> place;
        int32_t links[12];  // of the corner's half-edges, as one vertex has four
    };
    std::vector<Plain> plain(mesh.vertexEnd());
    for (auto _ : state) {
        std::vector<Plain> before = plain;
        benchmark::DoNotOptimize(before.data());
    }
}
BENCHMARK(copy)
    ->Name("cage kept, vertex moved | plain arrays copied")
    ->Arg(1000)
    ->Arg(100'000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
