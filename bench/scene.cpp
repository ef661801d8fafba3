// What a node costs, at 10,000 and at 1,000,000 of them, beside a std::list of records of the same size.
// Nanoseconds per node, the best of all rounds: the first one also pays the system for fresh memory. `bytes` is what
// one node holds, its part of the undo history included.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <chrono>
#include <cmath>
#include <list>
#include <vector>

#include "base/undo.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

enum Step { Create, Name, Link, Walk, Delete, Undo, Drop, StepCount };
constexpr const char* kSteps[] = {"create", "name", "link", "walk", "delete", "undo", "drop"};

double now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

size_t bytesInUse() {
    const struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
}

/// The best time of each step.
class Times {
 public:
    void note(Step step, double seconds) {
        if (m_best[step] == 0 || seconds < m_best[step]) m_best[step] = seconds;
    }
    void report(benchmark::State& state, size_t bytes) const {
        const auto nodes = static_cast<double>(state.range(0));
        for (int step = 0; step < StepCount; ++step)
            if (m_best[step] > 0) state.counters[kSteps[step]] = std::round(m_best[step] * 1e9 / nodes);
        state.counters["bytes"] = std::round(static_cast<double>(bytes) / nodes);
    }

 private:
    double m_best[StepCount] = {};
};

/// Every step is an undo group of its own when `recorded`.
void scene(benchmark::State& state, bool recorded) {
    VO_Universe* universe = VO_createUniverse_nostage();
    qxUndo::Manager& history = *qxUndo::getInstalledManager();
    std::vector<Dag_node*> nodes(static_cast<size_t>(state.range(0)));
    Times times;
    size_t bytes = 0;

    auto measure = [&](Step step, auto work) {
        const double start = now();
        if (recorded) history.openGroup(kSteps[step]);
        work();
        if (recorded) history.closeGroup();
        times.note(step, now() - start);
    };
    for (auto _ : state) {
        const size_t before = bytesInUse();
        Dag_node* group = DAG_new_node("group");
        measure(Create, [&] {
            for (Dag_node*& node : nodes) node = DAG_new_node("node");
        });
        measure(Link, [&] {
            for (Dag_node* node : nodes) DAG_insert_below(group, node);
        });
        bytes = bytesInUse() - before;
        measure(Name, [&] {
            for (Dag_node* node : nodes) DAG_set_name(node, "part");
        });
        double start = now();
        int found = 0;
        DAG_for_each_below(group, [&](const Dag_node* node) { found += node->layer == 0; });
        benchmark::DoNotOptimize(found);
        times.note(Walk, now() - start);

        measure(Delete, [&] { DAG_delete_list(DAG_get_first_child(group)); });
        if (recorded) {
            start = now();
            history.undo();
            times.note(Undo, now() - start);
            history.redo();
            start = now();
            history.clear();
            times.note(Drop, now() - start);
        }
        DAG_delete_node(group);
    }
    times.report(state, bytes);
    VO_freeUniverse(&universe, false);
}

/// The same with nothing but the memory: records of a node's size, each with a name, in a list.
void plainList(benchmark::State& state) {
    struct Record {
        std::string name;
        char rest[sizeof(Dag_node) - sizeof(std::string) - 2 * sizeof(void*)] = {};
    };
    Times times;
    size_t bytes = 0;
    for (auto _ : state) {
        const size_t before = bytesInUse();
        std::list<Record> records;
        double start = now();
        for (int i = 0; i < state.range(0); ++i) records.emplace_back().name = "node#" + std::to_string(i);
        times.note(Create, now() - start);
        bytes = bytesInUse() - before;

        start = now();
        int found = 0;
        for (const Record& record : records) found += record.rest[0] == 0;
        benchmark::DoNotOptimize(found);
        times.note(Walk, now() - start);

        start = now();
        records.clear();
        times.note(Delete, now() - start);
    }
    times.report(state, bytes);
}

/// Releases and takes a name again, with so many of the same base name in use.
void names(benchmark::State& state) {
    const auto space = Ar_New_Name_Space("Space");
    std::string name;
    for (int i = 0; i < state.range(0); ++i) Ar_New_Name_Unique(space.get(), "part", &name);
    uint32_t random = 1;
    for (auto _ : state) {
        random = random * 1664525 + 1013904223;
        const std::string released = "part#" + std::to_string(2 + (random >> 8) % (state.range(0) - 1));
        Ar_Release_Name(space.get(), released.c_str());
        Ar_New_Name_Unique(space.get(), released.c_str(), &name);
    }
}

constexpr auto kMs = benchmark::kMillisecond;
BENCHMARK_CAPTURE(scene, recorded, true)
    ->Name("nodes, recorded")
    ->Arg(10000)
    ->Arg(1000000)
    ->Unit(kMs)
    ->MinTime(5);
BENCHMARK_CAPTURE(scene, unrecorded, false)
    ->Name("nodes, unrecorded")
    ->Arg(10000)
    ->Arg(1000000)
    ->Unit(kMs)
    ->MinTime(5);
BENCHMARK(plainList)->Name("nodes, unrecorded | std::list")->Arg(10000)->Arg(1000000)->Unit(kMs)->MinTime(5);
BENCHMARK(names)->Name("release a name and take it again")->Arg(10)->Arg(1000000);

}  // namespace
