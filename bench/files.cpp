// Scenes to a file and back. Surfaces stand beside Open CASCADE's binary format, which has no checksum.
#include <benchmark/benchmark.h>

#include <BinTools_SurfaceSet.hxx>
#include <Geom_BSplineSurface.hxx>
#include <filesystem>
#include <fstream>
#include <random>

#include "animation/actions.h"
#include "application/undo.h"
#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/program_data.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Times scenes written to a file and read back: curved sheets, plain nodes and animation keys. A
// Scene holds a universe and the path of a temporary file; the benchmarks fill it, then call
// store() in the loop, or store once and call read() in the loop. What read() returns is a second
// universe, which the caller frees while the clock is paused. The sheets have a counterpart
// written by Open CASCADE from the same points, and the keys have one that writes their bytes as a
// single block.
constexpr int kPoints = 20;  // in both directions
constexpr int kDegree = 3;

// Owns the universe and the file for the length of one benchmark and gets rid of both at its end.
// The world is the first m_last, so the first node added goes beside it.
class Scene {
 public:
    Scene() {
        VO_setUniverse(nullptr);
        universe = VO_createUniverse_nostage();
        m_last = VO_getWorld();
    }
    ~Scene() {
        VO_freeUniverse(&universe, false);
        std::filesystem::remove(path);
    }
    // Each node goes beside the one added before it, so no search for the end of the list is
    // needed here.
    void add(Dag_node* node) { DAG_insert_beside(m_last, node), m_last = node; }

    // Writes to the same path each time. A failure ends the whole program, since the time of a
    // store that failed would mean nothing.
    void store() const {
        hearthPacketFile file;
        if (!file.storeAllModel(path, true)) std::abort();
    }
    // The universe returned is the caller's to free, and is apart from the scene's own. It is
    // never null, since a failed read aborts.
    VO_Universe* read() const {
        hearthPacketFile file;
        VO_Universe* scene = file.readSceneStream(path.c_str());
        if (!scene) std::abort();
        return scene;
    }

    VO_Universe* universe;
    const std::string path = qxOS::CreateTemporaryFileName();

 private:
    // As a member it is made before the constructor's body and goes after the destructor's, so the
    // universe is both created and freed while it exists.
    const qxHearthBase::Unrecorded m_unrecorded;
    Dag_node* m_last;
};

/// Gently curved sheets, no two alike.
double height(int surface, int i, int j) {
    // The number of the surface shifts both the level and the phase of the wave. addSurfaces and
    // rivalSurfaces both use this, so both formats get the same shapes.
    return 0.01 * surface + std::sin(0.1 * i + surface) * std::cos(0.13 * j);
}

