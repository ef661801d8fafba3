#include "geometry/on_surfaces/offset_on_surface.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>

#include "base/os/tasks.h"
#include "geometry/on_surfaces/sideways_walk.h"
#include "geometry/transforms.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/meeting/given_parameters.h"
#include "nurbs/numbers/largest.h"
#include "nurbs/numbers/roots.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/offsets/offset_check.h"
#include "shapes/offsets/offset_polygon.h"
#include "shapes/regions/loops.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/splines.h"
#include "system/user_messages.h"

using qxLinear::Vector;

namespace {

using Uv = SidewaysWalk::Uv;

/// The offset of one smooth stretch of a curve, or of a polyline's corners.
class OffsetOnSurface {
 public:
    OffsetOnSurface(const zq_spline& curve, const zq_surface& surface, const MO_CosOffset& offset)
        : m_curve(curve),
          m_surface(surface),
          m_offset(offset),
          m_walk(surface, offset.way == MO_CosOffset::Straight, offset.distance) {}

    std::optional<Uv> at(double t) const {
        double d[2 * 5];
        if (!nurbs::evaluate(nurbs::SplineView(m_curve), t, 1, d,
                             t < m_curve.end() ? nurbs::Side::Right : nurbs::Side::Left))
            return std::nullopt;
        Uv direction{d[m_curve.dim], d[m_curve.dim + 1]};
        constexpr double kStill = 1e-9;
        if (std::hypot(direction[0], direction[1]) <= kStill * (1 + std::hypot(d[0], d[1]))) {
            double place[3], tangent[3];
            if (!MC_unit_tangent_at(&m_curve, t, t < m_curve.end(), place, tangent)) return std::nullopt;
            direction = {tangent[0], tangent[1]};
        }
        return m_walk.end({d[0], d[1]}, direction);
    }

    /// From a place of the offset along its own normal. `toUv` makes parameters of its coordinates.
    std::optional<MC_WayBack> wayBack(const zq_spline& moved, double t, const Uv& toUv) const {
        double d[2 * 5];
        MC_WayBack back;
        if (!nurbs::evaluate(nurbs::SplineView(moved), t, 1, d)) return std::nullopt;
        for (const int c : {0, 1}) d[c] *= toUv[c], d[moved.dim + c] *= toUv[c];
        SidewaysWalk walk = m_walk;
        walk.distance = -m_offset.distance;
        const auto foot = walk.end({d[0], d[1]}, {d[moved.dim], d[moved.dim + 1]});
        if (!foot || zq_eval_srf_0(d[0], d[1], &m_surface, back.place.data()) != 0 ||
            zq_eval_srf_0((*foot)[0], (*foot)[1], &m_surface, back.foot.data()) != 0)
            return std::nullopt;
        return back;
    }

    /// As many steps on each way as it takes, and how far a unit of each parameter leads in space. False where there is no offset.
    bool prepare() {
        constexpr int kPlaces = 12, kMostSteps = 512;
        m_reach = {0, 0};
        for (int i = 0; i <= kPlaces; ++i) {
            const double t = std::lerp(m_curve.start(), m_curve.end(), double(i) / kPlaces);
            for (auto coarse = at(t);;) {
                if (!coarse) return false;
                double P[3], Pu[3], Pv[3];
                if (zq_eval2_1((*coarse)[0], (*coarse)[1], &m_surface, P, Pu, Pv) != 0) return false;
                m_reach[0] = std::max(m_reach[0], Vector(Pu).length());
                m_reach[1] = std::max(m_reach[1], Vector(Pv).length());
                m_walk.steps *= 2;
                const auto fine = at(t);
                if (!fine) return false;
                constexpr double kShare = 0.02;
                if (apart(*coarse, *fine) <= kShare * m_offset.tolerance || m_walk.steps >= kMostSteps) {
                    m_walk.steps /= 2;
                    break;
                }
                coarse = fine;
            }
        }
        return m_reach[0] > 0 && m_reach[1] > 0;
    }

