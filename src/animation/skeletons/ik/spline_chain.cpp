/*
 * Lays a chain of joints along a curve in one walk from the root to the tip. The bones are
 * measured first, then the root gets its place, and each joint looks for the next place on the
 * curve that is as far off as its bone is long and turns to bring its child there. The matrix to
 * the world takes in each rotation as soon as it is found, so the joints can't be handled in
 * another order. The curve's parameter is carried along as well, and tells where the search for
 * the next place begins.
 */
#include "animation/skeletons/ik/spline_chain.h"

#include <algorithm>
#include <cmath>

#include "animation/skeletons/ik/plane.h"
#include "animation/skeletons/joints.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/algebra.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "scene/places/local_axes.h"
#include "scene/places/transform.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

/// Points this near to the curve lie on it.
constexpr double kTolerance = 1e-4;
constexpr double kLengthTolerance = 1e-6;

/// The curve, which goes on straight behind its end unless it is closed.
class Way {
 public:
    explicit Way(const zq_spline* spline)
        : m_spline(zq_bs_copy(spline)), m_length(zq_len_bs(spline, kLengthTolerance)) {
        m_isClosed = zq_q_bs_clsd(m_spline.get());
        zq_evalb1_1(m_spline->end(), m_spline.get(), m_end.data(), m_onwards.data());
        m_onwards.normalize();
    }

    double length() const { return m_length; }
    double start() const { return m_spline->start(); }
    Point at(double t) const { return nurbs::pointAt(*m_spline, t); }
    double nearest(const Point& point) const {
        double t = start();
        zq_cls_pt_bs(m_spline.get(), point.data(), &t);
        return t;
    }
    std::optional<double> through(const Point& point) const {
        double t;
        if (zq_pt_on_bs(point.data(), m_spline.get(), kTolerance, &t) != 1) return std::nullopt;
        return t;
    }

    /// The next place at a distance from a point, and its parameter, which then is where to go on from.
    std::optional<Point> next(const Point& from, double distance, double& t) const {
        const double length2 = distance * distance;
        // The curve less the point, multiplied by itself and less the squared distance, is a
        // spline of plain numbers that is zero where the curve lies at just that distance.
        const ZqOwned<zq_spline> off(zq_bs_copy(m_spline.get()));
        zq_bs_minus_C(off.get(), from.data());
        const ZqOwned<zq_spline> square(zq_bs_dot_bs(off.get(), off.get()));
        zq_bs_minus_C(square.get(), &length2);
        const std::vector<double> places =
            zq_zeros_bs_tol(square.get(), 1e-12 * (m_spline->end() - m_spline->start()));
        // Strictly beyond t, so that a zero at t itself isn't found again. Relies on the zeros
        // coming in rising order.
        const auto ahead = std::ranges::upper_bound(places, t);
        if (ahead != places.end()) return at(t = *ahead);
        if (!m_isClosed) return behindEnd(from, distance, t);
        // A closed curve goes on from its start, and t falls back to a smaller value. With t at
        // the start, the zeros have all been looked at already.
        if (places.empty() || t <= start()) return std::nullopt;
        return at(t = places.front());
    }

    std::optional<Point> behindEnd(const Point& from, double distance, double& t) const {
        // Solves for the length on the straight line at which the point is the distance away: the
        // square root of root, less half. A point 3 before the end and in line with it, with a
        // distance of 5, gives half 3, root 25 and a place 2 beyond the end. A negative length
        // would lie before the end and is refused.
        const Vector toEnd = m_end - from;
        const double half = dot(toEnd, m_onwards);
        const double root = half * half - toEnd.length2() + distance * distance;
        if (!(root >= 0) || std::sqrt(root) < half) return std::nullopt;
        t = m_spline->end();
        return m_end + m_onwards * (std::sqrt(root) - half);
    }

    Vector tangent(double t) const {
        Vector tangent;
        zq_eval1_t(t, m_spline.get(), tangent.data());
        return tangent;
    }
    /// At right angles to the tangent, upwards or to where the curve bends.
    Vector normal(double t, IK_StartFrame frame) const {
        const Vector along = tangent(t);
        Vector normal = Vector::zAxis;
        Vector bend;
        double curvature = 0;
        if (frame == IK_StartFrame::Curvature &&
            zq_eval_bs_frenet(t, m_spline.get(), nullptr, &curvature, bend.data(), nullptr, nullptr) == 0 &&
            curvature > ZQ_tol_mach)
            normal = bend;
        normal -= along * dot(along, normal);
        // Where the curve runs straight up, nothing of the z axis is left across the tangent, and
        // another vector across it steps in.
        if (!(normal.length() > 1e-9)) normal = along.orthogonalVector();
        normal.normalize();
        return normal;
    }

