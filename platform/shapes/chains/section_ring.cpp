/*
 * Samples a closed spline at even shares of its domain or of its length, and integrates its middle
 * and its area vector, all once, in the constructor. Comparisons between two rings work on ways
 * out of these middles, so it doesn't matter where the rings lie. The search for a start tries the
 * samples first and then refines by integrals. The functions at the end carry the ways of one ring
 * into the plane of another, which gives the searches what they compare with.
 */
#include "shapes/chains/section_ring.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/rail_ways.h"

using nurbs::pointAt;
using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr int kPlaces = 64;

// Negative shares wrap, too: 1.25 gives 0.25, -0.25 gives 0.75, and 1 gives 0.
double inTurn(double share) {
    return share - std::floor(share);
}

/// Each once.
std::vector<double> inOrder(std::vector<double> bounds) {
    constexpr double kSame = 1e-9;
    std::ranges::sort(bounds);
    // Sorting comes first so that b - a can't fall below 0. Of values that lie this close the
    // lowest stays.
    const auto rest = std::ranges::unique(bounds, [=](double a, double b) { return b - a < kSame; });
    bounds.erase(rest.begin(), rest.end());
    return bounds;
}

}  // namespace

SectionRing::SectionRing(const zq_spline& curve, RingPairs pairs) : m_curve(curve) {
    // Has to come before the rest: parameter() and bounds() go by length only once m_speed is
    // there.
    if (pairs == RingPairs::ByLength) m_speed.emplace(curve, 1e-6), m_ways.emplace(curve);
    for (int i = 0; i < kPlaces; ++i) m_places.emplace_back(pointAt(curve, parameter(double(i) / kPlaces)));
    const nurbs::SplineView view(curve);
    const double once = curve.end() - curve.start();
    nurbs::forPlacesBetween(bounds(), [&](double share, double weight) {
        double place[2 * 5] = {};
        nurbs::evaluate(view, parameter(share), 1, place);
        Vector way(place + curve.dim);
        // Makes it the derivative by share, not by parameter: scaled by the whole domain, or by
        // length a tangent as long as the whole curve.
        way *= m_speed && way.length() > 0 ? m_speed->length() / way.length() : once;
        // Place times way, summed round a loop, is twice its area along its normal: a unit circle
        // that runs counter-clockwise in the xy plane gives (0, 0, 2 pi).
        m_middle += Vector(place) * weight, m_area += cross(Vector(place), way) * weight;
    });
    // The middle is known only now. From here on the samples are ways out of it, so circle() has
    // to add it again.
    for (Vector& place : m_places) place -= m_middle;
}

bool SectionRing::isPoint() const {
    return std::ranges::all_of(m_places, [](const Vector& place) { return place.length() < ZQ_tol_dist; });
}

std::vector<double> SectionRing::joints() const {
    std::vector<double> found{0};
    if (m_speed) {
        for (const double way : m_speed->joints()) found.push_back(way / m_speed->length());
    } else {
        // A repeated knot counts once, as its share has to exceed the last one found: knots 0 0 0
        // 1 1 4 4 4 give the shares 0 and 0.25.
        for (const double knot : m_curve.knots)
            if (const double share = (knot - m_curve.start()) / (m_curve.end() - m_curve.start());
                share > found.back() && share < 1)
                found.push_back(share);
    }
    // Even the 0 goes then. An empty list makes bounds() take 64 even stretches.
    if (found.size() > kPlaces) found.clear();
    return found;
}

std::vector<double> SectionRing::bounds() const {
    std::vector<double> bounds = joints();
    // Quarters are mixed in to keep the stretches short: joints at 0 and 0.3 give 0, 0.25, 0.3,
    // 0.5, 0.75 and 1.
    const int even = bounds.empty() ? kPlaces : 4;
    for (int i = 0; i <= even; ++i) bounds.push_back(double(i) / even);
    return inOrder(std::move(bounds));
}

std::optional<SectionRing::Circle> SectionRing::circle() const {
    Circle its;
    if (zq_pro_cir(&m_curve, its.centre.data(), &its.radius, its.axis.data()) != 1) return std::nullopt;
    constexpr double kExact = 1e-9;
    // What zq_pro_cir found has to hold at each sample, both in distance from the centre and in
    // height above the plane.
    for (const Vector& place : m_places) {
        const Vector from = place + m_middle - Vector(its.centre);
        if (std::abs(from.length() - its.radius) > kExact * its.radius ||
            std::abs(dot(from, its.axis)) > kExact * its.radius)
            return std::nullopt;
    }
    // The axis points along the area, so the ring runs counter-clockwise about it. The angles of
    // inArcs() and turnLike() count on that.
    if (dot(its.axis, m_area) < 0) its.axis *= -1;
    return its;
}