    ZqOwned<zq_spline> fit(double* deviation) const {
        KnownPlaces known(*this);
        nurbs::FittedFunction function = inScaleOfSpace([&](double t) { return known.at(t); });
        function.expect = [&](std::span<const double> places) { known.expect(places); };
        function.from = m_curve.start(), function.to = m_curve.end();
        function.periodic = m_curve.form == ZQ_FORM_PERIODIC;
        // The offset follows the curve's slope, and is less smooth by a derivative.
        function.joints = nurbs::softKnots(m_curve.knots, m_curve.degree - 1, m_curve.start(), m_curve.end());
        constexpr int kFewest = 8;
        const int most = std::max(kFewest, static_cast<int>(m_offset.spanFactor * m_curve.spans));
        std::optional<nurbs::Polygon> polygon = nearestFit(function, most);
        if (!polygon) return nullptr;
        ZqOwned<zq_spline> made = inParameters(std::move(*polygon), m_curve.form);
        if (deviation) *deviation = measured(*made, known);
        return made;
    }

    /// Where all ways end that leave a corner of the curve on its outside. Null where one of them doesn't.
    ZqOwned<zq_spline> aroundCorner(const Uv& corner, const Uv& arriving, const Uv& leaving) const {
        const auto directions = m_walk.directionsAt(corner, arriving);
        if (!directions) return nullptr;
        const double turn = turnBetween(corner, directions, leaving);
        return fitted([&](double share) { return m_walk.end(corner, directions(share * turn)); });
    }

    /// The same with a corner, where the offsets of both sides meet that run straight on. Where they don't, as beside a pole, it stays
    /// round. Null where the corner is too sharp.
    ZqOwned<zq_spline> toCorner(const Uv& corner, const Uv& arriving, const Uv& leaving) const {
        const auto directions = m_walk.directionsAt(corner, arriving);
        if (!directions || m_offset.way != MO_CosOffset::Straight) return nullptr;
        const double stretch = std::tan(std::abs(turnBetween(corner, directions, leaving)) / 2);
        if (!(stretch > 0 && stretch < MC_kCornerReach)) return nullptr;
        if (const auto meeting = meet(corner, arriving, leaving, stretch * std::abs(m_offset.distance))) {
            const auto& [ahead, behind] = *meeting;
            ZqOwned<zq_spline> way =
                fitted([&, by = ahead](double share) { return m_walk.end(corner, arriving, share * by); });
            const ZqOwned<zq_spline> back = fitted(
                [&, by = behind](double share) { return m_walk.end(corner, leaving, (1 - share) * by); });
            if (way && back && zq_bs_tmerge(way.get(), back.get()) == 0) return way;
        }
        return aroundCorner(corner, arriving, leaving);
    }

