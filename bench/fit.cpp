// Cubics within a tolerance of sampled points beside Open CASCADE's approximation: over several kinds of curves, with few and
// many points, loosely and tightly. The counters tell how many spans each takes and how far the sampled curve lies from it at
// most, between the points too.
#include <benchmark/benchmark.h>

#include <GeomAPI_PointsToBSpline.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"

namespace {

// Times two ways of putting a cubic through points sampled from known curves, and then measures
// the result against the curve itself. A family gives a curve over t from 0 to 1 and two numbers
// of points. The initializer of kRegistered crosses families, counts and tolerances and registers
// fit and fitRival for each combination, with the same arguments. Both sample alike, keep the last
// fit of the timed loop and leave the deviation to farthest, which gets their own way to find a
// distance.
struct Family {
    const char* name;
    gp_Pnt (*at)(double t);
    std::array<int, 2> counts;
};

// The profile has kinks where sin(9t) passes zero, at t = 0.349 and 0.698, and the tight bend
// turns within a short stretch around t = 0.4.
const Family kFamilies[] = {
    {"a coil",
     [](double t) { return gp_Pnt(100 * t, 10 * std::sin(12 * t), 5 * std::cos(7 * t)); },
     {100, 6400}},
    {"a calm curve", [](double t) { return gp_Pnt(100 * t, 30 * t * t, 10 * std::sin(2 * t)); }, {20, 1000}},
    {"a wave", [](double t) { return gp_Pnt(100 * t, 3 * std::sin(100 * t), 0); }, {200, 2000}},
    {"a profile with corners",
     [](double t) { return gp_Pnt(100 * t, 10 * std::abs(std::sin(9 * t)), 0); },
     {100, 1000}},
    {"a tight bend",
     [](double t) { return gp_Pnt(100 * t, 20 * std::atan(60 * (t - 0.4)), 0); },
     {200, 2000}},
};

template <class DistanceTo>
double farthest(const Family& family, DistanceTo distanceTo) {
    double worst = 0;
    // Measures from the curve to the fit at 5001 even steps, both ends included, and not from the
    // fit back to the curve.
    for (int i = 0; i <= 5000; ++i) worst = std::max(worst, distanceTo(family.at(i / 5000.0)));
    return worst;
}

void fit(benchmark::State& state, const Family& family, int count, double tolerance) {
    zq_cpl points;
    for (int i = 0; i < count; ++i) {
        // The double 1.0 keeps this from being an integer division and puts the last point at
        // exactly t = 1: with 100 points, i = 99 gives 99 / 99. At least two points are needed.
        const gp_Pnt p = family.at(i / (count - 1.0));
        const std::array<double, 3> point{p.X(), p.Y(), p.Z()};
        zq_cpl_app_pt(&points, point.data());
    }
    zq_spline* fit = nullptr;
    for (auto _ : state) {
        // Gives back the fit of the turn before, so that one is left after the loop for the
        // counters. This is part of the measured time.
        zq_delete(&fit);
        fit = zq_bs_cub_fit_cpl(&points, tolerance);
    }
    state.counters["spans"] = fit->spans;
    state.counters["deviation"] = farthest(family, [&](const gp_Pnt& p) {
        const double point[] = {p.X(), p.Y(), p.Z()};
        double t, at[3];
        // Finds the parameter of the nearest point first, then evaluates the fit there to get the
        // distance.
        zq_cls_pt_bs(fit, point, &t);
        zq_eval_bs_0(t, fit, at);
        return p.Distance(gp_Pnt(at[0], at[1], at[2]));
    });
    zq_delete(&fit);
}

void fitRival(benchmark::State& state, const Family& family, int count, double tolerance) {
    TColgp_Array1OfPnt points(1, count);
    // The array counts from 1, the samples from 0.
    for (int i = 0; i < count; ++i) points(i + 1) = family.at(i / (count - 1.0));
    Handle(Geom_BSplineCurve) fit;
    // Degree 3 is both the least and the greatest allowed, so this too can give nothing but
    // cubics.
    for (auto _ : state) fit = GeomAPI_PointsToBSpline(points, 3, 3, GeomAbs_C2, tolerance).Curve();
    // Knots are counted without their multiplicity, so 5 of them bound 4 spans.
    state.counters["spans"] = fit->NbKnots() - 1;
    state.counters["deviation"] = farthest(
        family, [&](const gp_Pnt& p) { return GeomAPI_ProjectPointOnCurve(p, fit).LowerDistance(); });
}

// Runs while the program's globals are set up, before main. kFamilies has to stay above it, since
// globals of one file are initialized from top to bottom.
const bool kRegistered = [] {
    for (const Family& family : kFamilies)
        for (const int count : family.counts)
            for (const auto& [tolerance, text] : {std::pair(1e-2, "0.01"), std::pair(1e-4, "0.0001")}) {
                // Gives names such as "fit a coil, 100 within 0.01"; the rival's has the same
                // beginning, so the two can be paired.
                const std::string name =
                    "fit " + std::string(family.name) + ", " + std::to_string(count) + " within " + text;
                benchmark::RegisterBenchmark(name.c_str(), fit, family, count, tolerance);
                benchmark::RegisterBenchmark((name + " | Open CASCADE").c_str(), fitRival, family, count,
                                             tolerance);
            }
    return true;
}();

}  // namespace
