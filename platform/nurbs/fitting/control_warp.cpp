/*
 * Sends curves and surfaces through a warp of points by copying them, adding knots and moving the
 * control points of the copy. One way does this once with a least number of spans; another repeats
 * it with more knots until samples agree with the warped shape or the passes run out. For normals,
 * the moved copy is only the start of a least squares fit to warped points and directions. The
 * templates reach both kinds of object through CurveShape and SurfaceShape, which offer the same
 * static functions. Input objects stay unchanged, and a warp that returns false leads to a null
 * result.
 */
#include "nurbs/fitting/control_warp.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/least_squares.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace nurbs {
namespace {

struct UV {
    double u = 0, v = 0;
};

/// What curves and surfaces are asked here. A curve has nothing along v.
struct CurveShape {
    using Object = zq_spline;
    static constexpr int kDirections = 1, kMostPasses = 40;
    static const zq_spline& along(const zq_spline& spline, int) { return spline; }
    static size_t controls(const zq_spline& spline) { return spline.cvCount(); }
    static double* control(zq_spline& spline, size_t i) { return spline.cv(static_cast<int>(i)); }
    static void addKnot(zq_spline& spline, int, double t) { zq_bs_add_kn(t, 1, &spline); }
    static Point at(const zq_spline& spline, UV place) {
        double P[4];
        zq_eval_bs_0(place.u, &spline, P);
        return Point(P);
    }
};
struct SurfaceShape {
    using Object = zq_surface;
    // Fewer passes than for a curve: a knot here adds a whole row of control points, and each pass
    // may add one in both directions.
    static constexpr int kDirections = 2, kMostPasses = 20;
    static const zq_surface::Direction& along(const zq_surface& surface, int direction) {
        return direction ? surface.v : surface.u;
    }
    static size_t controls(const zq_surface& surface) {
        return size_t(surface.u.cvCount()) * surface.v.cvCount();
    }
    static double* control(zq_surface& surface, size_t i) {
        // Counts along v first: with 4 points across, i = 6 is row 1, column 2.
        const size_t across = surface.v.cvCount();
        return surface.cv(static_cast<int>(i / across), static_cast<int>(i % across));
    }
    static void addKnot(zq_surface& surface, int direction, double t) {
        zq_srf_add_kn(t, 1, direction, &surface, 0);
    }
    static Point at(const zq_surface& surface, UV place) {
        double P[4];
        zq_eval_srf_0(place.u, place.v, &surface, P);
        return Point(P);
    }
};

/// From the first parameter to the last, each knot once.
template <class Direction>
std::vector<double> breaksOf(const Direction& along) {
    // Relies on ascending knots. Those before the start, repeated or within tolerance of either
    // end drop out: 0 0 0 1 1 2 2 2 gives 0, 1, 2. There are always at least two entries, so at
    // least one span.
    std::vector<double> breaks{along.start()};
    for (const double knot : along.knots)
        if (knot > breaks.back() + ZQ_tol_knot && knot < along.end() - ZQ_tol_knot) breaks.push_back(knot);
    breaks.push_back(along.end());
    return breaks;
}

/// So many in each span, and the end.
std::vector<double> placesIn(const std::vector<double>& breaks, int each) {
    // Breaks 0, 1, 3 with two in each span give 0, 0.5, 1, 2, 3.
    std::vector<double> places;
    for (size_t i = 1; i < breaks.size(); ++i)
        for (int k = 0; k < each; ++k)
            places.push_back(std::lerp(breaks[i - 1], breaks[i], double(k) / each));
    places.push_back(breaks.back());
    return places;
}

template <class Shape>
void divide(typename Shape::Object& object, int direction, int parts) {
    const std::vector<double> breaks = breaksOf(Shape::along(object, direction));
    // The exact comparison works because lerp returns the break itself at k = 0. Skipping breaks
    // keeps existing knots from being doubled; each span gains parts - 1 new ones.
    for (const double place : placesIn(breaks, parts))
        if (std::ranges::find(breaks, place) == breaks.end()) Shape::addKnot(object, direction, place);
}

template <class Shape>
void divideUpTo(typename Shape::Object& object, int leastSpans) {
    for (int direction = 0; direction < Shape::kDirections; ++direction) {
        const int spans = static_cast<int>(breaksOf(Shape::along(object, direction)).size()) - 1;
        // Rounds the division up, so the result may exceed what was asked: 3 spans with at least 8
        // wanted are cut in 3 parts each and become 9.
        if (spans < leastSpans) divide<Shape>(object, direction, (leastSpans + spans - 1) / spans);
    }
}

// The warp sees true positions, all in one call, and has to leave them in their order. Nothing is
// written back when it fails, and weights are kept.
template <class Shape>
bool moveControls(typename Shape::Object& object, const Warp& warp) {
    std::vector<Point> points;
    for (size_t i = 0; i < Shape::controls(object); ++i) {
        const double* const its = Shape::control(object, i);
        const double weight = object.weightOf(its);
        points.emplace_back(its[0] / weight, its[1] / weight, its[2] / weight);
    }
    if (!warp(points)) return false;
    for (size_t i = 0; i < points.size(); ++i) {
        double* const its = Shape::control(object, i);
        const double weight = object.weightOf(its);
        for (int c = 0; c < 3; ++c) its[c] = weight * points[i][c];
    }
    return true;
}

template <class Shape>
ZqOwned<typename Shape::Object> warped(const typename Shape::Object& object, const Warp& warp,
                                       int leastSpans) {
    ZqOwned<typename Shape::Object> made(zq_copy(&object));
    divideUpTo<Shape>(*made, leastSpans);
    return moveControls<Shape>(*made, warp) ? std::move(made) : nullptr;
}

// Keeps an unwarped copy that only gains knots, and warps a fresh copy of it in each pass. This
// relies on added knots leaving the shape as it is, since the goals are read from that copy.
template <class Shape>
ZqOwned<typename Shape::Object> warpedWithin(const typename Shape::Object& object, const Warp& warp,
                                             double tolerance, ControlWarpKnots knots, double& deviation) {
    ZqOwned<typename Shape::Object> atRest(zq_copy(&object));
    for (int pass = 1;; ++pass) {
        ZqOwned<typename Shape::Object> made = warped<Shape>(*atRest, warp, 1);
        if (!made) return nullptr;
        // A curve keeps the single 0 along v, so the double loop below runs over u alone.
        std::vector<double> each[2]{{}, {0}};
        for (int direction = 0; direction < Shape::kDirections; ++direction) {
            const auto& along = Shape::along(*atRest, direction);
            // The places include the breaks. The deviation is measured at these samples only, not
            // between them.
            each[direction] = placesIn(breaksOf(along), along.degree + 2);
        }
        std::vector<UV> places;
        std::vector<Point> goals;
        for (const double u : each[0])
            for (const double v : each[1])
                places.push_back({u, v}), goals.push_back(Shape::at(*atRest, {u, v}));
        if (!warp(goals)) return nullptr;
        deviation = 0;
        UV worst;
        for (size_t i = 0; i < places.size(); ++i)
            if (const double off = distance(goals[i], Shape::at(*made, places[i])); off > deviation)
                deviation = off, worst = places[i];
        // At the last pass the result is returned even if it is still too far off, so callers have
        // to compare `deviation` with their tolerance.
        if (deviation <= tolerance || pass == Shape::kMostPasses) return made;

        // Even division begins again from the given object. Otherwise the parts would multiply:
        // halves and then thirds would make sixths, where the second pass wants thirds.
        if (knots == ControlWarpKnots::Evenly) atRest.reset(zq_copy(&object));
        for (int direction = 0; direction < Shape::kDirections; ++direction) {
            if (knots == ControlWarpKnots::Evenly) {
                divide<Shape>(*atRest, direction, pass + 1);
                continue;
            }
            const std::vector<double> breaks = breaksOf(Shape::along(*atRest, direction));
            const double at = direction ? worst.v : worst.u;
            // Finds the end of the span that holds the worst place; the maximum keeps next[-1]
            // valid when that place is the start. With breaks 0, 1, 2 a worst place of 1.25 puts a
            // knot at 1.5, and one of exactly 1 puts it at 0.5.
            const auto next = std::max(std::ranges::lower_bound(breaks, at), breaks.begin() + 1);
            Shape::addKnot(*atRest, direction, std::midpoint(next[-1], next[0]));
        }
    }
}

}  // namespace

