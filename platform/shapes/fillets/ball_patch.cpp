/*
 * Makes surfaces that are parts of one ball, to close what is left between the ends of fillets.
 * The ends are sampled as arcs, `ballOn` takes the ball from one of them, and `touches` checks the
 * arcs against it. `arcsBetween` then fits a surface through sections from one line on the ball to
 * another: between facing arcs for four ends, and from a corner to the arc across for three. For a
 * resting ball, that arc is made anew between the free ends of two fillets. Arcs point to the
 * surfaces of the ends they come from, which have to live until the fit is done.
 */
#include "shapes/fillets/ball_patch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>
#include <vector>

#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/fillets/fillet_fit.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kPlaces = 5;  // on each arc, with its ends

// One end of a fillet: `v` is fixed there, and u runs along the arc. The samples serve the checks,
// while `at` evaluates the surface itself for the fit.
struct Arc {
    const zq_surface* fillet;
    double v;
    std::array<Point, kPlaces> places;
    std::array<Vector, kPlaces> normals;

    std::optional<Point> at(double share) const {
        double P[3];
        if (zq_eval_srf_0(std::lerp(fillet->u.start(), fillet->u.end(), share), v, fillet, P) != 0)
            return std::nullopt;
        return Point(P);
    }
};

std::optional<Arc> arcOf(const FilletEdge& end) {
    const zq_surface& s = end.fillet;
    Arc arc{&s, end.atStart ? s.v.start() : s.v.end(), {}, {}};
    for (int i = 0; i < kPlaces; ++i) {
        double P[3];
        if (zq_eval2_0normal(std::lerp(s.u.start(), s.u.end(), double(i) / (kPlaces - 1)), arc.v, &s, P,
                             arc.normals[i].data()) != 0)
            return std::nullopt;
        arc.places[i] = Point(P);
    }
    return arc;
}

struct Ball {
    Point centre;
    double radius;

    Vector to(const Point& place) const {
        Vector way = place - centre;
        way.normalize();
        return way;
    }
    // The cross product of two unit vectors is as long as the sine of their angle, which is near
    // the angle itself when small. It ignores the sign, so normals may point to the centre or away
    // from it.
    bool touches(const Arc& arc, double gap, double angle) const {
        for (int i = 0; i < kPlaces; ++i)
            if (std::abs(distance(arc.places[i], centre) - radius) > gap ||
                cross(to(arc.places[i]), arc.normals[i]).length() > angle)
                return false;
        return true;
    }
};

/// Where the normals at both ends of the arc meet.
std::optional<Ball> ballOn(const Arc& arc) {
    const Vector turn = arc.normals.back() - arc.normals.front();
    // Equal normals at both ends, as on a straight line, don't tell where a centre is.
    if (!(turn.length2() > 0)) return std::nullopt;
    // On a ball, places differ by the radius times what their normals differ by. From (5, 0, 0) to
    // (0, 5, 0) with normals (1, 0, 0) and (0, 1, 0) that is 10 / 2 = 5, and the centre is the
    // origin. Normals that point inwards give -5 and the same centre, hence the absolute value
    // below. Just the two ends count here, so the places between them still need `touches`.
    const double radius = dot(arc.places.back() - arc.places.front(), turn) / turn.length2();
    return Ball{arc.places.front() - radius * arc.normals.front(), std::abs(radius)};
}

/// The arc across from a corner of the triangle, and that corner: the one from which all of it is as far away as can be.
struct Fan {
    const Arc* across;
    Vector tip;
};
std::optional<Fan> fanOf(const std::vector<Arc>& arcs, const Ball& ball, double tolerance) {
    std::optional<Fan> best;
    double least = HUGE_VAL;
    for (int i = 0; i < 3; ++i) {
        const Arc &across = arcs[i], &a = arcs[(i + 1) % 3], &b = arcs[(i + 2) % 3];
        const Point* tip = nullptr;
        // The corner across from an arc is where the other two meet. If they don't come within the
        // tolerance, the three arcs form no triangle, and there is no fan at all.
        for (const Point* place : {&a.places.front(), &a.places.back()})
            if (std::min(distance(*place, b.places.front()), distance(*place, b.places.back())) < tolerance)
                tip = place;
        if (!tip) return std::nullopt;
        const Vector way = ball.to(*tip);
        double low = 1, high = -1;
        for (const Point& place : across.places) {
            low = std::min(low, dot(way, ball.to(place))), high = std::max(high, dot(way, ball.to(place)));
        }
        // The spread of the cosines from the tip to the five places: 0 if the arc is everywhere
        // equally far from it. Where corners are equally good, as on an eighth of a ball, the
        // first one stays.
        if (high - low < least) least = high - low, best = Fan{&across, way};
    }
    return best;
}