    double toPercent(double t, bool byLength) const {
        if (byLength) return 100 * zq_crvd_fs_bs(m_spline.get(), t, kLengthTolerance) / m_length;
        return 100 * (t - start()) / (m_spline->end() - start());
    }
    double fromPercent(double percent, bool byLength) const {
        // Percents below 0 or above 100 stand for the ends. By domain, 25 on a curve from 0 to 4
        // gives 1.
        const double share = std::clamp(percent, 0.0, 100.0) / 100;
        double t = std::lerp(start(), m_spline->end(), share);
        if (byLength) zq_crvp_fs_bs(m_spline.get(), share * m_length, kLengthTolerance, nullptr, &t);
        return t;
    }

 private:
    ZqOwned<zq_spline> m_spline;
    double m_length;
    bool m_isClosed;
    Point m_end;
    Vector m_onwards;
};

/// How far each joint turns about its bone, against the one above.
std::vector<double> twistsOf(const TikSplineSolve& solve, size_t joints) {
    std::vector<double> turned(joints, 0.0);
    if (solve.spread == IK_Spread::None || joints < 2) return turned;
    std::ranges::fill(turned, solve.roll);
    // The steps from no twist to the whole of it. With 4 joints and a twist of 6 spread evenly,
    // the totals are 2, 4 and 6, or 0, 3 and 6 when the first joint is spared. Two joints with the
    // first one spared leave 0 steps, which must not reach the divisions.
    const double count = static_cast<double>(joints - 1) - solve.sparesFirst;
    const bool isTwisted =
        count > 0 && std::abs(solve.twist) >= kTolerance;  // else steep ends have nothing to shape
    for (size_t i = 0; isTwisted && i + 1 < joints; ++i) {
        const double u = static_cast<double>(i) + !solve.sparesFirst;
        if (solve.spread == IK_Spread::Even) {
            turned[i] += solve.twist * u / count;
            continue;
        }
        const double first = solve.spread == IK_Spread::SteepStart,
                     last = solve.spread == IK_Spread::SteepEnd;
        // A cubic that is 0 at u = 0 and the twist at u = count, with the slopes first and last
        // there. With both slopes 0, a count of 4 and a twist of 8, a is -0.25 and b is 1.5, which
        // gives 1.25, 4, 6.75 and 8.
        const double a = ((first + last) * count - 2 * solve.twist) / (count * count * count);
        const double b = (3 * solve.twist - (2 * first + last) * count) / (count * count);
        turned[i] += ((a * u + b) * u + first) * u;
    }
    // Turns totals into differences, from the back because each step needs the total of the joint
    // above. The roll cancels out except at the root, from which the others inherit it.
    for (size_t i = joints - 1; i > 0; --i) turned[i] -= turned[i - 1];
    return turned;
}

/// The rotation of the root in which its chosen axes follow the curve.
AffineMatrix startFrame(const TikSplineSolve& solve, const Way& way, double t, const Tjoint& root,
                        const AffineMatrix& fromWorld) {
    if (solve.frame == IK_StartFrame::Off || solve.normalAxis == solve.tangentAxis) return {};
    // The axes 0, 1 and 2 add up to 3, so this is the one left over. Its cross product in cyclic
    // order makes the frame right-handed.
    const int third = 3 - solve.normalAxis - solve.tangentAxis;
    Vector axes[3];
    axes[solve.tangentAxis] = way.tangent(t) * fromWorld;
    axes[solve.normalAxis] = way.normal(t, solve.frame) * fromWorld;
    axes[third] = cross(axes[(third + 1) % 3], axes[(third + 2) % 3]);
    AffineMatrix frame;
    for (int i = 0; i < 3; ++i) axes[i].normalize();
    frame.setFrame(Point(), axes[0], axes[1], axes[2]);
    if (const MO_LocalAxes* own = mo_lcl_axes_get(root.node))
        frame.preMult(*DAG_rotation_to_matrix(Vector(own->rotation)).inverse());
    return frame;
}

