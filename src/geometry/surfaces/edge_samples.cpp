/*
 * Measures how two contact curves lying on surfaces meet: the gap in space, the angle between
 * their normals and the difference in curvature. EdgeSampler turns a parameter into a point,
 * tangent, normal and uv, and finds the parameter nearest to a point. MS_measure_contact_pair
 * gathers parameters on the first contact, pairs each with its nearest place on the second, and
 * keeps the results that exceed the limits asked for. Pairs that couldn't be measured stay in the
 * lists but carry no weight in averages or extremes.
 */
#include "geometry/surfaces/edge_samples.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "application/tolerances.h"
#include "geometry/curves/continuity.h"
#include "geometry/curves/samples.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_measure.h"

using qxLinear::Point;
using qxLinear::Vector;

// The contact needs a space curve, since start() and end() dereference it unchecked. The search is
// shared, so copying a sampler into a lambda doesn't build it again.
EdgeSampler::EdgeSampler(const MoContact& contact)
    : m_contact(contact), m_search(std::make_shared<nurbs::CurveSearch>(m_contact.xyzCurve(true))) {}

double EdgeSampler::start() const {
    return m_contact.xyzCurve(true)->start();
}
double EdgeSampler::end() const {
    return m_contact.xyzCurve(true)->end();
}

// Parameters outside the curve are clamped, and sample.t holds the clamped value. Whatever can't
// be evaluated keeps the value that MS_EdgeSample starts with.
MS_EdgeSample EdgeSampler::at(double t) const {
    MS_EdgeSample sample;
    sample.t = std::clamp(t, start(), end());
    if (const auto place = m_contact.evaluateDerivatives(sample.t))
        sample.point = place->point, sample.tangent = place->first;
    if (const auto normal = m_contact.evaluateNormal(sample.t)) sample.normal = Vector(*normal);
    if (const zq_spline* line = m_contact.uvCurve()) zq_eval_bs_0(sample.t, line, sample.uv);
    return sample;
}

// The search on the space curve gives a first guess, which up to four steps refine against the
// contact's own evaluation. The distance is the search's, taken before refinement. The result can
// lie beyond the ends, because the unclamped step is kept; at() clamps it, and other callers must
// handle it themselves.
double EdgeSampler::nearest(const Point& point, double* distance) const {
    nurbs::CurvePoint found;
    m_search->closest(point.data(), found);
    if (distance) *distance = found.distance;
    double t = found.t, next = t, closest = std::numeric_limits<double>::infinity();
    for (int i = 0; i < 4; ++i) {  // curves in space follow those on surfaces only nearly
        const double inside = std::clamp(next, start(), end());
        const auto at = m_contact.evaluateDerivatives(inside);
        if (!at) break;
        const Vector way = point - at->point;
        if (way.length2() > closest) break;  // where a curve turns back, a step can lead far away
        closest = way.length2(), t = next;
        const double speed2 = at->first.length2();
        if (!(speed2 > 0)) break;
        // Projects the remaining way onto the tangent and converts it to parameter units. With a
        // tangent of length 2 and a point 3 ahead along it, the step is 6 / 4 = 1.5.
        next = inside + dot(way, at->first) / speed2;
    }
    return t;
}

std::optional<double> EdgeSampler::curvature(const MS_EdgeSample& sample, const Vector& direction) const {
    double value;
    const zq_surface* surface = m_contact.surface(true);
    if (!surface || zq_curva_srf_ns(sample.uv[0], sample.uv[1], surface, direction.data(), 0, &value) != 0)
        return std::nullopt;
    return value;
}

// ---- Lists

void MO_measure_list_prune(MO_MeasureList& list, double limit) {
    // A value equal to the limit goes too. Unmeasured pairs stay, so a list that isn't empty
    // doesn't prove that a limit was exceeded.
    std::erase_if(list, [&](const MO_MeasurePair& pair) { return pair.isMeasured && pair.value <= limit; });
}

double MO_measure_list_average(const MO_MeasureList& list) {
    const auto count = std::ranges::count_if(list, &MO_MeasurePair::isMeasured);
    const double sum = std::accumulate(list.begin(), list.end(), 0.0, [](double before, const auto& pair) {
        return before + (pair.isMeasured ? pair.value : 0);
    });
    // Zero also stands for "nothing measured". After pruning, this is the average of the remaining
    // values only, not of the whole edge.
    return count ? sum / static_cast<double>(count) : 0;
}

