#include "shapes/chains/turned_alike.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"
#include "shapes/chains/arcs_beside.h"
#include "shapes/chains/chains.h"
#include "shapes/chains/corners_beside.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/chains/whole_arcs.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/seams.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

Vector MC_turned_along(const Vector& v, Vector from, Vector to) {
    if (!from.normalize() || !to.normalize()) return v;
    const Vector axis = cross(from, to);
    const double cosine = dot(from, to);
    if (!(axis.length() > 1e-12) || !(cosine > -1 + 1e-9)) return v;
    return v * cosine + cross(axis, v) + axis * (dot(axis, v) / (1 + cosine));
}

void MC_begin_at(zq_spline& ring, double t) {
    // Drawn in the same place, give or take what rounding and a search leave.
    constexpr double kSame = 1e-6;
    const double length = ring.end() - ring.start();
    if (!(t - ring.start() > kSame * length && ring.end() - t > kSame * length)) return;
    if (ring.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&ring, ZQ_FORM_CLOSED);
    MO_bs_move_seam(&ring, t);
}

namespace {

constexpr int kPlaces = 64;

Vector carriedAlong(const Vector& v, const Vector& from, const Vector& between, const Vector& to) {
    return MC_turned_along(MC_turned_along(v, from, between), between, to);
}

/// From the plane of one ring to that of another.
using Carry = std::function<Vector(const Vector&)>;

class Ring {
 public:
    /// With corners it has its length in its parameters, or what leads it along others.
    explicit Ring(const zq_spline& curve, RingPairs pairs = RingPairs::ByParameter) : m_curve(curve) {
        if (pairs == RingPairs::ByLength && corners().empty()) m_speed.emplace(curve, 1e-6);
        for (int i = 0; i < kPlaces; ++i) m_places.emplace_back(pointAt(curve, parameter(i)));
        for (const Vector& place : m_places) m_middle += place / kPlaces;
        for (Vector& place : m_places) place -= m_middle, m_reach = std::max(m_reach, place.length());
        for (int i = 0; i < kPlaces; ++i) m_area += cross(m_places[i], m_places[(i + 1) % kPlaces]);
    }

    /// Where it may bend otherwise all at once, as shares. Of many knots none tells.
    std::vector<double> joints() const {
        std::vector<double> found{0};
        for (const double knot : m_curve.knots)
            if (const double share = (knot - m_curve.start()) / (m_curve.end() - m_curve.start());
                share > found.back() && share < 1)
                found.push_back(share);
        if (m_speed) {
            found.assign(1, 0);
            for (const double way : m_speed->joints()) found.push_back(way / m_speed->length());
        }
        if (found.size() > kPlaces) found.clear();
        return found;
    }

    /// Between which it bends steadily.
    std::vector<double> bounds() const {
        constexpr int kEven = 16;
        std::vector<double> bounds = joints();
        for (int i = 0; i <= kEven; ++i) bounds.push_back(double(i) / kEven);
        std::ranges::sort(bounds);
        return bounds;
    }

    const zq_spline& curve() const { return m_curve; }
    const Vector& area() const { return m_area; }
    const Vector& middle() const { return m_middle; }
    /// From the middle.
    Vector wayTo(double share) const { return from(parameter(share * kPlaces)); }
    const std::vector<Vector>& places() const { return m_places; }
    bool isPoint() const { return m_reach < ZQ_tol_dist; }
    struct Circle {
        Point centre;
        Vector axis;
        double radius = 0;
    };
    /// Exactly.
    std::optional<Circle> circle() const {
        Circle its;
        if (zq_pro_cir(&m_curve, its.centre.data(), &its.radius, its.axis.data()) != 1) return std::nullopt;
        constexpr double kExact = 1e-9;
        for (const Vector& place : m_places) {
            const Vector from = place + m_middle - Vector(its.centre);
            if (std::abs(from.length() - its.radius) > kExact * its.radius ||
                std::abs(dot(from, its.axis)) > kExact * its.radius)
                return std::nullopt;
        }
        if (dot(its.axis, m_area) < 0) its.axis *= -1;
        return its;
    }
    bool beginsAtCorner() const { return MC_begins_at_corner(m_curve); }
    std::vector<double> corners() const {
        std::vector<double> corners = nurbs::kinks(&m_curve, ZQ_tol_parall);
        if (beginsAtCorner()) corners.push_back(m_curve.start());
        return corners;
    }

