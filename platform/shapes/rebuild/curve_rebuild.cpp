#include "shapes/rebuild/curve_rebuild.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/samples.h"

namespace {

/// The way in which a ring without a corner at its seam runs through that.
std::optional<std::array<double, 4>> wayThroughSeam(const zq_spline& curve) {
    constexpr double kSameWay = 1e-6;  // 1 less the cosine: a twelfth of a degree
    double P[4] = {}, Q[4] = {}, end[4] = {};
    std::array<double, 4> start{};
    if (curve.dim > 3 || zq_eval_bs_1(curve.start(), &curve, P, start.data()) != 0 ||
        zq_evalb1_1(curve.end(), &curve, Q, end) != 0 || zq_v_dist(P, Q, curve.dim) > ZQ_tol_dist)
        return {};
    const double length = zq_v_len(start.data(), curve.dim), other = zq_v_len(end, curve.dim);
    if (!(zq_v_dot(start.data(), end, curve.dim) > (1 - kSameWay) * length * other)) return {};
    for (double& c : start) c /= length;
    return start;
}

/// Whether the curve is a ring that these points can't go round.
bool isTooWide(const zq_spline& curve, const zq_spline& target) {
    double normal[3];
    return zq_q_bs_clsd(&curve) && !nurbs::canGoRound(target) && zq_q_bs_planar(&curve, normal) != 2;
}

/// Fits a spline whose knots are set to the curve, domain to domain. Takes it over and answers it, or null. With `weights`, how they change
/// along the target, its points are to be taken with these. With a passage, the curve is passed as that does.
zq_spline* fitted(zq_spline* target, const zq_spline& curve, bool keepEnds,
                  const zq_spline* weights = nullptr, const EvenPassage* passage = nullptr) {
    if (target && isTooWide(curve, *target)) zq_delete(&target);
    if (!target) return nullptr;
    // Each span of either one is looked at often enough to tell all that both can do.
    const double from = curve.start(), perUnit = (target->end() - target->start()) / (curve.end() - from);
    std::vector<double> bounds(target->knots.begin() + target->degree - 1,
                               target->knots.end() - target->degree + 1);
    for (int i = 1; i < curve.spans; ++i)
        bounds.push_back(target->start() + perUnit * (curve.knots[curve.degree - 1 + i] - from));
    std::sort(bounds.begin(), bounds.end());
    const int inSpan = std::max(curve.degree, target->degree) + 2, dim = curve.dim;
    std::vector<double> parameters;
    for (size_t i = 1; i < bounds.size(); ++i)
        for (int k = 0; k < inSpan && bounds[i] > bounds[i - 1]; ++k)
            parameters.push_back(bounds[i - 1] + (bounds[i] - bounds[i - 1]) * (k + 0.5) / inSpan);

    const auto weigh = [&](double t, double* point) {
        double weight[4] = {1};
        if (weights) zq_eval_bs_0(t, weights, weight);
        for (int c = 0; c < dim; ++c) point[c] *= weight[0];
    };
    std::vector<double> values((parameters.size() + 2) * dim);
    std::vector<const double*> points;
    for (size_t i = 0; i < parameters.size(); ++i) {
        double *point = &values[i * dim], at = from + (parameters[i] - target->start()) / perUnit;
        if (passage) at = passage->parameterAt(passage->length() * (at - from) / (curve.end() - from));
        zq_eval_bs_0(at, &curve, point);
        weigh(parameters[i], point);
        points.push_back(point);
    }
    double *start = &values[parameters.size() * dim], *end = start + dim;
    zq_eval_bs_0(from, &curve, start);
    zq_evalb1_0(curve.end(), &curve, end);
    weigh(target->start(), start), weigh(target->end(), end);
    const bool held = keepEnds && target->form != ZQ_FORM_PERIODIC;
    const ZqHeldEnds ends = held ? ZqHeldEnds{start, nullptr, end, nullptr} : ZqHeldEnds{};
    const auto fit = [&](const ZqHeldEnds& keeping) {
        return zq_bs_lsq_fit_1(target, static_cast<int>(points.size()), points.data(), parameters.data(),
                               keeping) == 0;
    };
    bool isFitted = fit(ends);
    const auto way = held && !weights && target->degree > 1 && target->cvCount() > 4 ? wayThroughSeam(curve)
                                                                                     : std::nullopt;
    if (isFitted && way) {  // else it would get a corner there
        double P[4], leaving[4], arriving[4];
        zq_eval_bs_1(target->start(), target, P, leaving), zq_evalb1_1(target->end(), target, P, arriving);
        std::array<double, 4> both = *way;
        double speed = (zq_v_dot(leaving, both.data(), dim) + zq_v_dot(arriving, both.data(), dim)) / 2;
        if (!(speed > 0))
            speed = (zq_v_len(leaving, dim) + zq_v_len(arriving, dim)) / 2;  // it came back on itself
        for (double& c : both) c *= speed;
        isFitted = !(speed > 0) || fit({start, both.data(), end, both.data()});
    }
    if (!isFitted)
        zq_delete(&target);
    else if (target->form != ZQ_FORM_PERIODIC)
        zq_set_form_bs(target);
    return target;
}

/// How a curve's weights change along it, as the first coordinate. Null where they don't.
ZqOwned<zq_spline> weightsOf(const zq_spline& curve) {
    ZqOwned<zq_spline> weights(zq_bld_bs(3, nullptr, nullptr, 0, curve.degree, curve.spans, 0, ZQ_FORM_OPEN));
    if (!weights) return nullptr;
    zq_set_bs_dup_kn(&curve, weights.get());
    bool areAlike = true;
    for (int i = 0; i < curve.cvCount(); ++i) {
        weights->cv(i)[0] = curve.weight(i), weights->cv(i)[1] = weights->cv(i)[2] = 0;
        areAlike = areAlike && std::abs(curve.weight(i) - curve.weight(0)) <= 1e-9 * curve.weight(0);
    }
    return areAlike ? nullptr : std::move(weights);
}

/// On the knots of another one, with weights of its own: an arc of one piece stays one. Null for curves without weights, and where it would
/// need some that are 0 or less.
ZqOwned<zq_spline> fittedWithWeights(const zq_spline* like, const zq_spline& curve, bool keepEnds) {
    const ZqOwned<zq_spline> its = like && curve.rational && curve.dim == 3 ? weightsOf(curve) : nullptr;
    if (!its) return nullptr;
    const ZqOwned<zq_spline> weights(fitted(zq_bs_copy(like), *its, true));
    constexpr double kLeast = 1e-3;
    for (int i = 0; weights && i < weights->cvCount(); ++i)
        if (!(weights->cv(i)[0] > kLeast)) return nullptr;
    ZqOwned<zq_spline> made(weights ? fitted(zq_bs_copy(like), curve, keepEnds, weights.get()) : nullptr);
    if (!made) return nullptr;
    zq_bs_make_rat(made.get());
    for (int i = 0; i < made->cvCount(); ++i) made->cv(i)[3] = weights->cv(i)[0];
    MC_smooth_seam(*made, curve);
    zq_set_form_bs(made.get());
    return made;
}

/// Arcs, without weights. Their parameter runs faster in the middle of each piece, which few knots can't follow. By the integral of
/// 1 / weight conics turn evenly, and go on smoothly from piece to piece. Null for other curves.
ZqOwned<zq_spline> fittedToTurns(const zq_spline* like, const zq_spline& curve, bool keepEnds) {
    const ZqOwned<zq_spline> weights = like && curve.rational > 0 ? weightsOf(curve) : nullptr;
    if (!weights) return nullptr;
    const nurbs::SplineView view(*weights);
    const std::span knots = std::span(weights->knots).subspan(curve.degree - 1, curve.spans + 1);
    const auto isLikeAtStart = [&](double knot) {
        double weight[3];
        nurbs::evaluate(view, knot, 0, weight);
        return std::abs(weight[0] - curve.weight(0)) <= 1e-9 * curve.weight(0);
    };
    if (!std::ranges::all_of(knots, isLikeAtStart)) return nullptr;
    const auto pace = [&](double t, nurbs::Side side, double* change) {
        double weight[3 * 2];
        nurbs::evaluate(view, t, 1, weight, side);
        if (change) *change = -weight[3] / (weight[0] * weight[0]);
        return 1 / weight[0];
    };
    constexpr double kAccuracy = 1e-6;
    const EvenPassage passage(pace, knots, kAccuracy);
    return ZqOwned<zq_spline>(fitted(zq_bs_copy(like), curve, keepEnds, nullptr, &passage));
}

/// Without weights. Takes the target over, as `fitted` does.
zq_spline* fittedPlain(zq_spline* target, const zq_spline& curve, bool keepEnds) {
    ZqOwned<zq_spline> turned = fittedToTurns(target, curve, keepEnds);
    ZqOwned<zq_spline> drawn(fitted(target, curve, keepEnds));
    if (!turned || !drawn) return drawn.release();
    constexpr double kClearly = 0.5;  // or places would leave their parameters for next to nothing
    const bool isNearer =
        MC_apart_at_most(turned.get(), &curve) < kClearly * MC_apart_at_most(drawn.get(), &curve);
    return isNearer ? turned.release() : drawn.release();
}

zq_spline* polyline(const zq_spline& curve, int spans) {
    zq_spline* line = zq_bld_bs_kn(curve.dim, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1);
    if (line && isTooWide(curve, *line)) zq_delete(&line);
    if (!line) return nullptr;
    const ZqOwned<zq_curve> whole(zq_crv_bs(zq_bs_copy(&curve)));
    const double length = zq_len_bs(whole->first, 0);
    std::vector<double> ways;
    for (int i = 0; i <= spans; ++i) ways.push_back(length * i / spans);
    const auto places = nurbs::placesAtLengths(whole.get(), ways);
    for (size_t i = 0; i < places.size(); ++i) zq_eval_bs_0(places[i].t, places[i].piece, line->cv(int(i)));
    zq_set_form_bs(line);
    return line;
}

/// A polyline without its doubled points, where a smooth curve would overshoot as it waits. Null where it has none.
ZqOwned<zq_spline> withoutWaits(const zq_spline& line) {
    if (line.degree != 1) return nullptr;
    const int size = line.stride();
    const double same = ZQ_tol_dist * 1e-3;  // closely drawn ones count
    std::vector<int> kept{0};
    std::vector<double> knots{line.start()};
    const int last = line.spans;
    for (int i = 1; i <= last; ++i) {
        if (!zq_q_dist(line.cv(kept.back()), line.cv(i), same, size)) {
            kept.push_back(i);
            knots.push_back(knots.back() + line.knots[i] - line.knots[i - 1]);
        } else if (i == last && kept.size() > 1) {
            kept.back() = i;  // the end stays where it is
        }
    }
    const int spans = static_cast<int>(kept.size()) - 1;
    if (spans < 1 || spans == last) return nullptr;
    std::vector<double> points;
    for (const int i : kept) points.insert(points.end(), line.cv(i), line.cv(i) + size);
    return ZqOwned<zq_spline>(zq_bs_data(line.dim, 1, spans, line.rational, knots.data(), points.data()));
}

}  // namespace

