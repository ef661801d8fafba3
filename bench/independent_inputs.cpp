// One command on many pipes, of which one moves. The rival moves all of them, as a command would that computes everything anew.
#include <benchmark/benchmark.h>

#include <vector>

#include "commands/commands.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/offset.h"
#include "events/events.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

void take(Offset& offset, Dag_node* pipe) {
    offset.surfaces.emplace_back(pipe);
}
void take(CrossSections& sections, Dag_node* pipe) {
    sections.nodes.emplace_back(DagNodeInstance(pipe));
    sections.rows = {{2, 1, 8, 1}};
}

template <class Kind>
struct Pipes {
    explicit Pipes(int count) : universe(VO_createUniverse_nostage()) {
        auto made = std::make_unique<Kind>();
        for (int i = 0; i < count; ++i) {
            const double from[] = {20. * i, 0, 0}, to[] = {20. * i, 0, 9};
            nodes.push_back(DAG_new_surface_node(zq_srf_cyl(from, to, 3), "pipe"));
            DAG_insert_below(VO_getWorld(), nodes.back());
            take(*made, nodes.back());
        }
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        MO_cmd_install(command);
        MO_cmd_execute(command);
    }
    ~Pipes() {
        MO_cmd_free_all();
        VO_freeUniverse(&universe, false);
    }
    void lift(size_t count) {
        z = z > 0.5 ? 0 : z + 0.1;
        for (size_t i = 0; i < count; ++i) {
            DagTransform transform = DAG_transform_get(nodes[i]);
            transform.translation[2] = z;
            DAG_transform_set(nodes[i], transform);
            MSG_send_dag_modified(nodes[i]);
        }
        MSG_send_update();
    }
    VO_Universe* universe;
    std::vector<Dag_node*> nodes;
    double z = 0;
};

template <class Kind>
void One(benchmark::State& state) {
    Pipes<Kind> pipes(static_cast<int>(state.range(0)));
    for (auto _ : state) pipes.lift(1);
}
template <class Kind>
void All(benchmark::State& state) {
    Pipes<Kind> pipes(static_cast<int>(state.range(0)));
    for (auto _ : state) pipes.lift(pipes.nodes.size());
}

void measure(benchmark::internal::Benchmark* its) {
    its->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
}
BENCHMARK(One<Offset>)->Name("one of many offset surfaces moves")->Apply(measure);
BENCHMARK(All<Offset>)->Name("one of many offset surfaces moves | all of them do")->Apply(measure);
BENCHMARK(One<CrossSections>)->Name("one of many surfaces with sections moves")->Apply(measure);
BENCHMARK(All<CrossSections>)
    ->Name("one of many surfaces with sections moves | all of them do")
    ->Apply(measure);

}  // namespace