    /// Those that anybody sees. `carried` leads to the plane of the other ring.
    std::vector<SeenCorner> seenCorners(const Carry& carried,
                                        const std::function<double(double)>& shareOf) const {
        static const double kSeen = std::cos(qxLinear::toRadians(15));
        const double size = std::sqrt(m_area.length());
        std::vector<double> sharp = nurbs::kinks(&m_curve, kSeen);
        if (beginsAtCorner()) sharp.insert(sharp.begin(), m_curve.start());
        std::vector<SeenCorner> seen;
        const double once = m_curve.end() - m_curve.start();
        for (size_t i = 0; i < sharp.size(); ++i) {
            const double t = sharp[i], next = i + 1 < sharp.size() ? sharp[i + 1] : sharp[0] + once;
            seen.push_back(
                {shareOf(t), carried(from(t)) / size, carried(from(inside(std::midpoint(t, next)))) / size});
        }
        return seen;
    }
    double shareOf(double t) const { return (t - m_curve.start()) / (m_curve.end() - m_curve.start()); }

    /// The corner from which it runs most like these places, one by one as a surface joins them. There is one.
    double cornerLike(const std::vector<Vector>& places, const Vector& way) const {
        std::vector<double> all = corners();
        constexpr size_t kMost =
            32;  // of a polyline that is all but smooth, those that lie in about this direction
        std::ranges::sort(all, std::greater(), [&](double t) { return dot(towards(t), way); });
        if (all.size() > kMost) all.resize(kMost);
        return *std::ranges::max_element(all, {}, [&](double t) { return likeness(places, t); });
    }
    /// The same for a smooth one, which may begin anywhere. `carried` leads from ways out of the middle of the ring beside it to these
    /// places.
    double startLike(const std::vector<Vector>& places, const Ring& beside, const Carry& carried) const {
        std::vector<double> likenesses(kPlaces);
        for (int k = 0; k < kPlaces; ++k)
            for (int i = 0; i < kPlaces; ++i) likenesses[k] += dot(m_places[(k + i) % kPlaces], places[i]);
        const auto best = std::ranges::max_element(likenesses) - likenesses.begin();
        // Places alone would tell another start wherever the rings begin.
        const std::vector<double> even = beside.bounds(), own = joints();
        const auto growth = [&](double start) {
            std::vector<double> bounds = even;
            for (const double joint : own) {
                const double share = joint - start / kPlaces;
                bounds.push_back(share - std::floor(share));
            }
            std::ranges::sort(bounds);
            return nurbs::sumBetween(bounds, [&](double share) {
                Vector way = nurbs::wayAt(m_curve, parameter(start + share * kPlaces));
                if (m_speed) way.normalize();
                return dot(way, carried(beside.wayTo(share)));
            });
        };
        double low = best - 1., high = best + 1., found = best, atLow = growth(low), atHigh = growth(high);
        for (double moved = high - low; atLow > 0 && atHigh < 0 && moved > 1e-6;) {
            const double next = low + (high - low) * atLow / (atLow - atHigh), its = growth(next);
            moved = std::abs(next - std::exchange(found, next));
            (its > 0 ? low : high) = next, (its > 0 ? atLow : atHigh) = its;
        }
        return knotNear(parameter(found));
    }
    /// That place, where there is none.
    double knotNear(double t) const {
        constexpr double kSliver = 1e-4;
        for (const double knot : m_curve.knots)
            if (std::abs(knot - t) < kSliver * (m_curve.end() - m_curve.start())) return knot;
        return t;
    }

