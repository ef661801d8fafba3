// The silhouettes of 2,000 faces, as exact curves, beside Open CASCADE's, which come as rows of points. Both use all cores.
// `length` is that of all lines together.
#include <benchmark/benchmark.h>

#include <Adaptor3d_TopolTool.hxx>
#include <Contap_Contour.hxx>
#include <Contap_Line.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <IntSurf_PntOn2S.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <cmath>
#include <random>

#include "base/os/tasks.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/reading/reading_lines.h"

namespace {

// Times the search for silhouettes along x on the same set of wavy bicubic faces, held once as our
// surfaces and once as Open CASCADE's. The faces are built on the first call of panels(), which
// both benchmarks make before their timed loops. Each benchmark spreads the faces over threads,
// one result slot for each face, and then hands the lengths to report(), so that the sums can be
// compared. Eight control points in a direction make 8 - 3 = 5 cubic spans.
constexpr int kFaces = 2000, kPoints = 8, kSpans = kPoints - 3;

struct Panels {
    Panels() {
        for (int f = 0; f < kFaces; ++f) {
            // The face's index is the seed, so a face has the same shape in each run. The height
            // lies between 3 and 9, the phase between -3 and 3, and the turn, which slants the
            // waves against y, between -1 and 1.
            std::mt19937 engine(f);
            std::uniform_real_distribution<double> random(-1, 1);
            const double height = 6 + 3 * random(engine), phase = 3 * random(engine), turn = random(engine);
            ZqOwned<zq_surface> s(zq_bld_srf(3, 3, 3, kSpans, kSpans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
            // Clamping i - 2 to 0..5 gives the ten knots 0 0 0 1 2 3 4 5 5 5: three equal ones at
            // each end, where Open CASCADE counts four.
            for (auto* d : {&s->u, &s->v})
                for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, kSpans);
            TColgp_Array2OfPnt points(1, kPoints, 1, kPoints);
            for (int i = 0; i < kPoints; ++i)
                for (int j = 0; j < kPoints; ++j) {
                    const double x = 100. * i / (kPoints - 1), y = 100. * j / (kPoints - 1);
                    const double z = height * std::sin(0.05 * (x + turn * y) + phase);
                    zq_V_set3(x, y, z, s->cv(i, j));
                    points(i + 1, j + 1) = gp_Pnt(x, y, z);
                }
            TColStd_Array1OfReal knots(1, kSpans + 1);
            TColStd_Array1OfInteger times(1, kSpans + 1);
            // Here each knot stands once, with its multiplicity beside it. 4 + 1 + 1 + 1 + 1 + 4 =
            // 12, which is the 8 poles plus degree plus one, as Open CASCADE demands.
            for (int i = 0; i <= kSpans; ++i) knots(i + 1) = i, times(i + 1) = i == 0 || i == kSpans ? 4 : 1;
            ours.push_back(std::move(s));
            theirs.push_back(new Geom_BSplineSurface(points, knots, knots, times, times, 3, 3));
        }
    }
    // The same index means the same face in both lists.
    std::vector<ZqOwned<zq_surface>> ours;
    std::vector<Handle(Geom_BSplineSurface)> theirs;
};
const Panels& panels() {
    static const Panels made;
    return made;
}

void report(benchmark::State& state, const std::vector<double>& lengths) {
    state.SetItemsProcessed(state.iterations() * kFaces);
    double sum = 0;
    for (const double length : lengths) sum += length;
    state.counters["length"] = std::round(sum);
}

// The curve lies in the surface's parameters, so each of 101 samples on a piece is first taken to
// u and v and then to a place in space. The 100 chords between them are summed. No curve gives
// length 0.
double lengthOf(const zq_surface* surface, const zq_curve* curve) {
    double length = 0;
    const zq_spline* piece = curve ? curve->first : nullptr;
    for (int k = 0; curve && k < curve->pieces; ++k, piece = piece->next) {
        double uv[2], place[3], last[3];
        for (int i = 0; i <= 100; ++i) {
            zq_eval_bs_0(std::lerp(piece->start(), piece->end(), i / 100.), piece, uv);
            zq_eval_srf_0(uv[0], uv[1], surface, place);
            if (i > 0) length += zq_v_dist(place, last, 3);
            // `last` is first filled at i = 0 and first read at i = 1, so no chord joins one piece
            // to the next.
            std::copy_n(place, 3, last);
        }
    }
    return length;
}

void silhouettes(benchmark::State& state) {
    const auto& all = panels().ours;
    const double direction[3] = {1, 0, 0};
    // Each task writes only the slot of its own face, so no lock is needed. The lengths are
    // measured after the timed loop.
    std::vector<ZqOwned<zq_curve>> found(kFaces);
    for (auto _ : state)
        qxUtil::parallelFor(
            kFaces, 1, [&](size_t i) { found[i] = MS_isocline_angle_curves(all[i].get(), direction, 0, 5); });
    std::vector<double> lengths;
    for (int i = 0; i < kFaces; ++i) lengths.push_back(lengthOf(all[i].get(), found[i].get()));
    report(state, lengths);
}
// The work runs on several threads, so the clock on the wall is what counts, not the processor
// time of the calling thread.
BENCHMARK(silhouettes)->Name("silhouettes")->UseRealTime();

void silhouettesRival(benchmark::State& state) {
    const auto& all = panels().theirs;
    std::vector<double> lengths(kFaces);
    for (auto _ : state)
        qxUtil::parallelFor(kFaces, 1, [&](size_t i) {
            const Handle(GeomAdaptor_Surface) surface = new GeomAdaptor_Surface(all[i]);
            const Handle(Adaptor3d_TopolTool) domain = new Adaptor3d_TopolTool(surface);
            Contap_Contour contour(surface, domain, gp_Vec(1, 0, 0));
            lengths[i] = 0;
            // Lines and points count from 1. If the search is not done, the loop does not start
            // and the face's length stays 0.
            for (int k = 1; contour.IsDone() && k <= contour.NbLines(); ++k) {
                const Contap_Line& line = contour.Line(k);
                // Only lines found by walking over the surface are summed; restrictions, which run
                // along the border of the domain, are left out.
                if (line.TypeContour() != Contap_Walking) continue;
                for (int p = 2; p <= line.NbPnts(); ++p)
                    lengths[i] += line.Point(p).Value().Distance(line.Point(p - 1).Value());
            }
        });
    report(state, lengths);
}
BENCHMARK(silhouettesRival)->Name("silhouettes | Open CASCADE")->UseRealTime();

}  // namespace