    /// Moves each corner to where its sides meet again.
    ZqOwned<zq_spline> corners(double& deviation) const {
        const int count = m_curve.cvCount();
        const std::vector<Side> sides = sidesOf(m_curve);
        if (sides.empty()) return nullptr;
        const bool isClosed = zq_q_bs_clsd(&m_curve);
        ZqOwned<zq_spline> made(zq_bs_copy(&m_curve));
        SidewaysWalk walk = m_walk;
        walk.steps = 32;
        for (int i = 0; i < count; ++i) {
            const Uv corner = cornerOf(m_curve, i);
            const Side before = turnedTo(corner, i > 0      ? sides[i - 1]
                                                 : isClosed ? sides.back()
                                                            : sides.front()),
                       behind = turnedTo(corner, i + 1 < count ? sides[i]
                                                 : isClosed    ? sides.front()
                                                               : sides.back());
            // Half the turn stretches the way; where the sides all but turn back, it would have no end.
            constexpr double kSharpest = 0.1;
            const double cosine = std::max(kSharpest, (before.inSpace + behind.inSpace).length() / 2);
            walk.distance = m_offset.distance / cosine;
            const auto end = walk.end(corner, {before.uv[0] + behind.uv[0], before.uv[1] + behind.uv[1]});
            if (!end) return nullptr;
            double* cv = made->cv(i);
            for (const int c : {0, 1}) cv[c] = (*end)[c] * m_curve.weightOf(cv);
        }
        zq_boxdel(made.get());

        // A straight side in the parameters has its offset beside the new one; on a waved surface, anywhere along it.
        walk.distance = m_offset.distance;
        deviation = 0;
        constexpr int kPlaces = 64;  // on all sides together
        const int inSide = std::max(kPlaces / std::max(count - 1, 1), 1);
        for (int i = 0; i + 1 < count; ++i) {
            const Uv a = cornerOf(m_curve, i), b = cornerOf(m_curve, i + 1);
            for (int k = 0; k < inSide; ++k) {
                const double share = (k + 0.5) / inSide;
                const Uv from{std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share)};
                if (const auto place = walk.end(from, sides[i].uv))
                    deviation = std::max(deviation,
                                         fromSide(*place, cornerOf(*made, i), cornerOf(*made, i + 1), share));
            }
        }
        return made;
    }

    /// By how much the surface's bends bring the end of a way nearer to the curve, at most.
    double bentAway() const {
        constexpr int kPlaces = 32;
        double most = 0;
        for (int i = 0; i <= kPlaces; ++i) {
            const double t = std::lerp(m_curve.start(), m_curve.end(), double(i) / kPlaces);
            double from[3];
            const auto to = at(t);
            if (to && zq_eval_bs_0(t, &m_curve, from) == 0)
                most = std::max(most, std::abs(m_offset.distance) - apart({from[0], from[1]}, *to));
        }
        return most;
    }

    /// How far a unit of each parameter leads, at most, where the curve is.
    const Uv& reach() const { return m_reach; }

 private:
    /// Each attempt to fit the offset asks for the same places, and each takes long.
    class KnownPlaces {
     public:
        explicit KnownPlaces(const OffsetOnSurface& offset) : m_offset(offset) {}

        std::optional<Uv> at(double t) {
            const auto [place, isNew] = m_known.try_emplace(t);
            if (isNew) place->second = m_offset.at(t);
            return place->second;
        }
        /// Works them out on all cores.
        void expect(std::span<const double> places) {
            std::vector<decltype(m_known)::value_type*> fresh;
            for (const double t : places)
                if (const auto [place, isNew] = m_known.try_emplace(t); isNew) fresh.push_back(&*place);
            constexpr size_t kStepsInRange = 32;
            qxUtil::parallelFor(fresh.size(), kStepsInRange / m_offset.m_walk.steps,
                                [&](size_t i) { fresh[i]->second = m_offset.at(fresh[i]->first); });
        }

     private:
        const OffsetOnSurface& m_offset;
        std::unordered_map<double, std::optional<Uv>> m_known;
    };

