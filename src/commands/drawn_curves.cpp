#include "commands/drawn_curves.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <iterator>
#include <map>
#include <numeric>
#include <unordered_set>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "scene/shapes/surface_curves.h"

namespace {

/// How far a curve may have moved in the parameters, and still counts as the same.
double slackOn(const zq_surface& surface) {
    return 0.01 * std::hypot(surface.u.end() - surface.u.start(), surface.v.end() - surface.v.start());
}

/// Where a curve on a surface lies, whichever way it runs.
class UvCourse {
 public:
    explicit UvCourse(const zq_spline& curve) {
        zq_eval_bs_0(curve.start(), &curve, m_start);
        zq_eval_bs_0(std::midpoint(curve.start(), curve.end()), &curve, m_middle);
        zq_eval_bs_0(curve.end(), &curve, m_end);
    }
    double betweenEnds() const { return std::midpoint(m_start[0], m_end[0]); }
    double endsFrom(const UvCourse& other) const {
        return std::min(far(m_start, other.m_start) + far(m_end, other.m_end),
                        far(m_start, other.m_end) + far(m_end, other.m_start));
    }
    double middleFrom(const UvCourse& other) const { return far(m_middle, other.m_middle); }

 private:
    static double far(const double* a, const double* b) { return std::hypot(a[0] - b[0], a[1] - b[1]); }
    double m_start[4] = {}, m_middle[4] = {}, m_end[4] = {};
};

class Standing {
 public:
    Standing(const zq_surface& surface, const CurveOutputs& outputs) : m_slack(slackOn(surface)) {
        for (MO_Curve_on_Surface* output : outputs) {
            if (!output) continue;
            const UvCourse course(*output->spline);
            m_all.emplace(course.betweenEnds(), std::pair(course, output));
        }
    }
    /// Takes the one that lies where this curve does. Null when there is none.
    template <class Condition>
    MO_Curve_on_Surface* take(const zq_spline& curve, Condition mayBe) {
        const UvCourse course(curve);
        const double place = course.betweenEnds();
        auto nearest = m_all.end();
        double least = HUGE_VAL;
        for (auto at = m_all.lower_bound(place - m_slack); at != m_all.upper_bound(place + m_slack); ++at) {
            const auto& [other, output] = at->second;
            if (course.endsFrom(other) > m_slack || course.middleFrom(other) >= least || !mayBe(*output))
                continue;
            least = course.middleFrom(other);
            nearest = at;
        }
        return nearest == m_all.end() ? nullptr : m_all.extract(nearest).mapped().second;
    }

 private:
    const double m_slack;
    std::multimap<double, std::pair<UvCourse, MO_Curve_on_Surface*>> m_all;
};

}  // namespace

bool MO_are_where_they_stood(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                             CurveOutputs& outputs) {
    if (outputs.size() != curves.size()) return false;
    if (curves.size() < 2) return true;
    Standing standing(surface, outputs);
    CurveOutputs ordered;
    for (const zq_spline* curve : curves) {
        MO_Curve_on_Surface* const its = standing.take(*curve, [](const auto&) { return true; });
        if (!its) return false;
        ordered.emplace_back(its);
    }
    outputs = std::move(ordered);
    return true;
}

void MO_follow_drawn(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                     const std::vector<CosInside>& insides, CurveOutputs& outputs) {
    if (outputs.size() < 2 && curves.size() < 2) return;
    Standing standing(surface, outputs);
    CurveOutputs ordered(curves.size());
    std::unordered_set<const MO_Curve_on_Surface*> found;
    for (size_t i = 0; i < curves.size(); ++i)
        found.insert(ordered[i].value = standing.take(*curves[i], [&](const MO_Curve_on_Surface& its) {
            return MO_cos_inside(&its) == insides[i];
        }));
    std::map<CosInside, std::deque<MO_Curve_on_Surface*>> rest;
    for (MO_Curve_on_Surface* output : outputs)
        if (output && !found.contains(output)) rest[MO_cos_inside(output)].push_back(output);
    const auto giveFrom = [&](std::deque<MO_Curve_on_Surface*>& from, Output<MO_Curve_on_Surface*>& to) {
        if (to || from.empty()) return;
        to.value = from.front();
        from.pop_front();
    };
    for (size_t i = 0; i < curves.size(); ++i) giveFrom(rest[insides[i]], ordered[i]);
    for (auto& output : ordered)
        for (auto& [inside, others] : rest) giveFrom(others, output);
    for (const auto& [inside, others] : rest) ordered.insert(ordered.end(), others.begin(), others.end());
    outputs = std::move(ordered);
}

// ---- Rings

namespace {

class Seams {
 public:
    explicit Seams(const zq_surface& surface) : m_surface(surface), m_slack(slackOn(surface)) {
        int u = 0, v = 0;
        zq_q_srfp(&surface, ZQ_tol_knot, ZQ_tol_dist, &u, &v);
        m_closes[0] = u != ZQ_FORM_OPEN, m_closes[1] = v != ZQ_FORM_OPEN;
    }
    bool areAny() const { return m_closes[0] || m_closes[1]; }

    /// One goes on behind a seam as the other.
    bool part(const zq_spline& a, const zq_spline& b) const {
        for (const double s : {a.start(), a.end()})
            for (const double t : {b.start(), b.end()}) {
                double p[4] = {}, q[4] = {};
                zq_eval_bs_0(s, &a, p), zq_eval_bs_0(t, &b, q);
                for (const int c : {0, 1}) {
                    const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
                    const double period = direction.end() - direction.start();
                    if (m_closes[c] && std::abs(std::abs(p[c] - q[c]) - period) <= 1e-3 * period &&
                        std::abs(p[1 - c] - q[1 - c]) <= m_slack)
                        return true;
                }
            }
        return false;
    }

