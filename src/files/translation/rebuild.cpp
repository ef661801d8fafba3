#include "files/translation/rebuild.h"

#include <algorithm>

#include "base/os/system.h"
#include "nurbs/build.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/rebuild/unweighted.h"
#include "shapes/weights.h"

namespace {

constexpr double kWeightMatters = 1e-5;
constexpr int kCubic = 3;

double toleranceFor(const zq_ob* object, int dim, double tolerance) {
    const zq_mmbox* box = qxOS::GetEnv("DT_REBUILD_RELATIVE") ? zq_box(object) : nullptr;
    if (box) tolerance *= zq_v_dist(box->min, box->max, dim);
    return tolerance >= 0 && tolerance <= 1000 ? tolerance : 0.01;
}

}  // namespace

bool DT_curveNeedsRebuild(const zq_spline* curve, int mode) {
    if (!curve) return false;
    return ((mode & DT_AT_MOST_CUBIC) && curve->degree > kCubic) ||
           ((mode & DT_WITHOUT_WEIGHTS) && MC_is_rational(curve, kWeightMatters));
}

bool DT_surfaceNeedsRebuild(const zq_surface* surface, int mode) {
    if (!surface) return false;
    return ((mode & DT_AT_MOST_CUBIC) && std::max(surface->u.degree, surface->v.degree) > kCubic) ||
           ((mode & DT_WITHOUT_WEIGHTS) && MS_query_rational(surface, kWeightMatters));
}

bool DT_rebuildCurve(zq_spline* curve, int mode, double tolerance) {
    return !DT_curveNeedsRebuild(curve, mode) ||
           MO_make_curve_cubic(curve, toleranceFor(curve, curve->dim, tolerance));
}

bool DT_rebuildSurface(zq_surface* surface, int mode, double tolerance) {
    if (!DT_surfaceNeedsRebuild(surface, mode)) return true;
    zq_surface* cubic = zq_srf_fit_pts_norm_lsq(surface, toleranceFor(surface, surface->dim, tolerance));
    return cubic && zq_srf_transfer(&cubic, surface) == 0;
}