    /// So that the tolerance means the same in both parameters.
    template <class Place>
    nurbs::FittedFunction inScaleOfSpace(Place place) const {
        nurbs::FittedFunction function;
        function.value = [this, place](double t, double* out) {
            const std::optional<Uv> uv = place(t);
            if (uv) out[0] = (*uv)[0] * m_reach[0], out[1] = (*uv)[1] * m_reach[1];
            return uv.has_value();
        };
        function.size = function.dim = 2;
        return function;
    }
    /// As near as so many spans allow. What is off by a good part of the distance is no offset.
    std::optional<nurbs::Polygon> nearestFit(const nurbs::FittedFunction& function, int mostSpans) const {
        constexpr double kMostOff = 0.1;
        const auto fit = [&](int doublings) {
            return nurbs::fitFunction(function, std::ldexp(m_offset.tolerance, doublings), mostSpans);
        };
        std::optional<nurbs::Polygon> nearest = fit(0);
        int tooNear = 0, enough = std::ilogb(kMostOff * std::abs(m_offset.distance) / m_offset.tolerance);
        if (nearest || enough <= 0 || !(nearest = fit(enough))) return nearest;
        while (enough - tooNear > 1) {
            const int middle = std::midpoint(tooNear, enough);
            std::optional<nurbs::Polygon> nearer = fit(middle);
            (nearer ? enough : tooNear) = middle;
            if (nearer) nearest = std::move(nearer);
        }
        return nearest;
    }
    /// Over shares from 0 to 1. Null where one of the places is missing.
    template <class Place>
    ZqOwned<zq_spline> fitted(Place place) const {
        constexpr int kMostSpans = 64;
        nurbs::FittedFunction function = inScaleOfSpace(place);
        function.joints = jointsOf(place);
        auto polygon = nurbs::fitFunction(function, m_offset.tolerance, kMostSpans);
        return polygon ? inParameters(std::move(*polygon), ZQ_FORM_OPEN) : nullptr;
    }
    /// Where that crosses a line of the surface on which the parameters change their speed.
    template <class Place>
    std::vector<double> jointsOf(Place place) const {
        constexpr double kNothing = 1e-12;  // of the way
        std::vector<double> joints;
        const auto start = place(0), end = place(1);
        if (!start || !end) return joints;
        for (const int c : {0, 1}) {
            const zq_surface::Direction& its = nurbs::directionOf(m_surface, c);
            std::vector<double> lines = nurbs::softKnots(its.knots, its.degree, its.start(), its.end());
            lines.push_back(its.start());
            const auto [low, high] = std::minmax((*start)[c], (*end)[c]);
            const double period = its.end() - its.start();
            for (double line : lines) {
                line += period * std::floor((high - line) / period);  // beyond a seam, it is there again
                if (!(line > low && line < high)) continue;
                const double sense = (*start)[c] < line ? 1 : -1;
                const auto ahead = [&](double share) {
                    const auto at = place(share);
                    return at ? sense * ((*at)[c] - line) : 0;
                };
                joints.push_back(nurbs::rootBetween(ahead, 0, 1, kNothing * (high - low)));
            }
        }
        return joints;
    }
    ZqOwned<zq_spline> inParameters(nurbs::Polygon&& polygon, int form) const {
        for (int i = 0; i < polygon.cvCount(); ++i)
            for (const int c : {0, 1}) polygon.cv(i)[c] /= m_reach[c];
        ZqOwned<zq_spline> made(zq_bld_bs(2, nullptr, nullptr, 0, 3, polygon.spans, 0, form));
        nurbs::setPolygon(*made, std::move(polygon));
        return made;
    }

    /// The angle from the first of the directions at a corner to another one, round its outside.
    double turnBetween(const Uv& corner, const std::function<Uv(double)>& directions, const Uv& to) const {
        double P[3], Pu[3], Pv[3];
        zq_eval2_1(corner[0], corner[1], &m_surface, P, Pu, Pv);
        const auto inSpace = [&](const Uv& way) { return Vector(Pu) * way[0] + Vector(Pv) * way[1]; };
        const double turn = std::atan2(dot(inSpace(directions(std::numbers::pi / 2)), inSpace(to)),
                                       dot(inSpace(directions(0)), inSpace(to)));
        return turn * m_offset.distance > 0 ? turn - std::copysign(2 * std::numbers::pi, turn) : turn;
    }

