/*
 * Builds lists of curves, splits a curve into a list of its pieces, joins a list into one curve
 * again, and finds members by index.
 */
#include "nurbs/lists.h"

#include "nurbs/build.h"

zq_crvl* zq_bld_crvl() {
    return new zq_crvl;
}

// Stores the pointer itself, not a copy, and drops the list's box, which may no longer fit.
int zq_crvl_app_crv(zq_crvl* list, zq_curve* curve) {
    if (!list || !curve) return -1;
    list->curves.push_back(curve);
    zq_boxdel(list);
    return 0;
}

void zq_db_crvl(zq_crvl** list) {
    zq_delete(list);
}

zq_crvl* zq_crvl_crv(const zq_curve* curve) {
    if (!curve || !curve->first) return nullptr;
    zq_crvl* list = zq_bld_crvl();
    // Pieces of a closed curve form a ring, so coming back to the first ends the walk just as null
    // does.
    for (const zq_spline* p = curve->first; p; p = p->next == curve->first ? nullptr : p->next)
        zq_crvl_app_crv(list, zq_crv_bs(zq_bs_copy(p)));
    return list;
}

zq_curve* zq_crv_crvl(const zq_crvl* list) {
    if (!list) return nullptr;
    zq_curve* whole = nullptr;
    for (const zq_curve* curve : list->curves) {
        zq_spline* pieces = zq_bs_crv(curve);
        if (!whole)
            whole = zq_crv_bs(pieces);
        else
            zq_crv_app_bs(whole, pieces);
    }
    return whole;
}

zq_ob* zq_index(zq_ob* object, int i) {
    if (!object || i < 0 || i >= zq_count(object)) return nullptr;
    if (object->kind == ZqKind::CurveList) return static_cast<zq_crvl*>(object)->curves[i];
    if (object->kind != ZqKind::Curve) return nullptr;
    // The walk doesn't look for an end; the count checked above bounds it.
    zq_spline* piece = static_cast<zq_curve*>(object)->first;
    while (i-- > 0) piece = piece->next;
    return piece;
}
