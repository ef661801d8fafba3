// Construction entities that follow what they rest on: among so many, ten rest on the curve that moves; and a long chain.
#include <benchmark/benchmark.h>

#include "display/entities/curve_points.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "events/events.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Times how a change reaches construction entities through what they rest on. Scene supplies an
// empty universe and straight lines in it, and frees the universe at the end. Entities() reports a
// change of one line under a few of many entities. Chain() moves a first point and asks for the
// position of the last of a long row, in which points and vectors take turns and each rests on the
// one before.
struct Scene {
    Scene() : universe(VO_createUniverse_nostage()) {}
    ~Scene() { VO_freeUniverse(&universe, false); }
    static Dag_node* line() {
        const double from[] = {0, 0, 0}, to[] = {10, 0, 0};
        Dag_node* node = DAG_new_spline_node(zq_bs_line_2pt(from, to));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    VO_Universe* universe;
};

VO_Displayable* vectorOn(VO_Displayable* start) {
    return DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 0, 1}));
}

void Entities(benchmark::State& state) {
    const Scene scene;
    Dag_node *moving = scene.line(), *other = scene.line();
    // Each turn makes two entities, a point on the curve and a vector on that point. Five turns on
    // `moving` thus make the ten; with 100 entities, the other 90 rest on `other`.
    for (int i = 0; i < state.range(0) / 2; ++i)
        vectorOn(DISP_add_to_list(DISP_create_curve_point(i < 5 ? moving : other, 0.5)));
    for (auto _ : state) MSG_send_dag_modified(moving);
}
BENCHMARK(Entities)
    ->Name("a curve moves under ten entities")
    ->Arg(100)
    ->Arg(10000)
    ->Arg(100000)
    ->Unit(benchmark::kMicrosecond);

void Chain(benchmark::State& state) {
    const Scene scene;
    VO_Displayable *first = DISP_add_to_list(DISP_create_point({0, 0, 0})), *last = first;
    // Each turn adds a vector on the last point and a new point on that vector, so 100 means 50
    // turns.
    for (int i = 0; i < state.range(0) / 2; ++i)
        last = DISP_add_to_list(DISP_create_point_on_vector(vectorOn(last), 1));
    double place[3];
    for (auto _ : state) {
        DISP_point_set_position(first, {0, 1, 0});
        // The position is read within the timed loop, so what it takes to learn where the end lies
        // is part of the time.
        last->position(place);
    }
}
BENCHMARK(Chain)->Name("the end of a chain of entities")->Arg(100)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
