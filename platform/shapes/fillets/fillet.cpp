/*
 * Rounds the corner between two curves in a plane with an arc, a conic or a cubic. The centre is
 * where both curves, each moved sideways by its radius, meet: a Newton walk from the given places
 * tries first, and a search over whole offset curves takes over when it fails. Both kinds of
 * centred fillet solve first, because that moves the sides' parameters to the touching places from
 * which they read points and tangents. Other functions choose starting places and the parts of the
 * sides that stay, or draw a free cubic straight from given parameters.
 */
#include "shapes/fillets/fillet.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/samples.h"
#include "shapes/offsets/offset.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The place at the radius beside a curve, and how it runs.
struct Beside {
    Vector place, derivative;
};
// Moves the point by the unit tangent crossed with the normal, times the radius, so the normal
// must have length 1. A curve along x under a normal along z with radius 2 gets its place 2
// towards negative y.
bool besideOf(const MO_FilletSide& side, const Vector& normal, Beside& out) {
    Vector P, first, second;
    if (zq_eval_bs_2(side.t, side.curve, P.data(), first.data(), second.data()) != 0) return false;
    const double speed = first.length();
    // Without speed there is no tangent to turn sideways; the negated test refuses NaN as well.
    if (!(speed > 0)) return false;
    const Vector across = normal * side.radius;
    out.place = P + cross(first, across) / speed;
    // The second term is the derivative of the unit tangent, turned and scaled as the tangent was;
    // on a straight curve it vanishes and only `first` is left.
    out.derivative = first + cross(second * (speed * speed) - first * dot(first, second), across) /
                                 (speed * speed * speed);
    return true;
}

void step(MO_FilletSide& side, double by) {
    const double start = side.curve->start(), end = side.curve->end();
    // A quarter of the curve at most keeps a wild Newton step near, and makes a single period
    // enough to bring a closed curve back into its domain.
    side.t += std::clamp(by, (start - end) / 4, (end - start) / 4);
    const bool isOutside = side.t < start || side.t > end;
    if (isOutside && zq_q_bs_clsd(side.curve)) side.t += side.t < start ? end - start : start - end;
    side.t = std::clamp(side.t, start, end);
}

/// Walks both places to where their offsets meet.
std::optional<Point> meet(MO_FilletSide& a, MO_FilletSide& b, const Vector& normal) {
    constexpr int kMostSteps = 30;
    Beside A, B;
    for (int i = 0; i < kMostSteps; ++i) {
        if (!besideOf(a, normal, A) || !besideOf(b, normal, B)) return std::nullopt;
        const Vector gap = B.place - A.place;
        if (gap.length() < ZQ_tol_dist * 1e-3 * (1 + A.place.length() * 1e-9)) break;
        // Least squares for the steps that close the gap: A.derivative * stepA - B.derivative *
        // stepB should equal it.
        const double aa = A.derivative.length2(), ab = dot(A.derivative, B.derivative),
                     bb = B.derivative.length2(), ga = dot(gap, A.derivative), gb = dot(gap, B.derivative),
                     det = aa * bb - ab * ab;
        // det / (aa * bb) is the squared sine of the angle between the offsets; below about 1e-7
        // radians they count as parallel, as the steps would grow without bound.
        if (!(det > 1e-14 * aa * bb)) return std::nullopt;
        const double stepA = (ga * bb - gb * ab) / det, stepB = (ga * ab - gb * aa) / det;
        const double reached = 1e-15 * (1 + std::abs(a.t) + std::abs(b.t));
        if (std::abs(stepA) + std::abs(stepB) < reached) break;
        step(a, stepA), step(b, stepB);
    }
    // Far from the origin, and at the end of a curve, steps never come to rest.
    return (B.place - A.place).length() < ZQ_tol_dist ? std::optional(Point((A.place + B.place) / 2))
                                                      : std::nullopt;
}

/// Where the offsets meet at all, from the place nearest to the sides on.
std::optional<Point> search(MO_FilletSide& a, MO_FilletSide& b, const Vector& normal) {
    // These offsets only give starting places, so a hundredth of the radius is accurate enough;
    // `meet` then works on the exact ones.
    const auto beside = [&](const MO_FilletSide& side) {
        return MC_offset_segment(
            side.curve,
            {.distance = -side.radius, .normal = normal, .tolerance = 1e-2 * std::abs(side.radius)});
    };
    const auto besideA = beside(a), besideB = beside(b);
    if (!besideA || !besideB) return std::nullopt;
    auto hits = MO_intersect_curves_scaled(besideA.get(), besideB.get(), ZQ_tol_dist).hits;
    // Adds up how far both parameters would move, as shares of their domains, since these may
    // differ in scale: 1 of 10 on a and 0.2 of 1 on b make 0.3.
    const auto away = [&](const zq_ccxd& hit) {
        return std::abs(hit.t1 - a.t) / (a.curve->end() - a.curve->start()) +
               std::abs(hit.t2 - b.t) / (b.curve->end() - b.curve->start());
    };
    std::ranges::sort(hits, {}, away);
    for (const zq_ccxd& hit : hits) {
        // Each try walks on copies, so a hit from which `meet` fails leaves no trace on a and b.
        MO_FilletSide nearA = a, nearB = b;
        nearA.t = hit.t1, nearB.t = hit.t2;
        if (const auto centre = meet(nearA, nearB, normal)) {
            a = nearA, b = nearB;
            return centre;
        }
    }
    return std::nullopt;
}

