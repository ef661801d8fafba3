// Poses in which chains of joints reach their goals. The solvers change the pose of the group; IK_write_pose takes it to the
// scene.
#pragma once
#include "animation/skeletons/ik/group.h"

/// How one chain folds and stretches.
struct TsingleChainData {
    struct Pose {
        double distance2;  ///< from the root to the end, squared
        std::vector<double> values;
    };
    std::vector<Pose> poses;  ///< from the most folded to the most stretched one; the rest pose is among them
    /// At right angles to the plane in which the chain lies at rest, in the space of the root joint. Of length 1.
    qxLinear::Vector planeNormal;

    std::vector<double> madeFor;  ///< what tells one chain from another
};

/// One handle with a place as its goal, whose root turns about three axes. The chain folds or stretches as much as the way to
/// the goal asks, then the root turns it there: the pose depends on nothing but the goal, and moves as smoothly. False for
/// other groups.
bool IK_solve_single_chain(TikHandleGroup& group);

struct TikEffort {
    double tolerance = 1e-6;  ///< of the objective
    uint64_t iterations = 20;
};
/// All handles at once, from the pose that stands. One call may go a part of the way. False when the pose lies outside the
/// limits.
bool IK_solve_multi_chain(TikHandleGroup& group, const TikEffort& effort = {});
