#include "vorel/VoSurfacePoint.h"

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "display/entities/surface_points.h"
#include "nurbs/build.h"
#include "vorel/VoSurface.h"

VoSurfacePoint::VoSurfacePoint() = default;
VoSurfacePoint::~VoSurfacePoint() = default;

VoObjectType VoSurfacePoint::type() const {
    return kSurfacePointType;
}
VoObject* VoSurfacePoint::copyWrapper() const {
    return VoFriend::constructSurfacePoint(recordOf<VO_Displayable>(this));
}

VoStatusCode VoSurfacePoint::create(const VoSurface* surface, double u, double v) {
    if (isValid()) return kAlreadyCreated;
    if (!VoIsValid(surface) || !std::isfinite(u + v)) return kInvalidArgument;
    double d[4];
    if (zq_domain(VoFriend::getSurfacePtr(surface), d) != 0) return kFailure;
    VO_Displayable* point = DISP_add_to_list(DISP_create_surface_point(
        VoFriend::getSurfaceDagNode(surface), std::clamp(u, d[0], d[2]), std::clamp(v, d[1], d[3])));
    return point && setData(point) ? kSuccess : kFailure;
}

VoSurfaceNode* VoSurfacePoint::attachedTo() const {
    const auto* point = recordOf<VO_Displayable>(this);
    return point ? VoFriend::constructSurfaceNode(point->node) : nullptr;
}

namespace {

/// Runs a question on the point, which answers false when there is no answer.
template <class Question>
VoStatusCode ask(const VoSurfacePoint* wrapper, int error, Question question) {
    auto* point = recordOf<VO_Displayable>(wrapper);
    if (!point) return fail(error, kInvalidWrapper);
    return question(point) ? kSuccess : kFailure;
}

VoStatusCode askFrame(const VoSurfacePoint* wrapper, int error, double (DISP_SurfaceFrame::*part)[3],
                      double& x, double& y, double& z) {
    return ask(wrapper, error, [&](const VO_Displayable* point) {
        DISP_SurfaceFrame frame;
        if (!DISP_surface_point_frame(point, frame)) return false;
        const double* values = frame.*part;
        x = values[0];
        y = values[1];
        z = values[2];
        return true;
    });
}

VoStatusCode askRadius(const VoSurfacePoint* wrapper, int error, double DISP_SurfaceRadii::*which,
                       double& radius) {
    return ask(wrapper, error, [&](const VO_Displayable* point) {
        DISP_SurfaceRadii radii;
        if (!DISP_surface_point_radii(point, radii)) return false;
        radius = radii.*which;
        return true;
    });
}

VoStatusCode askLength(const VoSurfacePoint* wrapper, int error, bool v, double& length) {
    return ask(wrapper, error, [&](const VO_Displayable* point) {
        length = DISP_surface_point_iso_length(point, v);
        return true;
    });
}

}  // namespace

VoStatusCode VoSurfacePoint::setParameter(double u, double v) {
    if (isValid() && !std::isfinite(u + v)) return kInvalidArgument;
    return ask(this, 49000,
               [=](VO_Displayable* point) { return DISP_surface_point_set_uv(point, u, v), true; });
}
VoStatusCode VoSurfacePoint::parameter(double& u, double& v) const {
    return ask(this, 49002,
               [&](VO_Displayable* point) { return DISP_surface_point_uv(point, &u, &v), true; });
}
VoStatusCode VoSurfacePoint::worldPosition(double& x, double& y, double& z) const {
    return askFrame(this, 49004, &DISP_SurfaceFrame::position, x, y, z);
}
VoStatusCode VoSurfacePoint::uTangent(double& x, double& y, double& z) const {
    return askFrame(this, 49006, &DISP_SurfaceFrame::uTangent, x, y, z);
}
VoStatusCode VoSurfacePoint::vTangent(double& x, double& y, double& z) const {
    return askFrame(this, 49008, &DISP_SurfaceFrame::vTangent, x, y, z);
}
VoStatusCode VoSurfacePoint::normal(double& x, double& y, double& z) const {
    return askFrame(this, 49010, &DISP_SurfaceFrame::normal, x, y, z);
}
VoStatusCode VoSurfacePoint::meanRadius(double& radius) const {
    return askRadius(this, 49012, &DISP_SurfaceRadii::mean, radius);
}
VoStatusCode VoSurfacePoint::gaussianRadius(double& radius) const {
    return askRadius(this, 49014, &DISP_SurfaceRadii::gaussian, radius);
}
VoStatusCode VoSurfacePoint::principalMinimumRadius(double& radius) const {
    return askRadius(this, 49016, &DISP_SurfaceRadii::principalMinimum, radius);
}
VoStatusCode VoSurfacePoint::principalMaximumRadius(double& radius) const {
    return askRadius(this, 49018, &DISP_SurfaceRadii::principalMaximum, radius);
}
VoStatusCode VoSurfacePoint::uArcLength(double& length) const {
    return askLength(this, 49020, false, length);
}
VoStatusCode VoSurfacePoint::vArcLength(double& length) const {
    return askLength(this, 49022, true, length);
}
