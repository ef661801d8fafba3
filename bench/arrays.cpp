// Copies that follow an edit of their original. The rival copies the geometry as often, and does nothing with it.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Measures how long a grid of copies takes to follow its source surface. A flat sheet is the
// source of a grid command that is installed and executed once; then each iteration replaces the
// sheet by one a unit higher and sends an update. The counterpart makes the same number of plain
// geometry copies, without a scene.
zq_surface* sheet(double height) {
    zq_surface* surface = zq_bld_srf(3, 3, 3, 10, 10, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // The clamp repeats the end knots: k = 0, 1 and 2 all give 0, k = 3 gives 1, and from k = 12
    // on it stays at 10.
    for (auto* direction : {&surface->u, &surface->v})
        for (int k = 0; k < direction->knotCount(); ++k) direction->knots[k] = std::clamp(k - 2, 0, 10);
    for (int j = 0; j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) {
            double* cv = surface->cv(i, j);
            // The surface is rational, so a fourth number, the weight, has to be set; with 1
            // everywhere the other three are plain coordinates.
            cv[0] = i, cv[1] = j, cv[2] = height, cv[3] = 1;
        }
    return surface;
}

void Follow(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    Dag_node* source = DAG_new_surface_node(sheet(0), "sheet");
    DAG_insert_below(VO_getWorld(), source);
    auto made = std::make_unique<GridArray>();
    made->sources = {source};
    made->count[0] = made->count[1] = static_cast<int>(state.range(0));
    MO_Command* command = MO_cmd_add(GridArray::kNumber, std::move(made));
    MO_cmd_install(command);
    MO_cmd_execute(command);
    double height = 0;
    for (auto _ : state) {
        DAG_replace_zq_surface(source, sheet(++height));
        MSG_send_update();
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK(Follow)->Name("copies of a surface follow it")->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);

void Copy(benchmark::State& state) {
    const ZqOwned<zq_surface> source(sheet(0));
    for (auto _ : state) {
        // Declared inside the loop, so freeing the copies is timed as well.
        std::vector<ZqOwned<zq_surface>> copies;
        // Starts at 1 because the source takes one place in the grid: 10 by 10 needs 99 copies,
        // 100 by 100 needs 9,999.
        for (int i = 1; i < state.range(0) * state.range(0); ++i) copies.emplace_back(zq_copy(source.get()));
        benchmark::DoNotOptimize(copies.data());
    }
}
BENCHMARK(Copy)
    ->Name("copies of a surface follow it | the geometry alone")
    ->Arg(10)
    ->Arg(100)
    ->Unit(benchmark::kMillisecond);

}  // namespace
