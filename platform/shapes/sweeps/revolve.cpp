/*
 * Turns a profile about an axis into a surface, tells whether such a surface would cover itself,
 * and makes arcs that serve as profiles. MO_revolve_surface first refuses turns that give no
 * surface; then it sweeps the profile along a fitted arc of even sections, or has an exact turn or
 * a fitted thread built. The axis direction is normalized in a copy before use, so it may have any
 * length but zero.
 */
#include "shapes/sweeps/revolve.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// On the axis, or round it.
bool movesAlongItself(const zq_spline& curve, const Point& point, const Vector& direction, double pitch) {
    constexpr double kSame = 1e-7;  // radians
    // A curve of one span is looked at in 5 places, from 0.086 to 0.886 of its range, so not at
    // its ends.
    const int looks = 2 * curve.spans + 3;
    for (int i = 0; i < looks; ++i) {
        const double t = std::lerp(curve.start(), curve.end(), (i + 0.43) / looks);
        // `move` is how a place travels per radian, climb included. Where it follows the curve's
        // tangent, the turn only slides the curve along itself, as with a circle about the axis
        // and no pitch.
        const Vector way = nurbs::wayAt(curve, t), turn = cross(direction, nurbs::pointAt(curve, t) - point),
                     move = turn + direction * (pitch / (2 * std::numbers::pi));
        // Places that hardly move can't tell, so a line on the axis without pitch passes every
        // look. The cross product is compared as the sine of the angle between both.
        if (move.length() > ZQ_tol_dist && cross(way, move).length() > kSame * way.length() * move.length())
            return false;
    }
    return true;
}

/// The unit circle, or a thread on it, by the angle and in even sections.
ZqOwned<zq_spline> sectionedArc(const RevolveSweep& sweep) {
    constexpr double kWhole = 2 * std::numbers::pi;
    const double forwards = sweep.from < sweep.to ? 1 : -1;
    // Parameters have to ascend: a turn from 3 down to 1 runs from -3 to -1, and placeAt turns the
    // sign back.
    const double start = forwards * sweep.from, end = forwards * sweep.to;
    // With a pitch, a whole turn ends above its start and can't close.
    const bool closes = std::abs(end - start - kWhole) <= qxLinear::epsilonTol && sweep.pitch == 0;
    const bool isPeriodic = closes && !sweep.hasSeam && sweep.sections > sweep.degree;
    const int form = isPeriodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN;
    ZqOwned<zq_spline> arc(zq_bld_bs_kn(3, nullptr, nullptr, 0, sweep.degree, sweep.sections, 0,
                                        sweep.degree > 1 ? form : ZQ_FORM_OPEN, 1));
    if (!arc || zq_set_bs_unif_kn(start, end, arc.get()) != 0) return nullptr;

    const auto placeAt = [&](double t) {
        const double angle = forwards * t;
        return Point(std::cos(angle), std::sin(angle), sweep.pitch * (angle - sweep.from) / kWhole);
    };
    // Here the control points lie on the circle themselves: 6 sections of a whole turn make a
    // hexagon, with the seventh point on the first.
    if (sweep.degree == 1) {
        for (int i = 0; i <= sweep.sections; ++i)
            std::copy_n(placeAt(std::lerp(start, end, static_cast<double>(i) / sweep.sections)).data(), 3,
                        arc->cv(i));
        return arc;
    }
    // Degree 3 with 4 sections gives 24 samples, on a whole turn 15 degrees apart from 7.5 on.
    // Taken at the middles, none falls on the seam twice.
    const int count = 2 * sweep.degree * sweep.sections;
    std::vector<double> parameters;
    std::vector<Point> places;
    for (int i = 0; i < count; ++i)
        places.push_back(placeAt(parameters.emplace_back(std::lerp(start, end, (i + 0.5) / count))));
    // The pointers are collected after the last push_back, since a vector that grows moves its
    // places.
    std::vector<const double*> points;
    for (const Point& place : places) points.push_back(place.data());
    const auto courseAt = [&](const Point& place) {
        // The derivative of placeAt by t, which for a falling angle points the other way.
        return Vector(-place.y(), place.x(), sweep.pitch / kWhole) * forwards;
    };
    // `ends` only points to these places and directions, so they have to live until the fit is
    // done.
    const Point first = placeAt(start), last = placeAt(end);
    const Vector leaves = courseAt(first), arrives = courseAt(last);
    ZqHeldEnds ends;
    if (arc->form != ZQ_FORM_PERIODIC) ends.startPoint = first.data(), ends.endPoint = last.data();
    // Two places and two derivatives take four control points. Degree 2 with one section has
    // three, and holds its places only.
    if (arc->form != ZQ_FORM_PERIODIC && arc->cvCount() >= 4)  // then pieces of a turn meet smoothly
        ends.startDerivative = leaves.data(), ends.endDerivative = arrives.data();
    const int status = zq_bs_lsq_fit_1(arc.get(), count, points.data(), parameters.data(), ends);
    return status == 0 ? std::move(arc) : nullptr;
}

}  // namespace