    /// How far along both sides of a corner their offsets meet. Nothing where that isn't near the guess.
    std::optional<std::pair<double, double>> meet(const Uv& corner, const Uv& arriving, const Uv& leaving,
                                                  double guess) const {
        const auto at = [&](const Uv& side, double by, Vector& place) {
            const auto uv = m_walk.end(corner, side, by);
            return uv && zq_eval_srf_0((*uv)[0], (*uv)[1], &m_surface, place.data()) == 0;
        };
        const double step = 1e-4 * std::abs(m_offset.distance), most = 2 * guess;
        double ahead = guess, behind = -guess;
        constexpr int kSteps = 12;
        for (int i = 0; i < kSteps && ahead >= 0 && ahead <= most && behind <= 0 && behind >= -most; ++i) {
            Vector a, b, alongA, alongB;
            if (!at(arriving, ahead, a) || !at(leaving, behind, b) || !at(arriving, ahead + step, alongA) ||
                !at(leaving, behind + step, alongB))
                return std::nullopt;
            const Vector gap = b - a;
            if (gap.length() < 1e-3 * m_offset.tolerance) return std::pair(ahead, behind);
            alongA = (alongA - a) / step, alongB = (alongB - b) / step;
            const Vector across = cross(alongA, alongB);
            const double area2 = across.length2();
            if (!(area2 > 0)) return std::nullopt;
            ahead += dot(cross(gap, alongB), across) / area2;
            behind += dot(cross(gap, alongA), across) / area2;
        }
        return std::nullopt;
    }

    /// The direction from a corner to the next one, as long as 1 in space.
    struct Side {
        Uv uv;
        Vector inSpace;
    };

    /// Over a bent surface it faces otherwise at its end than at its start.
    Side turnedTo(const Uv& place, const Side& side) const {
        double P[3], Pu[3], Pv[3];
        zq_eval2_1(place[0], place[1], &m_surface, P, Pu, Pv);
        const Vector way = Vector(Pu) * side.uv[0] + Vector(Pv) * side.uv[1];
        const double length = way.length();
        return length > 0 ? Side{{side.uv[0] / length, side.uv[1] / length}, way / length} : side;
    }

    static Uv cornerOf(const zq_spline& polyline, int i) {
        const double* cv = polyline.cv(i);
        const double weight = polyline.weightOf(cv);
        return {cv[0] / weight, cv[1] / weight};
    }

    /// Those without a length go with the one before, or else the one behind. None without any that has one.
    std::vector<Side> sidesOf(const zq_spline& polyline) const {
        std::vector<Side> sides;
        size_t unknown = 0;
        for (int i = 0; i + 1 < polyline.cvCount(); ++i) {
            const Uv a = cornerOf(polyline, i), b = cornerOf(polyline, i + 1);
            double P[3], Pu[3], Pv[3];
            zq_eval2_1(a[0], a[1], &m_surface, P, Pu, Pv);
            const Vector way = Vector(Pu) * (b[0] - a[0]) + Vector(Pv) * (b[1] - a[1]);
            const double length = way.length();
            if (length > 0) {
                const Side side{{(b[0] - a[0]) / length, (b[1] - a[1]) / length}, way / length};
                sides.insert(sides.end(), std::exchange(unknown, 0) + 1, side);
            } else if (sides.empty()) {
                ++unknown;
            } else {
                sides.push_back(Side(sides.back()));
            }
        }
        return sides;
    }

