/*
 * Works on control points by index and leaves knots as they are. Points are stored multiplied by
 * their weights, so each function divides the weight out, changes the place and multiplies a
 * weight back in. Blending and clamping write into the curve they are given, while combining, and
 * blending a curve alone, write into a copy. Whatever changes points calls `zq_boxdel` afterwards.
 */
#include "shapes/drawn/control_points.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/rings.h"

zq_spline* MO_bs_cv_blend(double s, const zq_spline* a, double t, zq_spline* b) {
    if (!a || (b && (a->dim != b->dim || a->cvCount() != b->cvCount()))) return nullptr;
    const bool isAlone = !b;
    // With t at 0 the copy's own points add nothing, and the loop below serves both cases.
    if (isAlone) b = zq_bs_copy(a), t = 0;
    for (int i = 0; i < b->cvCount(); ++i) {
        const double wa = a->weight(i), wb = b->weight(i);
        // Alone, the weight stays that of a; squaring it would change the shape. For two curves,
        // places 2 and 4 with weights 2 and 3, halved and added, give the place 3 with the weight
        // 6, stored as 18.
        const double weight = b->rational > 0 ? (isAlone ? wa : wa * wb) : 1;
        for (int c = 0; c < b->dim; ++c) b->cv(i)[c] = weight * (s * a->cv(i)[c] / wa + t * b->cv(i)[c] / wb);
        if (b->rational > 0) b->cv(i)[b->dim] = weight;
    }
    zq_boxdel(b);
    return b;
}

zq_spline* MO_bs_cv_combine(const zq_spline* a, const zq_spline* b, const MO_CombineCvs& combine) {
    if (!nurbs::isSound(a) || !b || a->degree != b->degree || a->spans != b->spans || a->dim != b->dim)
        return nullptr;
    // Built once for all control points, and on a, which stays unchanged while the copy is
    // written.
    const nurbs::CurveSearch search(a);
    zq_spline* made = zq_bs_copy(a);
    for (int i = 0; i < made->cvCount(); ++i) {
        // Whether the result has weights depends on a alone; those of b are divided out in either
        // case.
        const double wa = a->weight(i), wb = b->weight(i), weight = made->rational > 0 ? wa * wb : 1;
        double place[4];
        for (int c = 0; c < a->dim; ++c) place[c] = a->cv(i)[c] / wa;
        nurbs::CurvePoint nearest;
        search.closest(place, nearest);
        for (int c = 0; c < a->dim; ++c)
            made->cv(i)[c] = weight * combine(place[c], b->cv(i)[c] / wb, nearest.t);
        if (made->rational > 0) made->cv(i)[made->dim] = weight;
    }
    zq_boxdel(made);
    return made;
}

bool MO_bs_clamp_to_box(zq_spline* spline, const double* low, const double* high) {
    if (!spline || !low || !high) return false;
    bool isOutside = false;
    for (int i = 0; i < spline->cvCount(); ++i)
        for (int c = 0; c < spline->dim; ++c) {
            double& stored = spline->cv(i)[c];
            // Limits apply to the place, not to what is stored: 12 with the weight 2 is 6, and a
            // limit of 5 stores 10. The weight itself stays.
            const double weight = spline->weight(i), place = stored / weight;
            if (place >= low[c] && place <= high[c]) continue;
            stored = weight * (place < low[c] ? low[c] : high[c]);
            isOutside = true;
        }
    if (isOutside) zq_boxdel(spline);
    return isOutside;
}

bool MO_crv_clamp_to_box(zq_curve* curve, const double* low, const double* high) {
    bool isOutside = false;
    if (curve)
        zq_for_ring(curve->first,
                    [&](zq_spline* piece) { isOutside |= MO_bs_clamp_to_box(piece, low, high); });
    return isOutside;
}
