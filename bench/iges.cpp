// Trimmed faces as IGES files, and back. The rival writes and reads the same ones.
#include <benchmark/benchmark.h>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRep_Builder.hxx>
#include <IGESControl_Controller.hxx>
#include <IGESControl_Reader.hxx>
#include <IGESControl_Writer.hxx>
#include <TopoDS_Compound.hxx>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>

#include "application/undo.h"
#include "base/os/files.h"
#include "files/iges/reading/retrieve.h"
#include "files/iges/store.h"
#include "nurbs/build.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

// Eight points of degree 3 make five spans, so the parameters of a sheet run from 0 to 5 both
// ways.
constexpr int kPoints = 8, kDegree = 3, kSpans = kPoints - kDegree;

// The number shifts the phase of the sine, so the sheets of a scene differ in shape and not just
// in name.
zq_surface* sheet(int64_t number) {
    zq_surface* surface = zq_bld_srf(3, kDegree, kDegree, kSpans, kSpans, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // With degree 3 the knots are 0, 0, 0, 1, 2, 3, 4, 5 and then 5 to the end. Repeating the end
    // values as often as the degree makes the sheet reach its outermost points.
    for (auto* direction : {&surface->u, &surface->v})
        for (int k = 0; k < direction->knotCount(); ++k)
            direction->knots[k] = std::clamp(k - kDegree + 1, 0, kSpans);
    for (int j = 0; j < kPoints; ++j)
        for (int i = 0; i < kPoints; ++i) {
            double* cv = surface->cv(i, j);
            // The weight in the fourth place is 1, so x, y and z stand as they are.
            cv[0] = 3.7 * i, cv[1] = 4.1 * j, cv[2] = std::sin(0.4 * i + number) * std::cos(0.3 * j),
            cv[3] = 1;
        }
    return surface;
}

/// A polygon about the middle, with an edge for each side.
zq_curve* polygon(double radius, int sides) {
    // Order 2 makes straight sides, and the knot step of 1 gives each side its own unit of
    // parameter, which trimmedSheet relies on when it divides the loop at whole numbers.
    zq_spline* line = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, sides, 0, ZQ_FORM_CLOSED, 1);
    // One point more than there are sides: the last, at a full turn, falls on the first and closes
    // the loop.
    for (int i = 0; i <= sides; ++i) {
        const double angle = 2 * std::numbers::pi * i / sides;
        // The middle is at 2.5, so a radius of 2.4 stays between 0.1 and 4.9, inside the
        // parameters of the sheet.
        line->cv(i)[0] = kSpans / 2.0 + radius * std::cos(angle);
        line->cv(i)[1] = kSpans / 2.0 + radius * std::sin(angle);
    }
    return zq_crv_bs(line);
}

Dag_node* trimmedSheet(int64_t number) {
    zq_surface* surface = sheet(number);
    // The outer loop comes first, then the hole. The sides of the pentagon come no nearer to the
    // middle than 2.4 * cos(36°), about 1.94, so the square of radius 0.8 lies wholly within it.
    zq_curve* loops[] = {polygon(2.4, 5), polygon(0.8, 4)};
    int error = 0;
    zq_face* face = zq_face_crv_uv_arr_t(surface, 2, loops, 1e-9, &error);
    // Each loop starts as a single edge over the whole polygon. It is cut at the next whole
    // parameter, where a corner is, and the walk goes on with the edge that the cut returns: at 1,
    // then 2, and so on, until null comes back.
    for (zq_boundary* loop : {face->outer, face->outer->next})
        for (zq_tedge* edge = loop->first;
             (edge = zq_te_divide(edge, std::floor(edge->pedge->first->start()) + 1));) {
        }
    // This follows the cuts, so that the boundaries in space are worked out from the final edges.
    ZQI_update3dBoundaries(face);
    Dag_node* node = DAG_new_surface_node(surface, "sheet");
    DAG_add_zq_face(node, face);
    DAG_update_trim_info(node);
    return node;
}