struct Touch {
    Vector place, tangent;
};
Touch touchOf(const MO_FilletSide& side) {
    Touch touch;
    zq_eval_bs_1(side.t, side.curve, touch.place.data(), touch.tangent.data());
    return touch;
}

/// Without spans at its ends in which the curve stands still, as where the first points are doubled.
std::array<double, 2> movingPart(const zq_spline& curve) {
    // Skips the knots before the domain, so that span i runs from knots[i] to knots[i + 1]; for
    // degree 3 the domain starts at curve.knots[2].
    const double* const knots = &curve.knots[curve.degree - 1];
    const auto isStill = [&](int span) {
        const Vector from = touchOf({&curve, knots[span]}).place;
        // A moving curve may come back to the start of the span at one place, so three of them
        // have to agree.
        constexpr double kInside[] = {0.3, 0.7, 1};
        return std::ranges::all_of(kInside, [&](double share) {
            const double t = std::lerp(knots[span], knots[span + 1], share);
            return (touchOf({&curve, t}).place - from).length() < ZQ_tol_dist * 1e-3;
        });
    };
    // Both loops stop at the last span left, so even a curve that stands still everywhere gives a
    // range of one span.
    int first = 0, last = curve.spans - 1;
    while (first < last && isStill(first)) ++first;
    while (last > first && isStill(last)) --last;
    return {knots[first], knots[last + 1]};
}

}  // namespace

std::optional<Point> MO_fillet_crv_solve(MO_FilletSide& a, MO_FilletSide& b, const Vector& normal,
                                         bool autoSide) {
    for (const MO_FilletSide* side : {&a, &b})
        if (!nurbs::isSound(side->curve) || side->curve->dim != 3 || !(std::abs(side->radius) > 0))
            return std::nullopt;
    MO_FilletSide newA = a, newB = b;
    for (MO_FilletSide* side : {&newA, &newB})
        side->t = std::clamp(side->t, side->curve->start(), side->curve->end());
    if (autoSide) {
        const Touch A = touchOf(newA), B = touchOf(newB);
        const Vector way = B.place - A.place;
        // Only the signs change. With the tangent along x, the normal along z and `way` (0, -1,
        // 0), the product is 1 and the radius positive: the right side. For B the factors are
        // swapped, because `way` leads to it and not from it.
        newA.radius = std::copysign(newA.radius, dot(cross(way, A.tangent), normal));
        newB.radius = std::copysign(newB.radius, dot(cross(B.tangent, way), normal));
    }
    // `meet` moves the sides even when it fails, so the search needs the places that came in, by
    // which it also ranks its hits.
    const MO_FilletSide startA = newA, startB = newB;
    auto centre = meet(newA, newB, normal);
    if (!centre) {
        newA = startA, newB = startB;
        centre = search(newA, newB, normal);
    }
    if (centre) a = newA, b = newB;
    return centre;
}

zq_spline* MO_fillet_crv_circular(MO_FilletSide& a, MO_FilletSide& b, const Vector& normal, bool autoSide) {
    const auto centre = MO_fillet_crv_solve(a, b, normal, autoSide);
    if (!centre) return nullptr;
    Touch A = touchOf(a), B = touchOf(b);
    // The fillet goes the short way round, whichever way the curves run.
    const Vector way = B.place - A.place;
    for (Touch* touch : {&A, &B})
        if (dot(touch->tangent, way) < 0) touch->tangent = -touch->tangent;
    return zq_bs_cnc_rr_bl(A.place.data(), A.tangent.data(), B.place.data(), B.tangent.data(), 3);
}

