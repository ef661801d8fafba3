#include "vorel/VoSurfaceCurve.h"

#include "api/core/guards.h"
#include "scene/node.h"

VoSurfaceCurve::VoSurfaceCurve(double knotValue, VoSurfaceCurveType direction)
    : m_knotValue(knotValue), m_direction(direction) {}
VoSurfaceCurve::~VoSurfaceCurve() = default;

VoObjectType VoSurfaceCurve::type() const {
    return kSurfaceCurveType;
}

VoObject* VoSurfaceCurve::copyWrapper() const {
    return VoFriend::construct<VoSurfaceCurve>(key(), m_knotValue, m_direction);
}

VoStatusCode VoSurfaceCurve::create() {
    return kFailure;
}

double VoSurfaceCurve::getKnotValue() const {
    return m_knotValue;
}
VoSurfaceCurveType VoSurfaceCurve::getCurveDirection() const {
    return m_direction;
}

VoSurface* VoSurfaceCurve::getSurface() const {
    return VoFriend::constructSurface(recordOf<Spline_surface>(this));
}
VoSurfaceNode* VoSurfaceCurve::getSurfaceNode() const {
    return VoFriend::constructSurfaceNode(DAG_ss_get_dag_node(recordOf<Spline_surface>(this)));
}
