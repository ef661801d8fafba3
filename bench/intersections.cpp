// What pairs of planes, balls, tubes, cones and rings have in common, in general positions and in special ones: common
// axes, seams on seams, surfaces that touch in a point or along a curve. Both search the same exact splines.
//
// `missed` and `invented` count the pairs, in hundredths, of which a search finds less or more than there is, by length.
#include <benchmark/benchmark.h>

#include <GeomAPI_IntSS.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_Array2OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>

#include "../tests/meeting/pairs.h"
#include "nurbs/curves/measure.h"
#include "nurbs/meeting/sections.h"

using namespace shapes;

namespace {

// With a hundred pairs, a plain count of pairs is already a share in hundredths. The vectors of
// lengths are sized by it too, so a length and its pair share an index.
constexpr int kPairs = 100;

// The pairs of one kind are made on the first call and kept, so both searches and `judge` see the
// same pairs in the same order. Seeds are tried from 0 upwards, and a pair whose answer says that
// it coincides is passed over, so more than a hundred seeds may be used.
const std::vector<Pair>& pairs(bool areSpecial) {
    static std::vector<Pair> made[2];
    auto& here = made[areSpecial];
    // The loop waits for the number of pairs, not for a seed; once the vector is full, a later
    // call falls straight through and references to it stay valid.
    for (unsigned seed = 0; here.size() < kPairs; ++seed) {
        Pair pair = PairMaker(seed).make(areSpecial);
        if (!pair.answer.coincident) here.push_back(std::move(pair));
    }
    return here;
}

double lengthOf(const zq_Hsegs& header) {
    double length = 0;
    for (const zq_xseg& s : header.segments) length += zq_len_crv(s.space, 1e-6);
    return length;
}

// Rebuilds the same surface for Open CASCADE without fitting anything: the points are taken out of
// their weights, and the knots are regrouped into distinct values with multiplicities.
Handle(Geom_BSplineSurface) makeRival(const zq_surface& s) {
    TColgp_Array2OfPnt poles(1, s.u.cvCount(), 1, s.v.cvCount());
    TColStd_Array2OfReal weights(1, s.u.cvCount(), 1, s.v.cvCount());
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < s.u.cvCount(); ++i) {
            // The coordinates are stored multiplied by the weight, while `gp_Pnt` wants the bare
            // place: (2, 4, 6) with weight 2 becomes the point (1, 2, 3).
            const double *p = s.cv(i, j), weight = s.weightOf(p);
            poles(i + 1, j + 1) = gp_Pnt(p[0] / weight, p[1] / weight, p[2] / weight);
            weights(i + 1, j + 1) = weight;
        }
    // Equal knots are found by exact comparison with the one before, so they have to stand side by
    // side.
    const auto distinct = [](const zq_surface::Direction& d) {
        std::vector<std::pair<double, int>> knots;
        for (const double t : d.knots)
            if (!knots.empty() && knots.back().first == t)
                ++knots.back().second;
            else
                knots.emplace_back(t, 1);
        // Open CASCADE counts one knot more at either end than is stored here. Degree 2 with three
        // points has the knots 0 0 1 1, grouped as 0 twice and 1 twice; raised to three each they
        // add up to 6 = 3 points + degree + 1, which the constructor insists on.
        ++knots.front().second, ++knots.back().second;
        return knots;
    };
    const auto u = distinct(s.u), v = distinct(s.v);
    // Splits the pairs into the two arrays that the constructor takes; these count from 1, hence
    // the shift.
    const auto arrays = [](const auto& knots) {
        std::pair result(TColStd_Array1OfReal(1, knots.size()), TColStd_Array1OfInteger(1, knots.size()));
        for (size_t i = 0; i < knots.size(); ++i)
            result.first(i + 1) = knots[i].first, result.second(i + 1) = knots[i].second;
        return result;
    };
    const auto [knotsU, timesU] = arrays(u);
    const auto [knotsV, timesV] = arrays(v);
    return new Geom_BSplineSurface(poles, weights, knotsU, knotsV, timesU, timesV, s.u.degree, s.v.degree);
}

// Adds up a thousand chords to a line, so the result can fall a little short of the true length on
// a bent one; the slack in `judge` has to cover that.
double lengthOf(const GeomAPI_IntSS& found) {
    double length = 0;
    for (int i = 1; i <= found.NbLines(); ++i) {
        const Handle(Geom_Curve) line = found.Line(i);
        const double from = line->FirstParameter(), to = line->LastParameter();
        gp_Pnt last = line->Value(from);
        constexpr int kSteps = 1000;
        for (int k = 1; k <= kSteps; ++k) {
            const gp_Pnt next = line->Value(from + (to - from) * k / kSteps);
            length += next.Distance(last);
            last = next;
        }
    }
    return length;
}

/// Counts by the length that each pair was found to have in common; one that failed has none.
void judge(benchmark::State& state, const std::vector<double>& lengths) {
    int missed = 0, invented = 0;
    for (int i = 0; i < kPairs; ++i) {
        // An answer of 10 gets a slack of 0.13: below 9.87 the pair is missed, above 10.13 it is
        // invented. If surfaces merely touch in a point the answer is 0, and the fixed 0.03 still
        // forgives a tiny curve there.
        const double answer = pairs(state.range(0))[i].answer.length, slack = 0.01 * answer + 0.03;
        missed += lengths[i]<answer - slack, invented += lengths[i]> answer + slack;
    }
    state.counters["missed"] = missed, state.counters["invented"] = invented;
}

void meetSurfaces(benchmark::State& state) {
    const auto& all = pairs(state.range(0));
    std::vector<double> lengths(kPairs);
    for (auto _ : state)
        for (int i = 0; i < kPairs; ++i) {
            const auto header = zq_bld_ssxh(all[i].a.surface.get(), all[i].b.surface.get(), kTolerance);
            const int status = zq_x_srf_srf_eps(header.get());
            // Measuring the curves is no part of the search, so the clock stands still for it.
            state.PauseTiming();
            // A search that reports an error counts as having found nothing.
            lengths[i] = status == 0 ? lengthOf(*header) : 0;
            state.ResumeTiming();
        }
    state.SetItemsProcessed(state.iterations() * kPairs);
    judge(state, lengths);
}
BENCHMARK(meetSurfaces)->Name("surfaces in common, special")->Arg(0)->Arg(1);

void meetSurfacesRival(benchmark::State& state) {
    const auto& all = pairs(state.range(0));
    std::vector<Handle(Geom_BSplineSurface)> a, b;
    // The conversion happens before the loop and is not timed.
    for (const Pair& pair : all)
        a.push_back(makeRival(*pair.a.surface)), b.push_back(makeRival(*pair.b.surface));
    std::vector<double> lengths(kPairs);
    for (auto _ : state)
        for (int i = 0; i < kPairs; ++i) {
            // Set first, because a search that throws never reaches the assignment below and would
            // otherwise leave a length from before.
            lengths[i] = 0;
            try {
                const GeomAPI_IntSS found(a[i], b[i], kTolerance);
                state.PauseTiming();
                if (found.IsDone()) lengths[i] = lengthOf(found);
                state.ResumeTiming();
            } catch (const Standard_Failure&) {
            }
        }
    state.SetItemsProcessed(state.iterations() * kPairs);
    judge(state, lengths);
}
// One pass over the hundred pairs, instead of as many as the library would choose.
BENCHMARK(meetSurfacesRival)
    ->Name("surfaces in common, special | Open CASCADE")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(1);

}  // namespace
