/*
 * Turns what the constraints of a node ask for into one goal for its place and one for its turn.
 * Each constraint keeps a place and three axes in the world, read anew from its destination; these
 * are added up by weight, and the goals are worked out from the sum. Numbers from 16 on bring in a
 * tree of stored sums. So a changed constraint has to be reported by its number, and a move of the
 * node as well, since aims start at its pivot.
 */
#include "animation/constraints/goals.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/local_axes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes/splines.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// At a place of a curve or surface, in its own space. The axes are of any length.
std::optional<AffineMatrix> frameOn(const Dag_node* shape, const MO_constraint_s& constraint) {
    Point place;
    Vector x, y, z;
    double domain[4];
    const double u = constraint.uv[0], v = constraint.uv[1];
    if (const zq_spline* curve = DAG_get_zq_spline(shape); curve && constraint.parameters == 1) {
        // A parameter beyond the ends is taken to the nearer end, and a nonzero answer means there
        // is no frame.
        const double t = std::clamp(u, curve->start(), curve->end());
        if (MC_eval_frame(t, curve, place.data(), x.data(), y.data(), z.data()) != 0) return std::nullopt;
    } else if (const zq_surface* surface = DAG_get_zq_surface(shape); surface && constraint.parameters == 2) {
        if (zq_domain(surface, domain) != 0 ||  // both beginnings, then both ends
            zq_eval_srf_1_n(std::clamp(u, domain[0], domain[2]), std::clamp(v, domain[1], domain[3]), surface,
                            place.data(), x.data(), y.data(), z.data()) != 0)
            return std::nullopt;
    } else {
        return std::nullopt;
    }
    AffineMatrix frame;
    frame.setFrame(place, x, y, z);
    return frame;
}

/// Null where the constraint has no place on one.
const zq_ob* shapeOf(const MO_constraint_s& constraint) {
    if (constraint.parameters == 1) return DAG_get_zq_spline(constraint.destination);
    return constraint.parameters == 2 ? DAG_get_zq_surface(constraint.destination) : nullptr;
}

using qx::kNothing;

}  // namespace

// Carries uv over to held, the reverse of CN_follow_shape, which would otherwise overwrite new
// parameters with those of the old place.
void CN_hold_place(MO_constraint_s& constraint) {
    const zq_ob* shape = shapeOf(constraint);
    if (!shape) return;
    constraint.held.moveTo(constraint.destination, ShapePlace(shape, constraint.uv[0], constraint.uv[1]));
}

void CN_follow_shape(MO_constraint_s& constraint) {
    const zq_ob* shape = shapeOf(constraint);
    if (!shape) return;
    constraint.held.follow(constraint.destination, shape, nullptr, false);
    constraint.uv[0] = constraint.held.place().u();
    constraint.uv[1] = constraint.held.place().v();
}

void CN_constraint_apply(MO_constraint_s& constraint) {
    const Dag_node* destination = constraint.destination;
    if (!destination || DAG_is_deleted(destination)) return;
    std::optional<AffineMatrix> frame;
    if (constraint.parameters == 0) {
        // The goal's place is the rotate pivot, the same point from which CN_aim_frame measures on
        // the source.
        frame = mo_lcl_axes_compute(destination);
        frame->setTranslation(MO_get_world_rotate_pivot(destination));
    } else if ((frame = frameOn(destination, constraint))) {
        frame->postMult(MO_global_affine(destination, true));
    }
    if (!frame) return;
    std::copy_n(frame->translation().data(), 3, constraint.place);
    double(*const axes[])[3] = {&constraint.x, &constraint.y, &constraint.z};
    for (int i = 0; i < 3; ++i) {
        // The frames of curves, and of shapes that are mirrored, are left-handed. No node stands so.
        const bool follows = i == 2 && constraint.parameters != 0;
        Vector axis = follows ? cross(frame->axis(0), frame->axis(1)) : frame->axis(i);
        if (axis.normalize()) std::copy_n(axis.data(), 3, *axes[i]);
    }
}

// Built from the direction to the goal and the world's z axis. With aim 0 and up 1 the side is 3 -
// 0 - 1 = 2: first axis 2 becomes aim cross z, then axis 1 becomes axis 2 cross aim, square to
// both. The cyclic order of the factors keeps the frame right-handed for other choices too. None
// when the source's pivot is at the goal.
std::optional<AffineMatrix> CN_aim_frame(const MO_constraint_s& constraint) {
    const int aim = constraint.aimAxis, up = constraint.upAxis, side = 3 - aim - up;
    if (aim == up) return std::nullopt;
    Vector axes[3];
    axes[aim] = Point(constraint.place) - MO_get_world_rotate_pivot(constraint.source);
    if (!axes[aim].normalize()) return std::nullopt;
    axes[up] = Vector::zAxis;
    for (const int i : {side, up}) {
        axes[i] = cross(axes[(i + 1) % 3], axes[(i + 2) % 3]);
        // Straight up or down there is no upright.
        if (!(axes[i].length() > kNothing)) axes[i] = axes[aim].orthogonalVector();
        axes[i].normalize();
    }
    AffineMatrix frame;
    frame.setFrame(Point(), axes[0], axes[1], axes[2]);
    return frame;
}

// ---- What several want

