#include "display/measures/curve_measures.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "base/linear/shapes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/records.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "system/user_messages.h"

using qxLinear::Point;
using qxLinear::Vector;

// ---- The place

namespace {

struct OwnCurve {
    const zq_spline* curve = nullptr;
    const zq_surface* under = nullptr;
};
/// As the node keeps it. None for lines of a surface and for edges.
OwnCurve ownCurveOf(const MoContact& contact) {
    const MO_CmdContact& place = contact.contact();
    if (place.type == MO_CmdContact::FreeCurve) return {DAG_get_spline_n(contact.node(), place.curveNumber)};
    if (place.type == MO_CmdContact::CurveOnSurface && place.curve)
        return {place.curve->spline, DAG_get_zq_surface(contact.node())};
    return {};
}

}  // namespace

DISP_CurveMeasure::DISP_CurveMeasure(std::vector<MoContact> contacts, double t)
    : DISP_ContactMeasure(std::move(contacts)) {
    holdAt(inDomain(t));
}

double DISP_CurveMeasure::inDomain(double t) const {
    const auto range = contacts()[0].domain();
    return range ? std::clamp(t, range->from, range->to) : t;
}

void DISP_CurveMeasure::holdAt(double t) {
    m_at = t;
    m_domain = contacts()[0].domain().value_or(MoContact::Range{});
    if (const auto [own, under] = ownCurveOf(contacts()[0]); own)
        m_held.moveTo(contacts()[0].node(), ShapePlace(own, t, 0, under));
}

double DISP_CurveMeasure::parameter() const {
    return ownCurveOf(contacts()[0]).curve ? m_held.place().u() : m_at;
}
bool DISP_CurveMeasure::setParameter(double t) {
    if (!std::isfinite(t)) return false;
    holdAt(inDomain(t));
    DISP_changed(this);
    return true;
}

bool DISP_CurveMeasure::followGeometry() {
    if (!DISP_ContactMeasure::followGeometry()) return false;
    clearCurves();
    if (const auto [own, under] = ownCurveOf(contacts()[0]); own)
        return m_held.follow(contacts()[0].node(), own, under, true);
    const auto range = contacts()[0].domain();
    if (range && m_domain.to > m_domain.from) {
        m_at = std::lerp(range->from, range->to, (m_at - m_domain.from) / (m_domain.to - m_domain.from));
        m_domain = *range;
    }
    return true;
}

void DISP_CurveMeasure::follow() {
    clearCurves();
    measure();
}

// ---- Radii

namespace {

/// Every place is as far from one centre, within the tolerance for curves.
bool isCircle(const MoContact& contact) {
    const zq_spline* curve = contact.xyzCurve(true);
    if (!curve) return false;
    const auto at = [&](double share) {
        const auto place = contact.evaluateDerivatives(std::lerp(curve->start(), curve->end(), share));
        return place ? place->point : Point(NAN, NAN, NAN);
    };
    double centre[3], normal[3], radius = 0;
    const Point a = at(0), b = at(0.3), c = at(0.7);
    if (!nurbs::circleThrough(a.data(), b.data(), c.data(), centre, normal, &radius)) return false;
    const double tolerance = get_crv_fit_tolerance();
    const int count = (curve->degree + 1) * curve->spans + 1;
    for (int i = 0; i <= count; ++i) {
        const Vector way = at(double(i) / count) - Point(centre);
        if (!(std::abs(way.length() - radius) <= tolerance) ||
            !(std::abs(dot(way, Vector(normal))) <= tolerance))
            return false;
    }
    return true;
}

}  // namespace

DISP_Radius::DISP_Radius(const MoContact& contact, double t, bool isDiameter)
    : DISP_CurveMeasure({contact}, t), m_isDiameter(isDiameter) {}

