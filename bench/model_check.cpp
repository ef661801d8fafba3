// What a model check costs for each face of a large sheet: on all cores, and growing no faster than the model.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>

#include "checks/run.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

/// One of many that join into a saddle.
zq_surface* tile(int column, int row) {
    zq_surface* surface = zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // Three equal knots at each end, not four: 4 control points and degree 3 take 4 + 3 - 1 = 6
    // knots here.
    for (auto* direction : {&surface->u, &surface->v}) direction->knots = {0, 0, 0, 1, 1, 1};
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 4; ++i) {
            double* cv = surface->cv(i, j);
            // Height depends on x and y alone, so neighbours share their edges exactly: column 0
            // ends at x = 3 with i = 3, and column 1 starts there with i = 0.
            cv[0] = 3 * column + i, cv[1] = 3 * row + j, cv[2] = cv[0] * cv[1] / 2000;
        }
    return surface;
}

void CheckModel(benchmark::State& state) {
    VO_Universe* scene = VO_createUniverse_nostage();
    Dag_node* group = DAG_new_node("sheet");
    DAG_insert_beside(VO_getWorld(), group);
    // The arguments are squares, 40 * 40 and 100 * 100, so the root loses no tiles.
    const int side = static_cast<int>(std::sqrt(state.range(0)));
    for (int i = 0; i < side * side; ++i)
        DAG_insert_below(group, DAG_new_surface_node(tile(i % side, i / side), "tile"));
    McheckSettings settings;
    settings.keepsLocators = false;
    settings.mostDegree = settings.mostSpans = 9;
    const auto kind = static_cast<McheckKind>(state.range(1));
    settings.want(kind, true);
    for (auto _ : state)
        if (McheckRun(settings).hasFaults()) state.SkipWithError("It has no faults");
    state.SetLabel(mcheckName(kind));
    // With items set, the table shows time per tile. Equal figures for 1600 and 10000 tiles then
    // mean that the cost grows in step with the model.
    state.SetItemsProcessed(state.iterations() * side * side);
    VO_freeUniverse(&scene, false);
}
BENCHMARK(CheckModel)
    ->ArgsProduct({{1'600, 10'000},
                   {int(McheckKind::Copies), int(McheckKind::Duplicates), int(McheckKind::SmallRadius),
                    int(McheckKind::GeometricNormals), int(McheckKind::G2)}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