zq_spline* MC_rebuild_curve_uniform(const zq_spline* curve, int spans, int degree, bool keepEnds) {
    if (!nurbs::isSound(curve) || spans < 1 || degree < 1 || degree > nurbs::kMaxDegree) return nullptr;
    if (degree == 1) return polyline(*curve, spans);
    const bool periodic = curve->form == ZQ_FORM_PERIODIC && spans >= degree;
    zq_spline* target = zq_bld_bs_kn(curve->dim, nullptr, nullptr, 0, degree, spans, 0,
                                     periodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN, 1);
    zq_set_bs_unif_kn(0, spans, target);
    const ZqOwned<zq_spline> moving = withoutWaits(*curve);
    ZqOwned<zq_spline> weighted = periodic ? nullptr : fittedWithWeights(target, *curve, keepEnds);
    ZqOwned<zq_spline> plain(fittedPlain(target, moving ? *moving : *curve, keepEnds));
    if (!weighted || !plain) return plain.release();
    const bool isNearer = MC_apart_at_most(weighted.get(), curve) < MC_apart_at_most(plain.get(), curve);
    return isNearer ? weighted.release() : plain.release();
}

zq_spline* MC_rebuild_curve_match(const zq_spline* curve, const zq_spline* reference, bool keepEnds) {
    if (!nurbs::isSound(curve) || !nurbs::isSound(reference)) return nullptr;
    const bool periodic = curve->form == ZQ_FORM_PERIODIC && reference->form == ZQ_FORM_PERIODIC;
    zq_spline* target = zq_bld_bs(curve->dim, nullptr, nullptr, 0, reference->degree, reference->spans, 0,
                                  periodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN);
    zq_set_bs_dup_kn(reference, target);
    if (target && !periodic) zq_bs_mek(target);
    ZqOwned<zq_spline> like(periodic || reference->dim != curve->dim ? nullptr : zq_bs_copy(reference));
    if (like) zq_bs_mek(like.get());
    const ZqOwned<zq_spline> weights = like && target ? weightsOf(*like) : nullptr;
    if (!weights || like->cvCount() != target->cvCount()) return fittedPlain(target, *curve, keepEnds);

    // An arc matched to an arc stays one.
    const ZqOwned<zq_spline> made(fitted(target, *curve, keepEnds, weights.get()));
    if (!made) return nullptr;
    for (int i = 0; i < like->cvCount(); ++i) std::copy_n(made->cv(i), curve->dim, like->cv(i));
    zq_boxdel(like.get());
    zq_set_form_bs(like.get());
    return like.release();
}

