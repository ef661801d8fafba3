/*
 * Lays splines onto other curves on knots that stay: places are sampled in every span, moved to
 * where they belong, and solved for control points. A sampled place carries its parameter as the
 * fourth number, and the fits go by it, so the coordinates are overwritten and the parameter is
 * kept. The length fit and the alignment work on copies and hand the result over at the end.
 * Control points are stored multiplied by their weights, which the steps that move them by hand
 * have to allow for.
 */
#include "shapes/rebuild/refit.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"
#include "shapes/curves/samples.h"
#include "shapes/splines.h"

namespace {

/// From a parameter of the source to the target's.
class Correspondence {
 public:
    Correspondence(const zq_spline& source, const zq_spline& target, bool byLength)
        : m_source(source), m_target(target), m_search(&target), m_byLength(byLength) {
        if (!byLength) return;
        const double own = zq_len_bs(&source, kTolerance), other = zq_len_bs(&target, kTolerance);
        // Lengths of 10 and 15 give 1.5, so a place 4 along the source is looked up 6 along the
        // target. A source without length gives 0 instead of a division by zero.
        m_stretch = own > 0 ? other / own : 0;
    }

    bool find(double t, double& onTarget) const {
        if (m_byLength) {
            int error = 0;
            const double way = zq_crvd_fs_bs(&m_source, t, kTolerance, &error) * m_stretch;
            if (error == 0) zq_crvp_fs_bs(&m_target, way, kTolerance, nullptr, &onTarget, &error);
            return error == 0;
        }
        double place[5];
        nurbs::CurvePoint nearest;
        // Each place is looked up by itself, so neighbours may land in another order where the
        // target folds back.
        if (!MC_eval_snapped(t, &m_source, place) || !m_search.closest(place, nearest)) return false;
        onTarget = nearest.t;
        return true;
    }

 private:
    static constexpr double kTolerance = 1e-6;
    const zq_spline &m_source, &m_target;
    const nurbs::CurveSearch m_search;
    const bool m_byLength;
    double m_stretch = 1;
};

/// The place's parameter follows it to its foot on the spline, and not to another passage that is nearer by chance.
void moveToNearest(const zq_spline& spline, double* place) {
    constexpr int kSteps = 2;
    for (int step = 0; step < kSteps; ++step) {
        double P[3], P1[3];
        zq_eval_bs_1(place[3], &spline, P, P1);
        const double speed2 = zq_v_dot(P1, P1, spline.dim);
        // The offset along the tangent, divided by the squared speed, is the step in the
        // parameter: 0.2 along a tangent of length 2 gives 0.4 / 4 = 0.1. Without speed there is
        // no step to take, and the clamp keeps the place in the domain.
        if (speed2 > 0)
            place[3] = std::clamp(place[3] + zq_v_difdot(place, P, P1, spline.dim) / speed2, spline.start(),
                                  spline.end());
    }
}

}  // namespace

double MC_refit_to_curve(zq_spline* spline, const zq_spline* target, const zq_spline* source, bool byLength,
                         int continuity, std::vector<MC_Correspondence>* atKnots) {
    if (!nurbs::isSound(spline) || !nurbs::isSound(target) || !nurbs::isSound(source) || spline->dim != 3 ||
        target->dim != 3 || source->dim != 3)
        return -1;
    const Correspondence correspondence(*source, *target, byLength);
    // More places than control points in every span, or what lies between them would be anybody's guess.
    const int inSpan = 2 * spline->degree + 1;
    zq_cpl places = MC_cpl_sample_bs(spline, inSpan);
    std::vector<MC_Correspondence> pairs;
    for (int i = 0; i < places.count(); ++i) {
        // Only the parameter of the sample is used: the target's place is written over its
        // coordinates. A place that can't be found ends it here, before the spline is touched.
        double *place = places.point(i), onTarget;
        if (!correspondence.find(place[3], onTarget) || !MC_eval_snapped(onTarget, target, place)) return -1;
        // A cubic has 7 places within a span, so places 0, 8 and 16 stand on knots.
        if (i % (inSpan + 1) == 0) pairs.push_back({onTarget, place[3]});
    }
    if (!MC_bs_fit_cpl(spline, places, continuity >= 1)) return -1;
    if (continuity >= 2) {
        double P[3], start[3], end[3];
        // The second side is asked only where the first has no tangent. With neither, null goes on
        // and that leg stays as fitted.
        const bool hasStart = MC_unit_tangent_at(target, pairs.front().onTarget, 1, P, start) ||
                              MC_unit_tangent_at(target, pairs.front().onTarget, 0, P, start);
        const bool hasEnd = MC_unit_tangent_at(target, pairs.back().onTarget, 0, P, end) ||
                            MC_unit_tangent_at(target, pairs.back().onTarget, 1, P, end);
        // This has to follow the fit, which would set these control points anew, and precede the
        // measuring below.
        MC_project_end_legs(spline, hasStart ? start : nullptr, hasEnd ? end : nullptr);
    }
    if (atKnots) *atKnots = std::move(pairs);
    return MC_off_at_most(spline, target);
}

