#include "api/surfaces/world_shapes.h"

#include "api/surfaces/queries.h"
#include "geometry/world_copies.h"
#include "nurbs/transform.h"
#include "vorel/VoCurve.h"
#include "vorel/VoSurface.h"

ZqOwned<zq_curve> api::worldCurve(const VoCurve* curve) {
    const zq_spline* spline = VoFriend::getSplinePtr(curve);
    const Dag_node* node = VoFriend::getCurveDagNode(curve);
    ZqOwned<zq_curve> copy(spline ? zq_crv_bs(zq_bs_copy(spline)) : nullptr);
    if (copy && node) zq_transform(copy.get(), VoFriend::getMatrix(api::trueWorldMatrix(node)));
    return copy;
}
ZqOwned<zq_surface> api::worldSurface(const VoSurface* surface) {
    if (const Dag_node* node = VoFriend::getSurfaceDagNode(surface)) return MO_copy_world_surface(node);
    const zq_surface* own = VoFriend::getSurfacePtr(surface);
    return ZqOwned<zq_surface>(own ? zq_copy(own) : nullptr);
}
