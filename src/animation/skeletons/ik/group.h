// What inverse kinematics works on: a flat copy of the joints that move together, and the handles that pull at them. Poses are
// tried on the copy, and the scene hears of the last one.
#pragma once
#include <array>
#include <memory>
#include <numbers>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/matrix.h"

struct Dag_node;
struct TvarLimit;
struct TsingleChainData;

/// A chain of joints and what its end is to reach.
struct TikHandle {
    Dag_node* root = nullptr;
    Dag_node* end = nullptr;

    // The goal, in the world
    std::optional<qxLinear::Point> position;
    /// The x and y axis that the end's local axes are to take.
    std::optional<std::array<qxLinear::Vector, 2>> axes;
    double weight = 1;  ///< beside the other handles

    /// For single chains: the vector and the twist of plane.h, in the space that the root turns in. Without them the root turns
    /// as little as it can.
    std::optional<qxLinear::Vector> plane;
    double twist = std::numbers::pi / 2;  ///< radians

    int endJoint = -1;  ///< its place in the group
};

/// A node as the solvers see it.
struct Tjoint {
    Dag_node* node = nullptr;
    int above = -1;  ///< the next joint of the group above, which comes earlier
    qxLinear::AffineMatrix
        toAbove;  ///< from where the node turns to the space of the joint above, or to the world
    qxLinear::AffineMatrix inner;  ///< what happens to the node's points before it turns them
    qxLinear::Vector pivot;        ///< where it turns them, less its translation
    qxLinear::Vector rotation;     ///< radians
    qxLinear::Vector translation;
    /// Of the ends: unit axes of the node's local frame, where the node turns
    std::array<qxLinear::Vector, 2> axes;
    size_t firstFreedom = 0, freedomCount = 0;
};

/// One way in which one joint can move.
struct TikFreedom {
    int axis = 0;
    bool isRotation = true;  ///< measured in radians
    bool isLimited = false;
    double lower = 0, upper = 0;
    double rest = 0;
    double stiffness = 0;  ///< 0 to 1
};

struct TikHandleGroup {
    std::vector<TikHandle> handles;
    std::vector<Tjoint> joints;
    std::vector<TikFreedom> freedoms;  ///< joint by joint
    std::vector<double> pose;          ///< a value for each

    /// How far a single chain reaches. Hand it on to the next group of the same handle, to save the time of finding out.
    std::shared_ptr<const TsingleChainData> reach;
};

enum class TikMotion {
    None,       ///< the solver places the joints themselves
    Rotations,  ///< of all joints but the ends
    All,        ///< also the translations, those of the ends too
};

/// Copies the chains as they stand. Joints that several of them share are there once. No joints when an end isn't below its
/// root. Stiff and locked axes stay as they are.
TikHandleGroup IK_make_group(std::vector<TikHandle> handles, TikMotion motion);

/// Undoable. Only what the pose changes is written; who asks for it tells others of the nodes that moved.
void IK_write_pose(const TikHandleGroup& group);

std::vector<TvarLimit> IK_limits(const TikHandleGroup& group);
