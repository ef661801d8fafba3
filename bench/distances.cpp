// How near wavy sheets come to each other that lie one above the other. `missed` counts the pairs, in hundredths, for which the other search
// finds a nearer place. Time per pair.
#include <benchmark/benchmark.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <cmath>
#include <map>
#include <random>

#include "nurbs/build.h"
#include "nurbs/distances/comb.h"
#include "nurbs/distances/distances.h"

namespace {

// Finds the least distance between pairs of wavy sheets with our search and with Open CASCADE's,
// and checks each against the other. pairs() makes the sheets once for each number of spans and
// keeps them, with the distances found, for all benchmarks. run() times one search over the pairs,
// then compares its results with those of the other search, which it runs only where no result is
// stored yet. A separate benchmark times a comb between two sheets.
constexpr int kPairs = 25;

/// The same bicubic for both.
struct Sheet {
    // The engine is passed by reference and moves on with each pole, so the shape of a sheet
    // depends on how many were drawn before it.
    Sheet(int spans, double level, std::mt19937& engine)
        : ours(zq_bld_srf(3, 3, 3, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN)) {
        const int count = spans + 3;
        std::uniform_real_distribution<double> unit(0, 1);
        TColgp_Array2OfPnt poles(1, count, 1, count);
        for (int j = 0; j < count; ++j)
            for (int i = 0; i < count; ++i) {
                // The poles form an even grid of 10 by 10 and rise up to 2 above the level. With
                // levels 0 and 3, one sheet stays between 0 and 2 and the other between 3 and 5,
                // so they never touch and are at least 1 apart.
                const double p[] = {10.0 * i / (count - 1), 10.0 * j / (count - 1), level + 2 * unit(engine)};
                std::copy_n(p, 3, ours->cv(i, j));
                poles(i + 1, j + 1) = gp_Pnt(p[0], p[1], p[2]);
            }
        TColStd_Array1OfReal knots(1, spans + 1);
        TColStd_Array1OfInteger times(1, spans + 1);
        for (int i = 0; i <= spans; ++i) knots(i + 1) = i, times(i + 1) = i == 0 || i == spans ? 4 : 1;
        // For 2 spans this gives 0 0 0 1 2 2 2, the same knots as above but with threefold ends.
        for (auto* d : {&ours->u, &ours->v})
            for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, spans);
        theirs = new Geom_BSplineSurface(poles, knots, knots, times, times, 3, 3);
    }
    ZqOwned<zq_surface> ours;
    Handle(Geom_BSplineSurface) theirs;
};

struct Pair {
    Sheet below, above;
    // A distance is never negative, so -1 means not measured yet.
    double ours = -1, theirs = -1;
};

std::vector<Pair>& pairs(int spans) {
    // The pairs outlive a single benchmark, so both searches get the same sheets. A map leaves its
    // elements in place when others are added, so references handed out earlier stay valid.
    static std::map<int, std::vector<Pair>> made;
    std::vector<Pair>& here = made[spans];
    // Seeded by the number of spans, the pairs are the same in each run. Once the list is full,
    // the engine goes unused.
    std::mt19937 engine(spans);
    while (here.size() < kPairs) {
        Sheet below(spans, 0, engine), above(spans, 3, engine);
        here.push_back({std::move(below), std::move(above)});
    }
    return here;
}

double measure(const Pair& pair) {
    const nurbs::Measured a(pair.below.ours.get()), b(pair.above.ours.get());
    const auto found = nurbs::leastDistance(a, b);
    // Finding nothing counts as infinitely far, which is a miss if the other search finds a
    // distance, but not if it fails too.
    return found ? found->distance : HUGE_VAL;
}
double measureRival(const Pair& pair) {
    try {
        BRepExtrema_DistShapeShape found(BRepBuilderAPI_MakeFace(pair.below.theirs, 1e-7).Face(),
                                         BRepBuilderAPI_MakeFace(pair.above.theirs, 1e-7).Face());
        return found.IsDone() ? found.Value() : HUGE_VAL;
    } catch (const Standard_Failure&) {
        return HUGE_VAL;
    }
}

// `Measure` is the timed search and writes to `mine`; `Other` is the one it is checked against and
// writes to `others`. The two registrations below swap these roles.
template <double (*Measure)(const Pair&), double (*Other)(const Pair&), double Pair::*mine,
          double Pair::*others>
void run(benchmark::State& state) {
    std::vector<Pair>& all = pairs(static_cast<int>(state.range(0)));
    for (auto _ : state)
        for (Pair& pair : all) pair.*mine = Measure(pair);
    state.SetItemsProcessed(state.iterations() * kPairs);
    int missed = 0;
    for (Pair& pair : all) {
        // This runs after the timed loop. The library may call the function several times to
        // settle on a number of rounds, and the stored value spares the other search from running
        // again.
        if (pair.*others < 0) pair.*others = Other(pair);
        // The slack of 1e-5 keeps small numerical differences from counting as misses. Of 25
        // pairs, three misses give 100 * 3 / 25 = 12.
        missed += pair.*mine > pair.*others + 1e-5;
    }
    state.counters["missed"] = 100.0 * missed / kPairs;
}

/// As many teeth as a comb may have.
void comb(benchmark::State& state) {
    // Only the first pair with 8 spans is used, and both surfaces are prepared before the clock
    // starts.
    const Pair& pair = pairs(8)[0];
    const nurbs::Measured from(pair.below.ours.get()), to(pair.above.ours.get());
    for (auto _ : state) state.counters["teeth"] = nurbs::combBetween(from, to, 1e-3).teeth.size();
}
BENCHMARK(comb)->Name("comb of 500 by 500")->Unit(benchmark::kMillisecond)->UseRealTime();

BENCHMARK(run<measure, measureRival, &Pair::ours, &Pair::theirs>)
    ->Name("least distance of surfaces")
    ->Arg(2)
    ->Arg(4)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(run<measureRival, measure, &Pair::theirs, &Pair::ours>)
    ->Name("least distance of surfaces | Open CASCADE")
    ->Arg(2)
    ->Arg(4)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond);

}  // namespace