    /// How far a place is from a side, in space. The nearest one there is looked for from this share of it on.
    double fromSide(const Uv& place, const Uv& a, const Uv& b, double share) const {
        double point[3], P[3], Pu[3], Pv[3];
        if (zq_eval_srf_0(place[0], place[1], &m_surface, point) != 0) return HUGE_VAL;
        for (int i = 0;; ++i) {
            if (zq_eval2_1(std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), &m_surface, P, Pu,
                           Pv) != 0)
                return HUGE_VAL;
            const Vector off = Vector(point) - Vector(P),
                         along = Vector(Pu) * (b[0] - a[0]) + Vector(Pv) * (b[1] - a[1]);
            constexpr int kSteps = 6;
            if (i == kSteps && (share == 0 || share == 1)) return 0;  // a corner has cut that off
            if (i == kSteps || !(along.length2() > 0)) return off.length();
            share = std::clamp(share + dot(off, along) / along.length2(), 0.0, 1.0);
        }
    }

    double apart(const Uv& a, const Uv& b) const {
        double P[3], Q[3];
        if (zq_eval_srf_0(a[0], a[1], &m_surface, P) != 0 || zq_eval_srf_0(b[0], b[1], &m_surface, Q) != 0)
            return HUGE_VAL;
        return (Vector(P) - Vector(Q)).length();
    }
    double measured(const zq_spline& made, KnownPlaces& known) const {
        constexpr int kInSpan = 8;
        const auto knots = std::span(made.knots).subspan(made.degree - 1, made.spans + 1);
        std::vector<double> places;
        nurbs::forPlacesInSpans(knots, kInSpan, [&](double t, double) { places.push_back(t); });
        known.expect(places);
        return nurbs::largestOver(knots, kInSpan, [&](double t) {
            double uv[2];
            const auto exact = known.at(t);
            return exact && zq_eval_bs_0(t, &made, uv) == 0 ? apart(*exact, {uv[0], uv[1]}) : HUGE_VAL;
        });
    }

    const zq_spline& m_curve;
    const zq_surface& m_surface;
    const MO_CosOffset& m_offset;
    SidewaysWalk m_walk;
    Uv m_reach{};
};

void stretch(zq_spline& uvCurve, const Uv& by) {
    for (int i = 0; i < uvCurve.cvCount(); ++i)
        for (const int c : {0, 1}) uvCurve.cv(i)[c] *= by[c];
    zq_boxdel(&uvCurve);
}
ZqOwned<zq_spline> stretched(const zq_spline& uvCurve, const Uv& by) {
    ZqOwned<zq_spline> copy(zq_bs_copy(&uvCurve));
    stretch(*copy, by);
    return copy;
}

/// A polyline's sides, but for those without a length: along them there is no way to offset to.
ZqOwned<zq_spline> asCubics(const zq_spline& polyline) {
    const int stride = polyline.stride(), first = polyline.degree - 1;
    std::vector<double> knots{polyline.knots[first]}, cvs(polyline.cv(0), polyline.cv(0) + stride);
    for (int i = 1; i < polyline.cvCount(); ++i) {
        if (std::equal(polyline.cv(i), polyline.cv(i) + stride, cvs.end() - stride)) continue;
        knots.push_back(polyline.knots[first + i]);
        cvs.insert(cvs.end(), polyline.cv(i), polyline.cv(i) + stride);
    }
    ZqOwned<zq_spline> sides(zq_bs_data(polyline.dim, 1, static_cast<int>(knots.size()) - 1,
                                        polyline.rational, knots.data(), cvs.data()));
    constexpr int kDegree = 3;
    if (!sides || zq_set_deg_bs(sides.get(), kDegree) != 0) return nullptr;
    zq_set_form_bs(sides.get());
    return sides;
}

/// Whether a ring has shrunk to a line that runs there and back.
bool isLine(const zq_spline& moved, const zq_surface& surface, double width) {
    std::vector<Vector> places;
    for (int i = 0; i < moved.cvCount(); ++i) {
        const double *cv = moved.cv(i), weight = moved.weightOf(cv);
        zq_eval_srf_0(cv[0] / weight, cv[1] / weight, &surface, places.emplace_back().data());
    }
    return zq_q_bs_clsd(&moved) && MC_encloses_nothing(places, width);
}

/// Whether the corners can stay where they have moved to: no side has turned round, and none crosses another one.
bool isGoodPolyline(const zq_spline& uvCurve, const zq_spline& moved, const zq_surface& surface,
                    double tolerance) {
    constexpr double kTurned = 0.5;
    return !isLine(moved, surface, tolerance) && MC_keeps_sides(uvCurve, moved, Vector(0, 0, 1), kTurned) &&
           MC_self_intersection_pairs(&moved).empty();
}

