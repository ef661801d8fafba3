#include "display/entities/duplicates.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "application/value_commands.h"
#include "base/linear.h"
#include "display/entities/curve_points.h"
#include "display/entities/planes.h"
#include "display/entities/shape_points.h"
#include "display/entities/space_points.h"
#include "display/entities/surface_points.h"
#include "display/entities/vectors.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/copies/duplicate.h"
#include "scene/places/construction_plane.h"
#include "shapes/regions/curves_on_surface.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How the directions of copy k are turned and scaled, in the frame of the construction plane.
AffineMatrix turnOf(const MO_DupOptions& options, int k) {
    const auto angle = [&](int axis) { return qxLinear::toRadians(k * double{options.rotation[axis]}); };
    AffineMatrix turn;
    turn.rotateZ(angle(2));
    turn.rotateY(angle(1));
    turn.rotateX(angle(0));
    turn.scale(std::pow(options.scale[0], k), std::pow(options.scale[1], k), std::pow(options.scale[2], k));
    AffineMatrix plane = MO_cplane_state_affine();
    plane.setTranslation({0, 0, 0});
    return plane.inverse().value_or(AffineMatrix()) * turn * plane;
}

VO_Displayable* copyOf(const VO_Displayable& original, const Point& place, const MO_DupOptions& options,
                       int k) {
    if (DISP_is_point(original.kind())) {
        auto copy = DISP_create_point(place);
        copy->pointStyle = original.pointStyle, copy->pointSize = original.pointSize;
        return DISP_add_to_list(std::move(copy));
    }
    if (original.kind() == DISP_VECTOR) {
        const Vector way = static_cast<const DISP_Vector&>(original).way() * turnOf(options, k);
        return DISP_vector_from_two_positions(place, place + way);
    }
    AffineMatrix plane;
    if (!original.plane(plane)) return nullptr;
    MO_DupOptions turned = options;
    for (float& factor : turned.scale) factor = 1;
    const AffineMatrix turn = turnOf(turned, k);
    const double* size = static_cast<const DISP_Plane&>(original).size;
    const double scaled[] = {size[0] * std::pow(options.scale[0], k),
                             size[1] * std::pow(options.scale[1], k)};
    return DISP_create_plane_at(place, plane.axis(0) * turn, plane.axis(1) * turn, scaled);
}

}  // namespace

std::vector<VO_Displayable*> DISP_duplicate(const VO_Displayable* displayable, const MO_DupOptions& options) {
    std::vector<VO_Displayable*> copies;
    Point place;
    const bool isHeld = displayable && displayable->kind() == DISP_POINT && !displayable->supports.empty();
    if (!displayable || isHeld || !displayable->position(place.data())) return copies;
    const Vector step = Vector(options.translation[0], options.translation[1], options.translation[2]) *
                        MO_cplane_state_affine();
    for (int k = 1; k <= options.numCopies; ++k) {
        place += step;
        if (VO_Displayable* copy = copyOf(*displayable, place, options, k)) copies.push_back(copy);
    }
    return copies;
}

// ---- Along a curve

namespace {

/// The curve that a point lies on, by lengths from its start.
class Track {
 public:
    explicit Track(const VO_Displayable& point) : m_point(point), m_ground(DISP_ground_instance(&point)) {
        if (point.kind() == DISP_CURVE_POINT)
            m_contact = MoContact(m_ground, DISP_curve_point_number(&point));
        if (point.kind() == DISP_COS_POINT) m_contact = MoContact(m_ground, point.curve);
        if (point.kind() == DISP_SURFACE_POINT) m_contact = DISP_surface_point_edge(&point);
        m_curve = m_contact.isFreeCurve() ? m_contact.xyzCurve(true) : m_contact.uvCurve();
        if (m_contact.isOnSurface()) m_surface = m_contact.surface(true);
        if (*this) m_length = lengthTo(m_curve->end());
    }
    explicit operator bool() const { return m_curve && (m_surface || m_contact.isFreeCurve()); }
    double length() const { return m_length; }
    double pointAt() const {
        if (m_point.kind() != DISP_SURFACE_POINT) return lengthTo(DISP_curve_point_parameter(&m_point));
        double uv[3] = {}, t = m_curve->start();
        DISP_surface_point_uv(&m_point, &uv[0], &uv[1]);
        zq_cls_pt_bs(m_curve, uv, &t);
        return lengthTo(t);
    }
    std::unique_ptr<VO_Displayable> copyAt(double length) const {
        const double t = parameterAt(length);
        if (m_point.kind() == DISP_CURVE_POINT)
            return DISP_create_curve_point(m_point.node, t, DISP_curve_point_number(&m_point),
                                           m_ground.path());
        if (m_point.kind() == DISP_COS_POINT) return DISP_create_cos_point(m_point.curve, t, m_ground.path());
        double uv[3] = {};
        zq_eval_bs_0(t, m_curve, uv);
        return DISP_create_surface_point(m_point.node, uv[0], uv[1], DISP_surface_point_face_number(&m_point),
                                         m_ground.path());
    }

