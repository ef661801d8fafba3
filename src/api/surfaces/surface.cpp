// VoSurface: its life, what it answers of itself and what belongs to it.
#include <cmath>
#include "vorel/VoSurface.h"

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/core/records/drawn_parts.h"
#include "api/look/worn.h"
#include "api/surfaces/queries.h"
#include "api/surfaces/records.h"
#include "nurbs/faces/faces.h"
#include "nurbs/records.h"
#include "scene/asks.h"
#include "scene/described/curve_attributes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoSurfaceNode.h"

VoSurface::VoSurface() = default;
VoSurface::~VoSurface() = default;

VoObjectType VoSurface::type() const {
    return kSurfaceType;
}

VoObject* VoSurface::copyWrapper() const {
    return VoFriend::construct<VoSurface>(key());
}

VoStatusCode VoSurface::deleteObject() {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (VoSurfaceNode* node = surfaceNode()) {
        node->deleteObject();
        delete node;
    } else {
        DAG_free_spline_surface(nullptr, record);
    }
    return kSuccess;
}

/// Takes the surface over, as the geometry of a new record.
VoStatusCode VoSurface::standFor(zq_surface* surface) {
    Spline_surface* record = api::newSurfaceRecord(surface);
    if (!record) return kFailure;
    if (setData(record)) return kSuccess;
    DAG_free_spline_surface(nullptr, record);
    return kFailure;
}

// ---- Knots and control vertices

#define SURFACE_CLASS VoSurface
#define NODE_OF(surface) VoFriend::getSurfaceDagNode(surface)
#include "api/surfaces/queries.def"

VoSurfaceCV* VoSurface::firstCV() const {
    return getCV(0, 0);
}
VoSurfaceCV* VoSurface::getCV(int uIndex, int vIndex) const {
    zq_surface* surface = api::surfaceUnder(this);
    if (!surface || uIndex < 0 || vIndex < 0) return nullptr;
    if (uIndex >= uNumberOfCVs() || vIndex >= vNumberOfCVs()) return nullptr;
    return VoFriend::constructSurfaceCV(zq_cv_node(surface, uIndex, vIndex), recordOf<Spline_surface>(this));
}

// ---- Points and measures

VoStatusCode VoSurface::eval(double u, double v, bool worldSpace, double P[3], double Pu[3], double Pv[3],
                             double N[3], bool sideU, bool sideV) const {
    if (!VoIsValid(this)) return kInvalidWrapper;
    const Dag_node* world = worldSpace ? NODE_OF(this) : nullptr;
    return api::evaluate(api::surfaceUnder(this), u, v, world, P, Pu, Pv, N, sideU, sideV);
}

namespace {

/// Measures the faces of a trimmed surface, or else the whole surface.
template <class Measure>
VoStatusCode measure(const VoSurface* wrapper, bool worldSpace, double tolerance, Measure measured) {
    const Spline_surface* record = recordOf<Spline_surface>(wrapper);
    if (!record) return kInvalidWrapper;
    if (!(tolerance > 0)) return kInvalidArgument;
    const Dag_node* world = worldSpace ? DAG_ss_get_dag_node(record) : nullptr;
    if (const zq_face* faces = DAG_ss_get_first_trim_region(record)) return measured(faces, world);
    return measured(DAG_ss_get_zq_surface(record), world);
}

}  // namespace

VoStatusCode VoSurface::area(double& area, bool worldSpace, double tolerance) const {
    return measure(this, worldSpace, tolerance,
                   [&](const auto* what, const Dag_node* world) { return api::getArea(what, world, area); });
}
VoStatusCode VoSurface::circumference(double& length, bool worldSpace, double tolerance) const {
    return measure(this, worldSpace, tolerance, [&](const auto* what, const Dag_node* world) {
        return api::getCircumference(what, world, length);
    });
}

bool VoSurface::isPointActive(double u, double v) const {
    if (!VoIsValid(this) || !std::isfinite(u + v)) return false;
    const zq_face* faces = DAG_ss_get_first_trim_region(recordOf<Spline_surface>(this));
    return !faces || ZQI_isParameterValueActive(faces, u, v);
}

// ---- What belongs to the surface

VoSurfaceNode* VoSurface::surfaceNode() const {
    return VoFriend::constructSurfaceNode(NODE_OF(this));
}

VoCurveOnSurface* VoSurface::firstCurveOnSurface() const {
    const Spline_surface* record = recordOf<Spline_surface>(this);
    MO_Curve_on_Surface* curve = record ? record->curvesOnSurface : nullptr;
    while (MO_cos_is_internal(curve)) curve = curve->next;
    return VoFriend::constructCurveOnSurface(curve);
}

VoTrimRegion* VoSurface::firstTrimRegion() const {
    Spline_surface* record = recordOf<Spline_surface>(this);
    return VoFriend::constructTrimRegion(DAG_ss_get_first_trim_region(record), record);
}
bool VoSurface::trimmed() const {
    return DAG_ss_get_first_trim_region(recordOf<Spline_surface>(this));
}

VoAttributes* VoSurface::firstAttribute() const {
    return VoFriend::constructAttributes(MO_get_curve_attributes(NODE_OF(this)),
                                         recordOf<Spline_surface>(this));
}

bool VoSurface::isConstructionHistoryResultingSurface() const {
    const Dag_node* node = NODE_OF(this);
    return node && sceneAsks.hasHistory(node);
}
bool VoSurface::isTargetSurface() const {
    return DAG_get_type(NODE_OF(this)) == DAG_SURFACE_WITH_CURVES;
}

bool VoSurface::isDisplayModeSet(VoDisplayModeType mode) const {
    return api::isPartDrawn(NODE_OF(this), mode);
}
VoStatusCode VoSurface::setDisplayMode(VoDisplayModeType mode, bool on) {
    if (!VoIsValid(this)) return kInvalidWrapper;
    return api::setPartDrawn(NODE_OF(this), mode, on);
}

// ---- Its looks

#define WORN_CLASS VoSurface
#define INFO_OF(surface) api::infoOfGeometry(recordOf<Spline_surface>(surface))
#include "api/look/worn.def"

VoStatusCode VoSurface::assignSwitchShader(const VoSwitchShader* shader) {
    return isValid() ? api::assignShader(NODE_OF(this), shader) : kInvalidWrapper;
}

// ---- Updates

VoStatusCode VoSurface::doUpdates(bool on) {
    if (!VoIsValid(this)) return kInvalidWrapper;
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}

void VoSurface::updatePerform() {
    performGeometryUpdate(NODE_OF(this), m_immediate, m_pending);
}
