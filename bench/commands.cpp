// Commands that follow their inputs. Among so many commands, ten read the curve that moves; or each
// reads what the one before made, and they were installed in any order. The rival does the commands' own work, one after the other.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "commands/commands.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

/// A copy of a curve, a little higher.
struct Follow final : CommandOf<Follow> {
    // Both the row below and Scene::follow use this number, so a command allocated by it holds a
    // Follow.
    static constexpr int kNumber = 121;
    Input<Dag_node*> curve;
    Output<Dag_node*> result;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("result", result);
    }
    int run() override {
        // The input's spline is copied and stays as it was, so running again on the same input
        // gives the same result and nothing piles up.
        zq_spline* copy = zq_copy(DAG_get_zq_spline(curve));
        // Only the third coordinate of the first control vertex rises. Along a chain each command
        // adds 1 to what it reads, so after three commands that vertex is 3 higher than in the
        // first curve.
        copy->cv(0)[2] += 1;
        return show(result, copy) ? 0 : 1;
    }
};
const CommandRow row(Follow::kNumber, "Follow", kPlainCommand, makeCommand<Follow>);

struct Scene {
    Scene() : universe(VO_createUniverse_nostage()) {}
    ~Scene() {
        // The commands point to nodes of the universe, so they go first.
        MO_cmd_free_all();
        VO_freeUniverse(&universe, false);
    }
    // A cubic of one span, placed below the world. Inputs and results are made alike.
    static Dag_node* curve() {
        Dag_node* node = DAG_new_spline_node(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static Follow& follow(Dag_node* input, Dag_node* result) {
        MO_Command* command = MO_cmd_allocate(Follow::kNumber);
        // The cast holds because the command was allocated with Follow's own number. Input and
        // result are set before the command is installed.
        auto& object = static_cast<Follow&>(*command->object);
        object.curve = input, object.result = result;
        MO_cmd_install(command);
        return object;
    }
    VO_Universe* universe;
};

// The curve keeps its shape: it is only reported as modified, and the update follows. The commands
// thus get the same input in each round.
void move(Dag_node* curve) {
    MSG_send_dag_modified(curve);
    MSG_send_update();
}

void Ten(benchmark::State& state) {
    const Scene scene;
    Dag_node *moving = scene.curve(), *other = scene.curve();
    // With 1000 commands, ten read `moving` and 990 read `other`; with 10, all read `moving`. Each
    // has a result curve of its own.
    for (int i = 0; i < state.range(0); ++i) scene.follow(i < 10 ? moving : other, scene.curve());
    for (auto _ : state) move(moving);
}
BENCHMARK(Ten)
    ->Name("a change that concerns ten commands")
    ->Arg(10)
    ->Arg(1000)
    ->Arg(100000)
    ->Unit(benchmark::kMicrosecond);

void Chain(benchmark::State& state) {
    const Scene scene;
    const auto length = static_cast<size_t>(state.range(0));
    std::vector<Dag_node*> curves(length + 1);
    for (Dag_node*& curve : curves) curve = scene.curve();
    // Command i reads curve i and writes curve i + 1, hence one curve more than commands. The
    // fixed seed gives the same shuffled order of installation each time the benchmark is run.
    std::vector<size_t> order(length);
    std::iota(order.begin(), order.end(), size_t(0));
    std::shuffle(order.begin(), order.end(), std::mt19937(1));
    for (const size_t i : order) scene.follow(curves[i], curves[i + 1]);
    for (auto _ : state) move(curves[0]);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Chain)
    ->Name("a change along a chain of commands")
    ->Arg(100)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond);

void WorkAlone(benchmark::State& state) {
    const Scene scene;
    std::vector<Dag_node*> curves(static_cast<size_t>(state.range(0)) + 1);
    for (Dag_node*& curve : curves) curve = scene.curve();
    for (auto _ : state)
        for (size_t i = 1; i < curves.size(); ++i) {
            // The same work as in Follow::run. Going up from 1 matters: curve i - 1 has already
            // been replaced when curve i is made from it.
            zq_spline* copy = zq_copy(DAG_get_zq_spline(curves[i - 1]));
            copy->cv(0)[2] += 1;
            DAG_replace_zq_spline(curves[i], copy);
        }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(WorkAlone)
    ->Name("a change along a chain of commands | the work alone")
    ->Arg(10)
    ->Arg(100)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
