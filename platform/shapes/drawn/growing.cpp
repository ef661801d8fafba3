#include "shapes/drawn/growing.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/least_squares.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/weights.h"

namespace {

/// A lone point can grow as well.
bool canGrow(const zq_spline* spline) {
    if (!spline || spline->dim != 3 || spline->rational != 1 || spline->form == ZQ_FORM_PERIODIC)
        return false;
    return spline->spans == 0 ? !spline->cvs.empty() && !spline->knots.empty() : nurbs::isSound(spline);
}

void outOfWeight(const double* weighted, double* point) {
    zq_V_aA(1 / weighted[3], weighted, point, 3);
}

/// The mean distance between the last control vertices, the new one included.
double meanChord(const zq_spline& spline, const double* point) {
    const int steps = std::min(spline.degree, spline.cvCount());
    double sum = 0, from[3], to[3];
    outOfWeight(point, to);
    for (int i = 1; i <= steps; ++i) {
        outOfWeight(spline.cv(spline.cvCount() - i), from);
        sum += zq_v_dist(from, to, 3);
        zq_V_copy(from, to, 3);
    }
    return sum / steps;
}

double lastSpan(const zq_spline& spline) {
    return spline.spans == 0 ? 1 : (spline.end() - spline.start()) / spline.spans;
}

bool isEven(const zq_spline* spline) {
    return spline->spans <= 1 || MC_query_knot_uniform(spline);
}

}  // namespace

bool MC_append_cv(zq_spline* spline, const double* point) {
    if (!canGrow(spline) || !point || !(point[3] > ZQ_tol_dist)) return false;
    const double chord = meanChord(*spline, point);
    if (!std::isfinite(chord) || chord < get_bspline_tolerance()) return false;
    const double step = isEven(spline) ? lastSpan(*spline) : chord;

    // The former end becomes a simple knot, the new one is clamped.
    std::vector<double>& knots = spline->knots;
    const double end = knots.back();
    knots.resize(knots.size() - spline->degree);
    knots.push_back(end);
    knots.insert(knots.end(), spline->degree, end + step);
    spline->cvs.insert(spline->cvs.end(), point, point + spline->stride());
    ++spline->spans;
    nurbs::pointsInserted(*spline, spline->cvCount() - 1, 1);
    zq_boxdel(spline);
    return true;
}

namespace {

/// Through all edit points and the new one, leaving as it does now.
bool interpolateOn(zq_spline* spline, const double* point, double step) {
    if (spline->degree != 3 || MC_is_rational(spline, ZQ_tol_mach)) return false;
    zq_cpl points;
    double P[3], direction[3];
    const double* knots = spline->knots.data() + spline->degree - 1;
    for (int i = 0; i <= spline->spans; ++i) {
        if (i > 0 && knots[i] - knots[i - 1] <= ZQ_tol_knot) return false;
        zq_eval_bs_0(knots[i], spline, P);
        points.values.insert(points.values.end(), P, P + 3);
    }
    points.values.insert(points.values.end(), point, point + 3);
    zq_eval_bs_1(spline->start(), spline, nullptr, direction);
    // A curve that has been a line until now has no direction of its own yet.
    const bool held = spline->spans > 1;

    const double end = spline->end() + step;
    if (zq_bs_xtd_right(spline, end) != 0 || zq_bs_add_kn(end - step, 1, spline) != 0) return false;
    return zq_bs_cub_intp_kn(&points, spline, held ? direction : nullptr) == 0;
}

bool extend(zq_spline* spline, double step) {
    const double end = spline->end();
    return zq_bs_xtd_right(spline, end + step) == 0 && zq_bs_add_kn(end, 1, spline) == 0;
}

/// The smoothest curve of another degree, or with weights, that does the same. What is far from its end stays.
bool bendOn(zq_spline* spline, const double* point, double step) {
    if (spline->degree < 2) return false;
    constexpr int kMovedSpans = 20;
    const ZqOwned<zq_spline> grown(zq_copy(spline));
    if (!extend(grown.get(), step) || !MC_all_weights_positive(grown.get())) return false;
    const auto model = zq_mvls_ob(grown.get());
    if (!model) return false;
    const int held = std::max(grown->cvCount() - kMovedSpans - grown->degree, 0);
    for (int i = 0; i < held; ++i) zq_mvls_con_mx(model.get(), 0, i);

    double P[3], direction[3];
    zq_eval_bs_1(spline->start(), spline, nullptr, direction);
    // A curve that has been a line until now has no direction of its own yet.
    if (spline->spans > 1) zq_mvls_hc_dp(model.get(), {.u = spline->start(), .du = 1}, direction);
    std::vector<double> knots(spline->knots.begin() + spline->degree - 1,
                              spline->knots.end() - spline->degree + 1);
    knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
    const size_t reached = kMovedSpans + spline->degree + 1;
    const size_t first = knots.size() - std::min(knots.size(), reached);
    for (size_t i = first; i < knots.size(); ++i) {
        zq_eval_bs_0(knots[i], spline, P);
        zq_mvls_hc_dp(model.get(), {.u = knots[i]}, P);
    }
    zq_mvls_hc_dp(model.get(), {.u = grown->end()}, point);
    zq_haze_bs_smooth(model.get(), 0, 1);
    if (zq_mvls_solve(model.get()) != 0 || !extend(spline, step)) return false;
    spline->cvs = grown->cvs;
    zq_boxdel(spline);
    return true;
}

/// A parabola that leaves the end along the tangent; a line where there is no tangent or the degree is 1.
zq_spline* nextPiece(const zq_spline& spline, const double* point, double step) {
    const double knots[] = {spline.end(), spline.end() + step};
    double points[9], tangent[3];
    zq_eval_bs_1(spline.end(), &spline, points, tangent);
    if (spline.degree == 1 || zq_V_unit(tangent, 3) != 0) {
        zq_V_copy(point, points + 3, 3);
        return zq_bs_data(3, 1, 1, 0, knots, points);
    }
    zq_V_ApbB(points, zq_v_dist(points, point, 3) / 2, tangent, points + 3, 3);
    zq_V_copy(point, points + 6, 3);
    return zq_bs_data(3, 2, 1, 0, knots, points);
}

}  // namespace

bool MC_append_edit_point(zq_spline* spline, const double* weighted) {
    if (!canGrow(spline) || !weighted || !(weighted[3] > ZQ_tol_dist)) return false;
    double point[3], end[3];
    outOfWeight(weighted, point);
    outOfWeight(spline->cv(spline->cvCount() - 1), end);
    const double chord = zq_v_dist(end, point, 3);
    if (!std::isfinite(chord) || chord < get_bspline_tolerance()) return false;
    if (spline->spans == 0) return MC_append_cv(spline, weighted);

    const double step = isEven(spline) ? lastSpan(*spline) : chord;
    if (interpolateOn(spline, point, step) || bendOn(spline, point, step)) return true;
    zq_spline* piece = nextPiece(*spline, point, step);
    const bool done = zq_bs_merge(spline, &piece) == 0;
    zq_delete(&piece);
    return done;
}

bool MC_insert_edit_point(zq_spline* spline, double t) {
    const int added = zq_bs_add_kn(t, 1, spline);
    if (added == 1) return zq_bs_add_kn(t, spline->degree, spline) >= 0;
    return added == 0;
}
