// Nets laid into the plane. Spreading takes about as long for each vertex, however many there are.
#include <benchmark/benchmark.h>

#include <cmath>

#include "meshes/flat.h"

namespace {

/// Hills over a square, with the places of its outline.
struct Hills {
    std::vector<qxLinear::Point> points;
    std::vector<qxGeom::Triangle> triangles;
    // Numbers of vertices in `points`, paired with the places in the plane that they are to take.
    std::vector<std::pair<int, qxGeom::FlatPoint>> border;

    // Lays (side + 1)² vertices row by row, with 2 · side² triangles between them. A vertex closes
    // the square to its lower left, so the other three corners already exist.
    explicit Hills(int side) {
        for (int j = 0; j <= side; ++j)
            for (int i = 0; i <= side; ++i) {
                const double x = double(i) / side, y = double(j) / side;
                // Has to come before the vertex is added, since the size of `points` is then still
                // its number.
                if (i == 0 || j == 0 || i == side || j == side)
                    border.push_back({int(points.size()), {x, y}});
                points.emplace_back(x + 0.1 * y * y, y, 0.2 * std::sin(9 * x) * std::cos(7 * y));
                if (i == 0 || j == 0) continue;
                // With side = 2, the vertex at i = j = 1 is d = 4, so c = 3, b = 1 and a = 0. The
                // triangles (0, 1, 4) and (0, 4, 3) turn the same way.
                const int d = int(points.size()) - 1, c = d - 1, b = d - side - 1, a = b - 1;
                triangles.push_back({a, b, d}), triangles.push_back({a, d, c});
            }
    }
};

void spread(benchmark::State& state) {
    const Hills hills(int(state.range(0)));
    // The hills are made once before the loop, so their cost stays out.
    for (auto _ : state)
        benchmark::DoNotOptimize(qxGeom::meshSpread({hills.points, hills.triangles}, hills.border));
    // A side of 20 gives 441 vertices, one of 1000 gives 1,002,001.
    state.counters["vertices"] = double(hills.points.size());
}
void flatten(benchmark::State& state) {
    const Hills hills(int(state.range(0)));
    // Unlike spreading, this gets no border and has to find the outline's places itself.
    for (auto _ : state) benchmark::DoNotOptimize(qxGeom::meshFlatten({hills.points, hills.triangles}));
    state.counters["vertices"] = double(hills.points.size());
}

BENCHMARK(spread)
    ->Name("spread a net")
    ->Arg(20)
    ->Arg(200)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(flatten)
    ->Name("flatten a net")
    ->Arg(20)
    ->Arg(48)
    ->Arg(200)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
