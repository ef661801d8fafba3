#include "display/entities/planes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/finite.h"
#include "base/linear/shapes.h"
#include "base/rounding.h"
#include "display/canvases/canvas.h"
#include "display/entities/space_points.h"
#include "display/entities/telling.h"
#include "geometry/frames.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// 0 for what has no direction.
Vector unit(const Vector& v) {
    const double length = v.length();
    return length > 0 ? v / length : Vector();
}

/// 0 between places that are the same but for rounding, which would lead anywhere.
Vector wayBetween(const Point& from, const Point& to) {
    const Vector way = to - from;
    return way.length() > qx::kNothing ? way : Vector();
}

/// At right angles to a direction that is 1 long, and towards the first of these that leads away from it.
Vector across(const Vector& direction, std::initializer_list<Vector> towards) {
    for (const Vector& each : towards) {
        const Vector aside = unit(each) - dot(unit(each), direction) * direction;
        if (aside.length() > qx::kNothing) return unit(aside);
    }
    return {};
}

const Vector kX(1, 0, 0), kY(0, 1, 0), kZ(0, 0, 1);

/// Where the second direction says nothing, the normal leads up, as far as it can.
AffineMatrix planeOf(const Point& origin, const Vector& along, const Vector& towardsY) {
    const Vector x = along.length() > 0 ? unit(along) : kX;
    const Vector y = across(x, {towardsY});
    const Vector z = y.length() > 0 ? cross(x, y) : across(x, {kZ, kY});
    AffineMatrix plane;
    plane.setFrame(origin, x, cross(z, x), z);
    return plane;
}

AffineMatrix planeWithNormal(const Point& origin, const Vector& normal, const Vector& along) {
    const Vector z = normal.length() > 0 ? unit(normal) : kZ;
    const Vector x = across(z, {along, kX, kY});
    AffineMatrix plane;
    plane.setFrame(origin, x, cross(z, x), z);
    return plane;
}

}  // namespace

DISP_Plane::DISP_Plane(DISP_PlaneBy by, std::vector<DISP_Support> on) : by(by) {
    supports = std::move(on);
}
DISP_Plane::~DISP_Plane() = default;

bool DISP_Plane::position(double point[3]) const {
    Point place;
    if (!DISP_last_place(support(0), place)) return false;
    std::copy_n(place.data(), 3, point);
    return true;
}
bool DISP_Plane::direction(Vector& direction) const {
    DISP_settle(this);
    direction = m_isMirrored ? -m_plane.axis(2) : m_plane.axis(2);
    return true;
}
bool DISP_Plane::plane(AffineMatrix& plane) const {
    DISP_settle(this);
    plane = m_plane;
    return true;
}
bool DISP_Plane::frame(MO_Frame& frame) const {
    DISP_settle(this);
    frame.x = m_plane.axis(0), frame.y = m_plane.axis(1), frame.z = m_plane.axis(2);
    return true;
}

void DISP_Plane::addTo(qxLinear::Range3d& box) const {
    AffineMatrix placed;
    plane(placed);
    for (const double x : {-size[0], size[0]})
        for (const double y : {-size[1], size[1]}) box.include(Point(x, y, 0) * placed);
}

bool DISP_Plane::isSupported() const {
    const bool hasVector = by == DISP_PlaneBy::VectorNormal || by == DISP_PlaneBy::VectorPoint;
    const bool hasOne = by == DISP_PlaneBy::Axes || by == DISP_PlaneBy::VectorNormal;
    if (supports.size() != (hasOne ? 1u : by == DISP_PlaneBy::ThreePoints ? 3u : 2u)) return false;
    for (size_t i = 0; i < supports.size(); ++i)
        if (!support(i) ||
            (hasVector && i == 0 ? support(i)->kind() != DISP_VECTOR : !DISP_is_point(support(i)->kind())))
            return false;
    return true;
}

void DISP_Plane::noteHand() {
    if (by == DISP_PlaneBy::ThreePoints && !toldWhere.turns) toldWhere.note(support(0));
}