double MC_bs_mvls_fit_crv(const zq_spline* source, zq_spline* target, int passes) {
    if (!nurbs::isSound(source) || !nurbs::isSound(target) || source->dim != target->dim || target->dim > 3)
        return -1;
    // The copy takes the source's domain, so that a parameter means the same share on both, and a
    // failure leaves the target alone.
    const ZqOwned<zq_spline> fit(zq_bs_copy(target));
    zq_bs_chv_ln(fit.get(), source->start(), source->end());
    const double start = fit->start(), range = fit->end() - start;

    // Enough places for all that either curve can do in a span of the target.
    const int inSpan = 2 * target->degree + 1 + 10 * source->cvCount() / target->spans;
    // A target of 6 cubic spans and a source of 24 control points give 7 + 240 / 6 = 47 places
    // within each span.
    zq_cpl places = MC_cpl_sample_bs(fit.get(), inSpan);
    const double length = zq_len_bs(source, 1e-6);
    std::vector<double> ways;
    // With a length of 30 over a domain from 0 to 3, parameter 1 asks for the place 10 along the
    // source.
    for (int i = 0; i < places.count(); ++i) ways.push_back(length * (places.point(i)[3] - start) / range);
    const ZqOwned<zq_curve> whole(zq_crv_bs(zq_bs_copy(source)));
    const auto found = nurbs::placesAtLengths(whole.get(), ways);
    if (!(length > 0) || found.size() != ways.size()) return -1;
    for (int i = 0; i < places.count(); ++i) zq_eval_bs_0(found[i].t, source, places.point(i));

    if (!MC_bs_fit_cpl(fit.get(), places, true)) return -1;
    // One pass is the fit above alone. The first and last place are left out, so they keep the
    // ends of the domain. A later fit that fails only ends the passes.
    for (int pass = 1; pass < passes; ++pass) {
        for (int i = 1; i + 1 < places.count(); ++i) moveToNearest(*fit, places.point(i));
        if (!MC_bs_fit_cpl(fit.get(), places, true)) break;
    }
    target->rational = fit->rational;
    nurbs::setPolygon(*target, nurbs::polygonOf(*fit));
    return MC_apart_at_most(source, target);
}

double MC_mvls_align_to_curve(zq_spline* spline, const zq_spline* reference, double tolerance,
                              const double* direction) {
    if (!nurbs::isSound(spline) || !nurbs::isSound(reference) || spline->dim != 3 || reference->dim != 3)
        return -1;
    constexpr int kRounds = 20;
    const int inSpan = 2 * spline->degree + 1;
    const nurbs::CurveSearch search(reference);
    ZqOwned<zq_spline> best(zq_bs_copy(spline)), moved(zq_bs_copy(spline));
    // Starting from infinity, the first round counts as progress, and the spline as it came is the
    // first best.
    double unit[3], least = HUGE_VAL, ends = 0;  // which stay as far off as they are
    if (direction) std::ranges::copy_n(direction, 3, unit);
    if (direction && zq_V_unit_eps(unit, 3, 0) != 0) return -1;

    for (int round = 0; round < kRounds; ++round) {
        // What is missing at each place, and by how much the whole is off
        zq_cpl missing = MC_cpl_sample_bs(moved.get(), inSpan);
        double worst = 0;
        for (int i = 0; i < missing.count(); ++i) {
            double *place = missing.point(i), target[3], t;
            nurbs::CurvePoint nearest;
            if (direction ? !MO_cls_pt_bs_along_dir(reference, place, unit, &t, target)
                          : !search.closest(place, nearest) || !MC_eval_snapped(nearest.t, reference, target))
                return -1;
            zq_V_AmB(target, place, place, 3);
            // Only the part along the direction may be made up for: of (3, 4, 2) along (0, 0, 1),
            // (0, 0, 2) is left.
            if (direction) zq_V_aA(zq_v_dot(place, unit, 3), unit, place, 3);
            double& most = i > 0 && i + 1 < missing.count() ? worst : ends;
            most = std::max(most, zq_v_len(place, 3));
        }
        // A round has to gain a thousandth: after 0.5 it must come below 0.4995. The ends don't
        // count, as no round can better them.
        if (!(worst < 0.999 * least)) break;
        least = worst;
        best.reset(zq_bs_copy(moved.get()));
        if (least <= tolerance) break;
        const ZqOwned<zq_spline> way(zq_bs_copy(moved.get()));
        // The gaps themselves are fitted, as a spline on the same knots. Gaps of zero at both ends
        // make its end points zero, so adding it leaves the ends in place.
        std::fill_n(missing.point(0), 3, 0.0);
        std::fill_n(missing.point(missing.count() - 1), 3, 0.0);
        if (!MC_bs_fit_cpl(way.get(), missing, true)) break;
        for (int i = 0; i < moved->cvCount(); ++i) {
            const double weight = moved->weight(i);
            const double own = way->weight(i);
            // Both sides are weighted, so the shift is brought to the moved point's weight: 0.3 at
            // weight 1 is added as 0.6 at weight 2.
            zq_V_ApbB(moved->cv(i), weight / own, way->cv(i), moved->cv(i), 3);
        }
    }
    // What goes back is the best state that was measured, which needn't be the last one tried.
    std::ranges::copy(best->cvs, spline->cvs.begin());
    zq_boxdel(spline);
    return direction ? std::max(least, ends) : MC_off_at_most(spline, reference);
}

