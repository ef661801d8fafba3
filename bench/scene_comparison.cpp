// What comparing two scenes costs for each node.
#include "checks/scene_comparison.h"

#include <benchmark/benchmark.h>

#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Builds two scenes with the same group and the same curves, then times how long a comparison
// takes to find nothing different. Each scene is filled through VO_getWorld(), so it has to be
// complete before the next universe is created. The time is also given as a rate per curve.
void CompareScenes(benchmark::State& state) {
    VO_Universe* scenes[2] = {};
    for (VO_Universe*& scene : scenes) {
        scene = VO_createUniverse_nostage();
        Dag_node* group = DAG_new_node("G");
        DAG_insert_beside(VO_getWorld(), group);
        for (int64_t i = 0; i < state.range(0); ++i)
            DAG_insert_below(
                group, DAG_new_spline_node(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, 1),
                                           ("C" + std::to_string(i)).c_str()));
    }
    // An empty result means no difference; anything else ends the run with an error.
    for (auto _ : state)
        if (!MO_compare_scenes({scenes[0]->world, "S1"}, {scenes[1]->world, "S2"}).empty())
            state.SkipWithError("They are the same");
    state.SetItemsProcessed(state.iterations() * state.range(0));
    for (VO_Universe*& scene : scenes) VO_freeUniverse(&scene, false);
}
BENCHMARK(CompareScenes)->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