 private:
    /// As if the curve were as fast all along between two places that are known, and now and then in their middle.
    double parameterAt(double length) const {
        constexpr int kMostSteps = 60;
        constexpr double kNear = 1e-10;
        double from = m_curve->start(), to = m_curve->end(), before = 0, behind = m_length;
        if (length <= 0) return from;
        for (int i = 0; i < kMostSteps && length < behind; ++i) {
            const double share = i % 3 == 2 ? 0.5 : (length - before) / (behind - before);
            const double t = std::lerp(from, to, share), its = lengthTo(t);
            if (std::abs(its - length) <= kNear * m_length) return t;
            if (its < length)
                from = t, before = its;
            else
                to = t, behind = its;
        }
        return to;
    }
    double lengthTo(double t) const {
        return m_surface ? MO_uv_curve_length(m_curve, m_surface, m_curve->start(), t)
                         : zq_crvd_fs_bs(m_curve, t, get_arc_len_tolerance());
    }

    const VO_Displayable& m_point;
    const DagNodeInstance m_ground;
    MoContact m_contact;
    const zq_spline* m_curve = nullptr;
    const zq_surface* m_surface = nullptr;
    double m_length = 0;
};

std::vector<std::unique_ptr<VO_Displayable>> pointsAlong(const VO_Displayable& point, const DISP_Row& row) {
    std::vector<std::unique_ptr<VO_Displayable>> copies;
    const Track track(point);
    if (!track) return copies;
    const double length = track.length(), from = track.pointAt();
    const bool runsBack =
        row.way == DISP_Row::Way::ToFartherEnd ? from > length / 2 : row.way == DISP_Row::Way::Backwards;
    const double left = runsBack ? from : length - from, rounding = 1e-9 * length;
    // All round a closed curve, the last place is the point's own, and gets no copy.
    Point own, last;
    const bool endsInItself = point.position(own.data()) &&
                              track.copyAt(runsBack ? 0 : length)->position(last.data()) &&
                              equivalent(own, last, get_point_coincident_tol());
    const double step = row.step > 0 ? row.step : left / (row.count + endsInItself);
    for (int k = 1; k <= row.count && k * step <= left + rounding && step > rounding; ++k)
        if (auto copy = track.copyAt(std::clamp(from + (runsBack ? -k : k) * step, 0.0, length)))
            copies.push_back(std::move(copy));
    return copies;
}

/// A vector or a plane that stands on its point as the original does. The point is its own.
VO_Displayable* copyOn(std::unique_ptr<VO_Displayable> point, const VO_Displayable& original) {
    point->flags |= DISP_HELPER;
    VO_Displayable* start = DISP_add_to_list(std::move(point));
    std::unique_ptr<VO_Displayable> copy;
    if (original.kind() == DISP_VECTOR) {
        const auto& vector = static_cast<const DISP_Vector&>(original);
        const bool turns = vector.turnsWithStart && !vector.end();
        copy = DISP_create_vector_from_direction(
            start, turns ? vector.told * vector.way().length() : vector.way(), turns);
    } else {
        const auto& plane = static_cast<const DISP_Plane&>(original);
        const bool turns = plane.turnsWithStart && plane.by == DISP_PlaneBy::Axes;
        AffineMatrix axes = plane.axes;
        Vector normal = axes.axis(2);
        if (!turns) plane.plane(axes), plane.direction(normal);
        copy = DISP_plane_create_point_axes(start, axes.axis(0), normal, turns);
        DISP_plane_set_size(copy.get(), plane.size[0], plane.size[1]);
    }
    if (!copy) return DISP_free(&start), nullptr;
    if (const auto* vector = dynamic_cast<const DISP_Vector*>(&original); vector && vector->toldWhere.turns)
        static_cast<DISP_Vector&>(*copy).toldWhere.note(start);
    if (const auto* plane = dynamic_cast<const DISP_Plane*>(&original); plane && plane->toldWhere.turns)
        static_cast<DISP_Plane&>(*copy).toldWhere.note(start);
    copy->supports[0].isOwn = true;
    return DISP_add_to_list(std::move(copy));
}

}  // namespace

