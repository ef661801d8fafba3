/*
 * Rebuilds a surface in the way that is asked for, and measures how far two surfaces are apart.
 * MS_rebuilt() works out degrees and spans for both directions and passes them to the routine for
 * that way; the fit without weights is put together here, on knots that are refined until the
 * tolerance is met. MS_apart_at_most() stands apart from that: it samples each surface against the
 * other and reports the larger gap.
 */
#include "shapes/rebuild/rebuilt_surface.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <numbers>
#include <numeric>

#include "base/linear/points.h"
#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/leaps.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/rebuild/plain_cubic.h"
#include "shapes/rebuild/surface_rebuild.h"

namespace {

// Limits the doubling in nearestOn() only; the first fit may have more.
constexpr int kMostSpans = 256;

nurbs::EvenSpans evenSpans(const zq_surface& surface, bool v, int degree, double asked) {
    const zq_surface::Direction& own = nurbs::directionOf(surface, v);
    if (degree <= 0) degree = own.degree;
    const double before = own.spans;
    // A cubic of 4 spans has 7 control points, so 0 with degree 5 gives 2 spans, while -1 keeps
    // the 4.
    const double spans = asked == 0 ? before + own.degree - degree : asked < 0 ? -asked * before : asked;
    return {degree, static_cast<int>(std::clamp(spans, 1., 1e4))};
}

ZqOwned<zq_surface> plainOn(const zq_surface::Direction& u, const zq_surface::Direction& v) {
    ZqOwned<zq_surface> plain(zq_bld_srf(3, u.degree, v.degree, u.spans, v.spans, 0, u.form, v.form));
    if (plain) plain->u.knots = u.knots, plain->v.knots = v.knots;
    return plain;
}

/// With one more knot in the middle of each span.
ZqOwned<zq_surface> halved(const zq_surface& plain, bool inV) {
    ZqOwned<zq_surface> finer(zq_srf_copy(&plain));
    const auto& own = nurbs::directionOf(plain, inV);
    // Knots are read from the untouched surface, so inserting doesn't shift the indices. Empty
    // spans between equal knots are passed over: 0 0 0 1 3 3 3 gains 0.5 and 2.
    for (int i = own.degree - 1; i < own.degree - 1 + own.spans; ++i)
        if (own.knots[i] < own.knots[i + 1])
            zq_srf_add_kn(std::midpoint(own.knots[i], own.knots[i + 1]), 1, inV, finer.get(), 0);
    return finer;
}

/// On such knots. Where they don't reach, on twice as many in the direction that comes nearer by that.
ZqOwned<zq_surface> nearestOn(ZqOwned<zq_surface> plain, const zq_surface& surface, double tolerance) {
    if (!plain) return nullptr;
    double off = 0;
    plain = nurbs::fitLike(*plain, nurbs::functionOf(surface), off);
    // Both directions are tried and the closer fit goes on, along u where they tie. When neither
    // may be doubled any more, a null surface ends the loop, so a fit that misses the tolerance
    // isn't returned.
    while (plain && off > tolerance) {
        double offs[2] = {HUGE_VAL, HUGE_VAL};
        ZqOwned<zq_surface> finer[2];
        for (const bool inV : {false, true})
            if (2 * nurbs::directionOf(*plain, inV).spans <= kMostSpans)
                finer[inV] = nurbs::fitLike(*halved(*plain, inV), nurbs::functionOf(surface), offs[inV]);
        const bool inV = offs[1] < offs[0];
        plain = std::move(finer[inV]), off = offs[inV];
    }
    return plain;
}

/// No even spans follow parameters that leap, as from an arc to a line.
bool leapsInside(const zq_surface& surface) {
    constexpr double kLeap = 0.1;
    return std::ranges::any_of(std::array{false, true}, [&](bool inV) {
        const auto& own = nurbs::directionOf(surface, inV);
        return std::ranges::any_of(own.knots, [&](double t) {
            return t > own.start() && t < own.end() && nurbs::slopesLeapAt(surface, inV, t, kLeap);
        });
    });
}

ZqOwned<zq_surface> withoutWeights(const zq_surface& surface, double tolerance, nurbs::EvenSpans u,
                                   nurbs::EvenSpans v) {
    // Closed and periodic directions gain spans one by one until even knots can go round. This
    // changes u and v themselves, which onEvenSpans() reads by reference, so it has to come first.
    for (const bool inV : {false, true}) {
        nurbs::EvenSpans& even = inV ? v : u;
        const auto& own = nurbs::directionOf(surface, inV);
        while (own.form > ZQ_FORM_OPEN && !nurbs::canGoRound(nurbs::spacedEvenly(own, even))) ++even.spans;
    }
    const auto onEvenSpans = [&] {
        return nearestOn(plainOn(nurbs::spacedEvenly(surface.u, u), nurbs::spacedEvenly(surface.v, v)),
                         surface, tolerance);
    };
    const auto onOwnKnots = [&]() -> ZqOwned<zq_surface> {
        const ZqOwned<zq_surface> own(zq_srf_copy(&surface));
        // The surface's own knots are used only for degrees no lower than its own. For higher ones
        // the copy is raised first, and the knots are taken from it.
        const bool canHaveThem = u.degree >= surface.u.degree && v.degree >= surface.v.degree &&
                                 zq_srf_up_mu_mv(own.get(), u.degree, v.degree) == 0;
        return canHaveThem ? nearestOn(plainOn(own->u, own->v), surface, tolerance) : nullptr;
    };
    const bool leaps = leapsInside(surface);
    // The knots that suit the surface go first, and the other kind is tried only when they yield
    // nothing.
    ZqOwned<zq_surface> rebuilt = leaps ? onOwnKnots() : onEvenSpans();
    if (!rebuilt) rebuilt = leaps ? onEvenSpans() : onOwnKnots();
    if (rebuilt) MS_smooth_seams(*rebuilt, surface);
    return rebuilt;
}

/// From places of one surface to the other. The way down from the same share of the parameters tells how far a place is off at most,
/// and the nearest of all is only searched from those that may be the furthest.
SurfaceGap largestGap(const zq_surface& from, const zq_surface& to) {
    const nurbs::SurfaceSearch search(&to);
    // A cubic of 4 spans is cut into 2 * 4 * 4 = 32 steps, which makes 33 places with both ends.
    const int alongU = 2 * (from.u.degree + 1) * from.u.spans,
              alongV = 2 * (from.v.degree + 1) * from.v.spans;
    struct Place {
        double u, v;
        qxLinear::Point point;
        // A place that can't be evaluated keeps -1 and sorts behind the measured ones.
        nurbs::SurfacePoint foot{0, 0, -1};
    };
    std::vector<Place> places(static_cast<size_t>(alongU + 1) * (alongV + 1));
    qxUtil::parallelFor(places.size(), 64, [&](size_t i) {
        const double shareU = double(i / (alongV + 1)) / alongU, shareV = double(i % (alongV + 1)) / alongV;
        Place& place = places[i];
        place.u = std::lerp(from.u.start(), from.u.end(), shareU);
        place.v = std::lerp(from.v.start(), from.v.end(), shareV);
        const double same[] = {std::lerp(to.u.start(), to.u.end(), shareU),
                               std::lerp(to.v.start(), to.v.end(), shareV)};
        double point[4];
        if (zq_eval2_0(place.u, place.v, &from, point) != 0) return;
        place.point.set(point);
        search.closest(point, place.foot, HUGE_VAL, same, nullptr, HUGE_VAL);
    });
    // A foot is some point of the other surface, so the true distance can't be larger than the
    // foot's. With the largest first, a big gap turns up early and later places can be dismissed
    // without a search.
    std::ranges::sort(places, std::greater(), [](const Place& place) { return place.foot.distance; });
    std::mutex mutex;
    SurfaceGap largest;
    qxUtil::parallelFor(places.size(), 1, [&](size_t i) {
        const Place& place = places[i];
        SurfaceGap worst;
        {
            const std::lock_guard lock(mutex);
            worst = largest;
        }
        // If another task has raised the worst meanwhile, that costs a needless search at most, as
        // the result is compared again under the lock.
        if (place.foot.distance <= worst.distance) return;
        const double start[] = {place.foot.u, place.foot.v};
        nurbs::SurfacePoint found;
        if (!search.closest(place.point.data(), found, HUGE_VAL, start, nullptr, worst.distance)) return;
        const std::lock_guard lock(mutex);
        if (found.distance > largest.distance) largest = {found.distance, place.u, place.v};
    });
    return largest;
}

}  // namespace

