// VoSurface: its edges as curves of the scene.
#include "api/curves/splines.h"
#include "api/surfaces/queries.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/points.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/chains/pieces.h"
#include "vorel/VoSurface.h"

namespace {

/// A new curve in the scene. The spline goes.
VoCurve* newCurve(zq_spline* spline) {
    VoCurve* curve = api::curveCopyFromZQSpline(spline);
    // The scene curve is made from a copy, so the spline is freed here whether or not that worked;
    // callers must not touch it afterwards.
    zq_delete(&spline);
    return curve;
}

// Changes the spline in place and hands the same pointer back, so the call can sit inside
// newCurve, which then frees it.
zq_spline* inWorld(zq_spline* spline, const Dag_node* node) {
    const VoTM matrix = api::trueWorldMatrix(node);
    MO_transform_zq_spline(VoFriend::getMatrix(matrix), spline);
    return spline;
}

}  // namespace

VoCurve* VoSurface::getModelSpaceSurfaceBoundary() const {
    zq_curve* boundary = zq_crv_srf(api::surfaceUnder(this));
    zq_spline* whole = MC_merge_to_single_bspline(boundary);
    zq_delete(&boundary);
    return newCurve(inWorld(whole, VoFriend::getSurfaceDagNode(this)));
}

VoCurve* VoSurface::getParamSpaceSurfaceBoundary() const {
    double d[4];
    if (zq_domain(api::surfaceUnder(this), d) != 0) return nullptr;
    // Five points, the first repeated to close the outline: a domain of u 0 to 2 and v 0 to 1
    // gives (0,0), (2,0), (2,1), (0,1), (0,0).
    zq_cpl corners{3, {d[0], d[1], 0, d[2], d[1], 0, d[2], d[3], 0, d[0], d[3], 0, d[0], d[1], 0}};
    return newCurve(zq_bs_linear(&corners));
}

VoCurve* VoSurface::localBoundary(int edge) const {
    return newCurve(inWorld(zq_bs_srf_e(api::surfaceUnder(this), edge), VoFriend::getSurfaceDagNode(this)));
}

VoCurve* VoSurface::parameterBoundary(int edge) const {
    double d[4];
    if (edge < 0 || edge > 3 || zq_domain(api::surfaceUnder(this), d) != 0) return nullptr;
    // Edges 0 and 2 run along u at the lowest and highest v, edges 1 and 3 along v at the highest
    // and lowest u. Each goes from the lower to the higher parameter, so 2 and 3 run against the
    // direction of the closed outline.
    const double from[] = {edge == 1 ? d[2] : d[0], edge == 2 ? d[3] : d[1], 0};
    const double to[] = {edge == 3 ? d[0] : d[2], edge == 0 ? d[1] : d[3], 0};
    const bool alongU = edge % 2 == 0;
    return newCurve(zq_bs_line_t2pt(d[alongU ? 0 : 1], d[alongU ? 2 : 3], from, to));
}