/// Beside a straight side in the parameters lies a curve, unless the surface is even there. Only that can follow it.
ZqOwned<zq_curve> offsetPolyline(const zq_spline& uvCurve, const zq_surface& surface,
                                 const MO_CosOffset& offset, double* deviation) {
    double off = 0, bentOff = 0;
    ZqOwned<zq_spline> corners = OffsetOnSurface(uvCurve, surface, offset).corners(off);
    if (corners && offset.cutLoops && !isGoodPolyline(uvCurve, *corners, surface, offset.tolerance))
        corners.reset();
    if (deviation) *deviation = off;
    const bool isNear = corners && off <= offset.tolerance;
    ZqOwned<zq_curve> straight(corners ? zq_crv_bs(corners.release()) : nullptr);
    if (isNear) return straight;
    const ZqOwned<zq_spline> cubics = asCubics(uvCurve);
    MO_CosOffset sharp = offset;  // as corners of polylines are everywhere
    if (sharp.connection == CONNECT_ROUND) sharp.connection = CONNECT_STRAIGHT;
    ZqOwned<zq_curve> bent = MO_cos_offset_spline(cubics.get(), surface, sharp, &bentOff);
    if (!bent || (straight && bentOff >= off)) return straight;
    if (deviation) *deviation = bentOff;
    return bent;
}

/// Null where a way begins or ends at which the surface stands still.
ZqOwned<zq_curve> offsetSpline(const zq_spline& uvCurve, const zq_surface& surface,
                               const MO_CosOffset& offset, const MC_Offset& inPlane, double* deviation) {
    OffsetOnSurface whole(uvCurve, surface, offset);
    if (!whole.prepare()) return nullptr;
    // Pieces meet, cross and are joined on the scale of space.
    const Uv toSpace = whole.reach(), toUv{1 / toSpace[0], 1 / toSpace[1]};
    const auto move = [&](const zq_spline& segment, double* off) {
        const ZqOwned<zq_spline> uvSegment = stretched(segment, toUv);
        OffsetOnSurface exact(*uvSegment, surface, offset);
        const ZqOwned<zq_spline> moved = exact.prepare() ? exact.fit(off) : nullptr;
        return moved ? stretched(*moved, toSpace) : nullptr;
    };
    const auto goRound = [&](const Vector& corner, const Vector& arriving, const Vector& leaving) {
        const auto inParameters = [&](const Vector& its) { return Uv{its[0] * toUv[0], its[1] * toUv[1]}; };
        const Uv at = inParameters(corner), from = inParameters(arriving), to = inParameters(leaving);
        const auto way = offset.connection == CONNECT_ROUND ? whole.aroundCorner(at, from, to)
                                                            : whole.toCorner(at, from, to);
        return way ? stretched(*way, toSpace) : nullptr;
    };
    const auto check = [&](double off) -> std::unique_ptr<const MC_OffsetCheck> {
        // Only straight ways lead back to where they came from.
        zq_spline* inSpace = nullptr;
        if (offset.way != MO_CosOffset::Straight ||
            rma_pushforward(&surface, &uvCurve, 0.1 * offset.tolerance, &inSpace) != 0)
            return nullptr;
        return std::make_unique<const MC_OffsetCheck>(
            ZqOwned<zq_spline>(inSpace),
            [&](const zq_spline& moved, double t) { return whole.wayBack(moved, t, toUv); }, inPlane,
            off + 0.1 * offset.tolerance, whole.bentAway());
    };
    ZqOwned<zq_curve> made =
        MC_offset_bs(stretched(uvCurve, toSpace).get(), inPlane, move, goRound, check, deviation);
    if (made) zq_for_ring(made->first, [&](zq_spline* piece) { stretch(*piece, toUv); });
    return made;
}

