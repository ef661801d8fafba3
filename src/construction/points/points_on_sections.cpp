/*
 * Keeps a point on one of the curves in which a plane cuts a node, remembered as a curve number
 * and a parameter. Putting the point somewhere picks the nearest curve; evaluating it fetches the
 * section's curves again and turns number and parameter into a position and tangent. When the node
 * changes, the point keeps its parameter unless the number of curves differs.
 */
#include "construction/points/points_on_sections.h"

#include <cfloat>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/splines.h"

namespace qxDMD {

XSectionPoint::XSectionPoint(std::shared_ptr<XSectionObject> object, const qxLinear::Plane& plane,
                             const qxLinear::Point& position)
    : GroundedPoint(object->instance(), false), m_object(std::move(object)), m_plane(plane) {
    // position() reads the spot, so it holds the asked place before the first search and
    // evaluation run.
    startIn({position, {}});
    setPosition(position);
}

void XSectionPoint::setPosition(const qxLinear::Point& position) {
    locate(position);
    placeChanged();
}

/// Of curves that are equally near, the first one.
void XSectionPoint::locate(const qxLinear::Point& position) {
    const XSection::Curves& curves = section().computeSections();
    // With no curves the old location and count stay, so the point takes up its curve and
    // parameter again if as many come back.
    if (curves.empty()) return;
    m_curveCount = curves.size();
    double smallest = DBL_MAX;
    for (size_t i = 0; i < curves.size(); ++i) {
        double t = 0, point[3] = {};
        if (zq_cls_pt_bs(curves[i].getZQ(), position.data(), &t) <= 0) continue;
        zq_eval_bs_0(t, curves[i].getZQ(), point);
        const double distance2 = zq_v_dist2(point, position.data(), 3);
        if (distance2 >= smallest) continue;
        smallest = distance2;
        m_location = {i, t};
    }
}

std::optional<XSectionPoint::Frame> XSectionPoint::frame() const {
    const XSection::Curves& curves = section().computeSections();
    double point[3] = {}, tangent[3], normal[3], binormal[3];
    if (m_location.curve >= curves.size() ||
        MC_eval_frame(m_location.parameter, curves[m_location.curve].getZQ(), point, tangent, normal,
                      binormal) != 0)
        return std::nullopt;
    return Frame{qxLinear::Point(point), qxLinear::Vector(tangent), qxLinear::Vector(normal),
                 qxLinear::Vector(binormal)};
}

std::optional<GroundedPoint::Spot> XSectionPoint::evaluate() const {
    const std::optional<Frame> found = frame();
    return found ? std::optional(Spot{found->position, found->tangent}) : std::nullopt;
}

void XSectionPoint::follow() {
    // A curve number may mean another curve once their count differs, so the one nearest to the
    // last position is chosen before the place is evaluated.
    if (section().computeSections().size() != m_curveCount) locate(position());
    placeChanged();
}

}  // namespace qxDMD
