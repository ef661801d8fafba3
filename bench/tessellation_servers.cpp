// Triangles of 1,000 trimmed surfaces made by servers, beside the threads of this program. The first run starts the servers.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>

#include "../tests/nurbs/face_fixtures.h"
#include "base/os/system.h"
#include "geometry/meshes/servers.h"

namespace {

// Sends 1,000 trimmed surfaces to a TessDispatcher and, for comparison, to qxTess::tessellate in
// this process. The shapes are made once and shared by the benchmarks. The requests hold bare
// pointers to the faces, which is why surfaces, faces and requests live together. For the servers,
// a temporary installation has to be in place before a dispatcher is made.
struct Shapes {
    Shapes() {
        constexpr int kShapes = 1000, kPoints = 12;
        VODTessParams params;
        params.tolerance = 0.001;
        for (int shape = 0; shape < kShapes; ++shape) {
            surfaces.push_back(makePlane(kPoints));
            zq_surface& surface = *surfaces.back();
            for (int i = 0; i < kPoints; ++i)
                for (int j = 0; j < kPoints; ++j) surface.cv(i, j)[2] = 0.3 * std::sin(i * j + shape);
            // A square outline with a circle of radius 0.2 in its middle, well inside the square.
            faces.push_back(makeFace(&surface, {makeLoop({{0.1, 0.1}, {0.9, 0.1}, {0.9, 0.9}, {0.1, 0.9}}),
                                                makeCircle(0.5, 0.5, 0.2)}));
            requests.push_back({faces.back().get(), params});
        }
    }
    std::vector<Surface> surfaces;
    std::vector<Face> faces;
    std::vector<qxTess::Request> requests;
};
const Shapes& shapes() {
    static const Shapes made;
    return made;
}

// Lays out a folder with bin/qxtessd as a link to the server and makes it the installation for its
// lifetime. The destructor must clear the folder away: the next object in this process uses the
// same name, and create_symlink throws if the link exists.
class Installed {
 public:
    Installed()
        : m_folder(std::filesystem::temp_directory_path() / ("servers" + std::to_string(::getpid()))) {
        setVorelLocation(m_folder);
        std::filesystem::create_directories(m_folder + "/bin");
        std::filesystem::create_symlink(VOREL_TESSELLATION_SERVER, m_folder + "/bin/qxtessd");
    }
    ~Installed() {
        setVorelLocation();
        std::filesystem::remove_all(m_folder);
    }

 private:
    std::string m_folder;
};

void servers(benchmark::State& state, bool areNew) {
    const std::vector<qxTess::Request>& requests = shapes().requests;
    // Declared before the dispatcher and so destroyed after it: the folder outlasts its user.
    const Installed installed;
    auto dispatcher = std::make_unique<TessDispatcher>();
    // An untimed first call, so that starting the servers does not count in the later runs.
    if (!areNew) dispatcher->tessellate(requests);
    for (auto _ : state) {
        benchmark::DoNotOptimize(dispatcher->tessellate(requests));
        if (!areNew) continue;
        state.PauseTiming();
        // The next pass gets a fresh dispatcher, and neither making it nor destroying the old one
        // is timed.
        dispatcher = std::make_unique<TessDispatcher>();
        state.ResumeTiming();
    }
}
void firstRun(benchmark::State& state) {
    servers(state, true);
}
void laterRuns(benchmark::State& state) {
    servers(state, false);
}
void threads(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(qxTess::tessellate(shapes().requests));
}

BENCHMARK(firstRun)->Name("triangles by servers, first run")->Unit(benchmark::kMillisecond)->UseRealTime();
// Registered twice under two names, so that each row for servers has its partner.
BENCHMARK(threads)
    ->Name("triangles by servers, first run | threads")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(laterRuns)->Name("triangles by servers, later runs")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(threads)
    ->Name("triangles by servers, later runs | threads")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