zq_spline* MO_fillet_crv_freeform(MO_FilletSide& a, MO_FilletSide& b, const Vector& normal, bool autoSide,
                                  double& knee) {
    const auto centre = MO_fillet_crv_solve(a, b, normal, autoSide);
    if (!centre) return nullptr;
    const Vector A = touchOf(a).place, B = touchOf(b).place, chord = B - A, fromA = A - Vector(*centre),
                 fromB = B - Vector(*centre);
    // Turns both radii by a right angle towards the short way round, which gives the tangents.
    // When the centre and both places lie on one line there is no axis, and so no fillet.
    Vector axis = cross(fromA, fromB), leaving = cross(axis, fromA), arriving = cross(axis, fromB);
    if (!axis.normalize() || !leaving.normalize() || !arriving.normalize()) return nullptr;

    // The handles of a cubic next to the arc
    const double radius = std::abs(a.radius), length = chord.length(), c = dot(leaving, chord) / length;
    // With this handle the cubic follows the arc: for radius 1 and a right angle, 2 / 3 * 1.4142 /
    // 1.7071 = 0.5523.
    double handle = 2.0 / 3 * length / (1 + c);
    // The wish has to be read before `knee` is overwritten below.
    const double wanted = std::max(knee, 0.0);
    const double between = length - 2 * handle * c, k = length / (length - between);
    // This comes to 3 / 8 * c * radius, 0.2652 for radius 1 and a right angle: the middle is that
    // sharp when both handles reach the tip where the tangents meet.
    knee = radius * (k * k * c * c + 2.25 * (c + 1) * (c + 1) - 3 * k * c * (c + 1)) / (2 * k * (c + 1));
    // A wish for the radius itself keeps the arc's handle. Any other is solved for the handle that
    // gives the middle this radius: at the least one s is 3, and the handle of the right angle
    // grows from 0.5523 to 1, right to the tip.
    if (std::abs(wanted - radius) >= 1e-8) {
        const double least = std::max(knee, wanted), s = std::sqrt(1 + 3 * radius * c / least);
        handle *= (2 * (1 - s) * least / radius + 3 * c) * (c + 1) / (2 * c * c);
    }
    const Vector points[] = {A, A + leaving * handle, B - arriving * handle, B};
    const double knots[] = {0, 1};
    return zq_bs_data(3, 3, 1, 0, knots, points[0].data());
}

std::array<double, 2> MO_fillet_places(const zq_spline& a, const zq_spline& b,
                                       const std::array<double, 2>& radii) {
    if (a.knots == b.knots && a.cvs == b.cvs) {  // an outline that was drawn as one: its ends meet
        constexpr double kPart = 0.45;           // its middle is no corner
        const double part = kPart * (a.end() - a.start());
        // The parts keep the parameters of the outline, so what the inner call returns holds for
        // it, too. A domain from 0 to 10 gives 0 to 4.5 and 5.5 to 10.
        const ZqOwned<zq_spline> first(zq_bs_trim(a.start(), a.start() + part, &a)),
            last(zq_bs_trim(a.end() - part, a.end(), &a));
        if (first && last) return MO_fillet_places(*first, *last, radii);
    }
    const auto meeting = MO_intersect_curves_scaled(&a, &b, ZQ_tol_dist * 10);
    std::array<double, 2> t;
    if (!meeting.hits.empty()) {
        t = {meeting.hits[0].t1, meeting.hits[0].t2};
    } else {  // the ends that lie nearest to the other curve
        const zq_spline* const curves[] = {&a, &b};
        for (const int i : {0, 1}) {
            const auto gap = [&](double end) {
                double there;
                const Vector place = touchOf({curves[i], end}).place;
                zq_cls_pt_bs(curves[1 - i], place.data(), &there);
                return (place - touchOf({curves[1 - i], there}).place).length();
            };
            t[i] = gap(curves[i]->start()) <= gap(curves[i]->end()) ? curves[i]->start() : curves[i]->end();
        }
    }
    const zq_spline* const curves[] = {&a, &b};
    for (const int i : {0, 1}) {
        const zq_spline& curve = *curves[i];
        const auto [start, end] = movingPart(curve);
        // In a span that stands still the speed would be 0, and the step would go to its upper
        // limit whatever the radius.
        t[i] = std::clamp(t[i], start, end);
        const double speed = touchOf({&curve, t[i]}).tangent.length(), length = end - start;
        // Radius over speed turns a length into a parameter step. On a line of speed 1 from 0 to
        // 10, radius 2 gives 2, while 50 is held at 3.
        const double step =
            std::clamp(std::abs(radii[i]) / std::max(speed, 1e-12), 0.01 * length, 0.3 * length);
        // Where both parts are as long, noise must not choose: it would do so anew with each run.
        constexpr double kAsLong = 1e-6;
        // At most 0.3 of the length into the longer part stays inside the domain. A corner at 5 of
        // 10 goes back towards the start.
        t[i] += t[i] - start < end - t[i] - kAsLong * length ? step : -step;
    }
    return t;
}

