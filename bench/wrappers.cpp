// What wrappers cost, for scenes of 10,000 and of 1,000,000 nodes. The walk over the records is the rival: a walk through
// wrappers makes and deletes one for each node, as programs do, and may take ten times as long.
#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

#include "api/core/friend.h"
#include "base/undo.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "universe/universe.h"
#include "vorel/VoGroupNode.h"

namespace {

/// A group with that many nodes below it.
class Scene {
 public:
    explicit Scene(int64_t count) : m_universe(VO_createUniverse_nostage()) {
        VoFriend::initMessages();
        group = DAG_new_node("group");
        DAG_insert_below(VO_getWorld(), group);
        for (int64_t i = 0; i < count; ++i) DAG_insert_below(group, DAG_new_node(nullptr));
    }
    ~Scene() {
        VoFriend::finiMessages();
        VO_freeUniverse(&m_universe, false);
    }
    Dag_node* group;

 private:
    VO_Universe* m_universe;
};

void perNode(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void walkRecords(benchmark::State& state) {
    const Scene scene(state.range(0));
    for (auto _ : state)
        for (Dag_node* node = DAG_get_first_child(scene.group); node; node = DAG_get_next(node))
            benchmark::DoNotOptimize(DAG_get_type(node));
    perNode(state);
}

void walkWrappers(benchmark::State& state) {
    const Scene scene(state.range(0));
    const std::unique_ptr<VoGroupNode> group(VoFriend::constructGroupNode(scene.group));
    for (auto _ : state)
        for (std::unique_ptr<VoDagNode> node(group->childNode()); node; node.reset(node->nextNode()))
            benchmark::DoNotOptimize(node->type());
    perNode(state);
}

/// With a wrapper of every node alive.
void fileAndDelete(benchmark::State& state) {
    const Scene scene(state.range(0));
    for (auto _ : state) {
        std::vector<std::unique_ptr<VoDagNode>> wrappers;
        for (Dag_node* node = DAG_get_first_child(scene.group); node; node = DAG_get_next(node))
            wrappers.emplace_back(VoFriend::constructDagNode(node));
    }
    perNode(state);
}

/// Each record has as many wrappers as the second argument says.
void invalidate(benchmark::State& state) {
    const int64_t count = state.range(0), each = state.range(1);
    const Scene scene(0);
    std::vector<int> records(static_cast<size_t>(count / each));
    std::vector<std::unique_ptr<VoDagNode>> wrappers(static_cast<size_t>(count));
    for (auto& wrapper : wrappers) wrapper = std::make_unique<VoDagNode>();
    for (auto _ : state) {
        state.PauseTiming();
        for (size_t i = 0; i < wrappers.size(); ++i)
            VoFriend::setDataOf(wrappers[i].get(), &records[i % records.size()]);
        state.ResumeTiming();
        for (const int& record : records) VoFriend::invalidateAll(VoHashKey(&record));
    }
    perNode(state);
}

BENCHMARK(walkRecords)
    ->Name("walk nodes through wrappers | records")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(walkWrappers)
    ->Name("walk nodes through wrappers")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(fileAndDelete)
    ->Name("wrap every node at once")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(invalidate)
    ->Name("invalidate wrappers")
    ->Args({10'000, 1})
    ->Args({1'000'000, 1})
    ->Args({1'000'000, 1000})
    ->Unit(benchmark::kMillisecond);

}  // namespace