class TrimmedSheets {
 public:
    explicit TrimmedSheets(int64_t count) {
        VO_setUniverse(nullptr);
        m_universe = VO_createUniverse_nostage();
        // Each sheet goes in beside the one before it, the first beside the world itself, so the
        // scene keeps the order of the numbers.
        Dag_node* last = VO_getWorld();
        for (int64_t i = 0; i < count; ++i) {
            Dag_node* node = trimmedSheet(i);
            DAG_insert_beside(last, node);
            last = node;
        }
    }
    // The file goes with the scene, so sizes must be read while the scene lives. Removing a file
    // that was never written is no error.
    ~TrimmedSheets() {
        VO_freeUniverse(&m_universe, false);
        std::filesystem::remove(path);
    }
    void store() const {
        // A failed export ends the run, as its time would otherwise count as a result.
        if (!igesExportMain(path, StoreScope::All)) std::abort();
    }
    const std::string path = qxOS::CreateTemporaryFileName() + ".igs";

 private:
    // As a member it is made before the constructor's body runs and destroyed after the
    // destructor's, so it covers both the building and the freeing of the scene.
    const qxHearthBase::Unrecorded m_unrecorded;
    VO_Universe* m_universe;
};

void StoreIges(benchmark::State& state) {
    const TrimmedSheets scene(state.range(0));
    // The scene is built once, outside the timing, and each round writes over the same file.
    for (auto _ : state) scene.store();
    state.counters["MB"] = static_cast<double>(std::filesystem::file_size(scene.path)) / 1e6;
    state.SetComplexityN(state.range(0));
}

void StoreIgesRival(benchmark::State& state) {
    constexpr int kRead = 100;  // the others are copies
    const TrimmedSheets scene(kRead);
    scene.store();
    IGESControl_Controller::Init();
    IGESControl_Reader reader;
    // The rival gets its faces from a file that our own export wrote, so both sides store the same
    // geometry.
    reader.ReadFile(scene.path.c_str());
    reader.TransferRoots();
    const TopoDS_Shape some = reader.OneShape();
    TopoDS_Compound all;
    BRep_Builder builder;
    builder.MakeCompound(all);
    // A count of 1000 makes ten copies of the hundred faces. Adding the same shape ten times would
    // share one geometry among them, so each is copied in full.
    for (int64_t i = 0; i < state.range(0); i += kRead) builder.Add(all, BRepBuilderAPI_Copy(some).Shape());
    for (auto _ : state) {
        // A writer gathers its model as shapes are added, so each round needs a new one. Mode 0
        // writes faces rather than solids.
        IGESControl_Writer writer("CM", 0);
        writer.AddShape(all);
        writer.ComputeModel();
        if (!writer.Write(scene.path.c_str())) std::abort();
    }
}

void RetrieveIges(benchmark::State& state) {
    const TrimmedSheets scene(state.range(0));
    scene.store();
    for (auto _ : state) {
        // Each round reads into an empty universe, made current before the import, so nothing
        // piles up from one round to the next.
        VO_Universe* fresh = VO_createUniverse_nostage();
        VO_setUniverse(fresh);
        if (!igesImportMain(scene.path, fresh, true)) std::abort();
        // Freeing what was read is left out of the time, which covers making the universe and the
        // import.
        state.PauseTiming();
        VO_freeUniverse(&fresh, false);
        state.ResumeTiming();
    }
    state.SetComplexityN(state.range(0));
}

void RetrieveIgesRival(benchmark::State& state) {
    const TrimmedSheets scene(state.range(0));
    scene.store();
    IGESControl_Controller::Init();
    for (auto _ : state) {
        // A new reader each round has to parse the file again, instead of keeping the model of the
        // round before.
        IGESControl_Reader reader;
        reader.ReadFile(scene.path.c_str());
        reader.TransferRoots();
        benchmark::DoNotOptimize(reader.OneShape());
    }
}

// Real time is used because work on files includes waiting that processor time would miss. The
// three sizes, passed on by SetComplexityN, let the library fit how the time grows with the number
// of faces.
BENCHMARK(StoreIges)
    ->Name("store trimmed faces as IGES")
    ->Arg(1000)
    ->Arg(10'000)
    ->Arg(30'000)  // a file holds twice as many at most
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Complexity();
BENCHMARK(StoreIgesRival)
    ->Name("store trimmed faces as IGES | Open CASCADE")
    ->Arg(1000)
    ->Arg(10'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(RetrieveIges)
    ->Name("read trimmed faces from IGES")
    ->Arg(1000)
    ->Arg(10'000)
    ->Arg(30'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Complexity();
BENCHMARK(RetrieveIgesRival)
    ->Name("read trimmed faces from IGES | Open CASCADE")
    ->Arg(1000)
    ->Arg(10'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