void DISP_Radius::measure() {
    m_radius = kStraight;
    const MoContact& contact = contacts()[0];
    const auto at = contact.evaluateDerivatives(parameter());
    if (!at) return;
    m_centre = m_place = at->point;
    findForm();
    const double speed2 = at->first.length2();
    const Vector bend = cross(cross(at->first, at->second), at->first) / (speed2 * speed2);
    const double curvature = bend.length();
    if (!(curvature > 1 / kStraight) || !std::isfinite(curvature)) return;
    m_radius = 1 / curvature;
    m_centre = at->point + bend / (curvature * curvature);
}

bool DISP_Radius::followGeometry() {
    if (!DISP_CurveMeasure::followGeometry()) return false;
    findForm();
    return true;
}

void DISP_Radius::groundMoved() {
    clearCurves();
    findForm();
}

void DISP_Radius::findForm() {
    const bool isStill = m_isDiameter && isCircle(contacts()[0]);
    if (std::exchange(m_isCircle, isStill) && !isStill)
        api_prompt_printf("Curve is not a circle any longer. Cannot display diameter. Defaulting to Radius.");
}

double DISP_Radius::radius() const {
    DISP_settle(this);
    return m_radius;
}
Point DISP_Radius::centre() const {
    DISP_settle(this);
    return m_centre;
}
bool DISP_Radius::showsDiameter() const {
    DISP_settle(this);
    return m_isDiameter && m_isCircle;
}
bool DISP_Radius::position(double point[3]) const {
    if (!standsAtCentre || radius() == kStraight) return false;
    std::copy_n(m_centre.data(), 3, point);
    return true;
}
void DISP_Radius::addTo(qxLinear::Range3d& box) const {
    if (radius() == kStraight) return;
    box.include(m_centre);
    box.include(m_place);
}

std::unique_ptr<DISP_Radius> DISP_create_radius(const MoContact& contact, double t, bool isDiameter) {
    if (!contact.node() || !contact.hasPlace() || !std::isfinite(t)) return nullptr;
    auto measure = std::make_unique<DISP_Radius>(contact, t, isDiameter);
    if (measure->radius() == DISP_Radius::kStraight) return nullptr;
    measure->offset = measure->m_radius * (isDiameter ? 1.1 : 0.25);
    const Vector outwards = (measure->m_place - measure->m_centre) / measure->m_radius;
    constexpr double kRounding =
        1e-12;  // straight above the centre, it is neither to the left nor to the right
    measure->isLeftJustified =
        outwards[0] < -kRounding || (std::abs(outwards[0]) <= kRounding && outwards[1] < 0);
    return measure;
}

// ---- Deviations

void DISP_Deviation::measure() {
    m_way = {}, m_isKnown = false;
    const auto at = contacts()[0].evaluateDerivatives(parameter());
    const zq_spline* target = contacts()[1].xyzCurve(true);
    double t = 0;
    if (!at || !target || !zq_cls_pt_bs(target, at->point.data(), &t)) return;
    m_place = at->point;
    m_target = t;
    m_way = contacts()[1].evaluateDerivatives(t)->point - at->point;
    m_isKnown = true;
}

const Vector& DISP_Deviation::way() const {
    DISP_settle(this);
    return m_way;
}
double DISP_Deviation::targetParameter() const {
    DISP_settle(this);
    return m_target;
}
bool DISP_Deviation::position(double point[3]) const {
    DISP_settle(this);
    if (m_isKnown) std::copy_n(m_place.data(), 3, point);
    return m_isKnown;
}

std::unique_ptr<DISP_Deviation> DISP_create_deviation(const MoContact& first, const MoContact& second,
                                                      double t) {
    for (const MoContact* contact : {&first, &second}) {
        const zq_spline* curve = contact->node() && contact->hasPlace() ? contact->xyzCurve(true) : nullptr;
        if (!curve || curve->spans < 1) return nullptr;
    }
    return std::isfinite(t) ? std::make_unique<DISP_Deviation>(first, second, t) : nullptr;
}
