// Clusters that move many vertices: what it costs to drag one, beside a plain loop that takes as many points through a matrix, and
// to put vertices in and take them out one by one. The argument is how many there are.
#include "animation/clusters/clusters.h"

#include <benchmark/benchmark.h>

#include <array>
#include <vector>

#include "animation/clusters/moved_shapes.h"
#include "base/linear.h"
#include "base/undo.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

/// A surface with so many control vertices, in a scene of its own.
struct Sheet {
    explicit Sheet(int64_t count) {
        constexpr int kRows = 100, kDegree = 3;
        const int columns = static_cast<int>(count) / kRows;
        zq_surface* surface = zq_bld_srf(3, kDegree + 1, kDegree + 1, columns - kDegree, kRows - kDegree, 0,
                                         ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        for (zq_surface::Direction* d : {&surface->u, &surface->v})
            for (int k = 0; k < d->knotCount(); ++k) d->knots[k] = k;
        for (size_t i = 0; i < surface->cvs.size(); ++i) surface->cvs[i] = static_cast<double>(i % 97);
        node = DAG_new_surface_node(surface);
        DAG_insert_beside(VO_getWorld(), node);
        CL_for_each_vertex(node, [&](int, void* vertex) { vertices.push_back(vertex); });
    }
    ~Sheet() { VO_freeUniverse(&universe, false); }

    VO_Universe* universe = VO_createUniverse_nostage();
    Dag_node* node = nullptr;
    std::vector<void*> vertices;
};

DagTransform placeAt(int step) {
    DagTransform transform;
    transform.translation[0] = 0.01 * step;
    transform.rotation[2] = step;
    return transform;
}

/// With several percentages, each vertex has one of them.
void drag(benchmark::State& state, int percentages) {
    const Sheet sheet(state.range(0));
    Cl_Cluster* cluster = CL_new_cluster();
    CL_add_item_to_cluster(cluster, ITEM_NODE, sheet.node);
    for (size_t i = 0; percentages > 1 && i < sheet.vertices.size(); ++i)
        CL_put_percentage(ITEM_SURFACE_CV, sheet.vertices[i], cluster,
                          static_cast<double>(i % percentages) / percentages);
    int step = 0;
    for (auto _ : state) {
        DAG_transform_set(cluster->node, placeAt(++step));
        MSG_send_dag_modified(cluster->node);
    }
}
void PlainLoop(benchmark::State& state) {
    std::vector<std::array<double, 4>> from(state.range(0), {1, 2, 3, 1}), to(from.size());
    int step = 0;
    for (auto _ : state) {
        const qxLinear::AffineMatrix matrix = DAG_transform_to_matrix(placeAt(++step));
        for (size_t i = 0; i < from.size(); ++i) to[i] = CL_moved(from[i], matrix);
        benchmark::DoNotOptimize(to.data());
        benchmark::ClobberMemory();
    }
}
void DragAlike(benchmark::State& state) {
    drag(state, 1);
}
void DragByParts(benchmark::State& state) {
    drag(state, 10);
}
BENCHMARK(DragAlike)->Name("drag a cluster of vertices")->Arg(1000)->Arg(100000);
BENCHMARK(PlainLoop)->Name("drag a cluster of vertices | point times matrix")->Arg(1000)->Arg(100000);
BENCHMARK(DragByParts)->Name("the same with ten percentages")->Arg(1000)->Arg(100000);
BENCHMARK(PlainLoop)->Name("the same with ten percentages | point times matrix")->Arg(1000)->Arg(100000);

/// Each is a command, as when the user clicks on one after the other.
void OneByOne(benchmark::State& state) {
    qxUndo::Manager& history = *qxUndo::getInstalledManager();
    for (auto _ : state) {
        state.PauseTiming();
        const Sheet sheet(state.range(0));
        Cl_Cluster* cluster = CL_new_cluster();
        state.ResumeTiming();
        history.openGroup("cluster");
        for (void* vertex : sheet.vertices) CL_add_item_to_cluster(cluster, ITEM_SURFACE_CV, vertex, 0.5);
        for (void* vertex : sheet.vertices) CL_remove_item_from_cluster(cluster, ITEM_SURFACE_CV, vertex);
        history.closeGroup();
        state.PauseTiming();
        history.clear();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(OneByOne)->Name("put a vertex into a cluster and take it out")->Arg(10000)->Arg(100000);

/// Each looks at all others that are there.
void ManyOverOne(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        const Sheet sheet(1000);
        state.ResumeTiming();
        for (int64_t i = 0; i < state.range(0); ++i)
            CL_add_item_to_cluster(CL_new_cluster(), ITEM_NODE, sheet.node);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ManyOverOne)->Name("put a surface into many clusters")->Arg(100)->Arg(1000);

}  // namespace
