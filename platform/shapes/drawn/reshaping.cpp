/*
 * Edits curves in place, either by moving the points at their knots or by changing the length of a
 * span in the knots. Both check their input first and drop the stored box once they have changed
 * the curve. Moving builds the difference as a separate curve and adds it only when that has
 * succeeded.
 */
#include "shapes/drawn/reshaping.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "shapes/weights.h"

bool MC_move_edit_points(zq_spline* spline, int first, std::span<const double> points) {
    if (!nurbs::isSound(spline) || (spline->degree != 1 && spline->degree != 3)) return false;
    const bool isPeriodic = spline->form == ZQ_FORM_PERIODIC;
    // The end of a periodic curve is its start and counts once: 4 spans have 4 edit points, or 5
    // when it isn't periodic.
    const int dim = spline->dim, all = spline->spans + !isPeriodic;
    const int count = static_cast<int>(points.size()) / dim;
    if (first < 0 || count < 1 || count > all - first || points.size() % dim != 0 ||
        !qx::areFinite(points.data(), points.size()) || MC_is_rational(spline, ZQ_tol_mach))
        return false;

    // What moves is a curve of its own, which stands still at all other edit points and keeps the directions of the ends.
    zq_cpl moved;
    moved.dim = dim;
    moved.values.assign(static_cast<size_t>(all) * dim, 0);
    for (int i = 0; i < count; ++i) {
        double* const by = moved.values.data() + static_cast<size_t>(first + i) * dim;
        // `by` first receives the present place, then the way from there to the new one.
        zq_eval_bs_0(spline->knots[spline->degree - 1 + first + i], spline, by);
        for (int c = 0; c < dim; ++c) by[c] = points[static_cast<size_t>(i) * dim + c] - by[c];
    }
    const ZqOwned<zq_spline> change(zq_bs_copy(spline));
    if (spline->degree == 1) {
        // At degree 1 the control points are the edit points. The remainder gives a periodic
        // curve's last control point the same shift as its first.
        for (int i = 0; i < change->cvCount(); ++i) std::copy_n(moved.point(i % all), dim, change->cv(i));
    } else {
        // Zero slopes at the ends of the change leave the curve's own end slopes as they were when
        // the two are added.
        const std::vector<double> still(dim);
        const int status = isPeriodic ? zq_bsp_cub_coef(&moved, change.get())
                                      : zq_bs_cub_intp_kn(&moved, change.get(), still.data(), still.data());
        if (status != 0) return false;
    }
    // Curves over the same knots add up by their control points, so the sum passes through the new
    // points.
    for (int i = 0; i < spline->cvCount(); ++i)
        for (int c = 0; c < dim; ++c) spline->cv(i)[c] += change->cv(i)[c];
    zq_boxdel(spline);
    return true;
}

bool MC_set_span_length(zq_spline* spline, int span, double length) {
    if (!nurbs::isSound(spline) || span < 0 || span >= spline->spans || !std::isfinite(length) ||
        !(length > ZQ_tol_knot))
        return false;
    // With cubic knots 0, 0, 0, 1, 2, 2, 2, span 0 ends at index 3. A length of 3 shifts
    // everything from there by 2, to 0, 0, 0, 3, 4, 4, 4, and span 1 keeps its length.
    const size_t end = static_cast<size_t>(spline->degree) + span;
    const double by = length - (spline->knots[end] - spline->knots[end - 1]);
    for (size_t i = end; i < spline->knots.size(); ++i) spline->knots[i] += by;
    // Knots outside a periodic curve's range depend on the spans at its other end, so they are
    // renewed.
    if (spline->form == ZQ_FORM_PERIODIC) zq_bsp_end_kn(spline);
    zq_boxdel(spline);
    return true;
}
