/*
 * Reads and writes the rotations and translations of nodes within the limits of their joints. Both
 * ways to move share the same code, and a Way tells it which values, ranges and bits to use. New
 * values go through setAxes, which limits them, or through tryAxes, which refuses them as a whole;
 * changes to standing values go through editAxes. Where a joint record can be passed in, it takes
 * the place of the node's own, and without either nothing is limited.
 */
#include "animation/skeletons/poses.h"

#include <algorithm>
#include <cmath>

#include "animation/skeletons/joints.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

namespace {

/// One of a joint's two ways to move.
struct Way {
    AN_JointParts part;
    double (DagTransform::*values)[3];
    AN_JointRange AN_Joint::*range;
    int firstBit;
};
constexpr Way kRotation = {AN_ROTATIONS, &DagTransform::rotation, &AN_Joint::rotation, 0};
constexpr Way kTranslation = {AN_TRANSLATIONS, &DagTransform::translation, &AN_Joint::translation, 3};

// The translation along y, for example, is bit 3 + 1 = 4, the mask 0x10.
bool moves(const AN_Joint& joint, const Way& way, int axis) {
    return joint.moves >> (way.firstBit + axis) & 1;
}

// A limit on an axis that doesn't move has no effect.
bool isLimited(const AN_Joint* joint, const Way& way, int axis) {
    return joint && moves(*joint, way, axis) && (joint->limited >> (way.firstBit + axis) & 1);
}

bool isWithin(const AN_Joint* joint, const Way& way, int axis, double value) {
    if (!isLimited(joint, way, axis)) return true;
    const AN_JointRange& range = joint->*way.range;
    return value >= range.min[axis] && value <= range.max[axis];
}

/// From 0 to 360, how far it is to turn from one angle on to another.
double turn(double from, double to) {
    // The remainder has the sign of the difference, hence the added turn: from 170 to -170 it is
    // -340, which becomes 20.
    const double rest = std::fmod(to - from, 360);
    return rest < 0 ? rest + 360 : rest;
}

double limited(const AN_Joint* joint, const Way& way, int axis, double value) {
    if (isWithin(joint, way, axis, value)) return value;
    const AN_JointRange& range = joint->*way.range;
    if (way.part == AN_TRANSLATIONS) return std::min(std::max(value, range.min[axis]), range.max[axis]);
    // A rotation goes to the limit that is nearer around the circle, the one whose turn is further
    // from 180. With limits of -30 and 45, a value of 200 has turns of 130 and 205, so 50 against
    // 25, and becomes -30. Equal distances give the maximum.
    const double toMin = std::abs(180 - turn(value, range.min[axis]));
    const double toMax = std::abs(180 - turn(value, range.max[axis]));
    return toMin > toMax ? range.min[axis] : range.max[axis];
}

const AN_Joint* jointOr(const AN_Joint* joint, const Dag_node* node) {
    return joint ? joint : AN_get_joint(node);
}

bool setAxes(Dag_node* node, const Way& way, int first, int count, const double* values,
             const AN_Joint* joint) {
    if (!node || first < 0 || first + count > 3) return false;
    joint = jointOr(joint, node);
    DagTransform transform = DAG_transform_get(node);
    // Values beyond a limit are still written, but limited; false tells that at least one of them
    // was changed.
    bool isAsWanted = true;
    for (int i = 0; i < count; ++i) {
        const double value = limited(joint, way, first + i, values[i]);
        isAsWanted &= value == values[i];
        (transform.*way.values)[first + i] = value;
    }
    DAG_transform_set(node, transform);
    return isAsWanted;
}

bool tryAxes(Dag_node* node, const Way& way, const double (&values)[3], const AN_Joint* joint) {
    joint = jointOr(joint, node);
    // All three are tested before the first is set, so a refusal leaves the node as it was.
    for (int axis = 0; axis < 3; ++axis)
        if (!isWithin(joint, way, axis, values[axis])) return false;
    return setAxes(node, way, 0, 3, values, joint);
}

/// Changes the transform when the edit answers true for an axis.
template <class Edit>
bool editAxes(Dag_node* node, uint32_t parts, Edit edit) {
    if (!node) return false;
    DagTransform transform = DAG_transform_get(node);
    bool isChanged = false;
    for (const Way* way : {&kRotation, &kTranslation})
        for (int axis = 0; (parts & way->part) && axis < 3; ++axis) {
            double& value = (transform.*way->values)[axis];
            const double before = value;
            edit(*way, axis, value);
            // The comparison decides, not what the edit returns. The transform is written back
            // once at most, after both ways are done.
            isChanged |= value != before;
        }
    if (isChanged) DAG_transform_set(node, transform);
    return isChanged;
}

}  // namespace

