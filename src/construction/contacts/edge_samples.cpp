#include "construction/contacts/edge_samples.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/chains/continuity.h"
#include "shapes/curves/samples.h"
#include "shapes/reading/curvature.h"

using qxLinear::Point;
using qxLinear::Vector;

EdgeSampler::EdgeSampler(const MoContact& contact)
    : m_contact(contact), m_search(std::make_shared<nurbs::CurveSearch>(m_contact.xyzCurve(true))) {}

double EdgeSampler::start() const {
    return m_contact.xyzCurve(true)->start();
}
double EdgeSampler::end() const {
    return m_contact.xyzCurve(true)->end();
}

// ---- Where to look

namespace {

/// Finds where a curve in the parameters of a surface enters another one of its spans.
class SpanWalk {
 public:
    SpanWalk(const zq_spline& uvCurve, const zq_surface& surface) : m_curve(uvCurve), m_surface(surface) {}

    void addCrossings(double from, double to, std::vector<double>& found) const {
        search(from, spansAt(from), to, spansAt(to), found);
    }

 private:
    using Spans = std::array<int, 2>;
    Spans spansAt(double t) const {
        double uv[2];
        zq_eval_bs_0(t, &m_curve, uv);
        return {spanOf(m_surface.u, uv[0]), spanOf(m_surface.v, uv[1])};
    }
    /// Along a knot the curve doesn't change sides with every digit.
    static int spanOf(const zq_surface::Direction& d, double t) {
        return nurbs::findSpan(d.knots.data(), d.degree, d.spans, t + get_knot_tolerance());
    }
    void search(double from, Spans first, double to, Spans last, std::vector<double>& found) const {
        if (first == last) return;
        const double middle = (from + to) / 2;
        if (to - from <= get_knot_tolerance() || middle <= from || middle >= to)
            return found.push_back(middle);
        const Spans between = spansAt(middle);
        search(from, first, middle, between, found);
        search(middle, between, to, last, found);
    }

    const zq_spline& m_curve;
    const zq_surface& m_surface;
};

/// Sorted, each once.
void tidy(std::vector<double>& places) {
    std::ranges::sort(places);
    const auto same = std::ranges::unique(
        places, [](double a, double b) { return std::abs(a - b) <= get_knot_tolerance(); });
    places.erase(same.begin(), same.end());
}

}  // namespace

std::vector<double> EdgeSampler::places(int inSpan) const {
    constexpr int kSteps = 8;  // in each span: a curve that leaves and comes back in between is missed
    const zq_spline& curve = *m_contact.xyzCurve(true);
    std::vector<double> ends(curve.knots.begin() + curve.degree - 1,
                             curve.knots.begin() + curve.degree + curve.spans);
    tidy(ends);
    if (const zq_spline* uvCurve = m_contact.uvCurve()) {
        const SpanWalk walk(*uvCurve, *m_contact.surface(true));
        const std::vector<double> knots = ends;
        for (size_t i = 0; i + 1 < knots.size(); ++i)
            for (int k = 0; k < kSteps; ++k)
                walk.addCrossings(std::lerp(knots[i], knots[i + 1], k / double{kSteps}),
                                  std::lerp(knots[i], knots[i + 1], (k + 1) / double{kSteps}), ends);
        tidy(ends);
    }
    constexpr int kMostInSpan = 10000;  // more tell nothing new, and nobody waits for them
    inSpan = std::min(inSpan, kMostInSpan);
    std::vector<double> places;
    for (size_t i = 0; i + 1 < ends.size(); ++i)
        for (int k = 0; k <= inSpan; ++k)
            places.push_back(std::lerp(ends[i], ends[i + 1], k / (inSpan + 1.0)));
    places.push_back(ends.back());
    return places;
}

std::vector<double> EdgeSampler::placesInSteps(double step) const {
    const ZqOwned<zq_curve> curve(zq_crv_bs(zq_copy(m_contact.xyzCurve(true))));
    std::vector<double> places;
    for (const bool fromEnd : {false, true}) {
        const zq_cpl points = MC_cpl_sample_crv_by_length(curve.get(), step, {}, fromEnd);
        for (int i = 0; i < points.count(); ++i) places.push_back(points.point(i)[3]);
    }
    tidy(places);
    return places;
}

