/*
 * Solves a chain with one position goal in two moves: first it is bent until its end is as far
 * from the root as the goal, then the root is turned to point it there. This works because turning
 * the root leaves that distance alone. The bending comes from a list of poses ordered from folded
 * to stretched, which findReach builds and group.reach keeps while the chain's fingerprint stays
 * the same. If the root's limits stop the turn, a minimiser pulls the end towards the goal from
 * there. Places are measured from the root, in the space where it turns.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "animation/skeletons/ik/objective.h"
#include "animation/skeletons/ik/plane.h"
#include "animation/skeletons/ik/solvers.h"
#include "animation/skeletons/solver_mode.h"
#include "base/minimise/var_metric.h"
#include "scene/places/transform.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toDegrees;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

/// Of the chain's length, what counts when it folds and stretches.
constexpr double kTolerance = 1e-5;

/// The chain in the space that its root turns in.
class Chain {
 public:
    // m_pose keeps a reference to m_group, so m_group has to be declared first and a Chain must
    // not be copied or moved. Clearing the root's toAbove makes that space the world for m_pose,
    // which is why the pose is set again afterwards.
    explicit Chain(const TikHandleGroup& group)
        : m_group(group), m_end(group.handles[0].endJoint), m_pose(m_group) {
        m_group.joints[0].toAbove = AffineMatrix();
        m_group.reach = nullptr;
        m_pose.set(group.pose);
        m_root = m_pose.place(0);
        m_limits = IK_limits(m_group);
    }

    const TikHandleGroup& group() const { return m_group; }
    const Point& root() const { return m_root; }

    /// From the root
    Vector endIn(std::span<const double> pose) {
        // The pose stays set after the call, and placeOf reads whichever was set last.
        m_pose.set(pose);
        return m_pose.place(m_end) - m_root;
    }
    Vector placeOf(int joint) const { return m_pose.place(joint) - m_root; }

    /// The squared distance from the end to a place, with its gradient.
    double distance2(const Vector& from, std::span<const double> pose, std::span<double> gradient) {
        const Vector off = endIn(pose) - from;
        std::ranges::fill(gradient, 0.0);
        m_pose.addGradient(m_end, off * 2, gradient);
        return off.length2();
    }

    double limited(size_t i, double value) const {
        const TikFreedom& freedom = m_group.freedoms[i];
        return freedom.isLimited ? std::clamp(value, freedom.lower, freedom.upper) : value;
    }
    std::vector<double> restPose() const {
        std::vector<double> rest;
        for (size_t i = 0; i < m_group.freedoms.size(); ++i)
            rest.push_back(limited(i, m_group.freedoms[i].rest));
        return rest;
    }

    /// Lowers or raises the squared distance between the end and a place as far as the limits allow.
    void pull(const Vector& to, double sign, double length, std::vector<double>& pose) {
        TvarMetric metric;
        // Squared because the value minimised is a squared distance.
        metric.functionTolerance = kTolerance * kTolerance;
        metric.maxStep = std::numeric_limits<double>::infinity();
        metric.initialStep = static_cast<double>(pose.size()) / 57;  // a degree for each
        metric.strictLineSearch = true;
        // A squared distance can't fall below 0, but its negative has no such bound.
        if (sign > 0) metric.floor = 0;
        // Measures in chain lengths, so that the tolerance suits chains of any size: at length 10,
        // an end 5 away counts 0.25. The length must not be 0.
        const double unit = sign / (length * length);
        metric.minimizeVariableMetric(m_limits, 0, pose, [&](auto x, auto gradient) {
            const double value = distance2(to, x, gradient);
            for (double& slope : gradient) slope *= unit;
            return value * unit;
        });
    }

 private:
    TikHandleGroup m_group;
    int m_end;
    TikPose m_pose;
    Point m_root;
    std::vector<TvarLimit> m_limits;
};

/// All that its reach depends on.
std::vector<double> fingerprint(const Chain& chain) {
    // The mode belongs here because wayOut picks its steps by it.
    std::vector<double> numbers = {static_cast<double>(scMode)};
    const auto add = [&](const double* values, size_t count) {
        numbers.insert(numbers.end(), values, values + count);
    };
    // The root's toAbove is the identity in this group, so moving the whole chain about in the
    // world doesn't change the numbers.
    for (const Tjoint& joint : chain.group().joints) {
        add(joint.toAbove.data(), 12);
        add(joint.inner.data(), 12);
        add(joint.pivot.data(), 3);
        add(joint.translation.data(), 3);
        Vector fixed = joint.rotation;
        for (size_t f = joint.firstFreedom; f < joint.firstFreedom + joint.freedomCount; ++f) {
            const TikFreedom& freedom = chain.group().freedoms[f];
            // For free axes the rest value replaces the current angle. Posing the chain thus keeps
            // the list valid, whereas a change to a fixed angle calls for a new one.
            fixed[freedom.axis] = freedom.rest;
            numbers.push_back(freedom.axis);
            if (freedom.isLimited) add(&freedom.lower, 1), add(&freedom.upper, 1);
        }
        add(fixed.data(), 3);
    }
    return numbers;
}

/// Whether the end comes nearer to the root all the way from one pose to the other, or with the sign -1 goes away from it.
bool isSteady(Chain& chain, const std::vector<double>& from, const std::vector<double>& to, double sign) {
    constexpr int kPlaces = 64;
    std::vector<double> pose = from;
    double last = chain.endIn(from).length2();
    for (int i = 1; i <= kPlaces; ++i) {
        for (size_t k = 0; k < pose.size(); ++k) pose[k] = std::lerp(from[k], to[k], i / double(kPlaces));
        const double next = chain.endIn(pose).length2();
        // Standing still is allowed. With the sign 1, squared distances of 9, 8, 8, 7 pass, while
        // 9, 8, 8.5 fail.
        if (sign * (next - last) > 0) return false;
        last = next;
    }
    return true;
}

/// A small step along the gradient. False when it leads no further.
bool creep(Chain& chain, std::vector<double>& pose, double sign) {
    std::vector<double> gradient(pose.size());
    const double before = chain.distance2({}, pose, gradient);
    const double steepness =
        std::sqrt(std::inner_product(gradient.begin(), gradient.end(), gradient.begin(), 0.0));
    constexpr double kStep = 0.1;  // radians, over all joints
    std::vector<double> next = pose;
    // The step is shared out by slope: a gradient of (3, 4) has steepness 5, so with the sign 1
    // the angles change by -0.06 and -0.08 before limits cut in. With no slope, next equals pose
    // and the check below returns false.
    for (size_t k = 0; k < pose.size() && steepness > 0; ++k)
        next[k] = chain.limited(k, pose[k] - sign * kStep * gradient[k] / steepness);
    if (!(sign * (before - chain.endIn(next).length2()) > 0) || !isSteady(chain, pose, next, sign))
        return false;
    // The pose changes only on success, so the caller can go on from it after a failure.
    pose = std::move(next);
    return true;
}

/// Poses that lead steadily from the rest to the most folded one, or with the sign -1 to the most stretched one.
std::vector<TsingleChainData::Pose> wayOut(Chain& chain, const std::vector<double>& rest, double sign,
                                           double length) {
    std::vector<TsingleChainData::Pose> way;
    const auto add = [&](const std::vector<double>& pose) {
        way.push_back({chain.endIn(pose).length2(), pose});
    };
    // Mostly the straight way to the outermost pose will do. Chains that are coiled up have to unroll first.
    std::vector<double> pose = rest;
    constexpr int kMostSteps = 500;
    for (int i = 0; i < kMostSteps; ++i) {
        // Searched again from where the creeping has got to, since the outermost pose may be
        // reached steadily from there though not from the rest.
        std::vector<double> outermost = pose;
        chain.pull({}, sign, length, outermost);
        const bool isShort = scMode == SOLVER_POINT_FORCE && isSteady(chain, pose, outermost, sign);
        // In the other modes the chain creeps as long as that leads further, and takes the
        // straight way only for the remainder. If neither is steady, the list ends at the last
        // pose added, so its distances stay in order.
        if (isShort || !creep(chain, pose, sign)) {
            if (isSteady(chain, pose, outermost, sign)) add(outermost);
            break;
        }
        add(pose);
    }
    return way;
}

TsingleChainData findReach(Chain& chain) {
    TsingleChainData data;
    const std::vector<double> rest = chain.restPose();
    // This also sets the rest pose that the placeOf calls below read.
    const Vector end = chain.endIn(rest);

    double length = 0, widest = 0;
    // A straight chain has no plane of its own, so some vector at right angles to it serves.
    // Otherwise the joint farthest off the line to the end decides: with the end at (4, 0, 0) and
    // a joint at (2, 1, 0), the normal is (0, 0, 4) before it gets length 1.
    Vector normal = end.orthogonalVector();
    const int joints = static_cast<int>(chain.group().joints.size());
    for (int i = 1; i < joints; ++i) {
        length += (chain.placeOf(i) - chain.placeOf(i - 1)).length();
        const Vector side = cross(end, chain.placeOf(i));
        if (side.length2() > widest) widest = side.length2(), normal = side;
    }
    // Undoes the root's rest rotation, so that aim can apply whatever rotation the root has then.
    // The first three numbers are the root's angles, as IK_solve_single_chain has checked.
    AffineMatrix root;
    root.rotateZ(rest[2]), root.rotateY(rest[1]), root.rotateX(rest[0]);
    normal = normal * *root.inverse();
    normal.normalize();
    data.planeNormal = normal;

    data.poses.push_back({end.length2(), rest});
    // With three freedoms just the root turns, which can't change the distance, so the rest pose
    // is the whole list.
    if (rest.size() < 4 || !(length > 0)) return data;

    const auto folded = wayOut(chain, rest, 1, length), stretched = wayOut(chain, rest, -1, length);
    // The folding way starts at the rest and goes inwards, so it is put in backwards. If it passes
    // 16 and 4, the rest has 25 and stretching gives 36, the list reads 4, 16, 25, 36, rising as
    // lower_bound needs it.
    data.poses.insert(data.poses.begin(), folded.rbegin(), folded.rend());
    data.poses.insert(data.poses.end(), stretched.begin(), stretched.end());
    return data;
}

/// The pose in which the end is that far from the root, or nearly so when the chain can't.
std::vector<double> poseWithReach(Chain& chain, const TsingleChainData& data, double distance2) {
    const auto above =
        std::ranges::lower_bound(data.poses, distance2, {}, &TsingleChainData::Pose::distance2);
    // Goals closer than the most folded pose, or farther than the most stretched one, get that
    // pose. A list of one pose ends in one of these two cases.
    if (above == data.poses.begin()) return above->values;
    if (above == data.poses.end()) return data.poses.back().values;

    const std::vector<double>&from = (above - 1)->values, &to = above->values;
    std::vector<double> pose = from, gradient(from.size());
    double low = 0, high = 1;
    // Starts as if the squared distance grew evenly: for 20.5 between 16 and 25 that is 0.5.
    double share = (distance2 - (above - 1)->distance2) / (above->distance2 - (above - 1)->distance2);
    for (int i = 0; i < 100 && high - low > 1e-16; ++i) {
        for (size_t k = 0; k < pose.size(); ++k) pose[k] = std::lerp(from[k], to[k], share);
        const double off = chain.distance2({}, pose, gradient) - distance2;
        if (std::abs(off) <= 1e-15 * data.poses.back().distance2) break;
        (off > 0 ? high : low) = share;
        // Newton's method along the line between the two poses; the slope is the change of the
        // squared distance with the share. The bracket from low to high holds the solution, and a
        // step that leaves it, or is NaN after a zero slope, is replaced by the middle.
        double slope = 0;
        for (size_t k = 0; k < pose.size(); ++k) slope += (to[k] - from[k]) * gradient[k];
        share -= off / slope;
        if (!(share > low && share < high)) share = (low + high) / 2;
    }
    return pose;
}

/// Turns the root so that the end points at the goal and the chain lies in the handle's plane. False when the root can't
/// turn that far.
bool aim(Chain& chain, const TikHandle& handle, const Vector& normal, const Vector& goal,
         std::vector<double>& pose) {
    const Vector end = chain.endIn(pose);
    AffineMatrix turn = DAG_rotation_to_matrix({toDegrees(pose[0]), toDegrees(pose[1]), toDegrees(pose[2])});
    const Normal direction(goal);
    // Applied after the root's present rotation, this brings the end onto the line to the goal.
    // With a goal at the root there is no direction, and the rotation stays.
    if (direction.length2() > 0 && end.length2() > 0) turn.postMult(IK_turn_between(end, goal));
    if (handle.plane && direction.length2() > 0) {
        AffineMatrix about;
        // Turning about the line to the goal leaves the end on it. When the plane's vector lies
        // along that line there is no angle, and the twist is left out too.
        if (const auto angle = IK_angle_about(direction, normal * turn, cross(*handle.plane, direction)))
            about.rotate(direction, *angle + handle.twist);
        turn.postMult(about);
    }

    const auto& freedoms = chain.group().freedoms;
    // One rotation can be written with different angles. The middle of the limits, or the copied
    // angle where there are none, tells DAG_rotation_angles which to prefer.
    Vector near;
    for (int i = 0; i < 3; ++i) {
        const auto& freedom = freedoms[static_cast<size_t>(i)];
        near[i] = toDegrees(freedom.isLimited ? (freedom.lower + freedom.upper) / 2
                                              : chain.group().joints[0].rotation[i]);
    }
    const Vector angles = DAG_rotation_angles(turn, near);
    bool isWithin = true;
    for (int i = 0; i < 3; ++i) {
        const auto& freedom = freedoms[static_cast<size_t>(i)];
        const double angle = toRadians(angles[i]);
        double& value = pose[static_cast<size_t>(i)];
        // The clamped angles are stored even when the result is false, as the start for the pull
        // that follows.
        value = freedom.isLimited ? std::clamp(angle, freedom.lower, freedom.upper) : angle;
        isWithin &= value == angle;
    }
    return isWithin;
}

}  // namespace

bool IK_solve_single_chain(TikHandleGroup& group) {
    // aim takes the first three numbers of the pose for the root's x, y and z angles, so a root
    // with a fixed axis is turned down. On false the pose is left as it was.
    if (group.handles.size() != 1 || group.joints.empty() || group.joints[0].freedomCount != 3) return false;
    const TikHandle& handle = group.handles[0];
    const auto fromWorld = group.joints[0].toAbove.inverse();
    if (!handle.position || handle.axes || !fromWorld) return false;

    Chain chain(group);
    if (auto print = fingerprint(chain); !group.reach || group.reach->madeFor != print) {
        auto reach = std::make_shared<TsingleChainData>(findReach(chain));
        reach->madeFor = std::move(print);
        // A new object takes the place of the old one, so other groups that share the old one keep
        // it unchanged.
        group.reach = std::move(reach);
    }
    // Brought into the same space as endIn, and measured from the root as well.
    const Vector goal = *handle.position * *fromWorld - chain.root();
    group.pose = poseWithReach(chain, *group.reach, goal.length2());
    // The pull may bend all free joints, not just the root, and stays within the limits. The
    // result is true even if the end stops short of the goal.
    if (!aim(chain, handle, group.reach->planeNormal, goal, group.pose))
        chain.pull(goal, 1, std::sqrt(group.reach->poses.back().distance2), group.pose);
    return true;
}