bool AN_set_rotation_fields(Dag_node* node, const double (&degrees)[3], const AN_Joint* joint) {
    return setAxes(node, kRotation, 0, 3, degrees, joint);
}
bool AN_set_vector_fields(Dag_node* node, const double (&lengths)[3], const AN_Joint* joint) {
    return setAxes(node, kTranslation, 0, 3, lengths, joint);
}
bool AN_joint_set_rotation_axis(Dag_node* node, int axis, double degrees, const AN_Joint* joint) {
    return setAxes(node, kRotation, axis, 1, &degrees, joint);
}
bool AN_joint_set_translation_axis(Dag_node* node, int axis, double length, const AN_Joint* joint) {
    return setAxes(node, kTranslation, axis, 1, &length, joint);
}

bool AN_joint_try_rotation(Dag_node* node, const double (&degrees)[3], const AN_Joint* joint) {
    return tryAxes(node, kRotation, degrees, joint);
}
bool AN_joint_try_translation(Dag_node* node, const double (&lengths)[3], const AN_Joint* joint) {
    return tryAxes(node, kTranslation, lengths, joint);
}

// Limits aren't asked: an axis with a minimum of 10 goes to 0 too.
void AN_joint_zero_transform(Dag_node* node, uint32_t parts) {
    editAxes(node, parts, [](const Way&, int, double& value) { value = 0; });
}

bool AN_joint_clamp_to_limits(Dag_node* node, uint32_t parts, const AN_Joint* joint) {
    joint = jointOr(joint, node);
    // Rotations are cut off here like plain numbers: with limits of -30 and 45, a value of 200
    // becomes 45, where setAxes would choose -30. False also when nothing had to change.
    return joint && editAxes(node, parts, [=](const Way& way, int axis, double& value) {
               const AN_JointRange& range = joint->*way.range;
               if (isLimited(joint, way, axis))
                   value = std::min(std::max(value, range.min[axis]), range.max[axis]);
           });
}

void AN_clamp_joints_below(Dag_node* node) {
    const auto clamp = [](Dag_node* each) { AN_joint_clamp_to_limits(each, AN_ROTATIONS | AN_TRANSLATIONS); };
    // Without a node the whole world is gone through.
    if (node) return DAG_for_each_below(node, clamp);
    DAG_for_each_below(VO_getWorld(), clamp);
    DAG_for_each_behind(VO_getWorld(), clamp);
}

void AN_joint_keep_rotation_near_limits(Dag_node* node) {
    const AN_Joint* joint = AN_get_joint(node);
    if (!joint) return;
    editAxes(node, AN_ROTATIONS, [=](const Way&, int axis, double& value) {
        // Takes off whole turns until the angle is at most 180 from the middle of its range, which
        // leaves the orientation the same. With a range from 0 to 90, 400 becomes 40. The range
        // counts even where its limit is off.
        const double middle = (joint->rotation.min[axis] + joint->rotation.max[axis]) / 2;
        value -= 360 * std::round((value - middle) / 360);
    });
}

void AN_joint_set_rotation_limits_about_rest(AN_Joint* joint) {
    if (!joint) return;
    for (int axis = 0; axis < 3; ++axis) {
        // A full turn around the rest angle: a rest of 30 gives -150 to 210.
        joint->rotation.min[axis] = joint->rotation.rest[axis] - 180;
        joint->rotation.max[axis] = joint->rotation.rest[axis] + 180;
    }
    joint->limited |= 7;
}

void AN_joint_assume_rest_pose(Dag_node* node, uint32_t parts, bool movingOnly) {
    const AN_Joint* joint = AN_get_joint(node);
    if (!joint) return;
    editAxes(node, parts, [=](const Way& way, int axis, double& value) {
        if (!movingOnly || moves(*joint, way, axis)) value = (joint->*way.range).rest[axis];
    });
}

void AN_joint_keep_rest_pose(Dag_node* node, uint32_t parts, bool movingOnly) {
    AN_Joint* joint = AN_get_joint(node);
    if (!joint) return;
    // Only walks over the values, which stay as they are, so no transform is written; the changes
    // go into the joint's record. The range is widened where needed to hold the new rest: a
    // minimum of -10 and a value of -25 give a minimum of -25.
    editAxes(node, parts, [=](const Way& way, int axis, const double& value) {
        if (movingOnly && !moves(*joint, way, axis)) return;
        AN_JointRange& range = joint->*way.range;
        range.rest[axis] = value;
        range.min[axis] = std::min(range.min[axis], value);
        range.max[axis] = std::max(range.max[axis], value);
    });
}