void DISP_Plane::follow() {
    Point origin, second, third;
    if (!DISP_last_place(support(0), origin)) return;
    MO_Frame ground;
    const bool isStartThere = DISP_is_there(support(0));
    const bool isTurned = turnsWithStart && isStartThere && support(0)->frame(ground);
    const auto told = [&](int axis) {
        if ((turnsWithStart || toldWhere.turns) && !isStartThere)
            return m_plane.axis(axis);  // as it was turned last
        return isTurned ? MO_frame_to_world(ground, axes.axis(axis))
                        : toldWhere.now(axes.axis(axis), support(0));
    };
    Vector along;
    switch (by) {
        case DISP_PlaneBy::Axes:
            m_plane = planeWithNormal(origin, told(2), told(0));
            return;
        case DISP_PlaneBy::ThreePoints:
            if (isStartThere) m_isMirrored = toldWhere.isMirrored(support(0));
            if (DISP_last_place(support(1), second) && DISP_last_place(support(2), third))
                m_plane = planeOf(origin, wayBetween(origin, second), wayBetween(origin, third));
            return;
        case DISP_PlaneBy::PointsNormal: {
            if (!DISP_last_place(support(1), second)) return;
            const Vector x = unit(wayBetween(origin, second)), normal = across(x, {told(2)});
            m_plane = x.length() > 0 && normal.length() > 0 ? planeWithNormal(origin, normal, x)
                                                            : planeWithNormal(origin, kZ, kX);
            return;
        }
        case DISP_PlaneBy::VectorNormal:
            if (support(0)->direction(along)) m_plane = planeWithNormal(origin, along, told(0));
            return;
        case DISP_PlaneBy::VectorPoint:
            if (support(0)->direction(along) && DISP_last_place(support(1), second))
                m_plane = planeOf(origin, along, wayBetween(origin, second));
            return;
        case DISP_PlaneBy::PointsAndView:
            if (DISP_last_place(support(1), second))
                m_plane = planeOf(origin, told(0), wayBetween(second, origin));
            return;
    }
}

bool DISP_Plane::canDoWithout(const VO_Displayable& support) const {
    return DISP_is_point(support.kind());
}

void DISP_Plane::doWithout(VO_Displayable& support) {
    Point place;
    DISP_last_place(&support, place);
    VO_Displayable* const helper = DISP_add_helper_point(place);
    std::vector<DISP_Support> others = supports;
    for (DISP_Support& each : others)
        if (each.on == &support) each = {helper, true};
    if (by != DISP_PlaneBy::ThreePoints) {
        if (turnsWithStart || toldWhere.turns) axes = m_plane;
        turnsWithStart = toldWhere.turns = false;
    } else if (&support == this->support(0)) {
        toldWhere.note(helper);
        if (m_isMirrored) toldWhere.ground.scale(1, 1, -1);  // so it goes on as a mirror image
    }
    DISP_put_on(this, std::move(others));
}

void DISP_Plane::standFree(const Point& origin, const Vector& x, const Vector& normal) {
    const DisplayablesInUse inUse;
    by = DISP_PlaneBy::Axes;
    axes = planeWithNormal({0, 0, 0}, normal, x);
    turnsWithStart = m_isMirrored = false;
    toldWhere = {};
    const std::vector<DISP_Support> before = supports;
    DISP_put_on(this, {{DISP_add_helper_point(origin), true}});
    for (const DISP_Support& each : before)
        if (VO_Displayable* point = each.on; point && each.isOwn && point->list && point->dependents.empty())
            DISP_free(&point);
}

// ---- Making them

namespace {

template <class... Supports>
std::unique_ptr<VO_Displayable> newPlane(DISP_PlaneBy by, const Vector& x, const Vector& normal,
                                         bool turnsWithStart, Supports*... on) {
    Point place;
    if (!(DISP_last_place(on, place) && ...) || !qx::areFinite(x.data(), 3) ||
        !qx::areFinite(normal.data(), 3))
        return nullptr;
    auto plane = std::make_unique<DISP_Plane>(by, std::vector<DISP_Support>{{on}...});
    plane->axes = planeWithNormal({0, 0, 0}, normal, x);
    plane->turnsWithStart = turnsWithStart;
    return plane;
}

bool isVector(const VO_Displayable* displayable) {
    return displayable && displayable->kind() == DISP_VECTOR;
}

}  // namespace

