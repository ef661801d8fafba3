// What copying a node costs in a branch of 10,000 and of 300,000 (a tree of groups with curves in them), beside making
// the same branch from nothing. The time per node must not depend on the size of the branch.
#include <benchmark/benchmark.h>

#include "base/undo.h"
#include "nurbs/build.h"
#include "scene/copies/copies.h"
#include "scene/copies/duplicate.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Times ways of making many nodes at once: building a branch, copying it, duplicating it, and
// working on a wall of instances. branch() keeps one original and undoes what each round made,
// while wall() builds a new wall for each round and deletes it afterwards. Both do this with the
// clock stopped, so that each round starts from the same scene. perNode() turns the times into
// times per node.
constexpr int kChildren = 10;

zq_spline* newSpline() {
    return zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, 1);
}

/// Groups of ten groups, until there are enough nodes, with a curve in each.
Dag_node* newBranch(int64_t count) {
    Dag_node* top = DAG_new_node("branch");
    std::vector<Dag_node*> groups = {top};
    // `groups` is also the queue: `at` walks through it in the order of making, so the tree fills
    // level by level. Each step adds ten groups, so `at` cannot run past the end. As count falls
    // by 2 for each group with its curve, 10,000 gives 5,000 of both, besides the top; other
    // counts are rounded up to a multiple of 20.
    for (size_t at = 0; count > 0; ++at)
        for (int i = 0; i < kChildren; ++i, count -= 2) {
            Dag_node* group = groups.emplace_back(DAG_new_node("group"));
            DAG_insert_below(groups[at], group);
            DAG_insert_below(group, DAG_new_spline_node(newSpline(), "curve"));
        }
    return top;
}

void perNode(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// `make` gets the original and the number of nodes, and must leave its edits to the history, since
// undoing is the only way they are removed before the next round.
template <class Make>
void branch(benchmark::State& state, Make make) {
    VO_Universe* universe = VO_createUniverse_nostage();
    qxUndo::Manager& history = *qxUndo::getInstalledManager();
    Dag_node* original = newBranch(state.range(0));
    DAG_insert_below(VO_getWorld(), original);
    for (auto _ : state) {
        // The group makes one step of all edits, so that a single undo takes them back. Opening
        // and closing it are timed along with the work.
        history.openGroup("make");
        make(original, state.range(0));
        history.closeGroup();
        state.PauseTiming();
        history.undo();
        // Clearing after the undo keeps the steps of one round from being carried into the next.
        history.clear();
        state.ResumeTiming();
    }
    perNode(state);
    DAG_delete_node(original);
    VO_freeUniverse(&universe, false);
}

// The original is not used here; a second branch of the same size is built beside it.
void Make(benchmark::State& state) {
    branch(state, [](Dag_node*, int64_t count) { DAG_insert_below(VO_getWorld(), newBranch(count)); });
}
void Copy(benchmark::State& state) {
    branch(state,
           [](Dag_node* original, int64_t) { DAG_insert_below(VO_getWorld(), DAG_copy_node(original)); });
}
void Duplicate(benchmark::State& state) {
    branch(state, [](Dag_node* original, int64_t) {
        MO_DupOptions options;
        // The duplicate is moved by 1 along x.
        options.translation[0] = 1;
        MO_duplicate_nodes({&original, 1}, false, &options);
    });
}

/// Of a wall whose stones are instances of one.
template <class Work>
void wall(benchmark::State& state, Work work) {
    VO_Universe* universe = VO_createUniverse_nostage();
    for (auto _ : state) {
        // The work changes the wall, so it cannot be used twice.
        state.PauseTiming();
        Dag_node* top = DAG_new_node("wall");
        DAG_insert_below(VO_getWorld(), top);
        Dag_node* stone = DAG_new_spline_node(newSpline(), "stone");
        DAG_insert_below(top, stone);
        // Counting starts at 1 because the stone itself is the first: 4000 means one stone and
        // 3999 instances of it.
        for (int64_t i = 1; i < state.range(0); ++i) DAG_instance_node(stone, false);
        state.ResumeTiming();
        work(top);
        state.PauseTiming();
        DAG_delete_node(top);
        state.ResumeTiming();
    }
    perNode(state);
    VO_freeUniverse(&universe, false);
}

void Expand(benchmark::State& state) {
    wall(state, MO_expand_instances);
}
void Assign(benchmark::State& state) {
    wall(state, [](Dag_node* top) {
        // The layer has to be there before nodes are assigned to it; asking for it is part of the
        // timed work.
        layer_table_get_or_create(*VO_getLayerData(), 1);
        layer_assign_node(top, 1);
    });
}

BENCHMARK(Make)->Name("make a branch")->Arg(10000)->Arg(300000)->Unit(benchmark::kMillisecond);
BENCHMARK(Copy)->Name("copy a branch")->Arg(10000)->Arg(300000)->Unit(benchmark::kMillisecond);
BENCHMARK(Duplicate)->Name("duplicate a branch")->Arg(10000)->Arg(300000)->Unit(benchmark::kMillisecond);
BENCHMARK(Expand)->Name("expand instances")->Arg(4000)->Arg(40000)->Unit(benchmark::kMillisecond);
BENCHMARK(Assign)->Name("instances to a layer")->Arg(4000)->Arg(40000)->Unit(benchmark::kMillisecond);

}  // namespace
