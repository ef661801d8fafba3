// A scene of patches follows a curve that moves: each move with all that the scene does about it.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Times how a field of surface patches is deformed after a driving curve. follow() lays out the
// patches, gives them to one Deform command as targets with two driver curves, and runs it once
// before the clock starts. Each timed round then replaces the moving driver's spline, reports the
// change and asks for an update. The command must be installed before the rounds, as nothing in
// them calls it directly.
Dag_node* add(Dag_node* node) {
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}

// Seventeen cubic spans need 20 control vertices, spread evenly from x = 0 to 1000 at a fixed y.
Dag_node* curve(double y) {
    zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 17, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < 20; ++i) spline->cv(i)[0] = 1000 * i / 19.0, spline->cv(i)[1] = y;
    return add(DAG_new_spline_node(spline));
}

void follow(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    // The patches form a square, so the count should be a square number: 1024 gives 32 by 32, but
    // 1000 would also be rounded to 32 and so make 1024.
    const int side = static_cast<int>(std::lround(std::sqrt(state.range(0))));
    auto rig = std::make_unique<Deform>();
    for (int k = 0; k < side * side; ++k) {
        zq_surface* s = zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->u.knots = s->v.knots = {0, 0, 0, 1, 1, 1};
        for (int j = 0; j < 4; ++j)
            for (int i = 0; i < 4; ++i) {
                // Neighbours share their border, as i / 3 runs from 0 to 1 within a patch. With
                // side 10, patch 13 is in column 3 and row 1 and covers x from 300 to 400 and y
                // from 80 to 160.
                s->cv(i, j)[0] = 1000.0 / side * (k % side + i / 3.0);
                s->cv(i, j)[1] = 800.0 / side * (k / side + j / 3.0);
            }
        rig->targets.emplace_back(DagNodeInstance(add(DAG_new_surface_node(s))));
    }
    Dag_node* driver = curve(400);
    // The moving driver runs through the middle of the field, at y = 400 of 800; the held one lies
    // along its edge at y = 0.
    rig->addDriver(MoContact(DagNodeInstance(driver)), {});
    rig->addDriver(MoContact(DagNodeInstance(curve(0))), {DeformDriver::Role::Held});
    MO_Command* command = MO_cmd_add(Deform::kNumber, std::move(rig));
    MO_cmd_install(command);
    if (MO_cmd_execute(command) != 0) state.SkipWithError("not driven");
    double height = 0;
    for (auto _ : state) {
        ZqOwned<zq_spline> moved(zq_bs_copy(DAG_get_zq_spline(driver)));
        // The heights go 10, 20, up to 60 and then back to 10, so no two moves in a row are the
        // same.
        height = height > 50 ? 10 : height + 10;
        // The squared sine is nearly zero at both ends and highest midway, so the curve's ends
        // stay in place.
        for (int i = 0; i < 20; ++i) moved->cv(i)[2] = height * std::pow(std::sin(M_PI * i / 19), 2);
        DAG_replace_zq_spline(driver, moved.release());
        MSG_send_dag_modified_geometry(driver);
        MSG_send_update();
    }
    if (command->status != 0) state.SkipWithError("not followed");
    VO_freeUniverse(&universe, false);
}
BENCHMARK(follow)
    ->Name("surfaces follow a curve")
    ->Arg(100)
    ->Arg(1024)
    ->Arg(10'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