ZqOwned<zq_surface> MS_rebuilt(const zq_surface& surface, const SurfaceRebuild& how,
                               const zq_surface::Direction* patternU, const zq_surface::Direction* patternV) {
    using enum SurfaceRebuildWay;
    const double unasked = how.way == NonRational ? -1 : 0;  // as many spans, or as many control points
    nurbs::EvenSpans u = evenSpans(surface, false, how.degreeU, how.spansU == 0 ? unasked : how.spansU);
    nurbs::EvenSpans v = evenSpans(surface, true, how.degreeV, how.spansV == 0 ? unasked : how.spansV);
    // The ways by knots and `Reduce` pass inU and inV on themselves; matching, `NonRational` and
    // the cubic ways take both directions regardless.
    if (how.way == Uniform || how.way == Plain) {
        if (!how.inU) u = {};
        if (!how.inV) v = {};
    }
    switch (how.way) {
        case Match: {
            // A direction without a pattern keeps to the surface's own knots, so a pattern for one
            // of them is enough.
            const zq_surface::Direction &alongU = patternU ? *patternU : surface.u,
                                        &alongV = patternV ? *patternV : surface.v;
            const ZqOwned<zq_surface> pattern(zq_bld_srf(3, alongU.degree, alongV.degree, alongU.spans,
                                                         alongV.spans, 0, alongU.form, alongV.form));
            if (!pattern) return nullptr;
            pattern->u.knots = alongU.knots, pattern->v.knots = alongV.knots;
            return MS_rebuild_srf_match(&surface, pattern.get(), how.tolerance);
        }
        case Uniform:
            return MS_rebuild_srf_uniform(&surface, u, v, how.tolerance);
        case Plain:
            return MS_rebuild_srf_uniform(&surface, u, v, how.tolerance, nullptr, Weights::None);
        case SingleKnots:
            return MS_remove_multiknots(&surface, how.inU, how.inV, how.tolerance);
        case NonRational:
            return withoutWeights(surface, how.tolerance, u, v);
        case Reduce: {
            ZqOwned<zq_surface> reduced(zq_srf_copy(&surface));
            // 1 stands for u, 2 for v, and 3 for both.
            const int directions = (how.inU ? 1 : 0) + (how.inV ? 2 : 0);
            return zq_srf_rem_kn_red(reduced.get(), how.tolerance, directions) == 0 ? std::move(reduced)
                                                                                    : nullptr;
        }
        case CubicFit:
        case CubicHermite: {
            ZqOwned<zq_surface> cubic(zq_srf_copy(&surface));
            // An angle that isn't given becomes pi, from which on normals may turn freely.
            const double angle = how.angle > 0 ? how.angle : std::numbers::pi;
            const PlainCubic cubicWay = how.way == CubicFit ? PlainCubic::Fit : PlainCubic::Hermite;
            // The call works in place and may leave a surface outside the tolerances in the copy,
            // which is then dropped.
            return MS_rebuild_nonrat_cubic(cubic.get(), cubicWay, {how.tolerance, angle}) ? std::move(cubic)
                                                                                          : nullptr;
        }
    }
    return nullptr;
}

SurfaceGap MS_apart_at_most(const zq_surface& surface, const zq_surface& other) {
    // One way isn't enough: a unit square at the end of a strip of length 3 lies on it with no
    // gap, while the strip reaches 2 beyond the square.
    const SurfaceGap onIt = largestGap(surface, other), onOther = largestGap(other, surface);
    if (onIt.distance >= onOther.distance) return onIt;
    double point[4];
    nurbs::SurfacePoint there;
    zq_eval2_0(onOther.u, onOther.v, &other, point);
    // The place is told in the parameters of `surface`, so a gap found from the other one needs
    // its nearest point there.
    nurbs::SurfaceSearch(&surface, nurbs::SurfaceSearch::Use::Once).closest(point, there);
    return {onOther.distance, there.u, there.v};
}