 private:
    double likeness(const std::vector<Vector>& places, double start) const {
        double sum = 0;
        for (int i = 0; i < kPlaces; ++i) sum += dot(from(inside(start + i * step())), places[i]);
        return sum;
    }
    Vector towards(double t) const {
        Vector way = from(t);
        way.normalize();
        return way;
    }
    Vector from(double t) const { return Vector(pointAt(m_curve, t)) - m_middle; }
    double step() const { return (m_curve.end() - m_curve.start()) / kPlaces; }
    /// Of a place by its number, which may go on beyond the last one.
    double parameter(double place) const {
        const double round = place / kPlaces, share = round - std::floor(round);
        return m_speed ? m_speed->parameterAt(share * m_speed->length())
                       : std::lerp(m_curve.start(), m_curve.end(), share);
    }
    double inside(double t) const {
        const double length = m_curve.end() - m_curve.start();
        return t < m_curve.start() ? t + length : t > m_curve.end() ? t - length : t;
    }

    const zq_spline& m_curve;
    std::optional<EvenSpeed> m_speed;
    std::vector<Vector> m_places;
    Vector m_middle, m_area;
    double m_reach = 0;
};

Carry carryBetween(const Ring& from, const Ring& to) {
    // Half a turn could go either way: it goes by the way to the next ring.
    const bool isHalfTurn = dot(from.area(), to.area()) < -0.9 * from.area().length() * to.area().length();
    return [start = from.area(), end = to.area(),
            between = isHalfTurn ? to.middle() - from.middle() : from.area()](const Vector& v) {
        return carriedAlong(v, start, between, end);
    };
}

/// Neighbours of which one is turned against the other.
bool areTurned(const zq_spline* before, const zq_spline* section) {
    const Ring beside(*before), ring(*section);
    const auto cornersOf = [](const Ring& its, const Carry& carried) {
        return its.seenCorners(carried, [&](double t) { return its.shareOf(t); });
    };
    return MC_are_turned(cornersOf(beside, carryBetween(beside, ring)), cornersOf(ring, std::identity()));
}

/// Shares of the parameters of one ring, and those of the way round the one that is to run beside it.
std::vector<SharesBeside> cornersBeside(const Ring& beside, const zq_spline& section, const Ring& ring,
                                        const Carry& carried) {
    const RailWays ways(section);
    return MC_corners_beside(beside.seenCorners(carried, [&](double t) { return beside.shareOf(t); }),
                             ring.seenCorners(std::identity(), [&](double t) { return ways.shareAt(t); }));
}

/// The ring has other corners than the one beside it: those that lie beside each other get the same parameters.
bool beginBeside(zq_spline& section, const Ring& ring, const Ring& beside, const Carry& carried) {
    const std::vector<SharesBeside> pairs = cornersBeside(beside, section, ring, carried);
    if (pairs.empty()) return false;
    const RailWays ways(section);
    const double start = ring.knotNear(ways.parameterAt(MC_share_beside(pairs, 0) * ways.length())),
                 before = ways.shareAt(start);
    MC_begin_at(section, start);
    std::vector<SharesBeside> lead{{0, 0}};
    std::vector<double> led;
    const RailWays now(section);
    const Ring begun(section);
    for (const auto& [first, second] : pairs) {
        if (!(first > 0)) continue;
        const double way = second - before, share = way - std::floor(way);
        lead.push_back({share, first});
        led.push_back(begun.knotNear(now.parameterAt(share * now.length())));
    }
    MC_lead_corners(
        section, [&](double way) { return MC_share_beside(lead, way); }, led);
    return true;
}

/// Its arcs end beside the corners of the other ring. Equal ones would pass these at uneven speeds, each at another one: symmetric sections
/// would make an unsymmetric surface.
void endArcsBeside(zq_spline& section, const Ring::Circle& circle, const Ring& beside) {
    std::vector<double> ends{0, 0.25, 0.5, 0.75};
    if (beside.circle()) {
        ends = beside.joints();
    } else if (const std::vector<double> corners = beside.corners(); !corners.empty()) {
        ends.resize(1);
        for (const double corner : corners)
            if (const double share = beside.shareOf(corner); share > 0) ends.push_back(share);
        std::ranges::sort(ends);
    }
    constexpr size_t kMost = 16;
    if (ends.empty() || ends.size() > kMost) return;
    ends.push_back(1);
    const Point start = pointAt(section, section.start());
    ZqOwned<zq_spline> arcs;
    for (size_t i = 0; i + 1 < ends.size(); ++i) {
        ZqOwned<zq_spline> arc(zq_bs_carc_ang(circle.centre.data(), circle.axis.data(), circle.radius,
                                              start.data(), 2 * M_PI * ends[i], 2 * M_PI * ends[i + 1]));
        if (!arc || (arcs && zq_bs_tmerge(arcs.get(), arc.get()) != 0)) return;
        if (!arcs) arcs = std::move(arc);
    }
    zq_set_form_bs(arcs.get());
    zq_spline* made = arcs.release();
    zq_bs_transfer(&made, &section);
}

/// It is turned, so its arcs stay where they are beside the other ring.
void turnLike(zq_spline& section, const Ring::Circle& circle, const Ring& beside, const Carry& carried,
              RingPairs pairs) {
    const Ring ring(section, pairs);
    const Vector middle = ring.middle() - Vector(circle.centre);
    const auto sum = [&](auto likeness) {
        return nurbs::sumBetween(beside.bounds(), [&](double share) {
            return likeness(ring.wayTo(share) + middle, carried(beside.wayTo(share)));
        });
    };
    const double ahead = sum([](const Vector&its, const Vector&place) { return dot(its, place); }),
                 aside = sum([&](const Vector&its, const Vector&place) {
                     return dot(cross(its, place), circle.axis);
                 });
    const double angle = std::atan2(aside, ahead);
    if (std::abs(angle) > 1e-9) zq_rotate(&section, circle.centre.data(), circle.axis.data(), angle);
}

/// `way` leads to where the others begin, if the ring has corners and this isn't told by its neighbour.
void beginLike(zq_spline& section, const Ring& beside, const Ring& sharpOne, const Vector& way,
               bool goesByCorners, RingPairs pairs) {
    const Ring ring(section, pairs);
    const Carry carried = carryBetween(beside, ring);
    if (const auto circle = ring.circle()) {
        endArcsBeside(section, *circle, sharpOne.corners().empty() ? beside : sharpOne);
        return turnLike(section, *circle, beside, carried, pairs);
    }
    std::vector<Vector> places;
    std::ranges::transform(beside.places(), std::back_inserter(places), carried);
    if (goesByCorners && !ring.corners().empty()) return MC_begin_at(section, ring.cornerLike(places, way));
    const double start = ring.startLike(places, beside, carried);
    const bool goesByArcs = pairs == RingPairs::ByParameter && beside.corners().empty();
    MC_begin_at(section,
                goesByArcs ? ring.knotNear(MC_start_beside_arcs(beside.curve(), section, start)) : start);
}

/// Seen along the way from one to the other. Rings that are level with each other, or lie in one place, are compared directly.
bool runOpposite(const Ring& before, const Ring& section) {
    constexpr double kLevel = 0.1;
    const Vector way = section.middle() - before.middle();
    const auto along = [&](const Ring& ring) {
        const double size = ring.area().length() * way.length();
        return size > 0 ? dot(ring.area(), way) / size : 0;
    };
    const double a = along(before), b = along(section);
    if (std::min(std::abs(a), std::abs(b)) > kLevel) return a * b < 0;
    return dot(before.area(), section.area()) < 0;
}

/// From a corner of the leader that most others have, too, all runs on evenly to both sides.
void beginWhereMostTurn(std::span<zq_spline* const> rings, size_t leader, const std::vector<size_t>& corners,
                        RingPairs pairs) {
    const Ring leading(*rings[leader], pairs);
    std::vector<double> met;
    for (size_t i = 0; i < rings.size(); ++i) {
        if (i == leader || corners[i] == 0) continue;
        const Ring ring(*rings[i], pairs);
        for (const SharesBeside& its : cornersBeside(leading, *rings[i], ring, carryBetween(leading, ring)))
            met.push_back(its.first);
    }
    if (met.empty()) return;
    const double start =
        *std::ranges::max_element(met, {}, [&](double share) { return std::ranges::count(met, share); });
    MC_begin_at(*rings[leader], std::lerp(rings[leader]->start(), rings[leader]->end(), start));
}

bool isClosed(const zq_spline* curve) {
    return zq_q_bs_clsd(curve) != 0;
}

}  // namespace

