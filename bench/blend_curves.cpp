// Blend curves that follow what they lie on: among so many, ten end on the curve that moves. The rival builds ten alone.
#include "construction/blends/blend_curves.h"

#include <benchmark/benchmark.h>

#include "construction/points/points_on_nodes.h"
#include "events/events.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Measures what a moved line costs when ten blend curves start on it and the others start on a
// second line that stays. The scene makes the lines and the curves; the timed loop shifts one
// line, reports it as modified and sends the update. The counterpart runs ten curves directly,
// with no messages, so the gap between the two is the cost of finding out what to run.
struct Scene {
    Scene() : universe(VO_createUniverse_nostage()) {}
    ~Scene() { VO_freeUniverse(&universe, false); }
    static Dag_node* line() {
        const double from[] = {0, 0, 0}, to[] = {10, 0, 0};
        Dag_node* node = DAG_new_spline_node(zq_bs_line_2pt(from, to));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static MO_Blend_Curve* blendFrom(Dag_node* ground) {
        MO_Blend_Curve* curve = MO_blend_curve_create();
        // z is a double although the list holds integers, so z / 4 is 0.75 for 3, not 0.
        for (const double z : {0, 3, 8}) MO_blend_curve_append(curve, {z / 4, 2, z});
        // Only the first point is tied to the line, at parameter 0.5; the other two stay where
        // they were put.
        MO_blend_point_attach(curve->points[0].get(), new qxDMD::DagCurvePoint(DagNodeInstance(ground), 0.5));
        return curve;
    }
    VO_Universe* universe;
};

void Ten(benchmark::State& state) {
    const Scene scene;
    Dag_node *moving = scene.line(), *other = scene.line();
    for (int i = 0; i < state.range(0); ++i) scene.blendFrom(i < 10 ? moving : other);
    // Whatever making the curves left to be done is handled here, before the clock starts.
    MSG_send_update();
    DagTransform transform;
    for (auto _ : state) {
        // The shift adds up, so the line is somewhere new in each iteration.
        transform.translation[2] += 0.01;
        DAG_transform_set(moving, transform);
        MSG_send_dag_modified(moving);
        MSG_send_update();
    }
}
BENCHMARK(Ten)
    ->Name("a change under ten blend curves")
    ->Arg(10)
    ->Arg(1000)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond);

void TenAlone(benchmark::State& state) {
    const Scene scene;
    Dag_node* ground = scene.line();
    std::vector<MO_Blend_Curve*> curves;
    for (int i = 0; i < 10; ++i) curves.push_back(scene.blendFrom(ground));
    for (auto _ : state)
        for (MO_Blend_Curve* curve : curves) curve->runNow();
}
BENCHMARK(TenAlone)
    ->Name("a change under ten blend curves | the work alone")
    ->Arg(10)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
