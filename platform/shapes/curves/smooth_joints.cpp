#include "shapes/curves/smooth_joints.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/bends.h"

namespace {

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
    return zq_v_len(d + 3, 3);
}

}  // namespace

std::vector<PassedJoint> MC_pass_joints_smoothly(zq_spline& curve, double tolerance) {
    const std::vector<double> corners = MC_corners_along(curve);
    const nurbs::SplineView view(curve);
    std::vector<PassedJoint> joints{{curve.start(), curve.start()}};
    double stretch = 1;  // of the piece that begins at the last joint
    size_t run = 0;      // where the last corner is
    const auto endRun = [&](double at) {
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
        stretch *= out / in;
    }
    passPiece(curve.end());
    endRun(curve.end());
    if (joints.size() == corners.size() + 2) return {};
    for (double& knot : curve.knots) {
        const size_t next = std::clamp<size_t>(
            std::ranges::lower_bound(joints, knot, {}, &PassedJoint::before) - joints.begin(), 1,
            joints.size() - 1);
        const PassedJoint &from = joints[next - 1], &to = joints[next];
        knot = std::lerp(from.now, to.now, (knot - from.before) / (to.before - from.before));
    }
    for (size_t i = 1; i + 1 < joints.size(); ++i)
        if (!std::ranges::count(corners, joints[i].before)) zq_bs_rem_kn(joints[i].now, 1, &curve, tolerance);
    return joints;
}
