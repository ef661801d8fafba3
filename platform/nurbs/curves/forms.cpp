/*
 * Finds out whether a spline or a chain of splines is open, closed or periodic, and rewrites
 * control points in place when weights or coordinates are added or dropped. The form is a cached
 * answer: the getters compute it while it is ZQ_FORM_INVALID, the setters compute it again or
 * store a given value. Closedness rests on the end points that zq_set_pt_soe_bs delivers. Rational
 * points are stored multiplied by their weight, with the weight last, and the edits keep that
 * layout.
 */
#include "nurbs/curves/forms.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"

namespace {

double distance2(const double* a, const double* b, int count) {
    double sum = 0;
    for (int c = 0; c < count; ++c) sum += (a[c] - b[c]) * (a[c] - b[c]);
    return sum;
}

// Compares knots and points one period apart: with degree 3 and 5 spans, points 0, 1 and 2 must
// match points 5, 6 and 7.
bool repeats(const zq_spline& s, double knotTolerance, double distanceTolerance) {
    if (s.spans < 1 || s.degree > s.spans) return false;
    const double period = s.end() - s.start();
    // The negated comparison makes a NaN count as not repeating; the points below are tested the
    // same way.
    for (int i = 0; i + s.spans < s.knotCount(); ++i)
        if (!(std::abs(s.knots[i + s.spans] - s.knots[i] - period) <= knotTolerance)) return false;
    for (int i = 0; i < s.degree; ++i)
        if (!(distance2(s.cv(i), s.cv(i + s.spans), s.stride()) <= distanceTolerance * distanceTolerance))
            return false;
    return true;
}

// The buffers hold four coordinates and a weight. With rational below 0 the weight is compared
// like a coordinate, so ends at one place with different weights count as apart. An end that can't
// be found counts as not meeting.
bool endsMeet(const zq_spline& s, double tolerance) {
    double a[5], b[5];
    if (s.spans < 1 || zq_set_pt_soe_bs(&s, 0, a) != 0 || zq_set_pt_soe_bs(&s, 1, b) != 0) return false;
    return distance2(a, b, s.rational < 0 ? s.dim + 1 : s.dim) <= tolerance * tolerance;
}

/// Rewrites the control points with another number of values each.
template <class Convert>
void restride(zq_spline& s, int newStride, Convert convert) {
    // The stride follows from dim and rational, so callers update those after this has run, not
    // before.
    const int stride = s.stride();
    const size_t count = s.cvs.size() / stride;
    std::vector<double> cvs(count * newStride);
    for (size_t i = 0; i < count; ++i) convert(&s.cvs[i * stride], &cvs[i * newStride]);
    s.cvs.swap(cvs);
}

int checkedForm(int form) {
    return form >= ZQ_FORM_INVALID && form <= ZQ_FORM_PERIODIC;
}

}  // namespace

// Forms

int zq_q_bsp(const zq_spline* spline, double knotTolerance, double distanceTolerance) {
    if (!spline || spline->spans < 1) return ZQ_FORM_OPEN;
    // Any closed polygon repeats; that alone doesn't make it periodic.
    if (spline->degree > 1 && repeats(*spline, knotTolerance, distanceTolerance)) return ZQ_FORM_PERIODIC;
    // Periodic has to be ruled out first, because the ends of a periodic spline meet as well.
    return endsMeet(*spline, distanceTolerance) ? ZQ_FORM_CLOSED : ZQ_FORM_OPEN;
}

int zq_q_bs_clsd(const zq_spline* spline) {
    return spline && endsMeet(*spline, ZQ_tol_dist);
}

int zq_q_bs_mek(const zq_spline* spline) {
    if (!spline || spline->knots.empty()) return 0;
    const auto& knots = spline->knots;
    // Knots ascend, so if the outermost one is close to the domain's end, those between are too.
    // For degree 3, a start of 0 0 0 1 passes and -2 -1 0 1 doesn't.
    return spline->start() - knots.front() <= ZQ_tol_knot && knots.back() - spline->end() <= ZQ_tol_knot;
}

int zq_bs_seam_conti(zq_spline* spline) {
    // This can store a newly found form in the spline. A periodic cubic then gives 2.
    const int form = zq_get_form_bs(spline);
    return form == ZQ_FORM_PERIODIC ? spline->degree - 1 : form == ZQ_FORM_CLOSED ? 0 : -1;
}

int zq_get_form_bs(zq_spline* spline) {
    if (!spline) return ZQ_FORM_INVALID;
    if (spline->form == ZQ_FORM_INVALID) zq_set_form_bs(spline);
    return spline->form;
}

