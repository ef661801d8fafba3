// Joints: nodes that a skeleton bends at. What a joint may do is kept in a record on its node.
#pragma once
#include <cstdint>

struct Dag_node;

/// How far a joint goes in one of its two ways to move.
struct AN_JointRange {
    double min[3];
    double max[3];
    double rest[3] = {0, 0, 0};
    int32_t stiffness[3] = {0, 0, 0};  ///< 0 to 100
};

struct AN_Joint {
    /// Bits 0 to 2 stand for the rotations about x, y and z, bits 3 to 5 for the translations.
    uint32_t moves = 0x7;
    uint32_t limited = 0;  ///< of those that move

    AN_JointRange rotation = {{-180, -180, -180}, {180, 180, 180}};  ///< degrees
    AN_JointRange translation = {{-5, -5, -5}, {5, 5, 5}};
};

/// The joint on a node, null for nodes that aren't any.
AN_Joint* AN_get_joint(const Dag_node* node);

// Undoable. The record stays with a node that is no joint any more, for the next time.
void AN_make_joint(Dag_node* node);
void AN_remove_joint(Dag_node* node);