std::vector<VO_Displayable*> DISP_duplicate_along(const VO_Displayable* displayable, const DISP_Row& row) {
    std::vector<VO_Displayable*> copies;
    if (!displayable || row.count < 1 || !(row.step >= 0)) return copies;
    const VO_Displayable* start = displayable;
    while (start && (start->kind() == DISP_VECTOR || start->kind() == DISP_PLANE)) start = start->support(0);
    if (!start) return copies;
    for (auto& point : pointsAlong(*start, row)) {
        VO_Displayable* copy = start == displayable ? DISP_add_to_list(std::move(point))
                                                    : copyOn(std::move(point), *displayable);
        if (copy) copies.push_back(copy);
    }
    return copies;
}

// ---- Copies of commands

namespace {

/// Copies stand on a point of their own, or are points.
struct CopyState {
    bool isThere = false;
    Point at;
    Vector way;         ///< of a vector
    AffineMatrix axes;  ///< of a plane, as its sizes
    double size[2] = {1, 1};

    bool operator==(const CopyState&) const = default;
};

CopyState stateOf(const VO_Displayable& copy) {
    CopyState state;
    state.isThere = DISP_is_there(&copy);
    copy.position(state.at.data());
    if (copy.kind() == DISP_VECTOR) state.way = static_cast<const DISP_Vector&>(copy).way();
    if (copy.kind() != DISP_PLANE) return state;
    copy.plane(state.axes);
    state.axes.setTranslation({0, 0, 0});
    std::ranges::copy(static_cast<const DISP_Plane&>(copy).size, state.size);
    return state;
}

void exchangeState(CopyState& other, VO_Displayable* copy) {
    const CopyState before = stateOf(*copy);
    if (!other.isThere) DISP_set_there(copy, false);
    DISP_point_set_position(copy->support(0) ? copy->support(0) : copy, other.at);
    if (copy->kind() == DISP_VECTOR) {
        auto& vector = static_cast<DISP_Vector&>(*copy);
        vector.length = other.way.length();
        if (vector.length > 0) vector.told = other.way / vector.length;
    }
    if (copy->kind() == DISP_PLANE) {
        auto& plane = static_cast<DISP_Plane&>(*copy);
        plane.axes = other.axes;
        std::ranges::copy(other.size, plane.size);
    }
    DISP_changed(copy);
    if (other.isThere) DISP_set_there(copy, true);
    other = before;
}
using CopyCommand = qxHearthBase::ExchangeCommand<exchangeState>;

void putInto(VO_Displayable* copy, const CopyState& state) {
    if (stateOf(*copy) != state) qxHearthBase::runCommand<CopyCommand>(copy, state);
}

/// In the list, and not there yet.
VO_Displayable* newCopy(const VO_Displayable& original) {
    std::unique_ptr<VO_Displayable> copy;
    if (DISP_is_point(original.kind())) copy = DISP_create_point({});
    if (original.kind() == DISP_VECTOR || original.kind() == DISP_PLANE) {
        VO_Displayable* const start = DISP_add_helper_point({});
        const Vector x(1, 0, 0), z(0, 0, 1);
        copy = original.kind() == DISP_VECTOR ? DISP_create_vector_from_direction(start, z)
                                              : DISP_plane_create_point_axes(start, x, z);
        copy->supports[0].isOwn = true;
    }
    if (copy) copy->flags |= DISP_INVISIBLE_FOR_DELETE_UNDO;
    return DISP_add_to_list(std::move(copy));
}

}  // namespace

void DISP_place_copy(VO_Displayable*& copy, const VO_Displayable* original, const AffineMatrix& place) {
    if (!copy) copy = newCopy(*original);
    if (!copy) return;
    CopyState state = stateOf(*original);
    state.isThere = true;
    state.at = Point(0, 0, 0) * place;
    state.way = state.way * place;
    if (copy->kind() == DISP_PLANE) {
        const Vector x = state.axes.axis(0) * place, y = state.axes.axis(1) * place, z = cross(x, y);
        state.size[0] *= x.length(), state.size[1] *= y.length();
        if (z.length2() > 0)  // else it has shrunk to a point, and keeps its axes
            state.axes.setFrame({0, 0, 0}, x / x.length(), y / y.length(), z / z.length());
    }
    putInto(copy, state);
}
void DISP_take_copy_away(VO_Displayable* copy) {
    if (!DISP_is_there(copy)) return;
    CopyState state = stateOf(*copy);
    state.isThere = false;
    putInto(copy, state);
}
