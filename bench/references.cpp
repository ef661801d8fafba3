// Scenes that others show. What an import costs stands beside reading the scene itself.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>

#include "application/undo.h"
#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "files/scenes/merge.h"
#include "nurbs/build.h"
#include "references/boxes.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/making.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

using namespace qxDMD;

/// As many bent sheets, with that many points along each side, in files.
class Stored {
 public:
    // Builds the sheets in a new universe and stores them as a scene; a failed store ends the
    // program, as there would be nothing to measure. Degree 3 needs at least 4 points a side,
    // which makes a single span.
    Stored(int64_t surfaces, int points) {
        VO_setUniverse(nullptr);
        universe = VO_createUniverse_nostage();
        Dag_node* last = VO_getWorld();
        for (int64_t n = 0; n < surfaces; ++n) {
            zq_surface* sheet = zq_bld_srf(3, 3, 3, points - 3, points - 3, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
            for (auto* side : {&sheet->u, &sheet->v})
                for (int k = 0; k < side->knotCount(); ++k)
                    side->knots[k] = std::clamp(k - 2, 0, side->spans);
            for (int i = 0; i < points; ++i)
                for (int j = 0; j < points; ++j) {
                    double* cv = sheet->cv(i, j);
                    // The wave shifts with n, so the sheets are not copies of one another.
                    cv[0] = i, cv[1] = j, cv[2] = 0.1 * std::sin(i + double(n)), cv[3] = 1;
                }
            Dag_node* node = DAG_new_surface_node(sheet, "sheet");
            DAG_insert_beside(last, node);
            last = node;
        }
        if (!hearthPacketFile().storeAllModel(scene, true)) std::abort();
    }
    // The data file exists only if makeData was called; removing a path that is not there is no
    // error.
    ~Stored() {
        VO_freeUniverse(&universe, false);
        std::filesystem::remove(scene);
        std::filesystem::remove(data);
    }
    void makeData() const {
        if (makeDataFile(scene, data) != hpfGood) std::abort();
    }

    VO_Universe* universe;
    // The second name is made from the first, so scene has to be declared before data.
    const std::string scene = qxOS::CreateTemporaryFileName(), data = scene + ".wref";

 private:
    // As a member it exists before the constructor's body runs and outlasts the destructor's, so
    // it is in force while the scene is built and while it is freed.
    const qxHearthBase::Unrecorded m_unrecorded;
};

// The measure for openData: the same scene is read in full. Each round yields another universe,
// which is freed off the clock.
void readScene(benchmark::State& state) {
    const Stored files(state.range(0), 12);
    for (auto _ : state) {
        VO_Universe* read = hearthPacketFile().readSceneStream(files.scene.c_str());
        state.PauseTiming();
        const nesting::Silence silence;
        VO_freeUniverse(&read, false);
        state.ResumeTiming();
    }
}
// The data file is made once, ahead of the loop, so that only opening it counts.
void openData(benchmark::State& state) {
    const Stored files(state.range(0), 12);
    files.makeData();
    for (auto _ : state) benchmark::DoNotOptimize(RefData::open(files.data));
}
void makeData(benchmark::State& state) {
    const Stored files(state.range(0), 12);
    for (auto _ : state) files.makeData();
}
BENCHMARK(readScene)
    ->Name("open a referenced scene | reading the scene")
    ->Arg(2000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(openData)
    ->Name("open a referenced scene")
    ->Arg(2000)
    ->Arg(20000)
    ->Iterations(200)  // or the file would be made several times, to find how many
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(makeData)
    ->Name("make a data file")
    ->Arg(2000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

/// As many places of one file.
void place(benchmark::State& state) {
    // A small scene, 100 sheets of 4 by 4 points, because the number of places is what should cost
    // here.
    const Stored files(100, 4);
    files.makeData();
    RefFile* first = REF_import(files.data);
    for (auto _ : state) {
        RefFileset* set = REF_new_alternative("");
        for (int64_t i = 0; i < state.range(0); ++i) REF_put_instance(*first, *set);
        // Asking for the range of everything brings the bounds of the new places into the measured
        // time.
        benchmark::DoNotOptimize(REF_all_range(*RefUniverse::current()));
        // The places go with their fileset, so the next round again starts from the imported file
        // alone. This is on the clock too.
        REF_remove_fileset(*set);
    }
}
/// A scene with as many places of one file, and what it costs to read it into another one that has them, too.
void storePlaces(benchmark::State& state) {
    const Stored files(100, 4);
    files.makeData();
    RefFile* first = REF_import(files.data);
    RefFileset* set = REF_new_alternative("");
    for (int64_t i = 0; i < state.range(0); ++i) REF_put_instance(*first, *set);
    // A third file beside the two that Stored removes, so it is removed at the end of this
    // function.
    const std::string own = files.scene + ".own";
    for (auto _ : state) {
        if (!hearthPacketFile().storeAllModel(own, true)) std::abort();
        const nesting::Silence silence;
        VO_Universe* read = hearthPacketFile().readSceneStream(own.c_str());
        // The universe to merge into is made the current one again, as the clearing below works on
        // the current one.
        VO_setUniverse(files.universe);
        if (!read || !mergeUniverseInto(read, files.universe)) std::abort();
        state.PauseTiming();
        // The merge adds filesets and files; left in place, they would make each round store more
        // than the last. It goes back to two filesets and the first file, from the end of the
        // list, asking anew each time because a removal shortens it.
        while (RefUniverse::current()->filesets.size() > 2)
            REF_remove_fileset(*RefUniverse::current()->filesets.back());
        while (first->next) REF_remove_file(*first->next);
        VO_freeUniverse(&read, false);
        state.ResumeTiming();
    }
    std::filesystem::remove(own);
}
BENCHMARK(storePlaces)
    ->Name("store, read and merge places of referenced scenes")
    ->Arg(10000)
    ->Arg(100000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(place)
    ->Name("place a referenced scene, and take all away")
    ->Arg(10000)
    ->Arg(100000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