/// The same shape with parameters that run evenly has ways from everywhere.
ZqOwned<zq_curve> offsetSteadily(const zq_spline& uvCurve, const zq_surface& surface, MO_CosOffset offset,
                                 double* deviation) {
    constexpr double kRedrawn = 0.1;  // of the tolerance, each time
    const double redrawn = kRedrawn * offset.tolerance;
    const nurbs::SteadySurface steady(surface, redrawn);
    if (steady.isGiven()) return nullptr;
    offset.tolerance -= 3 * redrawn;
    const ZqOwned<zq_spline> curve = toSteadyParameters(steady, uvCurve, redrawn);
    const ZqOwned<zq_curve> moved =
        curve ? MO_cos_offset_spline(curve.get(), steady.surface(), offset, deviation) : nullptr;
    if (!moved) return nullptr;
    ZqOwned<zq_curve> made(zq_bld_crv(2, ZQ_FORM_OPEN));
    bool isDrawn = true;
    const auto drawBack = [&](const zq_spline* part) {
        ZqOwned<zq_spline> back = toGivenParameters(steady, *part, redrawn);
        if (back) zq_set_form_bs(back.get());
        isDrawn &= back && zq_crv_app_bs(made.get(), back.release()) == 0;
    };
    zq_for_ring(moved->first, [&](const zq_spline* piece) {
        // Behind a side at which it stands still, the given surface turns back.
        const ZqOwned<zq_curve> inside = MO_clip_uv_curve_to_domain(piece, &steady.surface(), true);
        if (inside) zq_for_ring(inside->first, drawBack);
    });
    if (!isDrawn || !made->first) return nullptr;
    zq_set_form_crv(made.get());
    return made;
}

}  // namespace

ZqOwned<zq_curve> MO_cos_offset_spline(const zq_spline* uvCurve, const zq_surface& surface,
                                       const MO_CosOffset& offset, double* deviation) {
    if (!nurbs::isSound(uvCurve) || uvCurve->dim < 2 || uvCurve->dim > 3 || !nurbs::isSound(&surface) ||
        surface.dim != 3 || !std::isfinite(offset.distance) || !(offset.tolerance > 0))
        return nullptr;
    const MC_Offset inPlane{.distance = offset.distance,
                            .tolerance = offset.tolerance,
                            .spanFactor = offset.spanFactor,
                            .connection = offset.connection,
                            .cutLoops = offset.cutLoops};
    if (offset.way == MO_CosOffset::InParameters) return MC_offset_bs(uvCurve, inPlane, deviation);

    return MC_offset_outline(uvCurve, offset.cutLoops, [&](const zq_spline* outline) {
        ZqOwned<zq_curve> made = outline->degree == 1
                                     ? offsetPolyline(*outline, surface, offset, deviation)
                                     : offsetSpline(*outline, surface, offset, inPlane, deviation);
        return made ? std::move(made) : offsetSteadily(*outline, surface, offset, deviation);
    });
}

std::vector<MO_Curve_on_Surface*> MO_cos_offset(const MO_Curve_on_Surface* curve, const MO_CosOffset& offset,
                                                const qxLinear::AffineMatrix& matrix) {
    std::vector<MO_Curve_on_Surface*> made;
    Dag_node* node = MO_cos_get_surface_node(curve);
    const ZqOwned<zq_surface> surface(zq_copy(DAG_get_zq_surface(node)));
    if (!surface) return made;
    double m[4][4];
    matrix.get(m);
    MO_transform_zq_surface(m, surface.get());
    const ZqOwned<zq_curve> result = MO_cos_offset_spline(DAG_cos_get_spline(curve), *surface, offset);
    if (!result) {
        api_error_printf("CoS offset failed");
        return made;
    }
    zq_for_ring(result->first, [&](const zq_spline* piece) {
        ZqOwned<zq_spline> copy(zq_bs_copy(piece));
        if (MO_Curve_on_Surface* on = DAG_create_curve_on_surface(node, copy.get())) {
            copy.release();
            made.push_back(on);
        }
    });
    return made;
}
