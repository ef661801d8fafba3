/*
 * Evens out the speed at joints, the inner knots with at least as many copies as the degree, by
 * stretching the parameters behind them. One way keeps the corners where they are and takes a knot
 * copy from each smooth joint; the other tries to remove joints altogether, then spreads the
 * parameters by length between those left. Both record old and new parameters in a list of joints,
 * and MC_passed reads any parameter off that list by interpolation.
 */
#include "shapes/curves/smooth_joints.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/chains/whole_arcs.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/sweeps/plain_profiles.h"

namespace {

// Each joint is listed once, in ascending order. The first and last `degree` knots are left out,
// as they belong to the ends.
std::vector<double> jointsOf(const zq_spline& curve) {
    std::vector<double> joints;
    const auto end = curve.knots.end() - curve.degree;
    for (auto knot = curve.knots.begin() + curve.degree; knot < end;) {
        const auto next = std::upper_bound(knot, end, *knot);
        if (next - knot >= curve.degree) joints.push_back(*knot);
        knot = next;
    }
    return joints;
}

double speedAt(const nurbs::SplineView& curve, double t, nurbs::Side side) {
    double d[2 * 4];
    nurbs::evaluate(curve, t, 1, d, side);
    // The point takes the first three numbers and the derivative the next three, so the curve has
    // to be three-dimensional.
    return zq_v_len(d + 3, 3);
}

/// From the joint on the curve is as much slower as it takes to pass that evenly. Nothing where it stands still there.
std::optional<double> slowerBehind(const zq_spline& curve, double joint) {
    const nurbs::SplineView view(curve);
    const double in = speedAt(view, joint, nurbs::Side::Left), out = speedAt(view, joint, nurbs::Side::Right);
    return in > 0 && out > 0 ? std::optional(out / in) : std::nullopt;
}

/// From joint to joint, as it was drawn at any speeds.
void passByLengths(zq_spline& curve, std::vector<PassedJoint>& passed) {
    std::vector<PassedJoint> joints{{curve.start(), 0}};
    for (const double joint : jointsOf(curve)) joints.push_back({joint, 0});
    if (joints.size() == 1) return;
    joints.push_back({curve.end(), 0});
    // The lengths have to be read off before the knots below change, since `before` is in the old
    // parameters.
    const RailWays ways(curve);
    if (!(ways.length() > 0)) return;
    for (PassedJoint& joint : joints) joint.now = ways.wayTo(joint.before);
    for (double& knot : curve.knots) knot = MC_passed(knot, joints);
    // The caller's list already holds new parameters in `now`, so these are what has to be mapped
    // once more.
    for (PassedJoint& its : passed) its.now = MC_passed(its.now, joints);
    zq_boxdel(&curve);
}

}  // namespace

double MC_passed(double before, const std::vector<PassedJoint>& joints) {
    // Needs at least two joints in ascending order. Parameters outside them go on along the first
    // or last stretch: with 0 to 0, 2 to 6 and 5 to 9, a 1 becomes 3 and a 6 becomes 10.
    const size_t next = std::clamp<size_t>(
        std::ranges::lower_bound(joints, before, {}, &PassedJoint::before) - joints.begin(), 1,
        joints.size() - 1);
    const PassedJoint &from = joints[next - 1], &to = joints[next];
    // Taken as it is, so that a knot on a joint lands on it exactly, without rounding.
    return before == to.before
               ? to.now
               : std::lerp(from.now, to.now, (before - from.before) / (to.before - from.before));
}

std::vector<PassedJoint> MC_join_pieces(zq_spline& curve) {
    const double start = curve.start(), end = curve.end();
    std::vector<PassedJoint> joints{{start, start}};
    bool hasOtherArcs = false;
    if (curve.form != ZQ_FORM_PERIODIC) {
        zq_bs_mek(&curve);
        hasOtherArcs = MC_join_arcs(curve);
        // Read after the arcs were joined, which may have changed the knots.
        for (const double joint : jointsOf(curve)) joints.push_back({joint, joint});
    }
    joints.push_back({end, end});
    for (size_t i = 1; i + 1 < joints.size(); ++i) {
        const double joint = joints[i].now;
        const std::optional<double> slower = slowerBehind(curve, joint);
        if (!slower) continue;
        // Behind the joint everything is stretched by the ratio of speeds: with the joint at 2 and
        // a ratio of 3, a knot at 4 moves to 8. What lies before stays.
        const auto moved = [&](double t) { return t > joint ? joint + (t - joint) * *slower : t; };
        ZqOwned<zq_spline> joined(zq_bs_copy(&curve));
        for (double& knot : joined->knots) knot = moved(knot);
        // Tried on a copy, because the joint only goes if all its copies do. Otherwise the curve
        // and the list stay as they were, and the next joint is tried.
        if (zq_bs_rem_kn(joint, curve.degree, joined.get(), ZQ_tol_dist) != curve.degree) continue;
        for (PassedJoint& its : joints) its.now = moved(its.now);
        zq_spline* made = joined.release();
        zq_bs_transfer(&made, &curve);
    }
    if (curve.form == ZQ_FORM_PERIODIC) return joints;
    passByLengths(curve, joints);
    const double length = joints.back().now - start;
    for (PassedJoint& its : joints) its.now = std::lerp(start, end, (its.now - start) / length);
    zq_bs_chv_ln(&curve, start, end), sweeping::lowerDegree(curve);
    // New arcs don't follow the old parameters evenly, so no list could map them.
    return hasOtherArcs ? std::vector<PassedJoint>() : joints;
}

std::vector<PassedJoint> MC_pass_joints_smoothly(zq_spline& curve, double tolerance) {
    const std::vector<double> corners = MC_corners_along(curve);
    const nurbs::SplineView view(curve);
    std::vector<PassedJoint> joints{{curve.start(), curve.start()}};
    double stretch = 1;  // of the piece that begins at the last joint
    size_t run = 0;      // where the last corner is
    const auto endRun = [&](double at) {
        // Scales a run between two corners back to its old range. With pieces 0 to 1 and 1 to 2,
        // the second at three times the speed, the joints come to 1 and 4; the share 2 / 4 puts
        // them at 0.5 and 2. The corner is then set exactly, against rounding.
        const PassedJoint first = joints[run];
        const double share = (at - first.before) / (joints.back().now - first.now);
        for (size_t i = run + 1; i < joints.size(); ++i)
            joints[i].now = first.before + (joints[i].now - first.now) * share;
        joints.back().now = at;
        run = joints.size() - 1, stretch = 1;
    };
    const auto passPiece = [&](double to) {
        joints.push_back({to, joints.back().now + stretch * (to - joints.back().before)});
    };
    for (const double t : jointsOf(curve)) {
        passPiece(t);
        if (std::ranges::count(corners, t)) {
            endRun(t);
            continue;
        }
        const double in = speedAt(view, t, nurbs::Side::Left), out = speedAt(view, t, nurbs::Side::Right);
        if (!(in > 0 && out > 0)) return {};
        // The ratios multiply along the run, as each piece has to match the one before it after
        // that was stretched itself.
        stretch *= out / in;
    }
    passPiece(curve.end());
    endRun(curve.end());
    // Both ends and the corners are all there is, so no joint can be made smooth. The curve hasn't
    // been changed up to here.
    if (joints.size() == corners.size() + 2) return {};
    for (double& knot : curve.knots) knot = MC_passed(knot, joints);
    for (size_t i = 1; i + 1 < joints.size(); ++i)
        if (!std::ranges::count(corners, joints[i].before)) zq_bs_rem_kn(joints[i].now, 1, &curve, tolerance);
    return joints;
}
