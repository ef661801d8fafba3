// A cage becomes surfaces: all of it, and after a vertex has moved, beside OpenSubdiv's bare refinement of the whole.
#include <benchmark/benchmark.h>
#include <opensubdiv/far/patchTableFactory.h>
#include <opensubdiv/far/primvarRefiner.h>
#include <opensubdiv/far/topologyDescriptor.h>
#include <opensubdiv/far/topologyRefinerFactory.h>

#include <array>
#include <cmath>
#include <memory>
#include <numeric>

#include "modelling/limit_surface.h"

namespace {

namespace Far = OpenSubdiv::Far;
using qxDGD::SubdivControlCage;

/// A bent sheet of squares. One in `spacing`² is inset, and gives thirteen faces irregular corners.
SubdivControlCage sheet(int64_t faces, int32_t spacing = 11) {
    SubdivControlCage cage;
    // Rounded down: 1000 faces give 31 by 31 squares, 100,000 give 316 by 316.
    const int32_t n = int32_t(std::sqrt(double(faces)));
    for (int32_t y = 0; y <= n; ++y)
        for (int32_t x = 0; x <= n; ++x)
            cage.addVertex({double(x), double(y), 3 * std::sin(0.1 * x) * std::cos(0.07 * y)});
    for (int32_t y = 0; y < n; ++y)
        for (int32_t x = 0; x < n; ++x) {
            // Vertices were added row by row, n + 1 to a row, and this index relies on it. The
            // vertices of the insets come later, so they do not disturb it.
            const int32_t a = y * (n + 1) + x;
            const std::array outer = {a, a + 1, a + n + 2, a + n + 1};
            // With a spacing of 11 the insets sit at 5, 16, 27 and so on in both directions, far
            // enough apart not to share a neighbour. The small sheet has nine; each adds four
            // faces, which makes 961 + 36 = 997.
            if (x % spacing != 5 || y % spacing != 5) {
                cage.addFace(outer);
                continue;
            }
            std::array<int32_t, 4> inner;
            for (int i = 0; i < 4; ++i) {
                // Each corner moves 0.3 of the way to the opposite one: in a unit square (0, 0)
                // goes to (0.3, 0.3) and (1, 1) to (0.7, 0.7).
                const auto p = cage.vertex(outer[i]), q = cage.vertex(outer[(i + 2) % 4]);
                inner[i] = cage.addVertex(p + (q - p) * 0.3);
            }
            cage.addFace(inner);
            // Four faces fill the ring, turning the same way round as the outer square. An outer
            // corner now has five faces and an inner one three, instead of the regular four.
            for (int i = 0; i < 4; ++i)
                cage.addFace(std::array{outer[i], outer[(i + 1) % 4], inner[(i + 1) % 4], inner[i]});
        }
    return cage;
}

std::vector<int32_t> allFaces(const SubdivControlCage& cage) {
    std::vector<int32_t> faces(cage.faceCount());
    std::iota(faces.begin(), faces.end(), 0);
    return faces;
}

void surfaces(benchmark::State& state) {
    const SubdivControlCage cage = sheet(state.range(0));
    const auto faces = allFaces(cage);
    for (auto _ : state) benchmark::DoNotOptimize(qxDGA::limitSurfaces(cage, faces));
}
// Real time, because the processor time of the calling thread would leave out work done on others.
BENCHMARK(surfaces)
    ->Name("cage to surfaces")
    ->Arg(1000)
    ->Arg(100'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void refined(benchmark::State& state) {
    // `PrimvarRefinerReal` asks its values for just these two operations: a new vertex is cleared
    // and then gathers its weighted parents.
    struct Sum {
        double at[3];
        void Clear(void* = nullptr) { at[0] = at[1] = at[2] = 0; }
        void AddWithWeight(const Sum& other, double weight) {
            for (int i = 0; i < 3; ++i) at[i] += weight * other.at[i];
        }
    };
    const SubdivControlCage cage = sheet(state.range(0));
    // The sheet consists of four-sided faces alone, so 4 holds for all. The descriptor merely
    // points into these two vectors, which therefore have to outlive it.
    std::vector<int> sides(cage.faceCount(), 4), corners;
    for (const int32_t f : allFaces(cage))
        for (const int32_t v : cage.corners(f)) corners.push_back(v);
    for (auto _ : state) {
        Far::TopologyDescriptor descriptor;
        descriptor.numVertices = cage.vertexCount();
        descriptor.numFaces = cage.faceCount();
        descriptor.numVertsPerFace = sides.data();
        descriptor.vertIndicesPerFace = corners.data();
        using Factory = Far::TopologyRefinerFactory<Far::TopologyDescriptor>;
        const std::unique_ptr<Far::TopologyRefiner> refiner(Factory::Create(descriptor, {}));
        refiner->RefineAdaptive(Far::TopologyRefiner::AdaptiveOptions(2));
        // Holds all levels in one array, the cage's own vertices first, followed by those of each
        // refinement.
        std::vector<Sum> points(refiner->GetNumVerticesTotal());
        for (int v = 0; v < cage.vertexCount(); ++v) std::copy_n(cage.vertex(v).data(), 3, points[v].at);
        const Far::PrimvarRefinerReal<double> primvars(*refiner);
        Sum* from = points.data();
        for (int level = 1; level <= refiner->GetMaxLevel(); ++level) {
            // A level begins right behind the vertices of the one before it, and reads from there.
            Sum* to = from + refiner->GetLevel(level - 1).GetNumVertices();
            primvars.Interpolate(level, from, to);
            from = to;
        }
        const std::unique_ptr<Far::PatchTable> table(
            Far::PatchTableFactory::Create(*refiner, Far::PatchTableFactory::Options(2)));
        benchmark::DoNotOptimize(table.get());
    }
}
BENCHMARK(refined)
    ->Name("cage to surfaces | bare refinement")
    ->Arg(1000)
    ->Arg(100'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void moved(benchmark::State& state) {
    SubdivControlCage cage = sheet(state.range(0));
    int32_t v = 0;
    for (auto _ : state) {
        // The step is a prime that divides neither cage's number of vertices, so the edits hop
        // about and reach all vertices before one comes round again. The small cage has 1060, and
        // its first is 499.
        v = (v + 7919) % cage.vertexCount();
        cage.editVertex(v)[2] += 0.01;
        // The faces around the vertex are merely the start: `facesThatFollow` makes of them the
        // list of those whose surfaces are computed anew. The cage keeps the change, so each round
        // starts from the one before.
        std::vector<int32_t> touched;
        cage.eachFrom(v, [&](int32_t e) { touched.push_back(cage.faceOf(e)); });
        benchmark::DoNotOptimize(qxDGA::limitSurfaces(cage, qxDGA::facesThatFollow(cage, touched)));
    }
}
BENCHMARK(moved)
    ->Name("cage vertex moved, surfaces follow")
    ->Arg(1000)
    ->Arg(100'000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