int zq_set_form_bs(zq_spline* spline) {
    if (!spline) return -1;
    // A spline already marked periodic is measured by its own tolerance, so drift from edits need
    // not cost it the mark. The degree isn't asked here, so a polygon that was declared periodic
    // can keep that form too.
    if (spline->form == ZQ_FORM_PERIODIC && repeats(*spline, nurbs::kStillPeriodic, nurbs::kStillPeriodic))
        return 0;
    spline->form = static_cast<ZqForm>(zq_q_bsp(spline, ZQ_tol_knot, ZQ_tol_dist));
    return 0;
}

int zq_set_form_bs_value(zq_spline* spline, int form) {
    if (!spline || !checkedForm(form)) return -1;
    // The geometry isn't compared with the value. Storing ZQ_FORM_INVALID makes the next
    // zq_get_form_bs work it out.
    spline->form = static_cast<ZqForm>(form);
    return 0;
}

int zq_set_form_bs_invalid(zq_spline* spline) {
    return zq_set_form_bs_value(spline, ZQ_FORM_INVALID);
}

int zq_get_form_crv(zq_curve* curve) {
    if (!curve) return ZQ_FORM_INVALID;
    if (curve->form == ZQ_FORM_INVALID) zq_set_form_crv(curve);
    return curve->form;
}

int zq_set_form_crv(zq_curve* curve) {
    if (!curve) return -1;
    // Stays in place on the early returns below, so a chain with a gap reads as invalid and is
    // examined again at each query.
    curve->form = ZQ_FORM_INVALID;
    if (!curve->first) return 0;
    zq_spline* last = curve->first->prev;
    if (last == curve->first) {
        // A single piece passes on its own form, which may be periodic; a chain of several is at
        // most closed.
        curve->form = static_cast<ZqForm>(zq_get_form_bs(last));
        return 0;
    }
    double end[5], start[5], first[5];
    if (zq_set_pt_soe_bs(last, 1, end) != 0 || zq_set_pt_soe_bs(curve->first, 0, first) != 0) return 0;
    const int dim = curve->first->dim;
    // Has to be settled before the loop, which overwrites `end`. Weights are left out of the
    // distance.
    const bool closed = distance2(end, first, dim) <= ZQ_tol_dist2;
    for (const zq_spline* piece = curve->first; piece != last; piece = piece->next) {
        if (zq_set_pt_soe_bs(piece, 1, end) != 0 || zq_set_pt_soe_bs(piece->next, 0, start) != 0) return 0;
        if (distance2(end, start, dim) > ZQ_tol_dist2) return 0;
        if (std::abs(piece->end() - piece->next->start()) > ZQ_tol_knot) return 0;
    }
    curve->form = closed ? ZQ_FORM_CLOSED : ZQ_FORM_OPEN;
    return 0;
}

int zq_set_form_crv_value(zq_curve* curve, int form) {
    if (!curve || !checkedForm(form)) return -1;
    curve->form = static_cast<ZqForm>(form);
    return 0;
}

int zq_set_form_crv_invalid(zq_curve* curve) {
    return zq_set_form_crv_value(curve, ZQ_FORM_INVALID);
}

// Weights

int zq_bs_make_rat(zq_spline* spline) {
    if (!spline) return -1;
    // Also leaves a spline alone whose weight currently counts as a coordinate (-1).
    if (spline->rational) return 0;
    const int dim = spline->dim;
    restride(*spline, dim + 1, [dim](const double* from, double* to) {
        std::copy_n(from, dim, to);
        to[dim] = 1;
    });
    spline->rational = 1;
    return 0;
}

int zq_bs_wtab(zq_spline* spline, double first) {
    if (!spline || spline->rational != 1 || spline->cvs.empty()) return -1;
    // Whole points are scaled, coordinates included, so the quotients stay: weights 2 and 4 with a
    // first weight of 1 give the factor 0.5 and weights 1 and 2. A first weight of 0, old or new,
    // is refused by the check below.
    const double factor = first / spline->cv(0)[spline->dim];
    if (!std::isfinite(factor) || factor == 0) return -1;
    for (double& x : spline->cvs) x *= factor;
    return 0;
}

int zq_bs_to_hom(zq_spline* spline) {
    if (!spline) return -1;
    // The stored numbers stay as they are; just their reading changes, and with it the extent of
    // the points.
    if (spline->rational) spline->rational = -1;
    zq_boxdel(spline);
    return 0;
}

int zq_bs_to_real(zq_spline* spline) {
    if (!spline) return -1;
    if (spline->rational) spline->rational = 1;
    zq_boxdel(spline);
    return 0;
}

// Dimensions

