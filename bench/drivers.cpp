// Space that follows 5,000 samples: a first move, and the next one.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "warps/drivers.h"

namespace {

using qxLinear::Point, qxLinear::Vector;

// The lists run side by side: goal i is where the sample at rest i should go.
struct Curves {
    std::vector<Point> rest, goals;
};
// Five curves of 1000 samples each. Only the middle one rises, by up to `height` halfway along and
// by almost nothing at its ends; the goals of the others are their places at rest.
Curves curves(double height) {
    Curves all;
    for (int curve = 0; curve < 5; ++curve)
        for (int i = 0; i < 1000; ++i) {
            const double t = i / 999.0;
            all.rest.emplace_back(1000 * t, 200 * curve + 50 * std::sin(4 * t), 100 * t * t);
            const double up = curve == 2 ? height * std::pow(std::sin(M_PI * t), 2) : 0;
            all.goals.push_back(all.rest.back() + Vector(0, 0, up));
        }
    return all;
}

void first(benchmark::State& state) {
    const Curves all = curves(60);
    int used = 0;
    for (auto _ : state) {
        // Building the drivers from the samples is timed here together with the first goals.
        qxWarp::Drivers drivers(all.rest, 1e-3);
        drivers.setGoals(all.goals);
        used = drivers.used();
    }
    state.counters["used"] = used;
}
BENCHMARK(first)->Name("drivers of 5000 samples, first move")->Unit(benchmark::kMillisecond);

void next(benchmark::State& state) {
    // The places at rest do not depend on the height, so these drivers fit the goals of all moves
    // below.
    qxWarp::Drivers drivers(curves(60).rest, 1e-3);
    std::vector<Curves> moves;
    // Ten sets of goals, with heights from 60 to 69, are made ahead, so that making them is not
    // timed. Taken in turn, they give each call other goals than the one before.
    for (int i = 0; i < 10; ++i) moves.push_back(curves(60 + i));
    size_t i = 0;
    for (auto _ : state) drivers.setGoals(moves[i++ % 10].goals);
}
BENCHMARK(next)->Name("drivers of 5000 samples, next move")->Unit(benchmark::kMillisecond);

}  // namespace