// The fillet leaves the first side at its own start and reaches the second at its end, so the same
// agreement of directions means opposite parts: a first side that runs on into the fillet keeps
// its start, a second one that the fillet runs into keeps its end.
bool MO_fillet_keeps_start(const MO_FilletSide& side, const zq_spline& fillet, bool isSecond) {
    Vector place, tangent;
    zq_eval_bs_1(isSecond ? fillet.end() : fillet.start(), &fillet, place.data(), tangent.data());
    const bool runsOn = dot(touchOf(side).tangent, tangent) > 0;
    return runsOn != isSecond;
}

std::optional<double> MO_fillet_corner(const MO_FilletSide& side, bool keepsStart, const zq_spline& other) {
    if (!zq_q_bs_clsd(side.curve)) return std::nullopt;
    const double period = side.curve->end() - side.curve->start();
    // The way on from the touching place, away from the kept part, modulo the period: with period
    // 10, a touch at 8 and a crossing at 1 it is 3 if the start is kept, otherwise 7.
    const auto wayTo = [&](double t) {
        const double way = keepsStart ? t - side.t : side.t - t;
        return way - period * std::floor(way / period);
    };
    // The nearest pair serves where the curves don't cross; the first hit replaces it, as `least`
    // starts at infinity.
    double corner = MC_nearest_pair(*side.curve, other).t1, least = HUGE_VAL;
    for (const zq_ccxd& hit : MO_intersect_curves_scaled(side.curve, &other, ZQ_tol_dist * 10).hits)
        if (wayTo(hit.t1) < least) corner = hit.t1, least = wayTo(hit.t1);
    return corner;
}

ZqOwned<zq_spline> MO_fillet_curve_from_params(const zq_spline& a, double atA, const zq_spline& b, double atB,
                                               const CornerShape& shape) {
    const MO_FilletSide sides[] = {{&a, atA}, {&b, atB}};
    const Touch touches[] = {touchOf(sides[0]), touchOf(sides[1])};
    const Vector P[] = {touches[0].place, touches[1].place};
    Vector T[] = {touches[0].tangent, touches[1].tangent};
    if (!T[0].normalize() || !T[1].normalize()) return nullptr;
    const auto onTangent = [&](int i, const Vector& point) { return P[i] + dot(point - P[i], T[i]) * T[i]; };

    // The corner: a place on each tangent.
    const Vector between = (onTangent(0, P[1]) + onTangent(1, P[0])) / 2;
    Vector corner[] = {onTangent(0, between), onTangent(1, between)};
    const double chord = (P[1] - P[0]).length();
    if (shape.meetsRays && zq_dist_ray_ray(P[0].data(), T[0].data(), P[1].data(), T[1].data(),
                                           corner[0].data(), corner[1].data(), 3) == 0) {
        constexpr double kFarthest = 3;  // of the chord: tangents that are almost parallel meet anywhere
        // Both corners are drawn back by one factor: a chord of 1 and a mean distance of 10 give
        // 0.3, which leaves 3.
        const double away = ((corner[0] + corner[1] - P[0] - P[1]) / 2).length();
        if (away > kFarthest * chord)
            for (const int i : {0, 1}) corner[i] = P[i] + kFarthest * chord / away * (corner[i] - P[i]);
    }

    // Two straight pieces that join at the default: 0.25 gives 0.2, 0.5 gives 0.4, 0.75 gives 0.7
    // and 1 gives 1.
    const double d = std::clamp(shape.depth, 0., 1.), depth = d < 0.5 ? 0.8 * d : 0.4 + 0.6 * (2 * d - 1);
    Vector handles[] = {P[0] + depth * (corner[0] - P[0]), P[1] + depth * (corner[1] - P[1])};
    // At depth 0 this is the middle of the chord, at 1 that of the corners; at 0.4 it lies 0.64 of
    // the way, ahead of the handles.
    Vector middle = (1 - depth) * (handles[0] + handles[1]) / 2 + depth * (corner[0] + corner[1]) / 2;
    const double bias = std::clamp(shape.bias, -1., 1.);
    const int moved = bias > 0;
    // Draws the handle of the favoured side back to its end, and the middle after it; for a bias
    // of 1 both land on P[1]. For 0 the factors leave everything in place.
    handles[moved] = P[moved] + (1 - std::abs(bias)) * (handles[moved] - P[moved]);
    middle = middle + std::abs(bias) * (handles[moved] - middle);
    const Vector points[] = {P[0], handles[0], middle, handles[1], P[1]};
    const double knots[] = {0, 0.5, 1};
    return ZqOwned<zq_spline>(zq_bs_data(3, 3, 2, 0, knots, points[0].data()));
}