int zq_bs_dim_up(zq_spline* spline, double value) {
    if (!spline || spline->dim >= 4) return -1;
    const int dim = spline->dim, rational = spline->rational;
    restride(*spline, spline->stride() + 1, [=](const double* from, double* to) {
        std::copy_n(from, dim, to);
        // The new coordinate is weighted like the others and the weight moves behind it: (4, 6, 2)
        // with the value 5 becomes (4, 6, 10, 2).
        to[dim] = rational ? value * from[dim] : value;
        if (rational) to[dim + 1] = from[dim];
    });
    ++spline->dim;
    zq_boxdel(spline);
    return 0;
}

int zq_bs_dim_down(zq_spline* spline, int dim) {
    if (!spline || dim < 1 || dim > spline->dim) return -1;
    if (dim == spline->dim) return 0;
    const int before = spline->dim, rational = spline->rational;
    restride(*spline, dim + (rational ? 1 : 0), [=](const double* from, double* to) {
        std::copy_n(from, dim, to);
        // The weight moves up from its old place behind the dropped coordinates.
        if (rational) to[dim] = from[before];
    });
    spline->dim = dim;
    zq_boxdel(spline);
    return 0;
}

int zq_crv_dim_up(zq_curve* curve, double value) {
    const int status =
        nurbs::forEachPiece(curve, [=](zq_spline* piece) { return zq_bs_dim_up(piece, value); });
    if (status == 0) curve->dim = curve->first->dim, zq_boxdel(curve);
    return status;
}

int zq_crv_dim_down(zq_curve* curve, int dim) {
    const int status =
        nurbs::forEachPiece(curve, [=](zq_spline* piece) { return zq_bs_dim_down(piece, dim); });
    if (status == 0) curve->dim = curve->first->dim, zq_boxdel(curve);
    return status;
}

// End points

int zq_set_pt_soe_bs(const zq_spline* spline, int end, double* point) {
    if (!spline || !point || end < 0 || end > 1 || spline->cvs.empty()) return -1;
    if (spline->spans > 0 && zq_eval_bs_0(end ? spline->end() : spline->start(), spline, point) == 0)
        return 0;
    // A lone point, or one whose range is empty.
    const double* cv = spline->cv(end ? spline->cvCount() - 1 : 0);
    const double weight = spline->weightOf(cv);
    // A point with the weight 0 has no place in space.
    if (weight == 0) return -1;
    for (int c = 0; c < spline->dim; ++c) point[c] = cv[c] / weight;
    return 0;
}

int zq_set_pt_soe_crv(const zq_curve* curve, int end, double* point) {
    if (!curve || !curve->first) return -1;
    // The pieces form a ring, so the one before the first is the last.
    return zq_set_pt_soe_bs(end ? curve->first->prev : curve->first, end, point);
}

int zq_bs_set_end_der(zq_spline* spline, int end, const double* derivative) {
    if (!nurbs::isSound(spline) || !derivative || end < 0 || end > 1 || spline->rational < 0) return -1;
    if (!zq_q_bs_mek(spline) && zq_bs_mek(spline, end ? 1 : -1) != 0) return -1;
    const int m = spline->degree, dim = spline->dim;
    // Counted after clamping, which replaces the point and knot arrays; pointers taken earlier
    // would dangle.
    const int at = end ? spline->cvCount() - 1 : 0, beside = end ? at - 1 : 1;
    const double length =
        end ? spline->end() - spline->knots[spline->spans + m - 2] : spline->knots[m] - spline->start();
    // For a plain cubic whose first span is 0.5 long, a derivative of 6 puts the second point 6 *
    // 0.5 / 3 = 1 from the first. At the far end the sign turns, as the neighbour lies before the
    // end point. A rational neighbour keeps its weight.
    const double *p = spline->cv(at), step = (end ? -1 : 1) * length / m;
    double* q = spline->cv(beside);
    // The derivative of a quotient at its end: m / length * w1 / w0 * (P1 - P0).
    for (int c = 0; c < dim; ++c)
        q[c] = spline->rational ? p[c] / p[dim] * q[dim] + derivative[c] * step * p[dim]
                                : p[c] + derivative[c] * step;
    zq_boxdel(spline);
    return 0;
}

// A clamped spline that closes holds its meeting point twice, so 8 control points give 7. A
// periodic one already counts by its spans.
int nurbs::pointsAround(const zq_spline& spline) {
    const bool sharesEnds =
        spline.form != ZQ_FORM_PERIODIC && zq_q_bs_mek(&spline) == 1 && zq_q_bs_clsd(&spline) == 1;
    return ownPoints(spline) - sharesEnds;
}