/// Two of four arcs that lie across from each other.
struct Facing {
    const Arc *first, *second;
    bool runsBack;  ///< the second one, beside the first
};
/// Those from which the other one is nearer.
std::optional<Facing> facingOf(const std::vector<Arc>& arcs, const Ball& ball, double tolerance) {
    std::optional<Facing> best;
    double least = std::numbers::pi - 0.01;  // beyond that no arc between two places is the shorter one
    // The pairs are 0 with 2 and 1 with 3, and the arc between them serves as the side. This takes
    // the arcs in their order around the patch.
    for (const int i : {0, 1}) {
        const Arc &first = arcs[i], &side = arcs[i + 1], &second = arcs[i + 2];
        const auto gap = [&](const Point& end) {
            return std::min(distance(end, side.places.front()), distance(end, side.places.back()));
        };
        const auto leavesAtBack = [&](const Arc& arc) {
            return gap(arc.places.back()) < gap(arc.places.front());
        };
        // If the first arc meets the side with its back and the second one with its front, they
        // run against each other, and places are paired in reverse.
        const bool runsBack = leavesAtBack(first) != leavesAtBack(second);
        double longest = 0;
        for (const Arc* arc : {&first, &second})
            if (std::min(gap(arc->places.front()), gap(arc->places.back())) >= tolerance) return std::nullopt;
        for (int k = 0; k < kPlaces; ++k)
            longest =
                std::max(longest, qxLinear::angle(ball.to(first.places[k]),
                                                  ball.to(second.places[runsBack ? kPlaces - 1 - k : k])));
        // The widest angle between paired places decides. A pair has to stay below half a turn,
        // since from there on the short way round the ball is no longer clear.
        if (longest < least) least = longest, best = Facing{&first, &second, runsBack};
    }
    return best;
}

using BallLine = std::function<std::optional<Point>(double share)>;

/// Arcs from one line on the ball to another one.
ZqOwned<zq_surface> arcsBetween(const Ball& ball, const BallLine& from, const BallLine& to,
                                const FilletOptions& options) {
    const auto section = MS_empty_section(MS_section_degree(options.order));
    const Sections sections{*section, [&](double share, double* points) {
                                const auto start = from(share), end = to(share);
                                if (!start || !end) return false;
                                const Vector a = ball.to(*start), b = ball.to(*end);
                                // Each end looks towards the other one, and its normal points to
                                // the centre.
                                SectionEnd sides[] = {{ball.centre + ball.radius * a, b, -a},
                                                      {ball.centre + ball.radius * b, a, -b}};
                                for (SectionEnd& side : sides) {
                                    // What remains of the way to the other end without its part
                                    // along the normal is the tangent. Nothing remains if both
                                    // places coincide or lie opposite each other on the ball, so
                                    // there is no section then.
                                    side.into -= dot(side.into, side.normal) * side.normal;
                                    if (!side.into.normalize()) return false;
                                }
                                // Holds eight points, so the section's degree must not need more.
                                Point row[8];
                                if (!MS_round_section(sides, ball.radius, options.order, row)) return false;
                                for (int i = 0; i < section->cvCount(); ++i)
                                    std::copy_n(row[i].data(), 3, points + 3 * i);
                                return true;
                            }};
    JointDeviation tolerances = options.tolerances();
    constexpr double kPerAngle = 1. / 400;  // the outer sections turn by so much less than rows are off
    // With an angle of 0.02 and a radius of 10 the fit has to keep to 0.0005, even if the options
    // allow a wider gap.
    tolerances.gap = std::min(tolerances.gap, kPerAngle * options.angle * ball.radius);
    return fitSections(sections, tolerances, options.mostSpans).surface;
}

/// Arcs from one place of the ball.
ZqOwned<zq_surface> fanSurface(const Ball& ball, const Vector& tip, const BallLine& across,
                               const FilletOptions& options) {
    // Each section starts at this one place, so that a whole side of the surface shrinks to the
    // tip.
    const Point from = ball.centre + ball.radius * tip;
    return arcsBetween(
        ball, [&](double) { return from; }, across, options);
}

}  // namespace

