/*
 * Works out where joints stand in a pose and how the handles' error changes with the pose's
 * numbers. TikPose::set goes down the joints once and stores their matrices; place, axis and the
 * gradient methods read these, so set must come before them whenever the pose changes.
 * IK_objective does this for a minimiser: it sets the pose, sums the weighted squares and lets
 * carry walk from an end up to the top joint for the gradient. Vectors are rows, multiplied by
 * matrices from the left.
 */
#include "animation/skeletons/ik/objective.h"

#include <algorithm>

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A goal's axes count as much as this part of a bone's length.
constexpr double kAxesWeight = 0.1;

/// What the force on the image of a vector is for the vector itself.
Vector pulledBack(const Vector& force, const AffineMatrix& matrix) {
    // For a row vector v, dot(v * M, force) equals dot(v, pulledBack(force, M)). This is the
    // product with the transpose, not the inverse, so it also holds under scaling.
    return {dot(matrix.axis(0), force), dot(matrix.axis(1), force), dot(matrix.axis(2), force)};
}

}  // namespace

TikPose::TikPose(const TikHandleGroup& group) : m_group(group), m_links(group.joints.size()) {
    set(group.pose);
}

void TikPose::set(std::span<const double> pose) {
    // Going forwards is enough because a joint's above has a smaller index, so its link is ready
    // when it is read below.
    for (size_t i = 0; i < m_links.size(); ++i) {
        const Tjoint& joint = m_group.joints[i];
        Vector rotation = joint.rotation, translation = joint.translation;
        for (size_t f = joint.firstFreedom; f < joint.firstFreedom + joint.freedomCount; ++f) {
            const TikFreedom& freedom = m_group.freedoms[f];
            (freedom.isRotation ? rotation : translation)[freedom.axis] = pose[f];
        }

        Link& link = m_links[i];
        link.place = joint.pivot + translation;
        AffineMatrix turn;
        // Later rotate calls act on points first, so the order is x, y, z. The x axis is thus
        // swung by the y and z turns, the y axis by z, and z stays. With z at 90 degrees and y at
        // 0, turnsAbout[1] is (-1, 0, 0) and turnsAbout[0] is (0, 1, 0).
        turn.rotateZ(rotation[2]);
        link.turnsAbout[2] = Vector::zAxis;
        link.turnsAbout[1] = turn.axis(1);
        turn.rotateY(rotation[1]);
        link.turnsAbout[0] = turn.axis(0);
        turn.rotateX(rotation[0]);
        turn.setTranslation(Point(link.place));
        link.own = joint.inner * turn;

        if (joint.above < 0) {
            // toNext stays unset for a top joint; carry stops before it would use it.
            link.toWorld = joint.toAbove;
            continue;
        }
        const Link& above = m_links[static_cast<size_t>(joint.above)];
        link.toNext = joint.toAbove * above.own;
        link.toWorld = link.toNext * above.toWorld;
    }
}

Point TikPose::place(int joint) const {
    const Link& link = m_links[static_cast<size_t>(joint)];
    return Point(link.place) * link.toWorld;
}

Vector TikPose::axis(int joint, int axis) const {
    const auto i = static_cast<size_t>(joint);
    Vector direction = m_group.joints[i].axes[static_cast<size_t>(axis)] * m_links[i].toWorld;
    direction.normalize();
    return direction;
}

void TikPose::addGradient(int joint, const Vector& force, std::span<double> gradient) const {
    carry(joint, m_links[static_cast<size_t>(joint)].place, true, force, gradient);
}

void TikPose::addAxisGradient(int joint, int axis, const Vector& force, std::span<double> gradient) const {
    const auto i = static_cast<size_t>(joint);
    const Vector own = m_group.joints[i].axes[static_cast<size_t>(axis)], carried = own * m_links[i].toWorld;
    const double length = carried.length();
    // Written so that a NaN length leaves the gradient alone as well as zero does.
    if (!(length > 0)) return;
    // The length of the carried axis doesn't count, only where it points.
    const Vector direction = carried / length;
    // Dropping the part of the force along the axis and dividing by the length is the derivative
    // of normalising. If carried is (2, 0, 0) and the force (3, 4, 0), (0, 2, 0) goes on.
    carry(joint, own, false, (force - direction * dot(direction, force)) / length, gradient);
}

void TikPose::carry(int joint, Vector carried, bool isPlace, const Vector& force,
                    std::span<double> gradient) const {
    // The carried vector is expressed in the space where the current joint turns and moves up a
    // space per step, while the force stays in the world and is pulled back afresh. A turn about
    // an axis moves the vector by cross(axis, arm), so its slope is dot(axis, cross(arm, pull)).
    // Translations shift places but leave directions as they are. Slopes are added, so that
    // several handles can share joints.
    for (int at = joint; at >= 0; at = m_group.joints[static_cast<size_t>(at)].above) {
        const Tjoint& here = m_group.joints[static_cast<size_t>(at)];
        const Link& link = m_links[static_cast<size_t>(at)];
        const Vector pull = pulledBack(force, link.toWorld);
        // A joint's own turns move neither its place nor its axes.
        const Vector torque = at == joint ? Vector() : cross(isPlace ? carried - link.place : carried, pull);
        for (size_t f = here.firstFreedom; f < here.firstFreedom + here.freedomCount; ++f) {
            const TikFreedom& freedom = m_group.freedoms[f];
            if (freedom.isRotation)
                gradient[f] += dot(link.turnsAbout[freedom.axis], torque);
            else if (isPlace)
                gradient[f] += pull[freedom.axis];
        }
        if (here.above >= 0) carried = isPlace ? Vector(Point(carried) * link.toNext) : carried * link.toNext;
    }
}

double IK_longest_bone(const TikHandleGroup& group) {
    const TikPose pose(group);
    double longest = 0;
    for (int i = 0; i < std::ssize(group.joints); ++i)
        if (const int above = group.joints[static_cast<size_t>(i)].above; above >= 0)
            longest = std::max(longest, distance(pose.place(i), pose.place(above)));
    // The result is used as a divisor, hence 1 where joints coincide.
    return longest > 0 ? longest : 1;
}

double IK_objective(const TikHandleGroup& group, TikPose& tried, double unit, std::span<const double> pose,
                    std::span<double> gradient) {
    tried.set(pose);
    std::ranges::fill(gradient, 0.0);
    double value = 0;
    for (const TikHandle& handle : group.handles) {
        // A handle with both kinds of goal splits its weight between them, so it doesn't count
        // double beside the others.
        const double share = handle.position && handle.axes ? handle.weight / 2 : handle.weight;
        if (handle.position) {
            // Dividing by the squared unit makes the error independent of the scene's size: with a
            // unit of 10 and a weight of 1, an end 5 away adds 25 / 100 = 0.25.
            const double weight = share / (unit * unit);
            const Vector off = tried.place(handle.endJoint) - *handle.position;
            value += weight * off.length2();
            tried.addGradient(handle.endJoint, off * (2 * weight), gradient);
        }
        for (int i = 0; handle.axes && i < 2; ++i) {
            const double weight = kAxesWeight * share;
            const Vector off = tried.axis(handle.endJoint, i) - (*handle.axes)[static_cast<size_t>(i)];
            value += weight * off.length2();
            tried.addAxisGradient(handle.endJoint, i, off * (2 * weight), gradient);
        }
    }
    return value;
}