bool MC_sections_run_opposite(const zq_spline& before, const zq_spline& section) {
    if (isClosed(&before) && isClosed(&section)) return runOpposite(Ring(before), Ring(section));
    return MC_curves_run_opposite(&before, &section);
}

void MC_turn_alike(std::span<zq_spline* const> sections) {
    for (size_t i = 1; i < sections.size(); ++i)
        if (MC_sections_run_opposite(*sections[i - 1], *sections[i])) zq_bs_dir_rev(sections[i]);
    if (std::ranges::all_of(sections, isClosed)) MC_begin_alike(sections);
}

void MC_begin_alike(std::span<zq_spline* const> rings, RingPairs pairs) {
    std::vector<zq_spline*> sized;
    std::ranges::copy_if(rings, std::back_inserter(sized),
                         [](const zq_spline* ring) { return !Ring(*ring).isPoint(); });
    if (sized.empty()) return;
    const Point start = pointAt(*sized[0], sized[0]->start());
    for (zq_spline* ring : sized) MC_join_arcs(*ring);
    MC_pass_evenly(sized);
    const auto firstOf = [&](auto suits) {
        return std::ranges::find_if(sized, [=](const zq_spline* ring) { return suits(Ring(*ring)); });
    };
    auto leader = firstOf([](const Ring& ring) { return ring.beginsAtCorner(); });
    if (leader == sized.end()) {
        leader = firstOf([](const Ring& ring) { return !ring.corners().empty(); });
        if (leader != sized.end())
            MC_begin_at(**leader, Ring(**leader).corners()[0]);
        else if (double t = 0; distance(start, pointAt(*sized[0], sized[0]->start())) > ZQ_tol_dist &&
                               zq_cls_pt_bs(sized[0], start.data(), &t) == 1)
            MC_begin_at(*sized[0], t);
    }
    const size_t from = leader == sized.end() ? 0 : leader - sized.begin();
    std::vector<size_t> counts;  // of corners
    for (const zq_spline* ring : sized) counts.push_back(Ring(*ring).corners().size());
    const size_t sharp = counts.size() - std::ranges::count(counts, 0);
    const bool areUnlike = sharp > 1 && (std::ranges::count(counts, counts[from]) < std::ssize(counts) ||
                                         std::ranges::adjacent_find(sized, areTurned) != sized.end());
    if (areUnlike) beginWhereMostTurn(sized, from, counts, pairs);
    // Carried from ring to ring, as along a rail: a direction of the world would twist what bends.
    const Vector way = Ring(*sized[from]).places()[0];
    for (const int step : {1, -1}) {
        Vector carried = way;
        size_t last = from;                                          // one that has corners, if any has
        for (size_t i = from + step; i < sized.size(); i += step) {  // below 0 it wraps round
            const Ring beside(*sized[i - step], pairs), ring(*sized[i], pairs), sharpOne(*sized[last], pairs);
            carried = carryBetween(beside, ring)(carried);
            const bool areAlike = !areUnlike || counts[last] == counts[i];
            if (counts[i] > 0) last = i;
            if (areUnlike && counts[i] > 0 &&
                beginBeside(*sized[i], ring, sharpOne, carryBetween(sharpOne, ring)))
                continue;
            beginLike(*sized[i], beside, sharpOne, carried, areAlike, pairs);
        }
    }
}
