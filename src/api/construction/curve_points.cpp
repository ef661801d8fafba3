#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "display/entities/curve_points.h"
#include "nurbs/build.h"
#include "scene/records.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurveOnSurfacePoint.h"
#include "vorel/VoCurvePoint.h"

namespace {

double inRange(const zq_spline& spline, double t) {
    return std::clamp(t, spline.start(), spline.end());
}

/// Runs a question on the point, which answers false when there is no answer. Without an error number, nothing is reported.
template <class Question>
VoStatusCode ask(const VoPoint* wrapper, int error, Question question) {
    auto* point = recordOf<VO_Displayable>(wrapper);
    if (!point) return error ? fail(error, kInvalidWrapper) : kInvalidWrapper;
    return question(point) ? kSuccess : kFailure;
}

VoStatusCode askFrame(const VoPoint* wrapper, int error, double (DISP_CurveFrame::*part)[3], double& x,
                      double& y, double& z) {
    return ask(wrapper, error, [&](const VO_Displayable* point) {
        DISP_CurveFrame frame;
        if (!DISP_curve_point_frame(point, frame)) return false;
        const double* values = frame.*part;
        x = values[0];
        y = values[1];
        z = values[2];
        return true;
    });
}

VoStatusCode askPosition(const VoPoint* wrapper, int error, double& x, double& y, double& z) {
    return ask(wrapper, error, [&](const VO_Displayable* point) {
        double place[3];
        if (!point->position(place)) return false;
        x = place[0];
        y = place[1];
        z = place[2];
        return true;
    });
}

VoStatusCode askParameter(const VoPoint* wrapper, int error, double& t) {
    return ask(wrapper, error,
               [&](const VO_Displayable* point) { return t = DISP_curve_point_parameter(point), true; });
}
VoStatusCode setParameterOf(const VoPoint* wrapper, int error, double t) {
    if (VoIsValid(wrapper) && !std::isfinite(t)) return kInvalidArgument;
    return ask(wrapper, error,
               [=](VO_Displayable* point) { return DISP_curve_point_set_parameter(point, t), true; });
}
VoStatusCode askArcLength(const VoPoint* wrapper, int error, double& length) {
    return ask(wrapper, error,
               [&](const VO_Displayable* point) { return DISP_curve_point_arc_length(point, length); });
}

}  // namespace

// ---- On curves

VoCurvePoint::VoCurvePoint() = default;
VoCurvePoint::~VoCurvePoint() = default;

VoObjectType VoCurvePoint::type() const {
    return kCurvePointType;
}
VoObject* VoCurvePoint::copyWrapper() const {
    return VoFriend::constructCurvePoint(recordOf<VO_Displayable>(this));
}

VoStatusCode VoCurvePoint::create(const VoCurve* curve, double t) {
    if (isValid()) return kAlreadyCreated;
    const auto* record = recordOf<Spline_surface>(curve);
    const zq_spline* spline = record ? VoFriend::getSplinePtr(curve) : nullptr;
    if (!spline || !std::isfinite(t)) return kInvalidArgument;
    int number = 1;
    for (const Spline_surface* each = record->prev; each; each = each->prev) ++number;
    VO_Displayable* point = DISP_add_to_list(
        DISP_create_curve_point(VoFriend::getCurveDagNode(curve), inRange(*spline, t), number));
    return point && setData(point) ? kSuccess : kFailure;
}

VoCurveNode* VoCurvePoint::attachedTo() const {
    const auto* point = recordOf<VO_Displayable>(this);
    return point ? VoFriend::constructCurveNode(point->node) : nullptr;
}

VoStatusCode VoCurvePoint::setParameter(double t) {
    return setParameterOf(this, 17000, t);
}
VoStatusCode VoCurvePoint::parameter(double& t) const {
    return askParameter(this, 17002, t);
}
VoStatusCode VoCurvePoint::worldPosition(double& x, double& y, double& z) const {
    return askPosition(this, 17004, x, y, z);
}
VoStatusCode VoCurvePoint::tangent(double& x, double& y, double& z) const {
    return askFrame(this, 17006, &DISP_CurveFrame::tangent, x, y, z);
}
VoStatusCode VoCurvePoint::normal1(double& x, double& y, double& z) const {
    return askFrame(this, 17008, &DISP_CurveFrame::normal1, x, y, z);
}
VoStatusCode VoCurvePoint::normal2(double& x, double& y, double& z) const {
    return askFrame(this, 17010, &DISP_CurveFrame::normal2, x, y, z);
}
VoStatusCode VoCurvePoint::radius(double& radius) const {
    return ask(this, 17012,
               [&](const VO_Displayable* point) { return DISP_curve_point_radius(point, radius); });
}
VoStatusCode VoCurvePoint::arcLength(double& length) const {
    return askArcLength(this, 17014, length);
}

// ---- On curves on surface. Only the parameter's query reports errors.

VoCurveOnSurfacePoint::VoCurveOnSurfacePoint() = default;
VoCurveOnSurfacePoint::~VoCurveOnSurfacePoint() = default;

VoObjectType VoCurveOnSurfacePoint::type() const {
    return kCurveOnSurfacePointType;
}
VoObject* VoCurveOnSurfacePoint::copyWrapper() const {
    return VoFriend::constructCurveOnSurfacePoint(recordOf<VO_Displayable>(this));
}

VoStatusCode VoCurveOnSurfacePoint::create(const VoCurveOnSurface* curve, double t) {
    if (isValid()) return kAlreadyCreated;
    auto* record = recordOf<MO_Curve_on_Surface>(curve);
    if (!record || !std::isfinite(t)) return kInvalidArgument;
    if (!record->spline) return kInvalidWrapper;
    VO_Displayable* point = DISP_add_to_list(DISP_create_cos_point(record, inRange(*record->spline, t)));
    return point && setData(point) ? kSuccess : kFailure;
}

VoCurveOnSurface* VoCurveOnSurfacePoint::attachedTo() const {
    const auto* point = recordOf<VO_Displayable>(this);
    return point ? VoFriend::constructCurveOnSurface(point->curve) : nullptr;
}

VoStatusCode VoCurveOnSurfacePoint::setParameter(double t) {
    return setParameterOf(this, 0, t);
}
VoStatusCode VoCurveOnSurfacePoint::parameter(double& t) const {
    return askParameter(this, 19000, t);
}
VoStatusCode VoCurveOnSurfacePoint::worldPosition(double& x, double& y, double& z) const {
    return askPosition(this, 0, x, y, z);
}
VoStatusCode VoCurveOnSurfacePoint::tangent(double& x, double& y, double& z) const {
    return askFrame(this, 0, &DISP_CurveFrame::tangent, x, y, z);
}
VoStatusCode VoCurveOnSurfacePoint::normal1(double& x, double& y, double& z) const {
    return askFrame(this, 0, &DISP_CurveFrame::normal1, x, y, z);
}
VoStatusCode VoCurveOnSurfacePoint::normal2(double& x, double& y, double& z) const {
    return askFrame(this, 0, &DISP_CurveFrame::normal2, x, y, z);
}
VoStatusCode VoCurveOnSurfacePoint::arcLength(double& length) const {
    return askArcLength(this, 0, length);
}
