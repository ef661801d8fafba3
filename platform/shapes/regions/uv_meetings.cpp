/*
 * Finds where curves in a surface's parameter plane meet, and records the places as curve
 * parameters in the `meetings` of the cutters. findMeetings intersects neighbouring pairs and
 * returns near misses as touches, which hold indices into the cutter vector. closeTouches turns
 * those into cuts or short bridging lines, so the vector may grow between the two calls but must
 * keep its order. closeGaps looks for curve ends without a meeting and leads them to a curve
 * nearby with a bridge. Nearness is judged in the parameter plane as well as in space, because
 * seams and poles make the two disagree. letEndsMeet works apart from this, on plain splines, and
 * moves their end control points.
 */
#include "shapes/regions/uv_meetings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <tuple>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/fingerprint.h"
#include "shapes/regions/known_meetings.h"
#include "shapes/regions/uv_neighbours.h"

namespace uvnet {
namespace {

/// Something in that place.
bool meets(const UvCutter& cutter, const Point& place, double tolerance) {
    // Compares places, not parameters, so a meeting at the start of a closed curve counts for its
    // end too.
    return std::ranges::any_of(
        cutter.meetings, [&](double t) { return distance(pointAt(*cutter.curve, t), place) <= tolerance; });
}

// Both points are evaluated on the surface first: two places that are far apart in the parameters
// but one at a pole or across a seam come out as near.
double distanceInSpace(const Point& a, const Point& b, const zq_surface& surface) {
    double places[2][3];
    zq_eval_srf_0(a[0], a[1], &surface, places[0]), zq_eval_srf_0(b[0], b[1], &surface, places[1]);
    return zq_v_dist(places[0], places[1], 3);
}

/// Where an end may go to.
struct Target {
    // Points into the vector that closeGaps walks, which therefore must not grow while targets are
    // in use.
    UvCutter* cutter;
    double t;
    double wide;    ///< how far it is, in space
    double course;  ///< 1 straight ahead, -1 back
};
/// The one straight ahead, unless another is ten times nearer.
const Target* meantOf(const std::vector<Target>& targets) {
    // Targets wider than ten times the least drop out. Of the rest the greatest course wins, and
    // courses within 1e-6 of each other are settled by width. With one target at 0.01 to the side
    // and another at 0.08 straight ahead, the second is meant; at 0.2 it would drop out and the
    // first is taken. The result points into `targets`.
    if (targets.empty()) return nullptr;
    const double least = std::ranges::min(targets, {}, &Target::wide).wide;
    const Target* meant = nullptr;
    for (const Target& target : targets)
        if (target.wide <= 10 * least &&
            (!meant || target.course > meant->course + 1e-6 ||
             (target.course > meant->course - 1e-6 && target.wide < meant->wide)))
            meant = &target;
    return meant;
}

/// The direction in which a curve leaves its end.
Point aheadOf(const zq_spline& curve, double end) {
    // A failed evaluation or a vanishing derivative gives the zero vector. closeGaps then computes
    // course 0 for targets at a distance, so that width decides between them.
    double P[4] = {}, D[4] = {};
    if (zq_eval_bs_1(end, &curve, P, D) != 0) return {};
    // The derivative points into the curve at its start, so the negative length turns it outward
    // there.
    const double length = std::hypot(D[0], D[1]) * (end == curve.start() ? -1 : 1);
    return length != 0 ? Point{D[0] / length, D[1] / length} : Point{};
}

/// A curve that leaves another one smoothly touches it all along its first bit, and may be said to meet it anywhere there: it does so at
/// its end. Else a cut would begin beside a stretch without length.
void meetAtEnd(const zq_spline& curve, double& t, const zq_spline& other, double& there, double tolerance) {
    constexpr double kFar = 1e6;  // tolerances: no touch is as long
    // Leaves the parameter of the nearest place on the other curve in `on`, which the caller takes
    // over as the new partner of the end.
    const auto touches = [&](double at, double& on) {
        const Point place = pointAt(curve, at);
        const double target[3] = {place[0], place[1], 0};
        return zq_cls_pt_bs(&other, target, &on) && distance(pointAt(other, on), place) <= tolerance;
    };
    // An end is taken if it and the middle of the bit before it both lie on the other curve within
    // the tolerance. The middle tells a touch along the whole bit from two separate crossings that
    // happen to be close.
    for (const double end : {curve.start(), curve.end()}) {
        double on, between;
        if (t == end || distance(pointAt(curve, t), pointAt(curve, end)) > kFar * tolerance ||
            !touches(end, on) || !touches(std::midpoint(t, end), between))
            continue;
        // Both parameters change together, since they have to go on naming one place.
        t = end, there = on;
        return;
    }
}

/// What runs back over itself turns at a corner: between them, its stretches meet as different curves do.
void splitAtCorners(UvCutter& cutter, std::vector<UvCutter>& stretches) {
    // The meetings known so far are taken as corners and cleared, as they become ends of
    // stretches. They should come in ascending order: one that lies before the last cut is
    // skipped. A curve from 0 to 10 with corners 4, 4 and 7 gives 0 to 4, 4 to 7 and 7 to 10.
    std::vector<double> corners = std::exchange(cutter.meetings, {});
    const ZqOwned<zq_spline> whole = std::move(cutter.curve);
    // Without the end as a last corner, the stretch behind the last real one would be lost.
    corners.push_back(whole->end());
    double from = whole->start();
    for (const double to : corners) {
        // `from` stays where it is here, so the sliver that is skipped goes to the next stretch.
        if (to - from <= ZQ_tol_knot) continue;
        ZqOwned<zq_spline> stretch(zq_bs_trim(from, to, whole.get()));
        from = to;
        if (!stretch) continue;
        // The curve was moved out above, so the first stretch takes its place and the cutter keeps
        // its index. Later ones inherit its number and tolerance and are handed back apart,
        // because the caller is still looping over the cutters.
        if (cutter.curve)
            stretches.push_back({std::move(stretch), false, {}, cutter.number, cutter.tolerance});
        else
            cutter.curve = std::move(stretch);
    }
}

// Made of a copy, as the result owns what it is made of while the caller keeps its spline.
ZqOwned<zq_curve> asCurve(const zq_spline& spline) {
    return ZqOwned<zq_curve>(zq_crv_bs(zq_bs_copy(&spline)));
}

// Both parameters of a crossing lie on the same curve, so both go to `onFirst` and `onSecond`
// stays empty. Overlaps set `areSomeLong`, by which findMeetings decides whether to split the
// curve. A failed intersection counts as no meetings.
Meetings withItself(const zq_spline& spline, double tolerance) {
    Meetings all;
    const auto curve = asCurve(spline);
    const auto found = zq_bld_ccxh_eps(curve.get(), curve.get(), tolerance);
    if (!found || zq_x_crv_self(found.get()) != 0) return all;
    for (const zq_ccxd& place : found->hits) {
        all.onFirst.insert(all.onFirst.end(), {place.t1, place.t2});
        all.areSomeLong |= place.overlap != 0;
    }
    return all;
}

// Judged in the parameter plane: a curve that closes in space across a seam is open here.
bool isClosed(const zq_spline& curve) {
    return distance(pointAt(curve, curve.start()), pointAt(curve, curve.end())) <= ZQ_tol_knot;
}

/// Between two places where curves cross, one lies a hair beyond the other, and outside of these they part to the other side, and soon.
std::optional<Pressed> pressedBetween(const zq_spline& a, const zq_spline& b, const zq_ccxd& first,
                                      const zq_ccxd& last, double near) {
    // For y = 1 - x², crossing the axis at -1 and 1, the hair is 1. The places looked at outside
    // are x = -3 and 3, where y is -8: well beyond the three that are asked for.
    constexpr double kParts = 3;  // times the hair: a parabola is eight times as far
    const double start = a.start(), end = a.end();
    // On a ring the pair may lie on both sides of the joint. With parameters from 0 to 1, a first
    // crossing at 0.9 and a last at 0.1 give a way of -0.8 + 1 = 0.2.
    const bool isRing = isClosed(a), isOverJoint = first.t1 > last.t1;
    const double way = last.t1 - first.t1 + (isOverJoint ? end - start : 0);
    struct Foot {
        double t;
        Point off;
    };
    // `run` counts in ways from the first crossing: 0 is the first, 1 the last, 0.5 the middle. On
    // a ring the parameter wraps, so 1.3 on a domain from 0 to 1 becomes 0.3. `off` leads from the
    // first curve to its foot on the second.
    const auto footAt = [&](double run) {
        double t = first.t1 + run * way, foot = b.start();
        if (isRing) t += t < start ? end - start : t > end ? start - end : 0;
        const Point on = pointAt(a, t);
        const double target[3] = {on[0], on[1], 0};
        zq_cls_pt_bs(&b, target, &foot);
        const Point there = pointAt(b, foot);
        return Foot{foot, {there[0] - on[0], there[1] - on[1]}};
    };
    const auto [foot, off] = footAt(0.5);
    const Point there = pointAt(b, foot);
    const double hair = std::hypot(off[0], off[1]),
                 wide = distance(pointAt(a, first.t1), pointAt(a, last.t1));
    // Without a hair there is no side to compare. A foot farther from either crossing than these
    // are from each other has jumped to another part of the second curve.
    if (hair == 0 || hair > near || distance(there, pointAt(b, first.t2)) > wide ||
        distance(there, pointAt(b, last.t2)) > wide)
        return std::nullopt;
    // Looks one way before the first crossing and one way after the last. The product is negative
    // if the second curve has changed sides, and its size says how far they have parted. An open
    // curve that ends before that gives no answer and isn't counted as pressed.
    for (const double run : {-1., 2.}) {
        const double t = first.t1 + run * way;
        if (!isRing && (t < start || t > end)) return std::nullopt;
        const Point its = footAt(run).off;
        if (its[0] * off[0] + its[1] * off[1] > -kParts * hair * hair) return std::nullopt;
    }
    // Over the joint, the mean of the two parameters would lie on the far side of the ring: 0.9
    // and 0.1 give 0.5. The start of the ring stands for the middle instead.
    return Pressed{{first.t1, isOverJoint ? start : std::midpoint(first.t1, last.t1), last.t1},
                   {first.t2, foot, last.t2}};
}

/// Takes them out of the crossings, which are in order along the first curve.
std::vector<Pressed> takePressed(const zq_spline& a, const zq_spline& b, std::vector<zq_ccxd>& hits,
                                 double near) {
    std::vector<Pressed> all;
    const auto areOne = [&](const zq_ccxd& first, const zq_ccxd& last) {
        // An overlap is a stretch rather than a crossing, so it can't be half of a pair.
        const auto its =
            first.overlap || last.overlap ? std::nullopt : pressedBetween(a, b, first, last, near);
        if (its) all.push_back(*its);
        return its.has_value();
    };
    // Both crossings of a pair are erased and the index steps back, so that it stands on the next
    // two that are left. A crossing thus belongs to one pair at the most: of A, B, C, D with A and
    // B pressed, C and D are compared next.
    for (size_t i = 1; i < hits.size(); ++i)
        if (areOne(hits[i - 1], hits[i]))
            hits.erase(hits.begin() + ptrdiff_t(i) - 1, hits.begin() + ptrdiff_t(i) + 1), --i;
    // On a ring the last and the first crossing are neighbours too, across the joint.
    if (hits.size() > 1 && isClosed(a) && areOne(hits.back(), hits.front()))
        hits.erase(hits.begin()), hits.pop_back();
    return all;
}

// The cross product of the tangents over their lengths is the sine of the angle between them.
// Opposite directions count as along each other; a tangent without length doesn't, since 0 < 0 is
// false.
bool areAlongEachOther(const zq_spline& a, double onA, const zq_spline& b, double onB) {
    constexpr double kApart = 0.01;  // radians
    double P[4] = {}, along[2][4] = {};
    if (zq_eval_bs_1(onA, &a, P, along[0]) != 0 || zq_eval_bs_1(onB, &b, P, along[1]) != 0) return false;
    return std::abs(along[0][0] * along[1][1] - along[0][1] * along[1][0]) <
           kApart * std::hypot(along[0][0], along[0][1]) * std::hypot(along[1][0], along[1][1]);
}

// The order matters: crossings are first drawn to the ends of smooth touches, then pressed pairs
// are taken out, and what is left becomes meetings. `onFirst` and `onSecond` stay in step, so that
// one index names the same place on both; firstOnWay relies on it.
Meetings between(const zq_spline& a, const zq_spline& b, double tolerance, double near) {
    Meetings all;
    const auto first = asCurve(a), second = asCurve(b);
    const auto found = zq_bld_ccxh_eps(first.get(), second.get(), tolerance);
    if (!found || zq_x_crv_crv_eps(found.get()) != 0) return all;
    // Asked before takePressed empties the list: a pair that is taken out as pressed is still a
    // meeting and must not start the wider search below.
    const bool doMeet = !found->hits.empty();
    for (zq_ccxd& place : found->hits)
        if (!place.overlap) {
            meetAtEnd(a, place.t1, b, place.t2, tolerance);
            meetAtEnd(b, place.t2, a, place.t1, tolerance);
        }
    all.pressed = takePressed(a, b, found->hits, near);
    const bool isAnyRing = isClosed(a) || isClosed(b);
    for (const zq_ccxd& place : found->hits) {
        // A ring that runs along the other curve at a crossing just touches it. It is passed on as
        // a pressed place whose three parameters are one.
        if (isAnyRing && !place.overlap && areAlongEachOther(a, place.t1, b, place.t2)) {
            all.pressed.push_back({{place.t1, place.t1, place.t1}, {place.t2, place.t2, place.t2}});
            continue;
        }
        all.onFirst.push_back(place.t1);
        all.onSecond.push_back(place.t2);
        if (!place.overlap) continue;
        all.onFirst.push_back(place.end1);
        all.onSecond.push_back(place.end2);
    }
    if (doMeet) return all;
    // What was drawn to touch another curve stays off it by as much as it was fitted.
    const auto beside = zq_bld_ccxh_eps(first.get(), second.get(), near);
    // Touches come from this wider search alone, and are reported apart because the curves don't
    // reach each other within the tolerance.
    if (!beside || zq_x_crv_crv_eps(beside.get()) != 0) return all;
    for (const zq_ccxd& place : beside->hits)
        if (!place.overlap) all.touches.emplace_back(place.t1, place.t2);
    return all;
}

/// Where the way to the one that is meant ends: another may run across it.
std::pair<UvCutter*, double> firstOnWay(const Point& from, const Target& meant,
                                        const std::vector<Target>& targets, double tolerance) {
    // Targets nearer than the one meant are tried in turn. Whenever one crosses the way, the way
    // is cut short to there and the next is tried against the shorter one. The least parameter on
    // the way is the crossing nearest to `from`, because the line begins there.
    std::pair first{meant.cutter, meant.t};
    for (const Target& other : targets) {
        if (!(other.wide < meant.wide)) continue;
        const Point to = pointAt(*first.first->curve, first.second);
        const ZqOwned<zq_spline> way(zq_bs_line_2pt(from.data(), to.data(), 2));
        const Meetings its = between(*way, *other.cutter->curve, tolerance, tolerance);
        const auto next = std::ranges::min_element(its.onFirst);
        if (next != its.onFirst.end()) first = {other.cutter, its.onSecond[next - its.onFirst.begin()]};
    }
    return first;
}

/// Where a curve that doesn't close begins or ends.
struct CurveEnd {
    // Borrowed from the caller's list; moveEnd changes the spline through it.
    zq_spline* curve;
    bool isLast;
    Point uv;
    qxLinear::Point place;
};

// Leaves out null curves and those whose ends lie within `near` of each other. The order is that
// of the curves, the start before the end, and letEndsMeet uses it to choose between partners.
std::vector<CurveEnd> endsOf(std::span<const ZqOwned<zq_spline>> curves, const zq_surface& surface,
                             double near) {
    std::vector<CurveEnd> ends;
    for (const auto& curve : curves) {
        if (!curve) continue;
        const Point first = pointAt(*curve, curve->start()), last = pointAt(*curve, curve->end());
        if (distance(first, last) <= near) continue;
        for (const bool isLast : {false, true}) {
            CurveEnd& end = ends.emplace_back(CurveEnd{curve.get(), isLast, isLast ? last : first, {}});
            zq_eval_srf_0(end.uv[0], end.uv[1], &surface, end.place.data());
        }
    }
    return ends;
}

/// Unless so short a way would turn the curve there.
void moveEnd(const CurveEnd& end, const Point& to) {
    // With the next control point 2 away, the end moves by 0.2 at the most; beyond that it stays.
    constexpr double kTurns = 0.1;  // of the way to the next control point
    zq_spline& curve = *end.curve;
    const int last = curve.cvCount() - 1;
    double* const cv = curve.cv(end.isLast ? last : 0);
    // Control points hold their coordinates multiplied by the weight: they are divided by it for
    // comparing, and the new place is multiplied by it for storing.
    const double *next = curve.cv(end.isLast ? last - 1 : 1), weight = curve.weightOf(next);
    if (distance(end.uv, to) > kTurns * distance(end.uv, {next[0] / weight, next[1] / weight})) return;
    for (const int c : {0, 1}) cv[c] = to[c] * curve.weightOf(cv);
    // The box kept with the curve was made from the old control points.
    zq_boxdel(&curve);
}

}  // namespace

// Goes through the ends in order. One without a partner among the earlier ones settles and stays
// put, later ones move to it. As settled ends don't move, the `uv` noted for them stays true.
void letEndsMeet(std::span<const ZqOwned<zq_spline>> curves, const zq_surface& surface, double most) {
    constexpr double kNear = 1e-4;  // of the domain: beside a pole, places far apart in it are one
    const nurbs::UvDomain domain(surface);
    // Relative to the longer side: a domain of 6 by 1 gives 6e-4 for both directions.
    const double near = kNear * std::max(domain.size(0), domain.size(1));
    const std::vector<CurveEnd> ends = endsOf(curves, surface, near);
    // Holds pointers into `ends`, which therefore must not change its size from here on.
    std::multimap<double, const CurveEnd*> settled;  // by x
    for (const CurveEnd& end : ends) {
        // The map narrows the search to a slab of `most` on either side in x; the distances in
        // space and in the domain then decide. Of several partners the one earliest in `ends` is
        // taken, so the choice doesn't hang on the order in the map.
        const CurveEnd* met = nullptr;
        for (auto other = settled.lower_bound(end.place[0] - most);
             other != settled.end() && other->first <= end.place[0] + most; ++other)
            if (const CurveEnd* const its = other->second;
                (!met || its < met) && qxLinear::distance(its->place, end.place) <= most &&
                domain.distance(its->uv.data(), end.uv.data()) <= near)
                met = its;
        if (!met) {
            settled.emplace(end.place[0], &end);
            continue;
        }
        Point to = met->uv;
        domain.moveNear(end.uv.data(), to.data());
        moveEnd(end, to);
    }
}

namespace {

/// It doesn't end there.
bool passes(const zq_spline& curve, double t) {
    // The margin is a fraction of the parameter length, so it fits long and short domains. A ring
    // has no end, and passes at its joint as well.
    const double least = ZQ_tol_knot * (curve.end() - curve.start());
    return (t - curve.start() > least && curve.end() - t > least) || isClosed(curve);
}

/// Where the other one is touched as well if a ring touches it next to where it begins. Between both places, a part of the ring would be next
/// to nothing, and might lie on either side.
std::optional<double> touchedAtJoint(const zq_spline& ring, double onRing, const zq_spline& other,
                                     const zq_surface& surface, double most) {
    if (!isClosed(ring)) return std::nullopt;
    // The nearer end of the parameters: on a ring from 0 to 1, a touch at 0.03 goes to 0 and one
    // at 0.97 to 1.
    const double joint = onRing - ring.start() < ring.end() - onRing ? ring.start() : ring.end();
    double there = other.start();
    const auto touches = [&](double t) {
        const Point place = pointAt(ring, t);
        const double target[3] = {place[0], place[1], 0};
        return zq_cls_pt_bs(&other, target, &there) &&
               distanceInSpace(place, pointAt(other, there), surface) <= most;
    };
    // The joint has to be tried last, because `there` keeps the foot of the latest try and is used
    // for the tangents and the result.
    const bool isThere = touches(std::midpoint(onRing, joint)) && touches(joint) &&
                         areAlongEachOther(ring, joint, other, there);
    return isThere ? std::optional(there) : std::nullopt;
}

/// Where the curve touches another one, by parameters on both. If that ends or is crossed next to it, and both are as near all the way
/// there, they touch in that place: nobody knows it better along them.
std::pair<double, double> touchAt(const zq_spline& led, double onLed, const UvCutter& other, double onOther,
                                  const zq_surface& surface, double most) {
    // Goes from a place on the other curve back to the led one. The foot counts if both are within
    // `most` of each other in space.
    const auto footBeside = [&](double t) -> std::optional<double> {
        const Point there = pointAt(*other.curve, t);
        const double target[3] = {there[0], there[1], 0};
        double foot = onLed;
        if (!zq_cls_pt_bs(&led, target, &foot)) return std::nullopt;
        return distanceInSpace(there, pointAt(led, foot), surface) <= most ? std::optional(foot)
                                                                           : std::nullopt;
    };
    // The ends are added to the known meetings, so there is a nearest candidate even for a curve
    // that has met nothing yet. Nearest is meant by parameter.
    std::vector<double> known = other.meetings;
    known.push_back(other.curve->start()), known.push_back(other.curve->end());
    const double next = *std::ranges::min_element(known, {}, [=](double t) { return std::abs(t - onOther); });
    // The middle is tried before the candidate itself: if the curves part in between, that is
    // another place and the touch stays where it was found.
    const auto foot = footBeside(std::midpoint(next, onOther)) ? footBeside(next) : std::nullopt;
    if (foot) return {*foot, next};
    return {onLed, touchedAtJoint(led, onLed, *other.curve, surface, most).value_or(onOther)};
}

/// A curve that passes a place by a hair goes through it.
void leadTo(const Point& place, UvCutter& led, double t, const zq_surface& surface, double most) {
    const zq_spline& curve = *led.curve;
    const double start = curve.start(), end = curve.end(), least = ZQ_tol_knot * (end - start);
    const bool isRing = isClosed(curve),
               isAtJoint = isRing && distanceInSpace(pointAt(curve, end), place, surface) <= most;
    // Inside the curve the place becomes a cut, and the pair in `ledTo` says where the curve is to
    // go at that parameter.
    if (!isAtJoint && t - start > least && end - t > least) {
        led.meetings.push_back(t);
        led.ledTo.emplace_back(t, place);
        return;
    }
    // No cut is made at an end, as it would part off a piece without length. On a ring both ends
    // are led to the place, so that it stays closed.
    for (const double its : {start, end})
        if (isRing || std::abs(t - its) <= least) led.ledTo.emplace_back(its, place);
}

/// Both meet where others cross them there, too, so that all have one place.
void meetPressed(UvCutter& first, UvCutter& second, const Pressed& pressed, const zq_surface& surface,
                 double most) {
    // The boundary keeps its place and the other curve is led to it. Two boundaries don't come
    // here, since findMeetings skips such pairs; of two other curves the first is led.
    const bool isFirstLed = !first.isBoundary;
    UvCutter &led = isFirstLed ? first : second, &other = isFirstLed ? second : first;
    const auto &onLed = isFirstLed ? pressed.onFirst : pressed.onSecond,
               &onOther = isFirstLed ? pressed.onSecond : pressed.onFirst;
    const auto [t, there] = touchAt(*led.curve, onLed.at, other, onOther.at, surface, most);
    // Crossings of the led curve strictly within the pressed stretch give way to the one place, or
    // tiny pieces would be left between them. A pair over a ring's joint, or a single place, has
    // `at` outside this open range and erases nothing.
    const auto [low, high] = std::minmax(onLed.from, onLed.to);
    if (onLed.at > low && onLed.at < high)
        std::erase_if(led.meetings, [=](double its) { return its > low && its < high; });
    other.meetings.push_back(there);
    leadTo(pointAt(*other.curve, there), led, t, surface, most);
}

}  // namespace

// Curves are first met with themselves, then with their neighbours, and pressed places are settled
// at the end. `tolerance` must not exceed `near`, as both bound a clamp below.
std::vector<Touch> findMeetings(std::vector<UvCutter>& cutters, double tolerance, const zq_surface* surface,
                                double most, double near) {
    const auto add = [](UvCutter& cutter, const std::vector<double>& meetings) {
        cutter.meetings.insert(cutter.meetings.end(), meetings.begin(), meetings.end());
    };
    // Outlives the call, so curves that come again unchanged are not intersected anew.
    static KnownMeetings known;
    std::vector<UvCutter> stretches;
    for (UvCutter& cutter : cutters) {
        if (cutter.isBoundary) continue;
        const zq_spline* const curve = cutter.curve.get();
        const auto its =
            known.get(Fingerprint::of(curve, tolerance), [=] { return withItself(*curve, tolerance); });
        // Meetings given beforehand serve as corners for a curve that runs back along itself.
        // Otherwise they are kept and its own crossings are added.
        if (!cutter.meetings.empty() && its->areSomeLong)
            splitAtCorners(cutter, stretches);
        else
            add(cutter, its->onFirst);
    }
    // Added after the loop, which growing the vector would break, and before the prints and pairs
    // are made, so that the stretches take part in both.
    std::ranges::move(stretches, std::back_inserter(cutters));
    std::vector<uint64_t> prints;
    for (const UvCutter& cutter : cutters) prints.push_back(Fingerprint::of(cutter.curve.get()));
    std::vector<Touch> touches;
    std::vector<std::tuple<size_t, size_t, Pressed>> allPressed;
    Point margin = reachAmong(cutters, surface, most);
    // A margin of 0.05 with a tolerance of 0.001 and `near` 0.01 becomes 0.01. This also bounds
    // the infinite reach that a surface without speed in one direction gives.
    for (double& its : margin) its = std::clamp(its, tolerance, near);
    forNeighbours(cutters, margin, [&](size_t i, size_t j) {
        UvCutter &a = cutters[i], &b = cutters[j];
        if (a.isBoundary && b.isBoundary) return;  // they meet at their ends
        // The key has to hold whatever the result depends on: both curves and both tolerances. The
        // order of the prints counts too, since `onFirst` belongs to the first curve.
        const auto both = known.get(Fingerprint::of(prints[i], prints[j], tolerance, near),
                                    [&] { return between(*a.curve, *b.curve, tolerance, near); });
        add(a, both->onFirst);
        add(b, both->onSecond);
        for (const auto& [onFirst, onSecond] : both->touches) touches.push_back({i, j, onFirst, onSecond});
        // `between` judged the hair in the parameters. If it is wider than `most` in space, the
        // place is no touch, and its two crossings go back to being ordinary meetings.
        for (const Pressed& its : both->pressed)
            if (distanceInSpace(pointAt(*a.curve, its.onFirst.at), pointAt(*b.curve, its.onSecond.at),
                                *surface) <= most)
                allPressed.emplace_back(i, j, its);
            else
                add(a, {its.onFirst.from, its.onFirst.to}), add(b, {its.onSecond.from, its.onSecond.to});
    });
    // Waits until the pairs are done: touchAt looks for crossings with other curves in `meetings`,
    // and meetPressed erases those in between.
    for (const auto& [i, j, its] : allPressed) meetPressed(cutters[i], cutters[j], its, *surface, most);
    return touches;
}

// Tells how far `gap` reaches in each parameter direction, from the slowest of 16 places in the
// box around the cutters. At a speed of 4, a gap of 0.01 gives 2 * 0.01 / 4 = 0.005. Places that
// can't be evaluated are passed over.
Point reachAmong(const std::vector<UvCutter>& cutters, const zq_surface* surface, double gap) {
    zq_mmbox all;
    zq_set_box_init(&all, 2);
    for (const UvCutter& cutter : cutters) zq_box_box_join(&all, &boxOf(cutter), &all, 2);
    constexpr int kLooks = 4;
    Point reach{};
    for (int i = 0; i < kLooks * kLooks; ++i) {
        // Middles of a grid of four by four: 0.125, 0.375, 0.625 and 0.875 of each side. The edges
        // of the box, where a pole may lie, are not looked at.
        const double u = std::lerp(all.min[0], all.max[0], (i / kLooks + 0.5) / kLooks),
                     v = std::lerp(all.min[1], all.max[1], (i % kLooks + 0.5) / kLooks);
        double P[3], d[2][3];
        if (zq_eval2_1(u, v, surface, P, d[0], d[1]) != 0) continue;
        for (const int c : {0, 1}) reach[c] = std::max(reach[c], 2 * gap / zq_v_len(d[c], 3));
    }
    return reach;
}

// Here the slowest direction at one place counts, which may run aslant to both parameters. A
// failed evaluation gives no limit at all.
double reachAt(const Point& uv, const zq_surface* surface, double gap) {
    double domain[4], P[3], Pu[3], Pv[3];
    if (zq_domain(surface, domain) != 0 || zq_eval2_1(uv[0], uv[1], surface, P, Pu, Pv) != 0) return HUGE_VAL;
    const double a = std::inner_product(Pu, Pu + 3, Pu, 0.), b = std::inner_product(Pu, Pu + 3, Pv, 0.),
                 c = std::inner_product(Pv, Pv + 3, Pv, 0.);
    // The smaller eigenvalue of the matrix a, b, b, c. With Pu = (3, 0, 0) and Pv = (0, 4, 0) it
    // is (25 - 7) / 2 = 9, a speed of 3, so a gap of 0.03 reaches 0.02.
    const double slowest = (a + c - std::hypot(a - c, 2 * b)) / 2;  // the square of the least speed
    // At a pole the speed is zero and the reach would be endless; a tenth of the longer side of
    // the domain is the limit.
    const double widest = 0.1 * std::max(domain[2] - domain[0], domain[3] - domain[1]);
    return slowest > 0 ? std::min(widest, 2 * gap / std::sqrt(slowest)) : widest;
}

// Takes open curves that are no boundary, and of these the ends at which no meeting is noted yet.
// A meeting added for one end can thus spare a later one its bridge.
void closeGaps(std::vector<UvCutter>& cutters, const zq_surface* surface, double gap, double tolerance) {
    const auto inSpace = [surface](const Point& uv) {
        std::array<double, 3> place{};
        zq_eval_srf_0(uv[0], uv[1], surface, place.data());
        return place;
    };
    // Kept apart until the loop is over: the curve at hand and the targets refer into `cutters`,
    // and growing it could move what they refer to.
    std::vector<UvCutter> bridges;
    for (size_t i = 0; i < cutters.size(); ++i) {
        const zq_spline& curve = *cutters[i].curve;
        if (cutters[i].isBoundary ||
            distance(pointAt(curve, curve.start()), pointAt(curve, curve.end())) <= tolerance)
            continue;
        for (const double end : {curve.start(), curve.end()}) {
            const Point from = pointAt(curve, end);
            if (meets(cutters[i], from, tolerance)) continue;
            const std::array<double, 3> place = inSpace(from);
            const double reach = reachAt(from, surface, gap);
            // Spares the search for the nearest place on curves whose box is out of reach.
            const auto isFar = [&](const UvCutter& other) {
                const zq_mmbox& box = boxOf(other);
                return from[0] < box.min[0] - reach || from[0] > box.max[0] + reach ||
                       from[1] < box.min[1] - reach || from[1] > box.max[1] + reach;
            };
            const Point ahead = aheadOf(curve, end);
            std::vector<Target> targets;
            for (size_t j = 0; j < cutters.size(); ++j) {
                // The foot of an end on its own curve would be that end itself, so the opposite
                // one is the target: on a curve from 0 to 5, the end 0 gives 5. This is how a
                // nearly closed curve closes.
                double t = curve.start() + curve.end() - end;  // of itself, the other end
                const double target[3] = {from[0], from[1], 0};
                if (i != j && (isFar(cutters[j]) || !zq_cls_pt_bs(cutters[j].curve.get(), target, &t)))
                    continue;
                const Point uv = pointAt(*cutters[j].curve, t);
                const std::array<double, 3> there = inSpace(uv);
                const double wide = std::hypot(there[0] - place[0], there[1] - place[1], there[2] - place[2]);
                const double way = distance(from, uv);
                const double turn = (uv[0] - from[0]) * ahead[0] + (uv[1] - from[1]) * ahead[1];
                // Across a seam, what is near in space is far in the parameters.
                if (wide <= gap && way <= reach)
                    targets.push_back({&cutters[j], t, wide, way > 0 ? turn / way : 1});
            }
            const Target* const meant = meantOf(targets);
            if (!meant) continue;
            // The end may thus stop at a curve that lies before the one that is meant.
            auto [nearest, at] = firstOnWay(from, *meant, targets, tolerance);
            for (const double its :
                 {nearest->curve->start(), nearest->curve->end()})  // a cut beside it is none
                if (distance(pointAt(*nearest->curve, its), pointAt(*nearest->curve, at)) <= tolerance)
                    at = its;
            const Point to = pointAt(*nearest->curve, at);
            // Noted even if no bridge is needed, because the curve that is reached has to be cut
            // there.
            nearest->meetings.push_back(at);
            for (const Target& other : targets)  // one may run along another
                if (distance(pointAt(*other.cutter->curve, other.t), to) <= tolerance)
                    other.cutter->meetings.push_back(other.t);
            if (distance(from, to) <= tolerance) continue;  // it ends there
            bridges.push_back({ZqOwned<zq_spline>(zq_bs_line_2pt(from.data(), to.data(), 2)), false, {}});
        }
    }
    std::ranges::move(bridges, std::back_inserter(cutters));
}

/// All that go through the place: a line may run along the boundary.
static void cutAt(const Point& place, std::vector<UvCutter>& cutters, double tolerance) {
    // The box is asked first, as it is cheaper than the nearest place. Both widen by the same
    // tolerance.
    const double target[3] = {place[0], place[1], 0};
    for (UvCutter& each : cutters) {
        const zq_mmbox& box = boxOf(each);
        const auto isBeside = [&](int c) {
            return place[c] >= box.min[c] - tolerance && place[c] <= box.max[c] + tolerance;
        };
        double t = 0;
        if (isBeside(0) && isBeside(1) && zq_cls_pt_bs(each.curve.get(), target, &t) &&
            distance(pointAt(*each.curve, t), place) <= tolerance)
            each.meetings.push_back(t);
    }
}

// Needs the meetings that findMeetings has filled in, for loose ends and for crossings of the
// boundary. A touch ends as a cut on the boundary with the other curve led there, as a bridge
// between both curves, or is dropped.
void closeTouches(std::vector<UvCutter>& cutters, const std::vector<Touch>& touches,
                  const zq_surface* surface, double most, double near, double tolerance) {
    // An open curve has an end near the place that has met nothing yet. That is a gap at an end,
    // such as closeGaps bridges, and not a touch in passing.
    const auto isLoose = [&](const UvCutter& cutter, const Point& place) {
        const zq_spline& curve = *cutter.curve;
        return !cutter.isBoundary &&
               distance(pointAt(curve, curve.start()), pointAt(curve, curve.end())) > near &&
               std::ranges::any_of(std::array{curve.start(), curve.end()}, [&](double end) {
                   const Point at = pointAt(curve, end);
                   return distance(at, place) <= near && !meets(cutter, at, near);
               });
    };
    // Next to a corner it may touch one side of the face, and cross the other one: it ends there.
    const auto crossesBoundaryAt = [&](const UvCutter& cutter, const Point& place) {
        // Looks for a meeting of the curve close to the place in space, through which a boundary
        // passes with a meeting of its own.
        return std::ranges::any_of(cutter.meetings, [&](double t) {
            const Point at = pointAt(*cutter.curve, t);
            return distanceInSpace(at, place, *surface) <= most &&
                   std::ranges::any_of(cutters, [&](const UvCutter& other) {
                       return other.isBoundary && meets(other, at, tolerance);
                   });
        });
    };
    std::vector<Point> closed;
    for (const Touch& touch : touches) {
        UvCutter &first = cutters[touch.first], &second = cutters[touch.second];
        const Point from = pointAt(*first.curve, touch.onFirst), to = pointAt(*second.curve, touch.onSecond);
        // Where two curves follow each other, each of them touches.
        const auto isThere = [&](const Point& place) { return distance(place, from) <= near; };
        if (distanceInSpace(from, to, *surface) > most || isLoose(first, from) || isLoose(second, to) ||
            std::ranges::any_of(closed, isThere))
            continue;
        // Noted before it is known what becomes of the touch: later ones near this place are
        // skipped even if this one is dropped below.
        closed.push_back(from);
        const bool isFirstLed = !first.isBoundary;
        UvCutter &led = isFirstLed ? first : second, &other = isFirstLed ? second : first;
        const auto [onLed, onOther] = touchAt(*led.curve, isFirstLed ? touch.onFirst : touch.onSecond, other,
                                              isFirstLed ? touch.onSecond : touch.onFirst, *surface, most);
        if (crossesBoundaryAt(led, pointAt(*led.curve, onLed))) continue;
        // A curve that goes on past the boundary needs no bridge: whatever runs through the place
        // is cut there, and the curve is led to it. One that ends there gets a bridge below.
        if (other.isBoundary && passes(*led.curve, onLed)) {
            const Point place = pointAt(*other.curve, onOther);
            cutAt(place, cutters, tolerance);
            leadTo(place, led, onLed, *surface, most);
            continue;
        }
        // The bridge runs between the places as they were first found, so the cuts use the
        // parameters of the touch and not those from touchAt.
        first.meetings.push_back(touch.onFirst), second.meetings.push_back(touch.onSecond);
        // Has to come last in the loop: growing the vector may leave `first`, `second`, `led` and
        // `other` dangling. The indices in the touches stay good, as the bridge is added at the
        // back.
        cutters.push_back({ZqOwned<zq_spline>(zq_bs_line_2pt(from.data(), to.data(), 2)), false, {}});
    }
}

}  // namespace uvnet
