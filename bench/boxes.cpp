// Bounding boxes of a large scene: what the next question costs after one curve has moved, beside the first question.
#include <benchmark/benchmark.h>

#include <chrono>

#include "events/events.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/bounding_boxes.h"
#include "scene/places/box_manager.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

/// Curves in groups of a thousand.
class Scene {
 public:
    // The curves are rounded up to full groups: 10,000 make 10 groups and 400,000 make 400.
    // m_curve is overwritten each time and ends as the last curve of the last group. With no
    // curves it stays null, and moveACurve can't be called.
    explicit Scene(int64_t curves) {
        VO_createUniverse_nostage();
        m_top = DAG_new_node("top");
        DAG_insert_beside(VO_getWorld(), m_top);
        for (int64_t i = 0; i < curves; i += 1000) {
            Dag_node* group = DAG_new_node("group");
            DAG_insert_below(m_top, group);
            for (int k = 0; k < 1000; ++k) {
                const double from[] = {double(k), double(i), 0}, to[] = {k + 1.0, double(i), 1};
                m_curve = DAG_new_spline_node(zq_bs_line_2pt(from, to));
                DAG_insert_below(group, m_curve);
            }
        }
    }
    ~Scene() {
        // VO_freeUniverse takes the address of a pointer, hence the local variable.
        VO_Universe* universe = VO_getUniverse();
        VO_freeUniverse(&universe, false);
    }
    // Adds to the transform the curve already has, so each call really moves it and boxes computed
    // earlier no longer fit.
    void moveACurve() {
        DagTransform transform = DAG_transform_get(m_curve);
        transform.translation[2] += 1;
        DAG_transform_set(m_curve, transform);
        MSG_send_dag_modified(m_curve);
    }
    Dag_node* top() const { return m_top; }

 private:
    Dag_node *m_top = nullptr, *m_curve = nullptr;
};

// The first question goes untimed, so that the boxes of the whole scene have been asked for once
// before the loop. The move is kept off the clock too: only the question after it is handed to
// SetIterationTime, which counts only because measure asks for manual time.
template <class Ask>
void afterAMove(benchmark::State& state, Ask ask) {
    Scene scene(state.range(0));
    ask(scene.top());
    for (auto _ : state) {
        scene.moveACurve();
        const auto start = std::chrono::steady_clock::now();
        ask(scene.top());
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
}

// Asks the box manager for everything and has no use for the node that is passed.
void boxOfTheScene(benchmark::State& state) {
    afterAMove(state, [](Dag_node*) { benchmark::DoNotOptimize(qxDMD::BBmgr::instance()->sceneBox()); });
}
// Asks for the node above all the groups, so the moved curve is two levels below it.
void boxOfAGroup(benchmark::State& state) {
    afterAMove(state, [](Dag_node* top) { benchmark::DoNotOptimize(MO_bbox_update(top)); });
}

// Without a number of iterations the scene would be built several times, to find one.
void measure(benchmark::internal::Benchmark* its) {
    its->Arg(10000)->Arg(400000)->UseManualTime()->Iterations(1000);
}
BENCHMARK(boxOfTheScene)->Name("box of a scene after a move")->Apply(measure);
BENCHMARK(boxOfAGroup)->Name("box of a group after a move")->Apply(measure);

}  // namespace
