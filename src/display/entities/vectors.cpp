/*
 * Computes arrows that start at a point and either end at a second point or run in a told
 * direction. follow() works the arrow out from its supports and keeps it in m_way, which outsiders
 * reach through way(), as that settles the vector first. Changes of direction therefore go into
 * the told direction or the end point, and never straight into m_way, which the next follow()
 * would overwrite.
 */
#include "display/entities/vectors.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "base/rounding.h"
#include "display/entities/space_points.h"
#include "geometry/frames.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

bool placeOf(const VO_Displayable* point, Point& place) {
    return point && DISP_is_point(point->kind()) && point->position(place.data());
}

}  // namespace

bool DISP_Vector::position(double point[3]) const {
    return start() && start()->position(point);
}
bool DISP_Vector::direction(Vector& direction) const {
    // The call of way() settles the vector, so m_way may be read directly after it. At size 0 the
    // output stays untouched.
    const double size = way().length();
    if (size > 0) direction = m_way / size;
    return size > 0;
}
bool DISP_Vector::frame(MO_Frame& frame) const {
    return start() && start()->frame(frame);
}

void DISP_Vector::addTo(qxLinear::Range3d& box) const {
    Point from;
    if (!position(from.data())) return;
    box.include(from);
    box.include(from + way());
}

const Vector& DISP_Vector::way() const {
    DISP_settle(this);
    return m_way;
}

bool DISP_Vector::isSupported() const {
    return !supports.empty() && supports.size() <= 2 &&
           std::ranges::all_of(supports, [](const DISP_Support& support) {
               return support.on && DISP_is_point(support.on->kind());
           });
}

void DISP_Vector::follow() {
    const double size = length > qx::kNothing ? length : 1;
    Point from, to;
    if (end()) {
        // While either point has no place, the last m_way stays.
        if (!placeOf(start(), from) || !placeOf(end(), to)) return;
        const Vector way = to - from;
        // With a kept length of 5 and points 2 apart, the factor is 2.5 and the arrow reaches 3
        // beyond its end point. Points that coincide give a way of 0, which can't be scaled.
        m_way = keepsLength && way.length() > 0 ? way * (size / way.length()) : way;
        return;
    }
    MO_Frame frame;
    const bool isTurned = turnsWithStart && start() && start()->frame(frame);
    // The frame of the start comes first; without one, the direction turns with the node as noted
    // in toldWhere, or stays as told.
    m_way = size * (isTurned ? MO_frame_to_world(frame, told) : toldWhere.now(told, start()));
}

std::unique_ptr<VO_Displayable> DISP_create_vector(VO_Displayable* start, VO_Displayable* end) {
    Point from, to;
    if (!placeOf(start, from) || !placeOf(end, to) || from == to) return nullptr;
    auto vector = std::make_unique<DISP_Vector>(DISP_Support{start});
    vector->supports.push_back({end});
    return vector;
}

std::unique_ptr<VO_Displayable> DISP_create_vector_from_direction(VO_Displayable* start,
                                                                  const Vector& direction,
                                                                  bool turnsWithStart) {
    Point place;
    const double length = direction.length();
    // Written as !(length > 0) so that NaN is refused too, before the length is divided by.
    if (!placeOf(start, place) || !(length > 0) || !std::isfinite(length)) return nullptr;
    auto vector = std::make_unique<DISP_Vector>(DISP_Support{start});
    vector->told = direction / length;
    vector->length = length;
    vector->turnsWithStart = turnsWithStart;
    return vector;
}

VO_Displayable* DISP_vector_from_two_positions(const Point& a, const Point& b) {
    VO_Displayable *start = DISP_add_helper_point(a), *end = DISP_add_helper_point(b);
    std::unique_ptr<VO_Displayable> made = DISP_create_vector(start, end);
    // Equal positions give no vector, and the helpers just made for it would stay behind.
    if (!made) return DISP_free(&start), DISP_free(&end), nullptr;
    for (DISP_Support& support : made->supports) support.isOwn = true;
    return DISP_add_to_list(std::move(made));
}

bool DISP_vector_line(const VO_Displayable* vector, qxLinear::ParamLine& line) {
    Point start;
    if (!vector || vector->kind() != DISP_VECTOR || !vector->position(start.data())) return false;
    line = {start, static_cast<const DISP_Vector*>(vector)->way()};
    return true;
}

bool DISP_vector_set_direction(VO_Displayable* displayable, const Vector& direction) {
    qxLinear::ParamLine line;
    const double size = direction.length();
    if (!DISP_vector_line(displayable, line) || !(size > 0) || !std::isfinite(size)) return false;
    auto* vector = static_cast<DISP_Vector*>(displayable);
    const Vector way =
        direction * ((line.vector().length() > qx::kNothing ? line.vector().length() : 1) / size);
    if (!vector->end()) {
        vector->told = direction / size;
        // The new direction belongs to the node as it stands now. With the old ground, turns from
        // before would be applied to it as well.
        if (vector->toldWhere.turns) vector->toldWhere.note(vector->start());
        DISP_changed(vector);
        return true;
    }
    const DISP_Support end = vector->supports[1];
    // Another end may serve other entities, which would move along with it, so it is replaced and
    // not moved.
    if (end.isOwn && end.on->kind() == DISP_POINT) return DISP_point_set_position(end.on, line.point() + way);
    VO_Displayable* helper = DISP_add_helper_point(line.point() + way);
    if (!helper) return false;
    return DISP_put_on(vector, {vector->supports[0], {helper, true}});
}