ZqOwned<zq_spline> SectionRing::Circle::inArcs(const Point& start, std::span<const double> ends) const {
    ZqOwned<zq_spline> arcs;
    for (size_t i = 0; i + 1 < ends.size(); ++i) {
        // Shares become angles counted from `start`: 0, 0.25 and 1 give one arc of 90 degrees and
        // one of 270.
        ZqOwned<zq_spline> arc(zq_bs_carc_ang(centre.data(), axis.data(), radius, start.data(),
                                              2 * M_PI * ends[i], 2 * M_PI * ends[i + 1]));
        if (!arc || (arcs && zq_bs_tmerge(arcs.get(), arc.get()) != 0)) return nullptr;
        if (!arcs) arcs = std::move(arc);
    }
    if (arcs) zq_set_form_bs(arcs.get());
    return arcs;
}

std::vector<double> SectionRing::corners() const {
    std::vector<double> corners = MC_corners_along(m_curve);
    if (MC_begins_at_corner(m_curve)) corners.insert(corners.begin(), m_curve.start());
    return corners;
}

std::vector<SeenCorner> SectionRing::seenCorners(const Carry& carried) const {
    static const double kSeen = std::cos(qxLinear::toRadians(15));
    std::vector<double> sharp = nurbs::kinks(&m_curve, kSeen);
    if (MC_begins_at_corner(m_curve, kSeen)) sharp.insert(sharp.begin(), m_curve.start());
    if (sharp.empty()) return {};
    const double size = std::sqrt(m_area.length());
    std::vector<SeenCorner> seen;
    // Divided by the root of the area, corners of a small ring and a large one can be compared.
    // The halfway places wait for the next loop, since each needs the corner that follows.
    for (const double t : sharp) seen.push_back({m_ways->shareAt(t), carried(from(t)) / size, {}});
    for (size_t i = 0; i < seen.size(); ++i) {
        // After the last corner comes the first, one turn on: corners at 0.3 and 0.9 give (0.9 +
        // 1.3) / 2 = 1.1, which is 0.1. A single corner gets the place opposite.
        const double next = i + 1 < seen.size() ? seen[i + 1].at : seen[0].at + 1;
        const double halfway = inTurn(std::midpoint(seen[i].at, next));
        seen[i].halfway = carried(from(m_ways->parameterAt(halfway * m_ways->length()))) / size;
    }
    return seen;
}

// Tries the corners as the start and pairs the rest in turn: from corner 2 of four, 2 3 0 1 go
// with 0 1 2 3. The smallest sum of distances wins. Needs a corner, and as many on the ring
// before.
double SectionRing::cornerBeside(const SectionRing& before, const Carry& carried) const {
    const auto placesOf = [](const SectionRing& ring, const std::vector<double>& corners) {
        std::vector<Vector> places;
        const double size = std::sqrt(ring.m_area.length());
        for (const double t : corners) places.push_back(ring.from(t) / size);
        return places;
    };
    std::vector<double> all = corners();
    const std::vector<Vector> own = placesOf(*this, all);
    std::vector<Vector> others = placesOf(before, before.corners());
    std::ranges::transform(others, others.begin(), carried);
    // Of a polyline that is all but smooth, those that lie in about the same direction.
    constexpr size_t kMost = 32;
    std::vector<size_t> tried(all.size());
    std::iota(tried.begin(), tried.end(), 0);
    const auto apart = [&](size_t corner) { return (own[corner] - others[0]).length(); };
    std::ranges::sort(tried, {}, apart);
    // Each try sums over all corners, so only those nearest to the other ring's first corner are
    // tried.
    if (tried.size() > kMost) tried.resize(kMost);
    return all[*std::ranges::min_element(tried, {}, [&](size_t start) {
        double sum = 0;
        for (size_t i = 0; i < own.size(); ++i) sum += (own[(start + i) % own.size()] - others[i]).length();
        return sum;
    })];
}