/// The root's place on the curve, to which it moves when it can.
double placeRoot(const TikSplineSolve& solve, const Way& way, Tjoint& root, const AffineMatrix& fromWorld) {
    const double nearest = way.nearest(Point(root.pivot + root.translation) * root.toAbove);
    const AN_Joint* joint = AN_get_joint(root.node);
    constexpr uint32_t kTranslations = 0x38;
    // One free translation is enough for the root to be moved. A root that stays still answers
    // with the nearest parameter, from which the walk then starts.
    if (!joint || !(joint->moves & kTranslations) || (!solve.start && !solve.snaps)) return nearest;
    const double t = solve.start ? way.fromPercent(*solve.start, solve.startsByLength) : nearest;
    root.translation = Vector(way.at(t) * fromWorld) - root.pivot;
    return t;
}

AffineMatrix ownMatrix(const Tjoint& joint) {
    AffineMatrix turn;
    turn.rotateZ(joint.rotation[2]), turn.rotateY(joint.rotation[1]), turn.rotateX(joint.rotation[0]);
    turn.setTranslation(Point(joint.pivot + joint.translation));
    return joint.inner * turn;
}
// The matrix leads from the space above the joint, so the joint's own rotation has no part in its
// place.
Point placeOf(const Tjoint& joint, const AffineMatrix& toWorld) {
    return Point(joint.pivot + joint.translation) * toWorld;
}

/// From each joint's parent to the joint.
std::vector<double> boneLengths(const TikHandleGroup& group) {
    std::vector<double> bones(group.joints.size(), 0.0);
    AffineMatrix toWorld = group.joints[0].toAbove;
    for (size_t i = 1; i < bones.size(); ++i) {
        const Point above = placeOf(group.joints[i - 1], toWorld);
        toWorld = group.joints[i].toAbove * ownMatrix(group.joints[i - 1]) * toWorld;
        bones[i] = distance(above, placeOf(group.joints[i], toWorld));
    }
    return bones;
}

}  // namespace

bool IK_solve_spline_chain(TikHandleGroup& group, TikSplineSolve& solve) {
    if (group.joints.empty() || !solve.curve) return false;
    const Way way(solve.curve);
    const auto rootFromWorld = group.joints[0].toAbove.inverse();
    if (!(way.length() >= kTolerance) || !rootFromWorld) return false;

    const std::vector<double> bones = boneLengths(group);  // before anything moves
    double t = placeRoot(solve, way, group.joints[0], *rootFromWorld);
    solve.rootAt = way.toPercent(t, solve.startsByLength);
    const std::vector<double> twists = twistsOf(solve, bones.size());
    AffineMatrix toWorld = group.joints[0].toAbove;
    Point current = placeOf(group.joints[0], toWorld);
    if (!way.through(current)) solve.rootAt.reset();
    Vector onwards;  // along the last bone
    for (size_t i = 0; i + 1 < bones.size(); ++i) {
        Tjoint &joint = group.joints[i], &child = group.joints[i + 1];
        const auto fromWorld = toWorld.inverse();
        // Bones of next to no length give no direction to turn to. Their joints keep their
        // rotation but still count in the matrix.
        if (fromWorld && bones[i + 1] > kTolerance) {
            const auto target = way.next(current, bones[i + 1], t);
            // Without a place at this distance the bone goes on parallel to the one before, or,
            // when there is none, towards the curve's place at t.
            const Point fallback = onwards.length2() > 0 ? current + onwards : way.at(t);
            const Vector aim = (target.value_or(fallback) - current) * *fromWorld;
            const Vector bone(Point(child.pivot + child.translation) * child.toAbove * joint.inner);
            AffineMatrix turn = i == 0 ? startFrame(solve, way, t, joint, *fromWorld) : AffineMatrix();
            // The bone is first turned to where the frame then carries it onto the aim, so the
            // frame is kept as far as the bone allows. The twist comes last and about the aim,
            // which leaves the bone's direction alone.
            turn.preMult(IK_turn_between(bone, aim * *turn.inverse()));
            AffineMatrix twist;
            twist.rotate(Normal(aim), twists[i]);
            turn.postMult(twist);
            const Vector degrees = DAG_rotation_angles(turn, {});
            for (int axis = 0; axis < 3; ++axis) joint.rotation[axis] = toRadians(degrees[axis]);
        }
        toWorld = child.toAbove * ownMatrix(joint) * toWorld;
        // Measured afresh instead of taken from the target, since a bone on the fallback ends
        // elsewhere.
        const Point next = placeOf(child, toWorld);
        if (bones[i + 1] > kTolerance) onwards = next - current;
        current = next;
    }
    const auto end = way.through(current);
    solve.endAt = end ? std::optional(way.toPercent(*end, solve.endsByLength)) : std::nullopt;
    return true;
}
