// Picking one thing after the other, each announced, as programs do it.
#include <benchmark/benchmark.h>

#include <vector>

#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

void pickOneByOne(benchmark::State& state, bool isUnpicking) {
    VO_Universe* universe = VO_createUniverse_nostage();
    std::vector<Dag_node*> nodes;
    for (int i = 0; i < state.range(0); ++i) {
        nodes.push_back(DAG_new_node("node"));
        i ? DAG_insert_beside(nodes[i - 1], nodes[i]) : DAG_insert_below(VO_getWorld(), nodes[i]);
    }
    const auto changeAll = [&](auto change) {
        for (Dag_node* node : nodes) {
            change(ITEM_NODE, node, node->parent);
            dag_send_pick_flags_modified();
            DAG_flush_pick_list_modified();
        }
    };
    const auto pick = [](int32_t kind, void* object, Dag_node* parent) {
        PK_pick_item(kind, object, parent);
    };
    for (auto _ : state) {
        if (isUnpicking) state.PauseTiming();
        changeAll(pick);
        if (isUnpicking) state.ResumeTiming();
        if (isUnpicking) changeAll(PK_unpick_item);
        state.PauseTiming();
        PK_clear_picks();
        state.ResumeTiming();
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK_CAPTURE(pickOneByOne, picks, false)
    ->Name("picks, one by one")
    ->Arg(2000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(pickOneByOne, unpicks, true)
    ->Name("unpicks, one by one")
    ->Arg(2000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