std::unique_ptr<VO_Displayable> DISP_plane_create_point_axes(VO_Displayable* point, const Vector& x,
                                                             const Vector& normal, bool turnsWithStart) {
    return newPlane(DISP_PlaneBy::Axes, x, normal, turnsWithStart, point);
}
std::unique_ptr<VO_Displayable> DISP_plane_create_three_points(VO_Displayable* a, VO_Displayable* b,
                                                               VO_Displayable* c) {
    auto plane = newPlane(DISP_PlaneBy::ThreePoints, kX, kZ, false, a, b, c);
    if (plane) static_cast<DISP_Plane&>(*plane).noteHand();
    return plane;
}
std::unique_ptr<VO_Displayable> DISP_plane_create_two_points_normal(VO_Displayable* a, VO_Displayable* b,
                                                                    const Vector& normal) {
    return newPlane(DISP_PlaneBy::PointsNormal, kX, normal, false, a, b);
}
std::unique_ptr<VO_Displayable> DISP_plane_create_two_points_view(VO_Displayable* a, VO_Displayable* b,
                                                                  const Vector& view) {
    return newPlane(DISP_PlaneBy::PointsAndView, view, across(unit(view), {kZ, kX}), false, a, b);
}
std::unique_ptr<VO_Displayable> DISP_plane_create_vector_normal(VO_Displayable* vector, const Vector& x) {
    return isVector(vector)
               ? newPlane(DISP_PlaneBy::VectorNormal, x, across(unit(x), {kZ, kX}), false, vector)
               : nullptr;
}
std::unique_ptr<VO_Displayable> DISP_plane_create_vector_point(VO_Displayable* vector,
                                                               VO_Displayable* point) {
    return isVector(vector) ? newPlane(DISP_PlaneBy::VectorPoint, kX, kZ, false, vector, point) : nullptr;
}

VO_Displayable* DISP_create_plane_at(const Point& origin, const Vector& x, const Vector& y,
                                     const double size[2]) {
    const Vector normal = cross(unit(x), unit(y));
    if (!(normal.length() > 0)) return nullptr;
    VO_Displayable* point = DISP_add_helper_point(origin);
    std::unique_ptr<VO_Displayable> made = DISP_plane_create_point_axes(point, x, normal);
    if (!made) return DISP_free(&point), nullptr;
    made->supports[0].isOwn = true;
    DISP_plane_set_size(made.get(), size[0], size[1]);
    return DISP_add_to_list(std::move(made));
}

// ---- Changing them

bool DISP_plane_set_origin(VO_Displayable* plane, const Point& to) {
    if (!plane || plane->kind() != DISP_PLANE || !qx::areFinite(to.data(), 3)) return false;
    // What it has rested on may come back, but then the plane is elsewhere.
    if (VO_Displayable* start = plane->support(0); start && !DISP_is_there(start)) plane->doWithout(*start);
    return DISP_point_set_position(plane->support(0), to);
}

bool DISP_plane_set_size(VO_Displayable* displayable, double x, double y) {
    if (!displayable || displayable->kind() != DISP_PLANE || !std::isfinite(x + y)) return false;
    auto* plane = static_cast<DISP_Plane*>(displayable);
    plane->size[0] = x, plane->size[1] = y;
    if (plane->list) DISP_changed(plane);
    return true;
}

bool DISP_plane_put_at(VO_Displayable* plane, const Point& origin, const Vector& x, const Vector& y,
                       const double size[2]) {
    const Vector normal = cross(unit(x), unit(y));
    if (!plane || plane->kind() != DISP_PLANE || !(normal.length() > 0) || !qx::areFinite(origin.data(), 3) ||
        !qx::areFinite(size, 2))
        return false;
    auto* its = static_cast<DISP_Plane*>(plane);
    its->size[0] = size[0], its->size[1] = size[1];
    its->standFree(origin, x, normal);
    return true;
}
