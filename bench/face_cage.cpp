// Surfaces become a cage that lies on them within a ten-thousandth of their size: with four corners, and with five.
#include "modelling/face_cage.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/build.h"
#include "nurbs/faces/faces.h"

namespace {

// Times the making of a cage on a trimmed, wavy surface. sheet() builds the surface, and cage()
// bounds a face on it with a regular polygon of straight sides, drawn in the surface's parameters,
// with as many corners as the benchmark's argument. The vertices and the deviation of the last
// cage go out as counters.
constexpr int kSpans = 9;

ZqOwned<zq_surface> sheet() {
    ZqOwned<zq_surface> surface(zq_bld_srf(3, 3, 3, kSpans, kSpans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Knots 0, 1 and 2 become 0 and knot 3 becomes 1; the clamp repeats 9 at the far end in the
    // same way, so the surface starts and ends on its outer control points.
    for (auto* direction : {&surface->u, &surface->v})
        for (int k = 0; k < direction->knotCount(); ++k) direction->knots[k] = std::clamp(k - 2, 0, kSpans);
    for (int j = 0; j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) {
            const double at[] = {10. * i, 10. * j, 10 * std::sin(0.5 * i) * std::cos(0.6 * j)};
            std::copy_n(at, 3, surface->cv(i, j));
        }
    return surface;
}

void cage(benchmark::State& state) {
    const ZqOwned<zq_surface> surface = sheet();
    const ZqOwnedFaces face(zq_bld_face(nullptr, nullptr, nullptr, surface.get(), 0, 0));
    face->outer = zq_bld_bnd(nullptr, nullptr, face.get(), 0);
    const auto corners = static_cast<int>(state.range(0));
    for (int i = 0; i < corners; ++i) {
        zq_spline* side = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
        // Side i ends at the angle where side i + 1 starts, and the last one ends at a full turn,
        // which closes the loop but for rounding.
        for (const int end : {0, 1}) {
            const double angle = 2 * std::numbers::pi * (i + end) / corners;
            // The centre is 4.5 and the radius 3, so the polygon keeps between 1.5 and 7.5, well
            // inside the parameters' range of 0 to 9.
            side->cv(end)[0] = kSpans / 2. + 3 * std::cos(angle),
            side->cv(end)[1] = kSpans / 2. + 3 * std::sin(angle);
        }
        zq_bld_te(nullptr, nullptr, face->outer, nullptr, 0, 0, 0, 0, zq_crv_bs(side), 0);
    }
    qxDGA::FaceCage made;
    // Twelve control points 10 apart make the sheet 110 wide, of which 0.01 is about a
    // ten-thousandth.
    for (auto _ : state) made = qxDGA::cageOnFaces(face.get(), {.tolerance = 0.01});
    state.counters["vertices"] = made.cage.vertexCount();
    state.counters["away"] = made.deviation;
}
BENCHMARK(cage)->Name("a cage on a face with corners")->Arg(4)->Arg(5)->Unit(benchmark::kMillisecond);

}  // namespace