ZqOwned<zq_surface> MO_revolve_surface(const zq_spline& profile, const RevolveAxis& axis,
                                       const RevolveSweep& sweep, double tolerance) {
    qxLinear::Vector direction = axis.direction;
    const bool isTurn = std::isfinite(sweep.from) && std::isfinite(sweep.to) && sweep.from != sweep.to;
    if (!isTurn || !direction.normalize() || movesAlongItself(profile, axis.point, direction, sweep.pitch))
        return nullptr;
    const double* const point = axis.point.data();
    // The tolerance has no say in this branch: how near the arc comes to the circle follows from
    // degree and sections.
    if (sweep.sections > 0) {
        const ZqOwned<zq_spline> arc = sectionedArc(sweep);
        return ZqOwned<zq_surface>(zq_srf_rev_along(&profile, arc.get(), point, direction.data()));
    }
    // Beyond a whole turn it goes round again, as it does with a pitch or in sections: the curve stands at its angle everywhere.
    const bool isWithinTurn = std::abs(sweep.to - sweep.from) <= 2 * std::numbers::pi + nurbs::kSameAngle;
    ZqOwned<zq_surface> surface(
        std::abs(sweep.pitch) <= ZQ_tol_dist && isWithinTurn
            ? zq_srf_rev_seg_fit(&profile, point, direction.data(), sweep.from, sweep.to)
            : zq_srf_rev_seg_fit_helix(&profile, point, direction.data(), sweep.pitch, sweep.from, sweep.to,
                                       std::max(tolerance, ZQ_tol_dist)));
    // Only the degree about the axis may rise; the maximum keeps it from being lowered where the
    // surface already has more.
    if (surface)
        zq_srf_up_mu_mv(surface.get(), surface->u.degree, std::max<int>(sweep.degree, surface->v.degree));
    return surface;
}

bool MO_covers_itself(const zq_spline& profile, const RevolveAxis& axis, const RevolveSweep& sweep) {
    constexpr int kLooks = 64, kInARow = 3;  // curves may cross their mirror images
    constexpr double kNear = 1e-3;
    Vector up = axis.direction;
    if (sweep.pitch != 0 || !up.normalize() ||
        std::abs(sweep.to - sweep.from) <= std::numbers::pi + nurbs::kSameAngle)
        return false;
    const nurbs::CurveSearch search(&profile);
    int inARow = 0;
    for (int i = 0; i < kLooks && inARow < kInARow; ++i) {
        const Point place =
            nurbs::pointAt(profile, std::lerp(profile.start(), profile.end(), (i + 0.5) / kLooks));
        const Vector out = (place - axis.point) - up * dot(place - axis.point, up);
        // Half a turn about the axis: about z, (5, 0, 2) goes to (-5, 0, 2).
        const Point turned = place - 2 * out;
        nurbs::CurvePoint nearest;
        // Places near the axis count as misses, as they lie close to their own images on any
        // curve.
        const bool isBoth =
            out.length() > kNear && search.closest(turned.data(), nearest) && nearest.distance <= kNear;
        inARow = isBoth ? inARow + 1 : 0;
    }
    return inARow == kInARow;
}

// ---- The profile that points make

namespace {

struct Circle {
    Point centre;
    Vector normal;
    double radius;
};

std::optional<Circle> circleThrough(const Point& a, const Point& b, const Point& c) {
    double centre[3], normal[3], radius;
    if (!nurbs::circleThrough(a.data(), b.data(), c.data(), centre, normal, &radius)) return std::nullopt;
    return Circle{Point(centre), Vector(normal), radius};
}

}  // namespace

ZqOwned<zq_spline> MO_revolve_profile_arc(const std::array<Point, 5>& points, const RevolveAxis& axis,
                                          double from, double to) {
    Vector up = axis.direction;
    if (!up.normalize()) return nullptr;
    const auto height = [&](int i) { return dot(points[i] - points[0], up); };
    // Heights of 0, 2 and 6 give the level 3, and the points move by 3, 1 and -3. They then lie in
    // one plane across the axis, so the circle's normal runs along it.
    const double level =
        std::midpoint(std::min({0., height(1), height(2)}), std::max({0., height(1), height(2)}));
    const auto levelled = [&](int i) { return points[i] + up * (level - height(i)); };
    const std::optional<Circle> round = circleThrough(levelled(0), levelled(1), levelled(2));
    if (!round) return nullptr;

    Vector aside = points[3] - points[4];
    // Only the part across the axis is left. Each point gives way by half of it, which puts both
    // on one line along the axis and leaves their heights alone.
    aside -= up * dot(aside, up);
    const Point low = points[3] - aside * 0.5, high = points[4] + aside * 0.5;
    const auto placeOn = [&](const Circle& circle) {
        Vector out = low - circle.centre;
        out -= circle.normal * dot(out, circle.normal);
        out.normalize();
        return circle.centre + out * circle.radius;
    };
    const Point first = placeOn(*round);
    // The first circle may have its centre beside the axis. A second one, about the axis and as
    // wide as `first` is away from it, gives the place between `low` and `high` that the arc
    // passes.
    const Point onAxis = axis.point + up * dot(first - axis.point, up);
    const Point place = placeOn({onAxis, up, distance(first, onAxis)});
    const std::optional<Circle> bulge = circleThrough(low, place, high);
    if (!bulge) return nullptr;
    return ZqOwned<zq_spline>(
        zq_bs_carc_ang(bulge->centre.data(), bulge->normal.data(), bulge->radius, place.data(), from, to));
}
