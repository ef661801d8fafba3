// A body of very many patches, with a square drawn on it that reaches over 16 of them: a click in there has to cost these 16, and so does the
// trim.
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>

#include "application/undo.h"
#include "base/undo.h"
#include "bodies/patchwork_pieces.h"
#include "bodies/subdiv.h"
#include "commands/trim/patchwork_trims.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

using qxDMD::Subdiv;

struct Sheet {
    explicit Sheet(int64_t patches) : universe(VO_createUniverse_nostage()) {
        // Rounded down to a whole square, 100 giving 10 a side. The drawing reaches row and column
        // 6, so n must be at least 7.
        const auto n = static_cast<int32_t>(std::sqrt(static_cast<double>(patches)));
        Subdiv::Cage cage;
        for (int32_t y = 0; y <= n; ++y)
            for (int32_t x = 0; x <= n; ++x) cage.addVertex({double(x), double(y), 0.});
        for (int32_t y = 0; y < n; ++y)
            for (int32_t x = 0; x < n; ++x) {
                // Vertices lie row by row, n + 1 in each, and the corners go round the face: for n
                // = 10 the first has 0, 1, 12, 11.
                const int32_t a = y * (n + 1) + x;
                cage.addFace(std::array{a, a + 1, a + n + 2, a + n + 1});
            }
        Subdiv* body = qxDMD::createSubdiv(cage);
        node = body->dagNode();
        DAG_insert_beside(VO_getWorld(), node);
        for (int x = 0; x < 4; ++x)
            for (int y = 0; y < 4; ++y) {
                // Faces were added row by row too, so for n = 10 the square's first patch belongs
                // to face 33.
                Dag_node* patch = body->getFace((y + 3) * n + x + 3)->patches[0];
                const auto draw = [=](std::array<double, 3> from, std::array<double, 3> to) {
                    DAG_create_curve_on_surface(patch, zq_bs_line_2pt(from.data(), to.data()));
                };
                // Curves are given in the patch's own 0 to 1. At the rim of the square they begin
                // or stop at the middle, so that the two in a corner patch meet at (0.5, 0.5).
                const double left = x == 0 ? 0.5 : 0, right = x == 3 ? 0.5 : 1;
                const double low = y == 0 ? 0.5 : 0, high = y == 3 ? 0.5 : 1;
                if (x == 0 || x == 3) draw({0.5, low, 0}, {0.5, high, 0});
                if (y == 0 || y == 3) draw({left, 0.5, 0}, {right, 0.5, 0});
            }
    }
    ~Sheet() { VO_freeUniverse(&universe, false); }
    VO_Universe* universe;
    Dag_node* node;
};

void click(benchmark::State& state) {
    const Sheet sheet(state.range(0));
    MsfPaintRegions first{DagNodeInstance(sheet.node)};
    // Tried once before timing: unless the click paints 16 patches it has hit another piece, and
    // the times would be for something else.
    first.paint({5., 5., 0.});
    if (first.painted().size() != 16) return state.SkipWithError("another piece");
    for (auto _ : state) {
        MsfPaintRegions pieces{DagNodeInstance(sheet.node)};
        pieces.paint({5., 5., 0.});
    }
}
BENCHMARK(click)
    ->Name("click on a patchwork, by patches")
    ->Arg(100)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond);

void trim(benchmark::State& state) {
    const Sheet sheet(state.range(0));
    for (auto _ : state) {
        if (!MO_msf_trim(sheet.node, TrimSide::Discard, {{5., 5., 0.}}))
            return state.SkipWithError("no trim");
        // The trim has to go before the next round, or that would start from a sheet already
        // trimmed.
        state.PauseTiming();
        MO_msf_trim_truncate(sheet.node, 0);
        state.ResumeTiming();
    }
}
BENCHMARK(trim)->Name("trim a patchwork, by patches")->Arg(100)->Arg(10000)->Unit(benchmark::kMicrosecond);

// The opposite side goes here, so the work does grow with the sheet: of 10,000 patches, 9,996 lose
// all or part of themselves.
void keep(benchmark::State& state) {
    const Sheet sheet(state.range(0));
    for (auto _ : state) {
        if (!MO_msf_trim(sheet.node, TrimSide::Keep, {{5., 5., 0.}})) return state.SkipWithError("no trim");
        state.PauseTiming();
        MO_msf_trim_truncate(sheet.node, 0);
        state.ResumeTiming();
    }
}
BENCHMARK(keep)
    ->Name("trim all others of a patchwork away, by patches")
    ->Arg(100)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