    /// For each curve the first one of its ring.
    std::vector<size_t> rings(const std::vector<const zq_spline*>& curves) const {
        std::vector<size_t> first(curves.size());
        std::iota(first.begin(), first.end(), size_t{0});
        std::vector<size_t> cut;  // the others reach no seam
        for (size_t i = 0; i < curves.size(); ++i)
            if (endsOnSeam(*curves[i])) cut.push_back(i);
        for (const size_t i : cut)
            for (const size_t j : cut)
                if (j < i && first[i] != first[j] && part(*curves[i], *curves[j])) {
                    const auto [low, high] = std::minmax(first[i], first[j]);
                    std::ranges::replace(first, size_t{high}, size_t{low});
                }
        return first;
    }

 private:
    bool endsOnSeam(const zq_spline& curve) const {
        for (const double t : {curve.start(), curve.end()}) {
            double p[4] = {};
            zq_eval_bs_0(t, &curve, p);
            for (const int c : {0, 1}) {
                const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
                const double near = 1e-3 * (direction.end() - direction.start());
                if (m_closes[c] && (p[c] - direction.start() <= near || direction.end() - p[c] <= near))
                    return true;
            }
        }
        return false;
    }

    const zq_surface& m_surface;
    const double m_slack;
    bool m_closes[2];
};

}  // namespace

std::vector<DrawnRing> MO_rings_over_seams(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                                           const std::vector<CosInside>& insides,
                                           const CurveOutputs& outputs) {
    if (curves.size() + outputs.size() < 4 || !std::ranges::all_of(outputs, &CurveOutputs::value_type::value))
        return {};
    const Seams seams(surface);
    if (!seams.areAny()) return {};
    std::vector<const zq_spline*> standing;
    for (const MO_Curve_on_Surface* output : outputs) standing.push_back(output->spline);
    const std::vector<size_t> now = seams.rings({curves.begin(), curves.end()}),
                              before = seams.rings(standing);
    std::map<size_t, DrawnRing> rings, former;
    for (size_t i = 0; i < now.size(); ++i) rings[now[i]].parts.push_back(i);
    for (size_t i = 0; i < before.size(); ++i) former[before[i]].standing.push_back(outputs[i]);
    const bool areCut = rings.size() < curves.size() || former.size() < outputs.size();
    if (!areCut || std::max(rings.size(), former.size()) < 2) return {};

    for (const bool isAlike : {true, false})
        for (auto& [first, ring] : rings) {
            const auto its = std::ranges::find_if(former, [&](const auto& old) {
                return !isAlike || MO_cos_inside(old.second.standing[0]) == insides[first];
            });
            if (!ring.standing.empty() || its == former.end()) continue;
            ring.standing = std::move(its->second.standing);
            std::ranges::stable_partition(ring.standing, MO_cos_is_trim_boundary);
            former.erase(its);
        }
    std::vector<DrawnRing> all;
    for (auto& [first, ring] : rings) all.push_back(std::move(ring));
    return all;
}

void MO_follow_rings(const std::vector<DrawnRing>& rings, CurveOutputs& outputs) {
    size_t count = 0;
    for (const DrawnRing& ring : rings) count += ring.parts.size();
    CurveOutputs ordered(count);
    std::unordered_set<const MO_Curve_on_Surface*> found;
    for (const DrawnRing& ring : rings)
        for (size_t i = 0; i < std::min(ring.parts.size(), ring.standing.size()); ++i)
            found.insert(ordered[ring.parts[i]].value = ring.standing[i]);
    std::ranges::copy_if(outputs, std::back_inserter(ordered),
                         [&](MO_Curve_on_Surface* output) { return !found.contains(output); });
    outputs = std::move(ordered);
}

// ---- By their inputs

bool DrawnOfInputs::areKnown(const CurveOutputs& outputs) const {
    return counts.size() == inputCount && std::ranges::all_of(outputs, &CurveOutputs::value_type::value) &&
           std::accumulate(counts.begin(), counts.end(), size_t{0}) == outputs.size();
}

void MO_follow_inputs(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                      const std::vector<CosInside>& insides, const DrawnOfInputs& ofInputs,
                      CurveOutputs& outputs) {
    CurveOutputs ordered, left;
    auto standing = outputs.begin();
    size_t next = 0;
    for (size_t input = 0; input < ofInputs.inputCount; ++input) {
        CurveOutputs own(standing, standing + ofInputs.counts[input]);
        standing += ofInputs.counts[input];
        std::vector<zq_spline*> its;
        std::vector<CosInside> sides;
        for (; next < curves.size() && ofInputs.inputs[next] == input; ++next)
            its.push_back(curves[next]), sides.push_back(insides[next]);
        if (own.size() > its.size()) std::ranges::stable_partition(own, MO_cos_is_trim_boundary);
        if (own.size() > 1 || its.size() > 1)
            if (!MO_are_where_they_stood(surface, its, own)) MO_follow_drawn(surface, its, sides, own);
        if (own.size() < its.size()) own.resize(its.size());
        const auto end = own.begin() + static_cast<ptrdiff_t>(its.size());
        ordered.insert(ordered.end(), own.begin(), end), left.insert(left.end(), end, own.end());
    }
    ordered.insert(ordered.end(), left.begin(), left.end());
    outputs = std::move(ordered);
}
