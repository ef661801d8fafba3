#include "display/measures/curve_continuity.h"

#include <algorithm>
#include <cmath>

#include "shapes/chains/continuity.h"

DISP_CurveContinuity::DISP_CurveContinuity(const MoContact& first, const MoContact& second)
    : DISP_ContactMeasure({first, second}) {}

bool DISP_CurveContinuity::position(double point[3]) const {
    if (joint().gap < 0) return false;
    std::copy_n(m_joint.ends[0].data(), 3, point);
    return true;
}

const DISP_CurveContinuity::Joint& DISP_CurveContinuity::joint() const {
    DISP_settle(this);
    return m_joint;
}
uint32_t DISP_CurveContinuity::faults() const {
    const Joint& found = joint();
    return limits.faultsOf(found.gap, found.angle, found.curvature);
}

namespace {

struct Curve {
    std::optional<MoContact::EndPoint> ends[2];  ///< tangents lead on, out of the curve
};

Curve curveOf(const MoContact& contact) {
    Curve curve{{contact.evaluateEnd(MoContact::Start), contact.evaluateEnd(MoContact::Last)}};
    if (curve.ends[0]) curve.ends[0]->tangent = -curve.ends[0]->tangent;
    return curve;
}

}  // namespace

void DISP_CurveContinuity::follow() {
    m_joint = {};
    clearCurves();
    if (!areThere()) return;
    const Curve first = curveOf(contacts()[0]), second = curveOf(contacts()[1]);
    const MoContact::EndPoint *one = nullptr, *other = nullptr;
    for (const auto& a : first.ends)
        for (const auto& b : second.ends) {
            if (!a || !b || (one && distance(a->point, b->point) >= m_joint.gap)) continue;
            one = &*a, other = &*b;
            m_joint.gap = distance(a->point, b->point);
        }
    if (!one) return;
    m_joint.ends[0] = one->point, m_joint.ends[1] = other->point;
    if (one->tangent.length2() > 0 && other->tangent.length2() > 0)
        m_joint.angle =
            std::atan2(cross(one->tangent, other->tangent).length(), -dot(one->tangent, other->tangent));
    const double bends[2] = {one->curvature.length(), other->curvature.length()};
    const double along = bends[0] > 0 ? dot(one->curvature, other->curvature) / bends[0] : bends[1];
    m_joint.curvature = MO_G2_deviation_across({bends[0], bends[0]}, {along, bends[1]});
}

std::unique_ptr<DISP_CurveContinuity> DISP_create_curve_continuity(const MoContact& first,
                                                                   const MoContact& second) {
    for (const MoContact* contact : {&first, &second})
        if (!contact->node() || !contact->isValid() || !contact->hasPlace()) return nullptr;
    return std::make_unique<DISP_CurveContinuity>(first, second);
}