ZqOwned<zq_spline> warpControls(const zq_spline& spline, const Warp& warp, int leastSpans) {
    return warped<CurveShape>(spline, warp, leastSpans);
}
ZqOwned<zq_surface> warpControls(const zq_surface& surface, const Warp& warp, int leastSpans) {
    return warped<SurfaceShape>(surface, warp, leastSpans);
}
// `deviation` belongs to the returned curve and tells nothing when the result is null.
ZqOwned<zq_spline> warpControlsWithin(const zq_spline& spline, const Warp& warp, double tolerance,
                                      ControlWarpKnots knots, double& deviation) {
    return warpedWithin<CurveShape>(spline, warp, tolerance, knots, deviation);
}
ZqOwned<zq_surface> warpControlsWithin(const zq_surface& surface, const Warp& warp, double tolerance,
                                       ControlWarpKnots knots, double& deviation) {
    return warpedWithin<SurfaceShape>(surface, warp, tolerance, knots, deviation);
}

ZqOwned<zq_surface> fitWarpedNormals(const zq_surface& surface, const Warp& warp, int leastSpans) {
    ZqOwned<zq_surface> made = warped<SurfaceShape>(surface, warp, leastSpans);
    if (!made) return nullptr;
    // Divided just like `made`, so both have the same knots and a parameter means the same place
    // in each. This one keeps the original shape, from which the goals are taken.
    ZqOwned<zq_surface> atRest(zq_copy(&surface));
    divideUpTo<SurfaceShape>(*atRest, leastSpans);
    const auto model = zq_mvls_ob(made.get());
    if (!model || zq_mvls_eq_srf_form_pole(model.get(), 0) != 0) return nullptr;

    // A warp moves points alone: two steps beside each tell the normal.
    const int each = std::max(3, std::max(surface.u.degree, surface.v.degree) + 1);
    constexpr double kStep = 1e-4;  // of the domain
    // The steps grow with the domain: from 0 to 20 a step is 0.002.
    const double stepU = kStep * (surface.u.end() - surface.u.start()),
                 stepV = kStep * (surface.v.end() - surface.v.start());
    for (const double u : placesIn(breaksOf(atRest->u), each))
        for (const double v : placesIn(breaksOf(atRest->v), each)) {
            const double du = u + stepU > atRest->u.end() ? -stepU : stepU,
                         dv = v + stepV > atRest->v.end() ? -stepV : stepV;
            // The place and its two neighbours go through the warp together; the first then serves
            // as the goal for the position.
            Point beside[] = {SurfaceShape::at(*atRest, {u, v}), SurfaceShape::at(*atRest, {u + du, v}),
                              SurfaceShape::at(*atRest, {u, v + dv})};
            if (!warp(beside)) return nullptr;
            const ZqPlace place{0, u, v};
            zq_mvls_at_pt_s(model.get(), place, beside[0].data(), 1);
            Vector normal = cross(beside[1] - beside[0], beside[2] - beside[0]);
            constexpr double kNormals = 1e-2;  // places come first
            // Where the warped steps span no plane there is no direction to ask for, and only the
            // point counts.
            if (normal.normalize()) zq_mvls_srf_N_s(model.get(), place, normal.data(), kNormals);
        }
    // The model was built on the record of `made`, so solving changes the surface that is handed
    // out.
    return zq_mvls_solve(model.get()) == 0 ? std::move(made) : nullptr;
}

}  // namespace nurbs
