// Points in a scene of many. A node changes on which none rests; and all follow the curves that they lie on, beside the same
// evaluations in a plain loop.
#include <benchmark/benchmark.h>

#include <vector>

#include "construction/points/points_on_nodes.h"
#include "display/entities/curve_points.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

/// Each on a curve of its own, and seen by the user as well.
struct Scene {
    explicit Scene(int64_t count) : universe(VO_createUniverse_nostage()) {
        for (int64_t i = 0; i <= count; ++i) {
            Dag_node* node =
                DAG_new_spline_node(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
            DAG_insert_below(VO_getWorld(), node);
            curves.push_back(node);
            if (i == count) break;
            points.emplace_back(new qxDMD::Point(new qxDMD::DagCurvePoint(DagNodeInstance(node), 0.5)));
            DISP_add_to_list(DISP_create_curve_point(node, 0.5));
        }
    }
    ~Scene() { VO_freeUniverse(&universe, false); }

    VO_Universe* universe;
    std::vector<Dag_node*> curves;
    std::vector<qx::Reference<qxDMD::Point>> points;
};

void changeElsewhere(benchmark::State& state) {
    const Scene scene(state.range(0));
    for (auto _ : state) MSG_send_dag_modified(scene.curves.back());
}
BENCHMARK(changeElsewhere)->Name("node without points changes")->Arg(0)->Arg(1000)->Arg(100'000);

void follow(benchmark::State& state) {
    const Scene scene(state.range(0));
    for (auto _ : state)
        for (Dag_node* curve : scene.curves) MSG_send_dag_modified(curve);
}
BENCHMARK(follow)->Name("points follow")->Arg(1000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void evaluate(benchmark::State& state) {
    const Scene scene(state.range(0));
    for (auto _ : state)
        for (Dag_node* curve : scene.curves) {
            double point[3], derivative[3];
            zq_eval_bs_1(0.5, DAG_get_zq_spline(curve), point, derivative);
            benchmark::DoNotOptimize(qxLinear::Point(point) * DagNodeInstance(curve).worldMatrix());
        }
}
BENCHMARK(evaluate)
    ->Name("points follow | evaluations")
    ->Arg(1000)
    ->Arg(100'000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
