#include "geometry/curves/pieces.h"

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/vectors.h"
#include "scene/described/curve_attributes.h"

zq_spline* MC_merge_to_single_bspline(const zq_curve* curve) {
    zq_spline* whole = zq_bs_crv(curve);
    if (!whole || whole->next == whole) return whole;
    const double start = whole->start(), end = whole->prev->end();
    while (whole->next != whole) {
        zq_spline* next = whole->next;
        zq_set_form_bs_value(whole, ZQ_FORM_OPEN);
        if (zq_bs_merge(whole, &next) != 0) {
            zq_db_bs_loop(&whole);
            return nullptr;
        }
    }
    zq_bs_chv_ln(whole, start, end);
    return whole;
}

zq_curve* DT_closeCurve(zq_spline* pieces) {
    if (!pieces) return nullptr;
    constexpr double kGap = 1e-6;
    zq_spline* piece = pieces;
    do {
        zq_spline* next = piece->next;
        double end[3], start[3];
        if (zq_set_pt_soe_bs(piece, 1, end) != 0 || zq_set_pt_soe_bs(next, 0, start) != 0) return nullptr;
        if (zq_v_dist(end, start, piece->dim) > kGap) {
            zq_spline* bridge = zq_bs_line_2pt(end, start, piece->dim);
            if (!bridge) return nullptr;
            if (piece->rational) zq_bs_make_rat(bridge);
            bridge->prev = piece, bridge->next = next;
            piece->next = next->prev = bridge;
        }
        piece = next;
    } while (piece != pieces);

    if (pieces->next == pieces) zq_set_form_bs(pieces);  // a scene doesn't note which curves are closed
    zq_curve* curve = zq_crv_bs(pieces);
    if (!curve) return nullptr;
    zq_crv_re_par(pieces->start(), curve);
    zq_set_form_crv_invalid(curve);
    if (zq_get_form_crv(curve) > ZQ_FORM_OPEN) return curve;
    curve->first = nullptr;
    zq_delete(&curve);
    return nullptr;
}

zq_spline* MC_copy_with_data(zq_spline* spline) {
    zq_spline* copy = zq_bs_copy(spline);
    MO_copy_spline_attributes(spline, copy);
    return copy;
}
