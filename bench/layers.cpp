// Layers and walks on large scenes: what the next question costs after a layer has changed, and a walker beside a plain
// walk along the pointers.
#include <benchmark/benchmark.h>

#include <chrono>

#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/node.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

constexpr int kLayers = 200;  // the first is a folder in which every other one lies

/// Groups of a hundred nodes, each on a layer of its own choice.
void makeScene(int nodes) {
    // Made here but freed by the destructor of `Scene`, which is how the benchmarks should hold
    // it.
    VO_createUniverse_nostage();
    LY_create_folder();
    // The new universe's folder is taken to be layer 1 and the ones made here to be numbered on
    // from 2. The even ones, 2 to 200, go into the folder, which makes a hundred.
    for (int layer = 2; layer <= kLayers; ++layer) {
        LY_create(false);
        if (layer % 2 == 0) LY_set_parent(1, layer);
    }
    Dag_node* last = nullptr;
    // A group and its 99 nodes make a hundred, so 1000 nodes are ten groups.
    for (int i = 0; i < nodes / 100; ++i) {
        Dag_node* group = DAG_new_node("group");
        last ? DAG_insert_beside(last, group) : DAG_insert_below(VO_getWorld(), group);
        last = group;
        Dag_node* lastInside = nullptr;
        for (int k = 0; k < 99; ++k) {
            Dag_node* node = DAG_new_node("node");
            lastInside ? DAG_insert_beside(lastInside, node) : DAG_insert_below(group, node);
            lastInside = node;
        }
        // Goes through layers 2 to 200 and starts over: group 0 is on 2, group 198 on 200, group
        // 199 on 2 again. The folder itself gets no group. Only the group is assigned, not the
        // nodes inside.
        layer_assign_node(group, 2 + i % (kLayers - 1));
    }
}

struct Scene {
    explicit Scene(benchmark::State& state) { makeScene(static_cast<int>(state.range(0))); }
    ~Scene() {
        VO_Universe* universe = VO_getUniverse();
        VO_freeUniverse(&universe, false);
    }
};

// Times nothing but the first question after a change. The change runs before the clock is read,
// and the time is handed over by hand, so a benchmark built on this has to be registered with
// `UseManualTime`. One question a round is the point: a second could profit from what the first
// worked out.
template <class Change, class Ask>
void afterAChange(benchmark::State& state, Change change, Ask ask) {
    const Scene scene(state);
    // Two levels below the world, hence inside a group, so that its answer hangs on more than its
    // own layer.
    const Dag_node* node = DAG_get_first_child(DAG_get_first_child(VO_getWorld()));
    for (auto _ : state) {
        change();
        const auto start = std::chrono::steady_clock::now();
        benchmark::DoNotOptimize(ask(node));
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
}

// Looks at the present state first, so that every call is a real change and not a repeated hide.
void toggleFolderVisibility() {
    LY_layer_visible_of(1) ? LY_hide_of(1) : LY_show_of(1);
}
void toggleFolderPickability() {
    LY_toggle_pickable(1);
}

void nextVisibilityQuestion(benchmark::State& state) {
    afterAChange(state, toggleFolderVisibility, LY_node_hidden_by_layer);
}
void nextPickabilityQuestion(benchmark::State& state) {
    afterAChange(state, toggleFolderPickability, LY_node_layer_unpickable);
}

/// The change itself, of a folder with a hundred layers.
void changeOfAFolder(benchmark::State& state) {
    const Scene scene(state);
    for (auto _ : state) toggleFolderVisibility();
}

void everyNodeAsked(benchmark::State& state) {
    const Scene scene(state);
    for (auto _ : state) {
        // The sum gives the answers a use; otherwise the compiler might drop the questions.
        int hidden = 0;
        DAG_for_each_below(VO_getWorld(),
                           [&](const Dag_node* node) { hidden += LY_node_hidden_by_layer(node); });
        benchmark::DoNotOptimize(hidden);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void plainWalk(benchmark::State& state) {
    const Scene scene(state);
    for (auto _ : state) {
        int32_t sum = 0;
        // Reading one field is about the least a visit can do, so the time is that of the walk.
        DAG_for_each_below(VO_getWorld(), [&](const Dag_node* node) { sum += node->layer; });
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void walker(benchmark::State& state) {
    const Scene scene(state);
    for (auto _ : state) {
        int32_t sum = 0;
        // Adds up the same field as `plainWalk`, which leaves the way of walking as the
        // difference.
        for (DagWalker walk(VO_getWorld()); walk.notAtEnd(); walk.next()) sum += walk.current()->layer;
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void makeLayers(benchmark::State& state) {
    for (auto _ : state) {
        VO_Universe* universe = VO_createUniverse_nostage();
        const int folder = LY_create_folder();
        // Starts at 1 because the folder counts as one of the layers. Making and freeing the
        // universe is timed along with them.
        for (int i = 1; i < state.range(0); ++i) LY_set_parent(folder, LY_create(false));
        VO_freeUniverse(&universe, false);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(makeLayers)->Name("make layers in a folder")->Arg(1000)->Arg(60000);
BENCHMARK(nextVisibilityQuestion)
    ->Name("first visibility after a change")
    ->Arg(1000)
    ->Arg(100000)
    ->UseManualTime();
BENCHMARK(nextPickabilityQuestion)
    ->Name("first pickability after a change")
    ->Arg(1000)
    ->Arg(100000)
    ->UseManualTime();
// The number of layers is the same in both scenes; only the nodes grow, so equal times mean that a
// change does not depend on them.
BENCHMARK(changeOfAFolder)->Name("change a folder of layers")->Arg(1000)->Arg(100000);
BENCHMARK(everyNodeAsked)->Name("visibility of every node")->Arg(100000);
BENCHMARK(plainWalk)->Name("walk a scene | plain pointers")->Arg(1000)->Arg(100000);
BENCHMARK(walker)->Name("walk a scene")->Arg(1000)->Arg(100000);

}  // namespace
