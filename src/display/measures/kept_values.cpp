#include "display/measures/kept_values.h"

#include <algorithm>
#include <cmath>

#include "display/measures/world_shapes.h"

using qxLinear::Point;
using qxLinear::Vector;

// ---- The least distance

bool DISP_LeastDistance::isSupported() const {
    return supports.empty() ||
           (supports.size() == 2 && std::ranges::all_of(supports, [](const DISP_Support& support) {
                return support.on && DISP_is_point(support.on->kind());
            }));
}

void DISP_LeastDistance::follow() {
    m_isKnown = false, m_distance = 0;
    Point places[2];
    if (supports.size() == 2) {
        if (!support(0)->position(places[0].data()) || !support(1)->position(places[1].data())) return;
        m_distance = qxLinear::distance(places[0], places[1]);
    } else {
        const DISP_WorldShape a(node), b(otherNode);
        if (!a.measured() || !b.measured()) return;
        const auto found = nurbs::leastDistance(*a.measured(), *b.measured());
        if (!found) return;
        m_distance = found->distance, places[0] = Point(found->places[0]);
    }
    m_at = places[0], m_isKnown = true;
}

double DISP_LeastDistance::distance() const {
    DISP_settle(this);
    return m_distance;
}
bool DISP_LeastDistance::position(double point[3]) const {
    DISP_settle(this);
    if (m_isKnown) std::copy_n(m_at.data(), 3, point);
    return m_isKnown;
}

bool DISP_LeastDistance::setDirections(const std::array<Vector, 3>& directions) {
    std::array<Vector, 3> units;
    for (size_t i = 0; i < units.size(); ++i) {
        const double length = directions[i].length();
        if (!(length > 0) || !std::isfinite(length)) return false;
        units[i] = directions[i] / length;
    }
    m_directions = units;
    DISP_changed(this);
    return true;
}

std::unique_ptr<DISP_LeastDistance> DISP_create_least_distance(Dag_node* a, Dag_node* b, int32_t type) {
    if (!a || !b) return nullptr;
    auto made = std::make_unique<DISP_LeastDistance>();
    made->node = a, made->otherNode = b, made->measureType = type;
    return made;
}
std::unique_ptr<DISP_LeastDistance> DISP_create_least_distance(VO_Displayable* a, VO_Displayable* b,
                                                               int32_t type) {
    auto made = std::make_unique<DISP_LeastDistance>();
    made->supports = {{a}, {b}}, made->measureType = type;
    return made->isSupported() ? std::move(made) : nullptr;
}

// ---- The manipulator

DISP_Manipulator::DISP_Manipulator(VO_Displayable* on) {
    if (on) supports = {{on}};
}

bool DISP_Manipulator::position(double point[3]) const {
    return support(0) && support(0)->position(point);
}
bool DISP_Manipulator::direction(Vector& direction) const {
    DISP_settle(this);
    const double length = m_vector.length();
    if (length > 0) direction = MO_frame_to_world(m_frame, m_vector) / length;
    return length > 0;
}

MO_Frame DISP_Manipulator::frameOf(Frame mode) const {
    MO_Frame frame;
    if (mode == Frame::World || !support(0) || !support(0)->frame(frame)) MO_frame_set_identity(frame);
    return frame;
}
void DISP_Manipulator::follow() {
    m_frame = frameOf(m_mode);
}
void DISP_Manipulator::doWithout(VO_Displayable&) {
    setFrameMode(Frame::World);
    DISP_put_on(this, {});
}

void DISP_Manipulator::setFrameMode(Frame mode) {
    if (mode == m_mode) return;
    DISP_settle(this);
    const Vector inWorld = MO_frame_to_world(m_frame, m_vector);
    m_mode = mode;
    m_frame = frameOf(mode);
    m_vector = MO_frame_to_local(m_frame, inWorld);
    DISP_changed(this);
}
void DISP_Manipulator::setVector(const Vector& vector) {
    m_vector = vector;
    DISP_changed(this);
}

int32_t DISP_Manipulator::targetType() const {
    switch (support(0) ? support(0)->kind() : DISP_MANIPULATOR) {
        case DISP_POINT:
            return 0;
        case DISP_CURVE_POINT:
            return 1;
        case DISP_SURFACE_POINT:
            return 2;
        case DISP_COS_POINT:
            return 3;
        case DISP_CLOUD_POINT:
            return 4;
        default:
            return usualTargetType;
    }
}