CN_Wishes& CN_Wishes::operator+=(const CN_Wishes& other) {
    place += other.place;
    placeWeight += other.placeWeight;
    for (int i = 0; i < 3; ++i) axes[i] += other.axes[i];
    // What has no weight has no say in the aim axes. Aims that differ, or an orientation among
    // them, leave none. This needs the old axesWeight, which therefore grows only afterwards.
    if (other.axesWeight > 0)
        aimAxes = axesWeight > 0 && aimAxes != other.aimAxes ? std::nullopt : other.aimAxes;
    axesWeight += other.axesWeight;
    aims += other.aims;
    return *this;
}

namespace {

CN_Wishes wishOf(const MO_constraint_s& constraint) {
    CN_Wishes wish;
    const double weight = constraint.weight;
    if (!constraint.isOn) return wish;
    if (constraint.kind == CN_Kind::Point) {
        wish.place = Vector(constraint.place) * weight;
        wish.placeWeight = weight;
        return wish;
    }
    const bool isAim = constraint.kind == CN_Kind::Aim;
    // Counted before the frame is tried: an aim whose node stands on its goal asks for nothing
    // now, but may once the node moves.
    wish.aims = isAim;
    const auto frame = isAim ? CN_aim_frame(constraint) : std::nullopt;
    if (isAim && !frame) return wish;
    if (isAim) wish.aimAxes = MO_AimAxes{constraint.aimAxis, constraint.upAxis};
    const double* const own[] = {constraint.x, constraint.y, constraint.z};
    for (int i = 0; i < 3; ++i) wish.axes[i] = (frame ? frame->axis(i) : Vector(own[i])) * weight;
    wish.axesWeight = weight;
    return wish;
}

constexpr uint64_t kTogether = 16;

/// Files may have any number.
uint64_t placeOf(int32_t number) {
    return static_cast<uint32_t>(number);
}

}  // namespace

// Level 0 adds up the constraints themselves, higher ones the stored sums below them. Group 1 has
// the numbers 16 to 31 at level 0, and 256 to 511 at level 1. Both ways run from the highest
// number down, as another order could change the last bits.
CN_Wishes CN_WishSum::sumOf(size_t level, uint64_t group) const {
    CN_Wishes sum;
    if (level > 0) {
        const Level& parts = m_levels[level - 1];
        for (uint64_t i = kTogether; i-- > 0;)
            if (const auto part = parts.find(group * kTogether + i); part != parts.end()) sum += part->second;
        return sum;
    }
    // A search key that no constraint of the group sorts ahead of: for group 1, number 31 with the
    // greatest age.
    MO_constraint_s newest;
    newest.number = static_cast<int32_t>(group * kTogether + kTogether - 1);
    newest.age = UINT64_MAX;
    for (auto each = m_constraints.lower_bound(&newest);
         each != m_constraints.end() && placeOf((*each)->number) / kTogether == group; ++each)
        sum += wishOf(**each);
    return sum;
}

// The list must already show the change, since the sums are read from it. Number 300 needs two
// levels, as one reaches only to 255. Then group 300 / 16 = 18 is summed anew, and after it group
// 18 / 16 = 1 above, which reads it.
void CN_WishSum::changed(int32_t number) {
    uint64_t most = kTogether;
    for (size_t i = 0; i < m_levels.size(); ++i) most *= kTogether;
    for (; placeOf(number) >= most; most *= kTogether) {
        const CN_Wishes before = sumOf(m_levels.size(), 0);
        m_levels.emplace_back().emplace(0, before);
    }
    uint64_t group = placeOf(number);
    for (size_t level = 0; level < m_levels.size(); ++level) {
        group /= kTogether;
        m_levels[level][group] = sumOf(level, group);
    }
}

// Without levels, get works out the aims each time anyway. Otherwise one call for each group is
// enough, and the sorted list keeps the numbers of a group together.
void CN_WishSum::nodeMoved() {
    if (m_levels.empty() || !get().aims) return;
    m_levels.clear();
    uint64_t last = UINT64_MAX;
    for (const MO_constraint_s* each : m_constraints)
        if (const uint64_t group = placeOf(each->number) / kTogether; std::exchange(last, group) != group)
            changed(each->number);
}

CN_Wishes CN_WishSum::get() const {
    return sumOf(m_levels.size(), 0);
}

// The weighted mean: weights 2 and 6 at x = 0 and x = 4 give 24 / 8 = 3.
std::optional<Point> CN_point_goal(const CN_Wishes& wishes) {
    if (!(wishes.placeWeight > kNothing)) return std::nullopt;
    return Point(wishes.place / wishes.placeWeight);
}

// Two frames of equal weight, half a turn apart about z, cancel x and y. The z axis alone leaves
// the turn open, so there is no goal.
std::optional<AffineMatrix> CN_orientation_goal(const CN_Wishes& wishes) {
    if (!(wishes.axesWeight > kNothing)) return std::nullopt;
    // Opposite wishes can leave one axis without a direction: the other two tell it.
    Vector axes[3];
    bool isKnown[3];
    for (int i = 0; i < 3; ++i) {
        axes[i] = wishes.axes[i];
        isKnown[i] = axes[i].length() > kNothing * wishes.axesWeight;
    }
    if (isKnown[0] + isKnown[1] + isKnown[2] < 2) return std::nullopt;
    for (int i = 0; i < 3; ++i)
        if (!isKnown[i]) axes[i] = cross(axes[(i + 1) % 3], axes[(i + 2) % 3]);
    AffineMatrix frame;
    frame.setFrame(Point(), axes[0], axes[1], cross(axes[0], axes[1]));
    return frame;
}
