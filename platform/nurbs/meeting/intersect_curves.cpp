/*
 * Checks the input, hands pairs of curves to the search and turns the stretches it finds into
 * hits. The crossing of two curves and that of one curve with itself differ only in the search
 * they call; both clear the hits first, so an early -1 leaves none behind. The last function is
 * separate: it improves one given pair of parameters and touches no header.
 */
#include <algorithm>

#include "nurbs/closest/closest.h"
#include "nurbs/meeting/curve_search.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

using namespace nurbs;

namespace {

/// Answers what the interface does.
int store(const CurveView& a, const CurveView& b, const CurveMeetings& meetings, zq_ccxh& header) {
    // A search that was cut short reports nothing, rather than a part that looks complete.
    if (!meetings.isWhole) return -1;
    for (const Stretch& s : meetings.found) {
        zq_ccxd hit;
        hit.t1 = s.from.t, hit.t2 = s.from.other[0];
        hit.end1 = s.to.t, hit.end2 = s.to.other[0];
        hit.overlap = s.isOverlap;
        const Vector3 p = a.at(hit.t1), q = b.at(hit.t2);
        // A single place has no second end to evaluate, so its endPoint repeats its point.
        const Vector3 pe = s.isOverlap ? a.at(hit.end1) : p, qe = s.isOverlap ? b.at(hit.end2) : q;
        for (int c = 0; c < 3; ++c) {
            hit.point[c] = 0.5 * (p[c] + q[c]);
            hit.endPoint[c] = 0.5 * (pe[c] + qe[c]);
        }
        hit.distance = length(p - q);
        header.hits.push_back(hit);
    }
    return 0;
}

bool hasTolerance(double tolerance) {
    // NaN fails the first comparison, so it is turned away with zero and negative values.
    return tolerance > 0 && std::isfinite(tolerance);
}

/// Touching curves part so slowly that a thousandth of the tolerance has to be told; large coordinates don't allow less.
double tellable(double tolerance, const CurveView& a, const CurveView& b) {
    return std::max({tolerance, 1e3 * a.withinReach(0), 1e3 * b.withinReach(0)});
}

}  // namespace

std::unique_ptr<zq_ccxh> zq_bld_ccxh(const zq_curve* curve1, const zq_curve* curve2) {
    return zq_bld_ccxh_eps(curve1, curve2, ZQ_tol_dist);
}

std::unique_ptr<zq_ccxh> zq_bld_ccxh_eps(const zq_curve* curve1, const zq_curve* curve2, double tolerance) {
    auto header = std::make_unique<zq_ccxh>();
    header->curve1 = curve1, header->curve2 = curve2, header->tolerance = tolerance;
    return header;
}

int zq_x_crv_crv(zq_ccxh* header) {
    if (!header) return -1;
    header->hits.clear();
    const CurveView a(header->curve1), b(header->curve2);
    // Emptiness is tested before the dimensions are compared, so that dim() is asked only of
    // curves with pieces.
    if (a.isEmpty() || b.isEmpty() || a.dim() != b.dim() || !hasTolerance(header->tolerance)) return -1;
    return store(a, b, findMeetings(a, b, tellable(header->tolerance, a, b)), *header);
}

int zq_x_crv_crv_eps(zq_ccxh* header) {
    return zq_x_crv_crv(header);
}

int zq_x_crv_self(zq_ccxh* header) {
    if (!header) return -1;
    header->hits.clear();
    const CurveView curve(header->curve1);
    if (curve.isEmpty() || !hasTolerance(header->tolerance)) return -1;
    // The curve stands for both partners, so point and distance come from its two passages; curve2
    // isn't read.
    return store(curve, curve, findSelfMeetings(curve, tellable(header->tolerance, curve, curve)), *header);
}

int zq_extr_bs_bs_it(const zq_spline* a, const zq_spline* b, double* s, double* t) {
    const CurveView first(a), second(b);
    if (first.isEmpty() || second.isEmpty() || first.dim() != second.dim() || !s || !t) return 0;
    if (!std::isfinite(*s) || !std::isfinite(*t)) return 0;
    const double from[2] = {first.start(), second.start()}, to[2] = {first.end(), second.end()};
    // A start outside the curves is moved to the nearest end: 1.5 on a range from 0 to 1 becomes
    // 1.
    double st[2] = {std::clamp(*s, from[0], to[0]), std::clamp(*t, from[1], to[1])};
    // Any finite distance counts as success, however large: the caller has to judge whether the
    // curves meet. The parameters are written back only then, and keep their values on 0.
    if (!std::isfinite(approachCurves(first.pieces[0], second.pieces[0], from, to, st))) return 0;
    *s = st[0], *t = st[1];
    return 1;
}