namespace {

// A sign of -1 turns the search for the largest into one for the smallest: of 3 and 5, -3 wins.
// The first of equal values is kept. The pointer leads into the list and is null if nothing was
// measured.
const MO_MeasurePair* foremost(const MO_MeasureList& list, double sign) {
    const MO_MeasurePair* best = nullptr;
    for (const MO_MeasurePair& pair : list)
        if (pair.isMeasured && (!best || sign * pair.value > sign * best->value)) best = &pair;
    return best;
}

}  // namespace

const MO_MeasurePair* MO_measure_list_max(const MO_MeasureList& list) {
    return foremost(list, 1);
}
const MO_MeasurePair* MO_measure_list_min(const MO_MeasureList& list) {
    return foremost(list, -1);
}

// ---- Pairs

namespace {

/// Planes have no sides: from 0 to a right angle.
double foldedAngle(double angle) {
    // The remainder lies within a quarter turn either way, so 170 degrees becomes -10 and then 10.
    return std::abs(std::remainder(angle, std::numbers::pi));
}

std::vector<double> placesOf(const MoContact& contact, int perSpan) {
    const zq_cpl points = MC_cpl_sample_bs(contact.xyzCurve(true), perSpan);
    std::vector<double> places;
    // The fourth component of a sample is its parameter on the curve.
    for (int i = 0; i < points.count(); ++i) places.push_back(points.point(i)[3]);
    return places;
}

}  // namespace

std::optional<PairAnswer> MS_measure_contact_pair(const MoContact& first, const MoContact& second,
                                                  const PairQuestion& question) {
    for (const MoContact* contact : {&first, &second})
        if (!contact->isOnSurface() || !contact->xyzCurve(true)) return std::nullopt;
    const EdgeSampler own(first), other(second);

    std::vector<double> places = placesOf(first, question.perSpan);
    // Places sampled on the second contact are carried over to the first, so that detail on either
    // side gets measured. Those that land on or past an end are dropped.
    for (const double t : placesOf(second, question.perSpan)) {
        const double facing = own.nearest(other.at(t).point);
        if (facing > own.start() && facing < own.end()) places.push_back(facing);
    }
    // Sorting has to come first, as unique compares only neighbours.
    std::ranges::sort(places);
    const auto same = std::ranges::unique(
        places, [](double a, double b) { return std::abs(a - b) <= get_knot_tolerance(); });
    places.erase(same.begin(), same.end());

    PairAnswer answer;
    for (const double t : places) {
        MO_MeasurePair pair;
        pair.first = own.at(t);
        double gap;
        pair.second = other.at(other.nearest(pair.first.point, &gap));
        // The gap counts at every place, even where a normal is missing.
        answer.gap = std::max(answer.gap, gap);
        const Vector &n = pair.first.normal, &m = pair.second.normal;
        pair.isMeasured = n.length2() > 0 && m.length2() > 0;
        if (question.angle) {
            // The intended angle runs evenly from one end to the other: between 0 and 90 degrees
            // it is 45 halfway, so normals 50 degrees apart there deviate by 5. The code works in
            // radians.
            const double meant = std::lerp(question.meetAt[0], question.meetAt[1],
                                           (t - own.start()) / (own.end() - own.start()));
            pair.value =
                std::abs(foldedAngle(std::atan2(cross(n, m).length(), dot(n, m))) - foldedAngle(meant));
            // Stored before the curvature step, which overwrites the same pair's value and flag.
            answer.angles.push_back(pair);
        }
        if (question.curvature) {
            // Square to the edge and tangent to the second surface. Both curvatures are taken in
            // this one direction, or they couldn't be compared.
            const Vector across = cross(m, pair.first.tangent);
            const auto a = own.curvature(pair.first, across), b = other.curvature(pair.second, across);
            pair.isMeasured = pair.isMeasured && a && b;
            // Opposite normals give the same bend opposite signs, so 0.2 and -0.2 then count as
            // equal.
            pair.value = pair.isMeasured ? MO_G2_deviation(*a, dot(n, m) < 0 ? -*b : *b) : 0;
            answer.curvatures.push_back(pair);
        }
    }
    if (question.angle) MO_measure_list_prune(answer.angles, *question.angle);
    if (question.curvature) MO_measure_list_prune(answer.curvatures, *question.curvature);
    return answer;
}
