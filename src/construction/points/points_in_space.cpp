#include "construction/points/points_in_space.h"

#include "nurbs/evaluate/compact.h"

namespace qxDMD {

SharedCurvePoint::SharedCurvePoint(qxZQ::ZQSharedHandle<zq_spline> curve,
                                   qxZQ::ZQSharedHandle<zq_surface> surface, bool undoable)
    : PlacedPoint({std::move(curve), std::move(surface)}, undoable) {
    double domain[2] = {0, 0};
    zq_domain(place().curve.getZQ(), domain);
    startAt({place().curve, place().surface, domain[0]});
}

/// False, and nothing written, where there is no such place.
static bool evaluate(const CurvePlace& place, double* point, double* derivative = nullptr) {
    const zq_spline* curve = place.curve.getZQ();
    return place.surface ? qxZQ::evaluate(curve, place.parameter, place.surface.getZQ(), point, derivative)
                         : qxZQ::evaluate(curve, place.parameter, point, derivative);
}

qxLinear::Point SharedCurvePoint::position() const {
    double point[3] = {};
    if (isValid()) evaluate(place(), point);
    return qxLinear::Point(point);
}

std::optional<qxLinear::Vector> SharedCurvePoint::tangent() const {
    double point[3] = {}, derivative[3] = {};
    if (!isValid() || !evaluate(place(), point, derivative)) return std::nullopt;
    return qxLinear::Normal(qxLinear::Vector(derivative));
}

}  // namespace qxDMD
