/*
 * Moves the joints of several chains at once by minimising IK_objective within the limits,
 * starting from the group's pose and leaving the result there. False means that the minimiser
 * reported a pose outside the limits; a goal out of reach is no failure.
 */
#include "animation/skeletons/ik/objective.h"
#include "animation/skeletons/ik/solvers.h"
#include "base/minimise/var_metric.h"

bool IK_solve_multi_chain(TikHandleGroup& group, const TikEffort& effort) {
    if (group.freedoms.empty()) return true;
    std::vector<double> scales;
    // A stiffness of 0.75 gives a scale of 0.25.
    for (const TikFreedom& freedom : group.freedoms) scales.push_back(1 - freedom.stiffness);

    TvarMetric metric;
    metric.functionTolerance = effort.tolerance;
    metric.maxIterations = effort.iterations;
    metric.initialStep = static_cast<double>(group.freedoms.size()) / 57;  // a degree for each
    metric.floor = 0;

    TikPose tried(group);
    const double unit = IK_longest_bone(group);
    metric.minimizeVariableMetric(
        IK_limits(group), 0, group.pose,
        [&](auto pose, auto gradient) { return IK_objective(group, tried, unit, pose, gradient); }, scales);
    return metric.status != TvarMetric::Status::OutsideLimits;
}
