#include "shapes/regions/overlap.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/samples.h"
#include "shapes/splines.h"

namespace {

/// How far the places of a curve are from another one.
class Distance {
 public:
    Distance(const zq_spline& curve, const zq_spline& other) : m_curve(curve), m_other(&other) {}

    nurbs::CurvePoint at(double t) const {
        double place[5];
        nurbs::CurvePoint nearest{0, HUGE_VAL};
        if (MC_eval_snapped(t, &m_curve, place)) m_other.closest(place, nearest);
        return nearest;
    }
    /// Between a place within the tolerance and one beyond it: the last one within.
    double edge(double within, double beyond, double tolerance) const {
        constexpr int kHalvings = 45;
        for (int i = 0; i < kHalvings; ++i) {
            const double middle = (within + beyond) / 2;
            (at(middle).distance <= tolerance ? within : beyond) = middle;
        }
        return within;
    }

 private:
    const zq_spline& m_curve;
    const nurbs::CurveSearch m_other;
};

/// Where the other curve closes, on the curve. A stretch ends there: on the other one it would go on at the far end.
std::optional<double> seamOn(const zq_spline& curve, const zq_spline& other, double tolerance) {
    double seam[5], t;
    return zq_q_bs_clsd(&other) && MC_eval_snapped(other.start(), &other, seam) &&
                   zq_pt_on_bs(seam, &curve, tolerance, &t) == 1
               ? std::optional(t)
               : std::nullopt;
}

std::optional<CurveStretch> stretchOn(const zq_spline& curve, const zq_spline& other,
                                      const MC_OverlapSearch& how, std::optional<double> start) {
    if (zq_len_bs(&curve, how.shortest / 10) < how.shortest) return CurveStretch{curve.start(), curve.end()};
    const Distance distance(curve, other);
    zq_cpl samples = MC_cpl_sample_bs(&curve, std::max(how.inSpan, 1));
    std::vector<double> places;
    for (int i = 0; i < samples.count(); ++i) places.push_back(samples.point(i)[3]);
    // Where they only come near in passing, no other place may tell.
    const MO_CurveMeeting meeting = MO_intersect_curves_scaled(&curve, &other, how.tolerance);
    for (const zq_ccxd& hit : meeting.hits) places.push_back(hit.t1);
    std::ranges::sort(places);

    struct Place {
        double t;
        bool isNear;
    };
    std::vector<Place> all;
    const auto placeAt = [&](double t) { return Place{t, distance.at(t).distance <= how.tolerance}; };
    for (const double t : places) {
        const Place place = placeAt(t);
        // Curves that cross twice are apart in between.
        if (!all.empty() && all.back().isNear && place.isNear)
            if (const Place middle = placeAt(std::midpoint(all.back().t, t)); !middle.isNear)
                all.push_back(middle);
        all.push_back(place);
    }

    const auto seam = seamOn(curve, other, how.tolerance);
    std::optional<CurveStretch> best;
    for (size_t i = 0; i < all.size(); ++i) {
        if (!all[i].isNear) continue;
        CurveStretch found{all[i].t, all[i].t};
        if (i > 0) found.from = distance.edge(all[i].t, all[i - 1].t, how.tolerance);
        while (i + 1 < all.size() && all[i + 1].isNear) ++i;
        found.to = i + 1 < all.size() ? distance.edge(all[i].t, all[i + 1].t, how.tolerance) : all[i].t;
        const bool isHere = start && *start >= found.from && *start <= found.to;
        if (seam && *seam > found.from && *seam < found.to) {
            const bool isBefore = isHere ? *start < *seam : *seam - found.from > found.to - *seam;
            (isBefore ? found.to : found.from) = *seam;
        }
        if (isHere) return found;
        if (!best || found.to - found.from > best->to - best->from) best = found;
    }
    return best;
}

/// The stretch of the other curve beside one of this curve.
CurveStretch beside(const zq_spline& curve, const zq_spline& other, const CurveStretch& stretch) {
    const Distance distance(curve, other);
    const double middle = std::midpoint(other.start(), other.end());
    // Where the other one closes, its start is its end as well: the stretch comes there from one of them.
    const auto endAt = [&](double end, double across) {
        constexpr double kNext = 0.01, kSeam = 1e-6;
        const double t = distance.at(end).t, next = distance.at(std::lerp(end, across, kNext)).t;
        const bool isSeam =
            std::min(t - other.start(), other.end() - t) <= kSeam * (other.end() - other.start());
        if (!isSeam || !zq_q_bs_clsd(&other) || (t < middle) == (next < middle)) return t;
        return t < middle ? other.end() : other.start();
    };
    const auto [low, high] = std::minmax({endAt(stretch.from, stretch.to), endAt(stretch.to, stretch.from)});
    return {low, high};
}

bool join(CurveStretch& a, const CurveStretch& b, bool intersect) {
    if (a.from > b.to || b.from > a.to) return false;
    a = intersect ? CurveStretch{std::max(a.from, b.from), std::min(a.to, b.to)}
                  : CurveStretch{std::min(a.from, b.from), std::max(a.to, b.to)};
    return true;
}

}  // namespace