void MC_project_end_legs(zq_spline* spline, const double* startDirection, const double* endDirection) {
    if (!nurbs::isSound(spline) || spline->dim > 3) return;
    const int dim = spline->dim;
    const auto project = [&](int anchor, int moved, const double* direction) {
        double unit[3], leg[3];
        if (!direction) return;
        std::copy_n(direction, dim, unit);
        if (zq_V_unit_eps(unit, dim, 0) != 0) return;
        const double* from = spline->cv(anchor);
        double* to = spline->cv(moved);
        const double w0 = spline->rational > 0 ? from[dim] : 1, w1 = spline->rational > 0 ? to[dim] : 1;
        zq_V_aApbB(1 / w1, to, -1 / w0, from, leg, dim);
        // The leg is measured without weights and its projection put back with the neighbour's
        // own: from (0, 0), a neighbour at (3, 4) goes to (3, 0) for the direction (1, 0). The
        // direction's sign doesn't matter, so tangents serve at both ends.
        zq_V_aApbB(w1 / w0, from, w1 * zq_v_dot(leg, unit, dim), unit, to, dim);
    };
    const int last = spline->cvCount() - 1;
    // With three control points both calls move the same one, and the end's direction has the last
    // word.
    project(0, 1, startDirection);
    project(last, last - 1, endDirection);
    zq_boxdel(spline);
}

bool MO_cls_pt_bs_along_dir(const zq_spline* spline, const double* point, const double* direction, double* t,
                            double* onCurve, double* onLine) {
    if (!nurbs::isSound(spline) || spline->dim != 3 || !point) return false;
    double unit[3] = {}, place[3];
    if (direction) std::copy_n(direction, 3, unit);
    // Null leaves zeros, which can't be brought to unit length, so it counts like a direction
    // without length.
    const bool isLine = zq_V_unit_eps(unit, 3, 0) == 0;

    // Pressed flat along the line, which is then a point, the spline keeps its distance from it.
    const ZqOwned<zq_spline> flat(zq_bs_copy(spline));
    for (int i = 0; isLine && i < flat->cvCount(); ++i) {
        double* cv = flat->cv(i);
        const double weight = flat->weightOf(cv);
        // The point's height is multiplied by the weight, since the control point's is already: at
        // weight 3, a stored height of 6 becomes 15 for a point at height 5.
        zq_V_ApbB(cv, weight * zq_v_dot(point, unit, 3) - zq_v_dot(cv, unit, 3), unit, cv, 3);
    }
    double found;
    // Flattening changes no parameter, so the one found on the flat copy is evaluated on the
    // spline itself.
    if (!zq_cls_pt_bs(flat.get(), point, &found) || zq_eval_bs_0(found, spline, place) != 0) return false;
    if (t) *t = found;
    if (onCurve) std::ranges::copy(place, onCurve);
    if (onLine) zq_V_ApbB(point, isLine ? zq_v_difdot(place, point, unit, 3) : 0, unit, onLine, 3);
    return true;
}
