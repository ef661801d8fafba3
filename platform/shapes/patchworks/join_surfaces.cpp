#include "shapes/patchworks/join_surfaces.h"

#include <algorithm>
#include <cmath>

#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

/// Takes copies of a knot away until so many are left, whatever that does to the shape.
void thinKnot(zq_surface& surface, bool inV, double t, int copies) {
    const bool isPeriodic = nurbs::directionOf(surface, inV).form == ZQ_FORM_PERIODIC;
    nurbs::Polygon rows = nurbs::polygonOf(surface, inV);
    for (auto surplus = std::ranges::count(rows.knots, t) - std::max(copies, 1); surplus > 0; --surplus) {
        int removed = 0;
        nurbs::removeCopy(rows, isPeriodic, t, HUGE_VAL, &removed);
    }
    nurbs::setPolygon(surface, inV, std::move(rows));
    zq_set_poleuv(&surface);
}

}  // namespace

ZqOwned<zq_surface> MS_join_surfaces(const zq_surface* a, const zq_surface* b, bool inV, int copies) {
    if (!nurbs::isSound(a) || !nurbs::isSound(b)) return nullptr;
    ZqOwned<zq_surface> joined(zq_srf_copy(a)), added(zq_srf_copy(b));
    for (zq_surface* s : {joined.get(), added.get()}) zq_srf_mek(s, inV ? -2 : 0, inV ? 0 : -2);
    const double joint = nurbs::directionOf(*joined, inV).end();
    zq_surface* rest = added.release();
    if ((inV ? zq_srf_mrg_v(joined.get(), &rest) : zq_srf_mrg_u(joined.get(), &rest)) != 0) {
        zq_delete(&rest);
        return nullptr;
    }
    thinKnot(*joined, inV, joint, copies);
    return joined;
}

ZqOwned<zq_surface> MS_smooth_multiple_knot(const zq_surface* surface, double t, bool inV,
                                            double* deviation) {
    if (!nurbs::isSound(surface) || !std::isfinite(t)) return nullptr;
    const zq_surface::Direction& d = nurbs::directionOf(*surface, inV);
    const double knot = nurbs::snapToKnot(d.knots, t, ZQ_tol_knot);
    if (!(knot > d.start() && knot < d.end()) || std::ranges::count(d.knots, knot) < 2) return nullptr;
    ZqOwned<zq_surface> smooth(zq_srf_copy(surface));
    thinKnot(*smooth, inV, knot, 1);
    if (deviation) *deviation = nurbs::largestDistance(nurbs::functionOf(*surface), *smooth);
    return smooth;
}