void addSurfaces(Scene& scene, int64_t count) {
    for (int n = 0; n < count; ++n) {
        // Twenty points of degree 3 make 17 spans. The points have a fourth coordinate here, the
        // weight, which is 1 throughout; the counterpart for Open CASCADE is built without
        // weights.
        zq_surface* surface = zq_bld_srf(3, kDegree, kDegree, kPoints - kDegree, kPoints - kDegree, 1,
                                         ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        // Gives 0, 0, 0, 1, 2 and so on, up to 17 and its repeats: the end knots count three
        // times, where Open CASCADE's count four times.
        for (auto* direction : {&surface->u, &surface->v})
            for (int k = 0; k < direction->knotCount(); ++k)
                direction->knots[k] = std::clamp(k - kDegree + 1, 0, direction->spans);
        for (int j = 0; j < kPoints; ++j)
            for (int i = 0; i < kPoints; ++i) {
                double* cv = surface->cv(i, j);
                cv[0] = 0.37 * i, cv[1] = 0.41 * j, cv[2] = height(n, i, j), cv[3] = 1;
            }
        scene.add(DAG_new_surface_node(surface, "sheet"));
    }
}

void StoreSurfaces(benchmark::State& state) {
    Scene scene;
    addSurfaces(scene, state.range(0));
    for (auto _ : state) scene.store();
    // The size of the last file stored, in millions of bytes.
    state.counters["MB"] = static_cast<double>(std::filesystem::file_size(scene.path)) / 1e6;
}

void RetrieveSurfaces(benchmark::State& state) {
    Scene scene;
    addSurfaces(scene, state.range(0));
    // Once, before the clock starts; the loop then reads the same file again and again.
    scene.store();
    for (auto _ : state) {
        VO_Universe* read = scene.read();
        // Only the reading is timed. The universe still has to be freed in each round, or the
        // scenes would pile up in memory.
        state.PauseTiming();
        VO_freeUniverse(&read, false);
        state.ResumeTiming();
    }
}

// The sheets of addSurfaces as Open CASCADE's surfaces, in arrays that count from 1.
BinTools_SurfaceSet rivalSurfaces(int64_t count) {
    BinTools_SurfaceSet set;
    for (int n = 0; n < count; ++n) {
        TColgp_Array2OfPnt points(1, kPoints, 1, kPoints);
        for (int j = 0; j < kPoints; ++j)
            for (int i = 0; i < kPoints; ++i)
                points(i + 1, j + 1) = gp_Pnt(0.37 * i, 0.41 * j, height(n, i, j));
        const int spans = kPoints - kDegree;
        TColStd_Array1OfReal knots(1, spans + 1);
        TColStd_Array1OfInteger multiplicities(1, spans + 1);
        for (int k = 0; k <= spans; ++k) {
            knots(k + 1) = k;
            // The multiplicities add up to 4 + 16 + 4 = 24, which is what 20 poles of degree 3
            // need: 20 + 3 + 1.
            multiplicities(k + 1) = k == 0 || k == spans ? kDegree + 1 : 1;
        }
        set.Add(
            new Geom_BSplineSurface(points, knots, knots, multiplicities, multiplicities, kDegree, kDegree));
    }
    return set;
}

void StoreSurfacesRival(benchmark::State& state) {
    const BinTools_SurfaceSet set = rivalSurfaces(state.range(0));
    const std::string path = qxOS::CreateTemporaryFileName();
    for (auto _ : state) {
        // The stream is made and closed within the round, so opening the file and flushing the
        // last bytes count too.
        std::ofstream out(path, std::ios::binary);
        set.Write(out);
    }
    std::filesystem::remove(path);
}

void RetrieveSurfacesRival(benchmark::State& state) {
    const std::string path = qxOS::CreateTemporaryFileName();
    {
        // The block closes the stream, so that the file is complete before the first read.
        std::ofstream out(path, std::ios::binary);
        rivalSurfaces(state.range(0)).Write(out);
    }
    for (auto _ : state) {
        // On the heap, so that reset() can free it during the pause; a local object would be
        // destroyed with the clock running.
        auto set = std::make_unique<BinTools_SurfaceSet>();
        std::ifstream in(path, std::ios::binary);
        set->Read(in);
        state.PauseTiming();
        set.reset();
        state.ResumeTiming();
    }
    std::filesystem::remove(path);
}

// Each group counts as one node and has nine parts below it, so 10,000 nodes are 1,000 groups. A
// count that isn't a multiple of ten is rounded up to the next.
void addGroups(Scene& scene, int64_t count) {
    for (int64_t n = 0; n < count; n += 10) {
        Dag_node* group = DAG_new_node("group");
        scene.add(group);
        for (int i = 1; i < 10; ++i) DAG_insert_below(group, DAG_new_node("part"));
    }
}

void StoreNodes(benchmark::State& state) {
    Scene scene;
    addGroups(scene, state.range(0));
    for (auto _ : state) scene.store();
    // Tells Complexity() the size of this run, so that it can fit how the time grows from ten
    // thousand nodes to a million.
    state.SetComplexityN(state.range(0));
}

void RetrieveNodes(benchmark::State& state) {
    Scene scene;
    addGroups(scene, state.range(0));
    scene.store();
    for (auto _ : state) {
        VO_Universe* read = scene.read();
        state.PauseTiming();
        VO_freeUniverse(&read, false);
        state.ResumeTiming();
    }
    state.SetComplexityN(state.range(0));
}

/// Curves of a thousand keys each, or their bytes in one block.
void addKeys(Scene& scene, int64_t count, bool asBlock) {
    // The calls for keys and actions below name no universe, so the scene's has to be the current
    // one.
    VO_setUniverse(scene.universe);
    std::vector<Aa_Keyframe> bytes;
    for (int64_t first = 0; first < count; first += 1000) {
        std::vector<uint32_t> keys;
        for (int i = 0; i < 1000; ++i) {
            keys.push_back(Aa_keyframe_alloc());
            Aa_Keyframe& key = *Aa_keyframe_edit(keys.back());
            key.time = static_cast<float>(i);
            // The first key's number shifts the wave, so the curves differ from one another.
            key.value = std::sin(0.01 * i + static_cast<double>(first));
            key.setOut(1, static_cast<float>(std::cos(0.01 * i)));
            // Copies the key whole. The copies are collected in both modes but used only for the
            // block.
            bytes.push_back(key);
        }
        // For the block, the keys themselves are freed again, since their copies are all that is
        // to be stored. Otherwise each thousand goes to an action of its own.
        if (asBlock)
            for (const uint32_t key : keys) Aa_keyframe_free(key);
        else
            Aa_action_create()->keys.addKeys(keys);
    }
    // The size has to fit in 32 bits with a sign, so the count times the size of a key must stay
    // below 2^31.
    const auto size = static_cast<int32_t>(bytes.size() * sizeof bytes[0]);
    // The bytes go away with this function, so the hanger is given a copy of them.
    if (asBlock)
        scene.universe->hangers =
            insert_hanger(nullptr, HL_BLIND_DATA, 6, MO_copy_data_block({HL_BLIND_DATA, size, bytes.data()}));
}

// One body for both ways of holding the keys; the parameter only reaches addKeys.
template <bool asBlock>
void StoreKeys(benchmark::State& state) {
    Scene scene;
    addKeys(scene, state.range(0), asBlock);
    for (auto _ : state) scene.store();
}

template <bool asBlock>
void RetrieveKeys(benchmark::State& state) {
    Scene scene;
    addKeys(scene, state.range(0), asBlock);
    scene.store();
    for (auto _ : state) {
        VO_Universe* read = scene.read();
        state.PauseTiming();
        VO_freeUniverse(&read, false);
        state.ResumeTiming();
    }
}

// Wall time is used for the stores and reads here, so that waiting for the disk counts, which CPU
// time would leave out.
BENCHMARK(StoreSurfaces)->Name("store surfaces")->Arg(5000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(StoreSurfacesRival)
    ->Name("store surfaces | Open CASCADE")
    ->Arg(5000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(RetrieveSurfaces)
    ->Name("retrieve surfaces")
    ->Arg(5000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(RetrieveSurfacesRival)
    ->Name("retrieve surfaces | Open CASCADE")
    ->Arg(5000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
// Runs with 10,000, 100,000 and 1,000,000 nodes, the sizes that the fit of the growth is made
// from.
BENCHMARK(StoreNodes)
    ->Name("store nodes")
    ->RangeMultiplier(10)
    ->Range(10'000, 1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Complexity();
BENCHMARK(RetrieveNodes)
    ->Name("retrieve nodes")
    ->RangeMultiplier(10)
    ->Range(10'000, 1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Complexity();
// A million keys are 1,000 actions here, and one block of the same keys in the benchmark after it.
// The difference shows what the structure costs beyond the bytes.
BENCHMARK(StoreKeys<false>)->Name("store keys")->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(StoreKeys<true>)
    ->Name("store keys | as one block")
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(RetrieveKeys<false>)
    ->Name("retrieve keys")
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(RetrieveKeys<true>)
    ->Name("retrieve keys | as one block")
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