double SectionRing::startLike(const RingBeside& beside) const {
    std::vector<Vector> places;
    for (int i = 0; i < kPlaces; ++i) places.push_back(beside.wayTo(double(i) / kPlaces));
    std::vector<double> likenesses(kPlaces);
    for (int k = 0; k < kPlaces; ++k)
        for (int i = 0; i < kPlaces; ++i) likenesses[k] += dot(m_places[(k + i) % kPlaces], places[i]);
    // This is only as fine as the samples, 1/64 of a turn. The search below starts from its two
    // neighbours.
    const auto best = std::ranges::max_element(likenesses) - likenesses.begin();
    // Places alone would tell another start wherever the rings begin.
    const std::vector<double> own = joints();
    // The slope of the likeness as the start moves, up to a positive factor: it passes from above
    // 0 to below at the best start. The ring's own joints shift with the start, so they bound the
    // integral as well.
    const auto growth = [&](double start) {
        std::vector<double> bounds = beside.bounds;
        for (const double joint : own) bounds.push_back(inTurn(joint - start));
        return nurbs::sumBetween(inOrder(std::move(bounds)), [&](double share) {
            Vector way = nurbs::wayAt(m_curve, parameter(start + share));
            if (m_speed) way.normalize();
            return dot(way, beside.wayTo(share));
        });
    };
    double low = (best - 1.) / kPlaces, high = (best + 1.) / kPlaces, found = double(best) / kPlaces,
           atLow = growth(low), atHigh = growth(high);
    // False position: slopes of 3 and -1 put the next try three quarters of the way up. Without a
    // change of sign the best sample stays, and a slope of exactly 0 ends the search.
    for (double moved = high - low; atLow > 0 && atHigh < 0 && moved > 1e-7;) {
        const double next = low + (high - low) * atLow / (atLow - atHigh), its = growth(next);
        moved = std::abs(next - std::exchange(found, next));
        (its > 0 ? low : high) = next, (its > 0 ? atLow : atHigh) = its;
    }
    // `found` is a share and may lie below 0 or above 1; the result is a parameter of the curve.
    return MC_knot_near(m_curve, parameter(found));
}

// Turning by an angle makes the likeness ahead * cos + aside * sin, which is greatest at
// atan2(aside, ahead). Where the other ring is a quarter turn on, `ahead` is 0 and the answer is
// pi / 2.
double SectionRing::turnLike(const Circle& circle, const RingBeside& beside) const {
    const Vector middle = m_middle - Vector(circle.centre);
    double ahead = 0, aside = 0;
    nurbs::forPlacesBetween(beside.bounds, [&](double share, double weight) {
        const Vector its = wayTo(share) + middle, way = beside.wayTo(share);
        ahead += weight * dot(its, way), aside += weight * dot(cross(its, way), circle.axis);
    });
    return std::atan2(aside, ahead);
}

Vector SectionRing::from(double t) const {
    return Vector(pointAt(m_curve, t)) - m_middle;
}

double SectionRing::parameter(double share) const {
    // A share of 1 gives the start, not the end, which on a closed ring is the same place.
    return m_speed ? m_speed->parameterAt(inTurn(share) * m_speed->length())
                   : std::lerp(m_curve.start(), m_curve.end(), inTurn(share));
}

double MC_knot_near(const zq_spline& ring, double t) {
    constexpr double kSliver = 1e-4;
    // On a domain from 0 to 10 with a knot at 4, 4.0005 becomes 4, while 4.002 stays. The knots at
    // both ends count, too.
    for (const double knot : ring.knots)
        if (std::abs(knot - t) < kSliver * (ring.end() - ring.start())) return knot;
    return t;
}

Carry MC_carry_between(const SectionRing& from, const SectionRing& to) {
    // Half a turn could go either way: it goes by the way to the next ring.
    const bool isHalfTurn = dot(from.area(), to.area()) < -0.9 * from.area().length() * to.area().length();
    // Copies the vectors, so the result may outlive both rings. Without a half turn `between`
    // equals `start`, and the first of the two turns changes nothing.
    return [start = from.area(), end = to.area(),
            between = isHalfTurn ? to.middle() - from.middle() : from.area()](const Vector& v) {
        return MC_turned_along(MC_turned_along(v, start, between), between, end);
    };
}

RingBeside MC_carried_beside(const SectionRing& before, Carry carried) {
    // Unlike a Carry, this keeps a reference: `before` has to outlive the result.
    return {[&before, carried = std::move(carried)](double share) { return carried(before.wayTo(share)); },
            before.bounds()};
}
