// Surfaces as about as many polygons as were asked for, beside one tessellation that gives as many; and a polyset that is cleaned up,
// which takes as long for each polygon however many there are.
#include <benchmark/benchmark.h>

#include "../tests/nurbs/face_fixtures.h"
#include "geometry/meshes/branch_polygons.h"
#include "geometry/meshes/tessellation.h"
#include "meshes/polyset.h"
#include "meshes/polyset_checks.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "universe/universe.h"

namespace {

/// Balls of several sizes.
class Balls {
 public:
    // The new universe is not kept here but found again as the current one by the destructor, so
    // no other may be made current while a Balls lives. The nodes take over the spheres that are
    // released to them.
    Balls() {
        VO_createUniverse_nostage();
        m_group = DAG_new_node("balls");
        DAG_insert_below(VO_getWorld(), m_group);
        for (int i = 1; i <= 20; ++i)
            DAG_insert_below(m_group, DAG_new_surface_node(face_tests::makeSphere(i).release()));
    }
    ~Balls() {
        VO_Universe* universe = VO_getUniverse();
        VO_freeUniverse(&universe, false);
    }
    /// Answers how many there were.
    int make(const PolygonTask& task) const {
        // The polygons are counted on the direct children of the new node, which is then deleted,
        // so that the next call finds the scene as it was. Counting and deleting are on the clock
        // in both benchmarks.
        Dag_node* made = MO_make_polygons(m_group, task);
        int count = 0;
        for (const Dag_node* node = DAG_get_first_child(made); node; node = node->next)
            count += DAG_get_polyset(node)->numPolygons();
        DAG_delete_node(made);
        return count;
    }

 private:
    Dag_node* m_group;
};

void makeAsMany(benchmark::State& state) {
    const Balls balls;
    int made = 0;
    for (auto _ : state) made = balls.make({.by = PolygonTask::By::Count, .count = int(state.range(0))});
    state.counters["polygons"] = made;
}

// Searches for a tolerance before the clock starts: 0.5, 0.45, 0.405 and on, until nine tenths of
// the wanted polygons are reached. The step is taken once more after the last trial, so the timed
// runs are slightly finer than that trial, and the counter tells what they made.
void makeOnce(benchmark::State& state) {
    const Balls balls;
    PolygonTask task;
    int made = 0;
    for (task.params.tolerance = 0.5; made < 0.9 * double(state.range(0)); task.params.tolerance *= 0.9)
        made = balls.make(task);
    for (auto _ : state) made = balls.make(task);
    state.counters["polygons"] = made;
}

BENCHMARK(makeAsMany)
    ->Name("polygons by count")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(makeOnce)
    ->Name("polygons by count | one tessellation")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void cleanUp(benchmark::State& state) {
    const auto side = int(std::sqrt(double(state.range(0))));
    PS_Polyset sheet;
    for (int i = 0; i <= side; ++i)
        for (int j = 0; j <= side; ++j) {
            sheet.newVertex(i, j, 0);
            if (i == 0 || j == 0) continue;
            // The newest vertex d closes a square with the one before it and two from the previous
            // row. With side = 100 the first is d = 102, with corners 0, 1, 102, 101. The first
            // row and column have no such neighbours and are skipped above.
            const int d = sheet.numVertices() - 1, corners[] = {d - side - 2, d - side - 1, d, d - 1};
            const int polygon = sheet.newPolygon();
            for (const int corner : corners) sheet.appendVertex(polygon, corner);
        }
    for (auto _ : state) {
        state.PauseTiming();
        // Cleaning works on the polyset itself, so each round gets an untouched copy, made off the
        // clock.
        PS_Polyset copy = sheet;
        state.ResumeTiming();
        benchmark::DoNotOptimize(PS_cleanUp(copy));
    }
}
BENCHMARK(cleanUp)->Name("clean up polygons")->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

}  // namespace