MS_EdgeSample EdgeSampler::at(double t) const {
    MS_EdgeSample sample;
    sample.t = std::clamp(t, start(), end());
    if (const auto place = m_contact.evaluateDerivatives(sample.t))
        sample.point = place->point, sample.tangent = place->first;
    if (const auto normal = m_contact.evaluateNormal(sample.t)) sample.normal = Vector(*normal);
    if (const zq_spline* line = m_contact.uvCurve()) zq_eval_bs_0(sample.t, line, sample.uv);
    return sample;
}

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
        next = inside + dot(way, at->first) / speed2;
    }
    return t;
}

std::optional<MO_JointBend> EdgeSampler::bend(const MS_EdgeSample& sample, const Vector& direction) const {
    double value;
    const zq_surface* surface = m_contact.surface(true);
    if (!surface || zq_curva_srf_ns(sample.uv[0], sample.uv[1], surface, direction.data(), 0, &value) != 0)
        return std::nullopt;
    const SurfaceCurvatures all = MS_curvatures_at(surface, sample.uv[0], sample.uv[1]);
    return MO_JointBend{value, std::abs(all.values[static_cast<int>(CurvatureKind::Most)])};
}

// ---- Lists

void MO_measure_list_prune(MO_MeasureList& list, double limit) {
    std::erase_if(list, [&](const MO_MeasurePair& pair) { return pair.isMeasured && pair.value <= limit; });
}

double MO_measure_list_average(const MO_MeasureList& list) {
    const auto count = std::ranges::count_if(list, &MO_MeasurePair::isMeasured);
    const double sum = std::accumulate(list.begin(), list.end(), 0.0, [](double before, const auto& pair) {
        return before + (pair.isMeasured ? pair.value : 0);
    });
    return count ? sum / static_cast<double>(count) : 0;
}

namespace {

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
    return std::abs(std::remainder(angle, std::numbers::pi));
}

}  // namespace

std::optional<PairAnswer> MS_measure_contact_pair(const MoContact& first, const MoContact& second,
                                                  const PairQuestion& question) {
    for (const MoContact* contact : {&first, &second})
        if (!contact->isOnSurface() || !contact->xyzCurve(true)) return std::nullopt;
    const EdgeSampler own(first), other(second);

    std::vector<double> places = own.places(question.perSpan);
    for (const double t : other.places(question.perSpan)) {
        const double facing = own.nearest(other.at(t).point);
        if (facing > own.start() && facing < own.end()) places.push_back(facing);
    }
    tidy(places);

    PairAnswer answer;
    for (const double t : places) {
        MO_MeasurePair pair;
        pair.first = own.at(t);
        double gap;
        pair.second = other.at(other.nearest(pair.first.point, &gap));
        answer.gap = std::max(answer.gap, gap);
        const Vector &n = pair.first.normal, &m = pair.second.normal;
        pair.isMeasured = n.length2() > 0 && m.length2() > 0;
        if (question.angle) {
            const double meant = std::lerp(question.meetAt[0], question.meetAt[1],
                                           (t - own.start()) / (own.end() - own.start()));
            pair.value =
                std::abs(foldedAngle(std::atan2(cross(n, m).length(), dot(n, m))) - foldedAngle(meant));
            answer.angles.push_back(pair);
        }
        if (question.curvature) {
            const Vector across = cross(m, pair.first.tangent);
            const auto a = own.bend(pair.first, across);
            auto b = other.bend(pair.second, across);
            if (b && dot(n, m) < 0) b->across = -b->across;
            pair.isMeasured = pair.isMeasured && a && b;
            pair.value = pair.isMeasured ? MO_G2_deviation_across(*a, *b) : 0;
            answer.curvatures.push_back(pair);
        }
    }
    if (question.angle) MO_measure_list_prune(answer.angles, *question.angle);
    if (question.curvature) MO_measure_list_prune(answer.curvatures, *question.curvature);
    return answer;
}