zq_spline* MC_remove_multiknots(const zq_spline* curve, bool keepEnds) {
    if (!nurbs::isSound(curve)) return nullptr;
    if (zq_n_sp_in_bs(curve) == curve->spans) return zq_bs_copy(curve);
    const std::vector<double> inner = nurbs::innerKnots(nurbs::polygonOf(*curve), 0);
    zq_spline* target = zq_bld_bs(curve->dim, nullptr, nullptr, 0, curve->degree,
                                  static_cast<int>(inner.size()) + 1, 0, curve->form);
    if (!target) return nullptr;
    std::fill_n(target->knots.begin(), target->degree, curve->start());
    std::copy(inner.begin(), inner.end(), target->knots.begin() + target->degree);
    std::fill(target->knots.end() - target->degree, target->knots.end(), curve->end());
    zq_bsp_end_kn(target);
    return fittedPlain(target, *curve, keepEnds);
}

void MC_smooth_seam(zq_spline& curve, const zq_spline& like) {
    const int last = curve.cvCount() - 1;
    const auto way = wayThroughSeam(like);
    if (!way || curve.dim != like.dim || curve.degree < 2 || last < 4 || curve.form == ZQ_FORM_PERIODIC)
        return;
    for (const int atEnd : {0, 1}) {
        const double* const end = curve.cv(atEnd ? last : 0);
        double* const cv = curve.cv(atEnd ? last - 1 : 1);
        double leg = 0, square = 0;
        for (int c = 0; c < curve.dim; ++c) {
            const double part = cv[c] / curve.weightOf(cv) - end[c] / curve.weightOf(end);
            leg += (*way)[c] * part, square += part * part;
        }
        if (atEnd ? !(leg < 0) : !(leg > 0))
            leg = std::sqrt(square) * (atEnd ? -1 : 1);  // it came back on itself
        for (int c = 0; c < curve.dim; ++c)
            cv[c] = (end[c] / curve.weightOf(end) + leg * (*way)[c]) * curve.weightOf(cv);
    }
    zq_boxdel(&curve);
}
