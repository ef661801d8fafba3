/*
 * Evaluates a NURBS surface at parameters from 0 to 1 and gathers what shaders need there. The
 * constructor moves a copy of its own into the world, so at() can work in world units throughout
 * and the caller's surface stays as it is.
 */
#include "render/shading/surface_points.h"

#include "geometry/transforms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "shading/render_info.h"
#include "shapes/reading/curvature.h"

using qxLinear::Point, qxLinear::Vector;

// A mirroring matrix and a turned object each swap the sides, so both together cancel out and give
// 1 again.
AR_SurfacePoints::AR_SurfacePoints(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                                   const AR_ObjectInfo& object)
    : m_surface(zq_srf_copy(&surface)),
      m_outward((toWorld.det3x3() < 0) == (object.turned != 0) ? 1 : -1),
      m_facesEye(object.facesEye) {
    MO_transform_zq_surface(toWorld, m_surface.get());
    // The copy is in the world already, hence the identity matrix; this has to follow the
    // transformation.
    if (AR_goes_by_length(object)) m_even.emplace(*m_surface, qxLinear::AffineMatrix());
}

std::optional<AR_ShadedPoint> AR_SurfacePoints::at(float u, float v, float uWidth, float vWidth,
                                                   const Point& eye) const {
    const zq_surface::Direction &alongU = m_surface->u, &alongV = m_surface->v;
    const double lengthU = alongU.end() - alongU.start(), lengthV = alongV.end() - alongV.start();
    const double atU = alongU.start() + lengthU * double{u}, atV = alongV.start() + lengthV * double{v};
    double point[3], byU[3], byV[3], normal[3];
    if (zq_eval2_1normal(atU, atV, m_surface.get(), ZQ_AFTER, point, byU, byV, normal)) return {};

    AR_ShadedPoint found{
        .point = Point(point), .normal = Vector(normal) * m_outward, .eye = eye - Point(point)};
    // Taken before the next line shortens the vector to 1.
    found.distance = found.eye.length();
    found.eye.normalize();
    if (m_facesEye && dot(found.normal, found.eye) < 0) found.normal = -found.normal;
    found.u = u, found.v = v, found.uWidth = uWidth, found.vWidth = vWidth;
    // Scaled from the surface's own parameters to the range from 0 to 1: a derivative of 2 over a
    // range of 4 becomes 8.
    found.alongU = Vector(byU) * lengthU, found.alongV = Vector(byV) * lengthV;
    found.size = std::max(found.alongU.length() * double{uWidth}, found.alongV.length() * double{vWidth});
    // As the outer side has them, from wherever one looks.
    const SurfaceCurvatures bends = MS_curvatures_at(m_surface.get(), atU, atV);
    found.curvatures[0] = m_outward * bends.values[int(CurvatureKind::Least)];
    found.curvatures[1] = m_outward * bends.values[int(CurvatureKind::Most)];
    if (m_even) found.toEven = m_even->from(u, v);
    return found;
}
