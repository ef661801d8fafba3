// Scanned points: their meshes, what is near a place, and reading them from texts, beside `std::from_chars` over the same numbers.
#include <benchmark/benchmark.h>

#include <charconv>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "clouds/files/readers.h"
#include "meshes/scans/scan_mesh.h"
#include "meshes/scans/scan_tree.h"

namespace {

using qxGeom::Float3;

/// A torus with noise, and strays around it.
std::vector<Float3> torus(int64_t count) {
    // A fixed seed, so calls with the same count return the same points and the two readers get
    // the same text.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> any(0, 1);
    std::normal_distribution<float> noise(0, 0.02F);
    std::vector<Float3> points;
    while (int64_t(points.size()) < count) {
        const float u = 6.2831853F * any(random), v = 6.2831853F * any(random), r = 30 + noise(random);
        // Equal steps in the angles would crowd the inner side of the ring. A point is kept in
        // proportion to its distance from the axis: always at the outer rim, where that is 130,
        // and with a chance of 70 in 130 at the inner one.
        if (any(random) * 130 > 100 + 30 * std::cos(v)) continue;
        points.push_back(
            {(100 + r * std::cos(v)) * std::cos(u), (100 + r * std::cos(v)) * std::sin(u), r * std::sin(v)});
        // Each hundredth point is replaced, not added to, so the count stays exact: 100,000 points
        // include 1,000 strays.
        if (points.size() % 100 == 0)
            points.back() = {300 * any(random) - 150, 300 * any(random) - 150, 100 * any(random) - 50};
    }
    return points;
}

// Sorting the points into the tree is timed along with the meshing; making them is not.
void mesh(benchmark::State& state) {
    const std::vector<Float3> points = torus(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(qxGeom::meshOfScan(qxGeom::ScanTree(points), {}).triangles.data());
}

void findNearest(benchmark::State& state, bool isPath) {
    const qxGeom::ScanTree tree(torus(state.range(0)));
    std::mt19937 random(2);
    std::uniform_real_distribution<double> any(-100, 100);
    double along = 0;
    for (auto _ : state) {
        along += 1e-3;
        // The path circles just outside the outer rim at 130, and a step of 0.001 radians is about
        // 0.13 long, so successive queries are close together. The others fall anywhere in a flat
        // box, with nothing in common from one to the next.
        const qxLinear::Point at = isPath ? qxLinear::Point(131 * std::cos(along), 131 * std::sin(along), 0)
                                          : qxLinear::Point(any(random), any(random), any(random) / 3);
        benchmark::DoNotOptimize(tree.nearest(at));
    }
}

std::string textOf(int64_t count) {
    std::string text;
    // Three numbers to a line with six decimals each, as std::to_string writes them, and exactly
    // one separator after each number.
    for (const Float3& each : torus(count))
        for (int k = 0; k < 3; ++k) text += std::to_string(each[k]) + (k < 2 ? ' ' : '\n');
    return text;
}

void readText(benchmark::State& state) {
    const scans::ScanFile file{"", textOf(state.range(0)), 1};
    for (auto _ : state) benchmark::DoNotOptimize(scans::readText(file).data());
}

void readNumbers(benchmark::State& state) {
    const std::string text = textOf(state.range(0));
    for (auto _ : state)
        for (const char* at = text.data(); at < text.data() + text.size(); ++at) {
            double number = 0;
            // The pointer comes back just behind the number, on the separator, and the loop's ++at
            // steps over it. That matters because std::from_chars doesn't skip blanks itself; two
            // separators in a row would cost an extra, failing call.
            at = std::from_chars(at, text.data() + text.size(), number).ptr;
            benchmark::DoNotOptimize(number);
        }
}

BENCHMARK(mesh)
    ->Name("scan meshed")
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(findNearest, path, true)
    ->Name("nearest point of a scan, along a path")
    ->Arg(100'000)
    ->Arg(3'000'000);
BENCHMARK_CAPTURE(findNearest, any, false)
    ->Name("nearest point of a scan, anywhere")
    ->Arg(100'000)
    ->Arg(3'000'000);
// The argument counts points, so both readers go through 900,000 numbers.
BENCHMARK(readText)->Name("points read from text")->Arg(300'000)->Unit(benchmark::kMillisecond);
BENCHMARK(readNumbers)
    ->Name("points read from text | std::from_chars")
    ->Arg(300'000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