ZqOwned<zq_surface> MS_ball_patch(std::span<const FilletEdge> ends, const FilletOptions& options) {
    if (ends.size() < 3 || ends.size() > 4 || options.order != SectionOrder::Tangent) return nullptr;
    std::vector<Arc> arcs;
    for (const FilletEdge& end : ends) {
        const auto arc = arcOf(end);
        if (!arc) return nullptr;
        arcs.push_back(*arc);
    }
    // The first arc gives the ball, and then all arcs have to lie on it, the first included, as
    // its inner places have had no say yet. Half of the allowed angle is used up here at most,
    // which leaves the other half to the fit.
    const auto ball = ballOn(arcs[0]);
    if (!ball) return nullptr;
    for (const Arc& arc : arcs)
        if (!ball->touches(arc, options.gap, options.angle / 2)) return nullptr;
    // Corners may be as far apart as the gaps that the ball passes over, even where the fit has to
    // be closer.
    const double tolerance = std::max(options.gap, options.reach);
    if (arcs.size() == 4) {
        const auto facing = facingOf(arcs, *ball, tolerance);
        if (!facing) return nullptr;
        // Reversing the share makes both lines run the same way. Otherwise the sections would
        // cross each other.
        return arcsBetween(
            *ball, [&](double share) { return facing->first->at(share); },
            [&](double share) { return facing->second->at(facing->runsBack ? 1 - share : share); }, options);
    }
    const auto fan = fanOf(arcs, *ball, tolerance);
    if (!fan) return nullptr;

    return fanSurface(
        *ball, fan->tip, [&](double share) { return fan->across->at(share); }, options);
}

std::optional<RestingBall> MS_resting_ball(const FilletEdge& first, const FilletEdge& second,
                                           const FilletOptions& options) {
    // Either may be missing; the test below asks for `b` and the ball before it looks into them,
    // and there is no ball without `a`.
    const auto a = arcOf(first), b = arcOf(second);
    const auto ball = a ? ballOn(*a) : std::nullopt;
    const double reach = std::max(options.gap, options.reach);
    if (!b || !ball || options.order != SectionOrder::Tangent ||
        !ball->touches(*a, options.gap, options.angle) || !ball->touches(*b, options.gap, options.angle))
        return std::nullopt;
    // They have one end in common, on the face beside which the ball stops.
    const bool leavesAtEnd = distance(a->places.front(), b->places.front()) < reach ||
                             distance(a->places.front(), b->places.back()) < reach;
    // `tip` is the end that the first arc shares with the second, and `from` its other end.
    const Point &tip = leavesAtEnd ? a->places.front() : a->places.back(),
                &from = leavesAtEnd ? a->places.back() : a->places.front();
    const bool endsAtBack = distance(tip, b->places.front()) < reach;
    const Point& to = endsAtBack ? b->places.back() : b->places.front();
    // The end chosen above is just the likelier one if neither end of the second arc was near, so
    // it is measured once more.
    if (distance(tip, endsAtBack ? b->places.front() : b->places.back()) >= reach) return std::nullopt;
    Vector axis = cross(from - ball->centre, to - ball->centre);
    // Taken before the axis is normalized, as its length is part of the sine here. The lengths of
    // both ways cancel out, and the result lies between 0 and half a turn.
    const double angle = std::atan2(axis.length(), dot(from - ball->centre, to - ball->centre));
    // Without an axis both ends coincide or lie opposite each other. A strip narrower than `reach`
    // is not worth a surface: radius 2 and angle 0.01 give 0.02, too little for a reach of 0.05.
    if (!axis.normalize() || angle * ball->radius < reach) return std::nullopt;
    RestingBall resting;
    // Turns `from` about the centre to `to`, the short way round, because the axis is the cross
    // product in that order.
    resting.across.reset(
        zq_bs_carc_ang(ball->centre.data(), axis.data(), ball->radius, from.data(), 0, angle));
    if (!resting.across) return std::nullopt;
    const zq_spline& across = *resting.across;
    // The spline is evaluated while the surface is fitted, within this call, so the reference to
    // it holds until `resting` is returned.
    resting.surface = fanSurface(
        *ball, ball->to(tip),
        [&](double share) -> std::optional<Point> {
            double P[4];
            if (zq_eval_bs_0(std::lerp(across.start(), across.end(), share), &across, P) != 0)
                return std::nullopt;
            return Point(P);
        },
        options);
    if (!resting.surface) return std::nullopt;
    return resting;
}
