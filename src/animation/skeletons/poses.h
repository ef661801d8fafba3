// How joints move: within their limits, and back to the pose in which they rest. Undoable, each call as one change of the transform.
// Limits are those of the node's own joint unless others are given; nodes without any move freely.
#pragma once
#include <cstdint>

struct AN_Joint;
struct Dag_node;

/// What an operation looks at.
enum AN_JointParts : uint32_t {
    AN_ROTATIONS = 2,
    AN_TRANSLATIONS = 4,
};

/// Brings each angle to the limit that is nearer around the circle, each length to the nearer one. False when that changed any.
bool AN_set_rotation_fields(Dag_node* node, const double (&degrees)[3], const AN_Joint* joint = nullptr);
bool AN_set_vector_fields(Dag_node* node, const double (&lengths)[3], const AN_Joint* joint = nullptr);
bool AN_joint_set_rotation_axis(Dag_node* node, int axis, double degrees, const AN_Joint* joint = nullptr);
bool AN_joint_set_translation_axis(Dag_node* node, int axis, double length, const AN_Joint* joint = nullptr);

/// False, and nothing moves, when one of them lies beyond a limit.
bool AN_joint_try_rotation(Dag_node* node, const double (&degrees)[3], const AN_Joint* joint = nullptr);
bool AN_joint_try_translation(Dag_node* node, const double (&lengths)[3], const AN_Joint* joint = nullptr);

void AN_joint_zero_transform(Dag_node* node, uint32_t parts);

/// Back between the limits, each angle to the end that it passed. True when something moved.
bool AN_joint_clamp_to_limits(Dag_node* node, uint32_t parts, const AN_Joint* joint = nullptr);
/// All joints below the node, or of the scene.
void AN_clamp_joints_below(Dag_node* node);
/// Turns by full circles, to where the angles are nearest to the middle of their limits.
void AN_joint_keep_rotation_near_limits(Dag_node* node);
/// Each axis turns half a circle both ways from where it rests.
void AN_joint_set_rotation_limits_about_rest(AN_Joint* joint);

/// Takes the joint to its rest. With `movingOnly`, the axes that can't move stay as they are.
void AN_joint_assume_rest_pose(Dag_node* node, uint32_t parts, bool movingOnly);
/// Rests from now on as it stands, and the limits widen to hold that.
void AN_joint_keep_rest_pose(Dag_node* node, uint32_t parts, bool movingOnly);
