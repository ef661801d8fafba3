// Joints: nodes that a skeleton bends at. What a joint may do is kept in a record on its node.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/fields.h"

struct Dag_node;

/// How far a joint goes in one of its two ways to move.
struct AN_JointRange {
    double min[3] = {0, 0, 0};
    double max[3] = {0, 0, 0};
    double rest[3] = {0, 0, 0};
    int32_t stiffness[3] = {0, 0, 0};
};

template <class Io>
void fields(Io& io, AN_JointRange& range) {
    io("min", range.min);
    io("max", range.max);
    io("rest", range.rest);
    io("stiffness", range.stiffness, Range(0, 100));
}

/// How a character bends and bulges at a joint.
struct AN_CharacterJoint {
    double ratios[2] = {0.2, 0.2};
    int32_t interpolation = 0;
    bool usesBulge = false;
    int32_t bulgeCount = 0;
    int32_t bulgeMode = 0;
    double bulgeAmount = 1;
    int32_t bulgeSections = 0;
    int32_t bulgeCounts[2] = {2, 4};
    int32_t bulgeField = 4;  ///< of the node that the bulge follows
    int32_t relatesTo = 0;
    std::string relatedName;
    double relatedAngle = 90;  ///< degrees
};

template <class Io>
void fields(Io& io, AN_CharacterJoint& joint) {
    io("ratios", joint.ratios, Range(0, 1));
    io("interpolation", joint.interpolation);
    io("usesBulge", joint.usesBulge);
    io("bulgeCount", joint.bulgeCount, AtLeast(0));
    io("bulgeMode", joint.bulgeMode, Range(0, 2));
    io("bulgeAmount", joint.bulgeAmount);
    io("bulgeSections", joint.bulgeSections);
    io("bulgeCounts", joint.bulgeCounts, AtLeast(1));
    io("bulgeField", joint.bulgeField);
    io("relatesTo", joint.relatesTo);
    io("relatedName", joint.relatedName);
    io("relatedAngle", joint.relatedAngle);
}

struct AN_Joint {
    /// Bits 0 to 2 stand for the rotations about x, y and z, bits 3 to 5 for the translations.
    uint32_t moves = 0x7;
    uint32_t limited = 0;  ///< of those that move

    AN_JointRange rotation = {{-180, -180, -180}, {180, 180, 180}};  ///< degrees
    AN_JointRange translation = {{-5, -5, -5}, {5, 5, 5}};

    std::optional<AN_CharacterJoint> character;
};

template <class Io>
void fields(Io& io, AN_Joint& joint) {
    io("moves", joint.moves, Range(0, 0x3F));
    io("limited", joint.limited, Range(0, 0x3F));
    io("rotation", joint.rotation);
    io("translation", joint.translation);
    io("character", joint.character, ByHand);
}

/// The joint on a node, null for nodes that aren't any.
AN_Joint* AN_get_joint(const Dag_node* node);

// Undoable. The record stays with a node that is no joint any more, for the next time.
void AN_make_joint(Dag_node* node);
void AN_remove_joint(Dag_node* node);
/// Replaces the record of a joint. Undoable.
void AN_set_joint(Dag_node* node, const AN_Joint& joint);
