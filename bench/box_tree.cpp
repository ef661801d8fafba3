// Triangles of a wavy sheet, sorted by where they are, beside Open CASCADE's tree of boxes.
#include <benchmark/benchmark.h>

#include <BVH_BinnedBuilder.hxx>
#include <BVH_BoxSet.hxx>
#include <cmath>
#include <vector>

#include "base/box_tree.h"

namespace {

// Times the building of a box tree and its nearest-box queries on thin boxes over a wavy sheet.
// The builders get the same boxes, made before the clock starts, and Open CASCADE's set is filled
// from them inside the timed loop. The queries use a single tree, built once.
std::vector<qx::Box> boxes(int64_t count) {
    // Rounded down, so the number of boxes is the count itself only for squares: 10,000 gives 100
    // by 100.
    const auto side = int(std::sqrt(double(count)));
    std::vector<qx::Box> result;
    for (int i = 0; i < side; ++i)
        for (int j = 0; j < side; ++j) {
            const double z = 5 * std::sin(i * 0.01) * std::cos(j * 0.02);
            result.emplace_back(qxLinear::Point(i, j, z), qxLinear::Point(i + 1, j + 1, z + 0.1));
        }
    return result;
}

void sort(benchmark::State& state) {
    const std::vector<qx::Box> all = boxes(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(qx::BoxTree(all));
}

void sortByRival(benchmark::State& state) {
    const std::vector<qx::Box> all = boxes(state.range(0));
    for (auto _ : state) {
        // The 8 is the builder's leaf size: it stops splitting at eight boxes.
        BVH_BoxSet<double, 3, int> set(new BVH_BinnedBuilder<double, 3>(8));
        set.SetSize(all.size());
        for (size_t i = 0; i < all.size(); ++i) {
            const qxLinear::Point &min = all[i].min(), &max = all[i].max();
            set.Add(int(i),
                    BVH_Box<double, 3>(BVH_Vec3d(min[0], min[1], min[2]), BVH_Vec3d(max[0], max[1], max[2])));
        }
        set.Build();
        benchmark::DoNotOptimize(set.BVH());
    }
}

void findNearest(benchmark::State& state) {
    const std::vector<qx::Box> all = boxes(state.range(0));
    const qx::BoxTree tree(all);
    size_t i = 0;
    for (auto _ : state) {
        // 7919 is prime and divides neither size, so the queries jump about and reach each box
        // once before any repeats: with 10,000 boxes they go 0, 7919, 5838. The point is 3 above
        // the middle of its box.
        const qxLinear::Point point = all[i++ * 7919 % all.size()].mid() + qxLinear::Vector(0, 0, 3);
        // Set anew for each query, which thus starts without a limit on the distance.
        double most2 = HUGE_VAL;
        benchmark::DoNotOptimize(
            tree.nearest(point, most2, [&](int32_t k) { return distance2(all[k], point); }));
    }
}

BENCHMARK(sort)
    ->Name("boxes sorted")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(sortByRival)
    ->Name("boxes sorted | Open CASCADE")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(findNearest)->Name("nearest box")->Arg(10'000)->Arg(1'000'000);

}  // namespace
