// Picking one thing after the other, each announced, as programs do it; and picks by shapes in space.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "modelling/picks.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "picking/selected.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Measures picks that are announced one by one, picks of many control vertices with a single
// announcement, and a ray tried on many faces. The first two build a universe of their own, free
// it at the end, and clear the picks with the clock paused, so that each round starts from none.
// The ray needs no scene: one face is tried at many places, and a bare box test at the same places
// gives the least that this could cost.
void pickOneByOne(benchmark::State& state, bool isUnpicking) {
    VO_Universe* universe = VO_createUniverse_nostage();
    std::vector<Dag_node*> nodes;
    for (int i = 0; i < state.range(0); ++i) {
        nodes.push_back(DAG_new_node("node"));
        // The first node goes below the world and each later one beside its predecessor, which
        // makes them siblings.
        i ? DAG_insert_beside(nodes[i - 1], nodes[i]) : DAG_insert_below(VO_getWorld(), nodes[i]);
    }
    const auto changeAll = [&](auto change) {
        for (Dag_node* node : nodes) {
            change(ITEM_NODE, node, node->parent);
            // Announced inside the loop on purpose: if one announcement went through the whole
            // list, the time would grow with the square of the count.
            dag_send_pick_flags_modified();
            DAG_flush_pick_list_modified();
        }
    };
    const auto pick = [](int32_t kind, void* object, Dag_node* parent) {
        PK_pick_item(kind, object, parent);
    };
    for (auto _ : state) {
        // When unpicking is measured, the picks are only preparation and stay off the clock.
        if (isUnpicking) state.PauseTiming();
        changeAll(pick);
        if (isUnpicking) state.ResumeTiming();
        if (isUnpicking) changeAll(PK_unpick_item);
        state.PauseTiming();
        PK_clear_picks();
        state.ResumeTiming();
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK_CAPTURE(pickOneByOne, picks, false)
    ->Name("picks, one by one")
    ->Arg(2000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(pickOneByOne, unpicks, true)
    ->Name("unpicks, one by one")
    ->Arg(2000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);

// ---- All control vertices of a surface, 100 rows of them

Dag_node* netOf(int vertices) {
    // Degree 3 gives three more control vertices than spans, hence along - 3 and 97 for 100 rows.
    // The count should be a multiple of 100, as the division drops the rest, and well above 300.
    const int along = vertices / 100;
    zq_surface* const surface = zq_bld_srf(3, 3, 3, along - 3, 97, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // Knots rise by one per span and repeat at the ends: the first three are 0, and those past the
    // last span stay at the number of spans.
    for (auto* direction : {&surface->u, &surface->v})
        for (int i = 0; i < direction->knotCount(); ++i)
            direction->knots[i] = std::clamp(i - 2, 0, direction->spans);
    for (int j = 0; j < 100; ++j)
        for (int i = 0; i < along; ++i) surface->cv(i, j)[0] = i, surface->cv(i, j)[1] = j;
    Dag_node* const node = DAG_new_surface_node(surface, "net");
    DAG_insert_below(VO_getWorld(), node);
    return node;
}

// Either way announces once per round, after the last pick, so the difference between the two is
// in the picking alone.
void pickVertices(benchmark::State& state, bool atOnce) {
    VO_Universe* universe = VO_createUniverse_nostage();
    Dag_node* const node = netOf(static_cast<int>(state.range(0)));
    zq_surface* const surface = DAG_get_zq_surface(node);
    for (auto _ : state) {
        if (atOnce) {
            benchmark::DoNotOptimize(PK_pick_node_components(node, false));
        } else {
            for (int j = 0; j < surface->v.cvCount(); ++j)
                for (int i = 0; i < surface->u.cvCount(); ++i)
                    PK_pick_item(ITEM_SURFACE_CV, zq_cv_node(surface, i, j), node);
        }
        dag_send_pick_flags_modified();
        DAG_flush_pick_list_modified();
        state.PauseTiming();
        PK_clear_picks();
        state.ResumeTiming();
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK_CAPTURE(pickVertices, atOnce, true)
    ->Name("picks, all vertices at once")
    ->Arg(10000)
    ->Arg(100000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(pickVertices, oneByOne, false)
    ->Name("picks, all vertices at once | one by one")
    ->Arg(10000)
    ->Arg(100000)
    ->Unit(benchmark::kMillisecond);

// ---- Picks by a ray: a face whose box it misses costs little more than to test a box.

constexpr double kOrigin[] = {0, 0, -1}, kUp[] = {0.01, 0.01, 1};

/// 100 by 100 of them, 2 apart.
qxLinear::AffineMatrix placeOf(int i) {
    qxLinear::AffineMatrix matrix;
    // Number 203, for example, is in column 3 and row 2 and is moved to (6.5, 4.5). The faces are
    // 1 wide, which leaves a gap of 1 between them.
    matrix.translate(2 * (i % 100) + 0.5, 2 * (i / 100) + 0.5, 0);
    return matrix;
}

// The faces lie at height 0, where the ray passes (0.01, 0.01), while the nearest face begins at
// (0.5, 0.5). None is hit, so this is the price of turning faces away.
void pickFacesByRay(benchmark::State& state) {
    const ZqOwned<zq_surface> surface(zq_bld_srf(3, 3, 3, 4, 4, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (auto* direction : {&surface->u, &surface->v})
        for (int i = 0; i < direction->knotCount(); ++i) direction->knots[i] = std::clamp(i - 2, 0, 4);
    for (int j = 0; j < 7; ++j)
        for (int i = 0; i < 7; ++i) surface->cv(i, j)[0] = i / 6.0, surface->cv(i, j)[1] = j / 6.0;
    const ZqOwned<zq_face> face(zq_face_srf(surface.get()));
    for (auto _ : state) {
        qxDGA::RayPick pick(kOrigin, kUp);
        for (int i = 0; i < state.range(0); ++i) {
            pick.setTransform(placeOf(i));
            pick.evalSurface(face->surface, face.get());
        }
        benchmark::DoNotOptimize(pick.getHits());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(pickFacesByRay)->Name("ray pick, per face")->Arg(10000);

void testBoxesByRay(benchmark::State& state) {
    for (auto _ : state) {
        int met = 0;
        for (int i = 0; i < state.range(0); ++i) {
            const zq_mmbox box = qxDGA::moved({{0, 0, 0}, {1, 1, 0}}, placeOf(i));
            // The ray meets the box if the stretches in which it is between the two sides, taken
            // for x, y and z, have a part in common. For i = 0, x gives 50 to 150 but z only 1, so
            // from ends at 50 and to at 1: a miss. No component of kUp may be 0, as it divides.
            double from = 0, to = 1e300;
            for (int c = 0; c < 3; ++c) {
                const double low = (box.min[c] - kOrigin[c]) / kUp[c],
                             high = (box.max[c] - kOrigin[c]) / kUp[c];
                from = std::max(from, std::min(low, high)), to = std::min(to, std::max(low, high));
            }
            met += from <= to;
        }
        benchmark::DoNotOptimize(met);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(testBoxesByRay)->Name("ray pick, per face | box test")->Arg(10000);

}  // namespace