std::optional<MC_Overlap> MC_curve_overlap_ranges(const zq_spline* a, const zq_spline* b,
                                                  const MC_OverlapSearch& search, std::optional<double> start,
                                                  double* gap) {
    if (gap) *gap = 0;
    if (!nurbs::isSound(a) || !nurbs::isSound(b) || a->dim != b->dim || a->dim > 3) return std::nullopt;
    const auto fromA = stretchOn(*a, *b, search, start);
    if (!fromA) {
        if (gap) *gap = MO_intersect_curves_scaled(a, b, search.tolerance).gap;
        return std::nullopt;
    }
    MC_Overlap overlap{*fromA, beside(*a, *b, *fromA)};
    // The same seen from b, about the middle of what a found there.
    const double middle = (overlap.onB.from + overlap.onB.to) / 2;
    if (const auto fromB = stretchOn(*b, *a, search, middle)) {
        MC_Overlap both = overlap;
        if (join(both.onB, *fromB, search.intersect) &&
            join(both.onA, beside(*b, *a, *fromB), search.intersect))
            overlap = both;
    }
    return overlap;
}

std::vector<zq_csxd> MC_intersect_bs_srf_or_closest(const zq_surface* surface, const zq_spline* spline,
                                                    double tolerance) {
    const ZqOwned<zq_curve> curve(spline ? zq_crv_bs(zq_bs_copy(spline)) : nullptr);
    const auto header = zq_bld_csxh_eps(curve.get(), surface, tolerance);
    if (!header || zq_x_crv_srf_eps(header.get()) != 0 || header->hits.empty()) return {};
    std::vector<zq_csxd> hits = std::move(header->hits);
    const auto meets = [](const zq_csxd& hit) { return hit.distance <= ZQ_tol_dist; };
    if (std::ranges::any_of(hits, meets)) {
        std::erase_if(hits, [&](const zq_csxd& hit) { return !meets(hit); });
        return hits;
    }
    zq_csxd nearest = *std::ranges::min_element(hits, {}, &zq_csxd::distance);
    // From one to the other and back, ever nearer.
    constexpr int kRounds = 50;
    const nurbs::SurfaceSearch onSurface(surface);
    const nurbs::CurveSearch onCurve(spline);
    for (int i = 0; i < kRounds; ++i) {
        nurbs::CurvePoint t;
        nurbs::SurfacePoint uv;
        if (!onCurve.closest(nearest.surfacePoint, t) || !MC_eval_snapped(t.t, spline, nearest.curvePoint) ||
            !onSurface.closest(nearest.curvePoint, uv, 1e300, nearest.uv))
            break;
        const double before = nearest.distance;
        nearest.t = t.t, nearest.uv[0] = uv.u, nearest.uv[1] = uv.v, nearest.distance = uv.distance;
        zq_eval_srf_0(uv.u, uv.v, surface, nearest.surfacePoint);
        if (!(uv.distance < before * (1 - 1e-12))) break;
    }
    return {nearest};
}

zq_cpl MC_cpl_intersection_midpoints(std::span<const zq_ccxd> a, std::span<const zq_ccxd> b,
                                     double tolerance) {
    const auto x = [](const zq_ccxd& hit) { return hit.point[0]; };
    std::vector<zq_ccxd> sorted(b.begin(), b.end());
    std::ranges::sort(sorted, {}, x);
    zq_cpl common{7, {}};
    for (const zq_ccxd& hit : a)
        for (auto other = std::ranges::lower_bound(sorted, hit.point[0] - tolerance, {}, x);
             other != sorted.end() && x(*other) <= hit.point[0] + tolerance; ++other) {
            if (!zq_q_dist(hit.point, other->point, tolerance, 3)) continue;
            const double parameters[] = {0, 0, 0, hit.t1, hit.t2, other->t1, other->t2};
            double* row = zq_cpl_app_pt(&common, parameters);
            zq_V_aApbB(0.5, hit.point, 0.5, other->point, row, 3);
        }
    return common;
}

int MC_cpl_nearest_point(const zq_cpl& points, const double* place) {
    int nearest = -1;
    double least = HUGE_VAL;
    for (int i = 0; i < points.count(); ++i) {
        const double distance = zq_v_dist2(points.point(i), place, std::min(points.dim, 3));
        if (distance < least) least = distance, nearest = i;
    }
    return nearest;
}
