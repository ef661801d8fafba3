#include "geometry/curves/pieces.h"

#include "nurbs/build.h"
#include "nurbs/curves.h"
#include "nurbs/forms.h"
#include "nurbs/knots.h"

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
