/*
 * Reads and changes how far a joint may move, its rest pose, the IK handles at it and its
 * character settings. Setters check their input and then go through edit(), which changes a copy
 * of the joint, stores it, announces the node as modified and updates. Ranges are kept wide enough
 * to hold the rest value whichever of the two is set. Joints that are the root of a single chain
 * handle face extra rules, because such a root must keep all of its rotations.
 */
#include "vorel/VoJoint.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "animation/skeletons/chains.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/poses.h"
#include "api/core/messages/updates.h"
#include "api/scene/walks.h"
#include "base/rounding.h"
#include "events/events.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoIKHandle.h"

namespace {

// Bits 0 to 2 are the rotations about x, y and z, and bits 3 to 5 the translations, in both moves
// and limited.
constexpr uint32_t kRotations = 0x7;

Dag_node* nodeOf(const VoJoint* joint) {
    return recordOf<Dag_node>(joint);
}
AN_Joint* of(const VoJoint* joint) {
    return AN_get_joint(nodeOf(joint));
}

/// Hands a copy of the joint to `edit`, and puts it in the joint's place.
template <class Edit>
VoStatusCode edit(const VoJoint* wrapper, Edit edit) {
    // The joint must exist, as the pointer is read without a test; the public setters check it
    // first.
    AN_Joint joint = *of(wrapper);
    // Inside this function edit means the callable that was passed in, not the function. It runs
    // before this returns, so the lambdas may hold the caller's pointers.
    edit(joint);
    AN_set_joint(nodeOf(wrapper), joint);
    // The message and the update follow the store, so that they see the new joint and not the old
    // one.
    MSG_send_dag_modified(nodeOf(wrapper));
    performUpdate();
    return kSuccess;
}

bool isSingleRoot(const VoJoint* joint) {
    return IK_item_root_handle(nodeOf(joint), IK_SINGLE);
}

// ---- Ranges

VoStatusCode read(const AN_Joint* joint, AN_JointRange AN_Joint::*way, double* min, double* max,
                  int* stiffness) {
    if (!joint) return kInvalidWrapper;
    if (!min || !max || !stiffness) return kInvalidArgument;
    // The member pointer picks rotation or translation, so both kinds of range share this code and
    // its checks.
    const AN_JointRange& range = joint->*way;
    std::ranges::copy(range.min, min);
    std::ranges::copy(range.max, max);
    std::ranges::copy(range.stiffness, stiffness);
    return kSuccess;
}

bool isRange(const double* min, const double* max, const int* stiffness) {
    // Writing the comparison as a negated min <= max also turns down NaN, which a plain min > max
    // would let through. Equal ends are allowed, and stiffness runs from 0 to 100 inclusive.
    for (int i = 0; i < 3; ++i)
        if (!(min[i] <= max[i]) || stiffness[i] < 0 || stiffness[i] > 100) return false;
    return true;
}

VoStatusCode write(const VoJoint* wrapper, AN_JointRange AN_Joint::*way, const double* min, const double* max,
                   const int* stiffness) {
    return edit(wrapper, [=](AN_Joint& joint) {
        AN_JointRange& range = joint.*way;
        for (int i = 0; i < 3; ++i) {
            // The range is widened to take in the rest value: with a rest of 0, asking for 10 to
            // 50 stores 0 to 50. What is read back can therefore differ from what was set.
            range.min[i] = std::min(min[i], range.rest[i]);
            range.max[i] = std::max(max[i], range.rest[i]);
            range.stiffness[i] = stiffness[i];
        }
    });
}

// ---- Bits: rotations first

void readBits(uint32_t bits, bool* translate, bool* rotate) {
    for (int i = 0; i < 3; ++i) {
        // For bits 13, which is 8 + 4 + 1, rotate becomes true, false, true and translate becomes
        // true, false, false.
        rotate[i] = bits >> i & 1;
        translate[i] = bits >> (i + 3) & 1;
    }
}
uint32_t bitsOf(const bool* translate, const bool* rotate) {
    uint32_t bits = 0;
    // The inverse of readBits: all three rotations and the translation along y give 7 + 16 = 23.
    for (int i = 0; i < 3; ++i) bits |= uint32_t{rotate[i]} << i | uint32_t{translate[i]} << (i + 3);
    return bits;
}

}  // namespace

VoJoint::VoJoint() = default;
VoJoint::~VoJoint() = default;

VoObjectType VoJoint::type() const {
    return kJointType;
}
VoObject* VoJoint::copyWrapper() const {
    return VoFriend::constructJoint(nodeOf(this));
}
VoDagNode* VoJoint::dagNode() const {
    return VoFriend::constructDagNode(nodeOf(this));
}

// ---- How far it goes

VoStatusCode VoJoint::rotation(double min[3], double max[3], int stiffness[3]) const {
    return read(of(this), &AN_Joint::rotation, min, max, stiffness);
}
VoStatusCode VoJoint::translation(double min[3], double max[3], int stiffness[3]) const {
    return read(of(this), &AN_Joint::translation, min, max, stiffness);
}

VoStatusCode VoJoint::setRotation(const double min[3], const double max[3], const int stiffness[3]) {
    if (!of(this)) return kInvalidWrapper;
    if (!min || !max || !stiffness) return fail(29002, kInvalidArgument);
    if (!isRange(min, max, stiffness)) return fail(29003, kInvalidArgument);
    // The loop runs only for the root of a single chain handle, whose ranges must span a full turn
    // on each axis. From -180 to 180 passes; -90 to 90 misses by 180 and is refused before
    // anything is written.
    for (int i = 0; isSingleRoot(this) && i < 3; ++i)
        if (std::abs(max[i] - min[i] - 360) > qx::kNothing) return kFailure;
    return write(this, &AN_Joint::rotation, min, max, stiffness);
}
VoStatusCode VoJoint::setTranslation(const double min[3], const double max[3], const int stiffness[3]) {
    if (!of(this)) return kInvalidWrapper;
    if (!min || !max || !stiffness) return fail(29004, kInvalidArgument);
    if (!isRange(min, max, stiffness)) return fail(29005, kInvalidArgument);
    return write(this, &AN_Joint::translation, min, max, stiffness);
}

VoStatusCode VoJoint::useTransforms(bool translate[3], bool rotate[3]) const {
    const AN_Joint* joint = of(this);
    if (!joint) return kInvalidWrapper;
    if (!translate || !rotate) return kInvalidArgument;
    // The arrays are filled before the verdict, so a caller who gets kFailure still has the flags.
    readBits(joint->moves, translate, rotate);
    return isSingleRoot(this) && (joint->moves & kRotations) != kRotations ? kFailure : kSuccess;
}
VoStatusCode VoJoint::setUseTransforms(const bool translate[3], const bool rotate[3]) {
    if (!of(this)) return kInvalidWrapper;
    if (!translate || !rotate) return kInvalidArgument;
    const uint32_t bits = bitsOf(translate, rotate);
    // Masking off the rotations leaves the translations. A single translation, such as value 8 for
    // x, is enough to be refused while IK_handles_through finds a single chain handle for the
    // joint.
    if (bits & ~kRotations && !IK_handles_through(nodeOf(this), IK_SINGLE, IK_HITEM_ROOT).empty())
        return fail(29000);
    // The root of a single chain or spline handle must be free to rotate about all three axes, so
    // leaving one out is refused.
    if ((bits & kRotations) != kRotations && IK_item_root_handle(nodeOf(this), IK_SINGLE | IK_SPLINE))
        return fail(29001);
    return edit(this, [=](AN_Joint& joint) { joint.moves = bits; });
}

VoStatusCode VoJoint::useLimits(bool translate[3], bool rotate[3]) const {
    if (!of(this)) return kInvalidWrapper;
    if (!translate || !rotate) return kInvalidArgument;
    readBits(of(this)->limited, translate, rotate);
    return kSuccess;
}
VoStatusCode VoJoint::setUseLimits(const bool translate[3], const bool rotate[3]) {
    if (!of(this)) return kInvalidWrapper;
    if (!translate || !rotate) return kInvalidArgument;
    const uint32_t bits = bitsOf(translate, rotate);
    // At the root of a single chain handle the three rotation limits can't be switched off.
    // setRotation is what makes those limits span a full turn.
    if ((bits & kRotations) != kRotations && isSingleRoot(this)) return kFailure;
    return edit(this, [=](AN_Joint& joint) { joint.limited = bits; });
}

// ---- Rest

VoStatusCode VoJoint::restPose(double rotation[3], double translation[3]) const {
    const AN_Joint* joint = of(this);
    if (!joint) return kInvalidWrapper;
    if (!rotation || !translation) return kInvalidArgument;
    std::ranges::copy(joint->rotation.rest, rotation);
    std::ranges::copy(joint->translation.rest, translation);
    return kSuccess;
}
VoStatusCode VoJoint::setRestPose(const double rotation[3], const double translation[3]) {
    if (!of(this)) return kInvalidWrapper;
    if (!rotation || !translation) return kInvalidArgument;
    // Checked for all three axes before edit(), so a bad value on the last one doesn't leave the
    // pose half changed. A NaN or an infinity in either operand makes the sum not finite.
    for (int i = 0; i < 3; ++i)
        if (!std::isfinite(rotation[i] + translation[i])) return kInvalidArgument;
    return edit(this, [=](AN_Joint& joint) {
        const auto rest = [](AN_JointRange& range, const double* values) {
            for (int i = 0; i < 3; ++i) {
                range.rest[i] = values[i];
                // The range grows to hold the new rest value and never shrinks: for -10 to 20, a
                // rest of 45 gives -10 to 45. This keeps the same rule as write().
                range.min[i] = std::min(range.min[i], values[i]);
                range.max[i] = std::max(range.max[i], values[i]);
            }
        };
        rest(joint.rotation, rotation);
        rest(joint.translation, translation);
    });
}
VoStatusCode VoJoint::assumeRestPose() {
    if (!of(this)) return kInvalidWrapper;
    const DagTransform before = DAG_transform_get(nodeOf(this));
    AN_joint_assume_rest_pose(nodeOf(this), AN_ROTATIONS | AN_TRANSLATIONS, false);
    // The transform is compared with the one from before, so a joint that was already in its rest
    // pose causes no message and no update.
    if (DAG_transform_get(nodeOf(this)) == before) return kSuccess;
    MSG_send_dag_modified(nodeOf(this));
    performUpdate();
    return kSuccess;
}

// ---- Handles

namespace {

/// The one behind it among those that begin or end at the joint.
IK_handle* handleAfter(const VoJoint* joint, const VoIKHandle* handle) {
    const auto* record = recordOf<IK_handle>(handle);
    const Dag_node* node = nodeOf(joint);
    // The handle must begin or end at this joint, since the search below goes on from it among the
    // handles here. One from elsewhere gives null.
    if (!record || (record->root != node && record->end_effector != node)) return nullptr;
    return IK_item_find_handle(node, IK_ANY, IK_HITEM_BOTH, record);
}

}  // namespace

VoIKHandle* VoJoint::firstRootHandle() const {
    return VoFriend::constructIKHandle(IK_item_root_handle(nodeOf(this)));
}
VoIKHandle* VoJoint::nextRootHandle(const VoIKHandle* handle) const {
    return VoFriend::constructIKHandle(handleAfter(this, handle));
}
VoStatusCode VoJoint::nextRootHandleD(VoIKHandle* handle) const {
    if (!of(this)) return kInvalidWrapper;
    if (!VoFriend::isValid(handle)) return kInvalidArgument;
    // Moves the caller's own wrapper to the next handle, where nextRootHandle makes a new one. The
    // wrapper must already be valid for that.
    return api::moveOn(handle, handleAfter(this, handle));
}
VoIKHandle* VoJoint::endEffectorHandle() const {
    return VoFriend::constructIKHandle(IK_item_ee_handle(nodeOf(this)));
}
VoStatusCode VoJoint::applyIteratorToRootHandles(VoIterator* iterator, int& result) const {
    if (!of(this)) return kInvalidWrapper;
    // The first handle is looked up with IK_HITEM_BOTH, as handleAfter does, so the start and the
    // steps of the walk go over the same handles.
    IK_handle* first = IK_item_find_handle(nodeOf(this), IK_ANY, IK_HITEM_BOTH);
    return api::walk(VoFriend::constructIKHandle(first), iterator, result,
                     [this](const VoIKHandle& handle) { return nextRootHandle(&handle); });
}

// ---- Characters

namespace {

AN_CharacterJoint* characterOf(const VoJoint* wrapper) {
    AN_Joint* joint = of(wrapper);
    // Points into the joint's own record, so it is good for reading. Changes go through edit() to
    // the copy, which holds the character settings as well.
    return joint && joint->character ? &*joint->character : nullptr;
}
/// Why there is none.
VoStatusCode noCharacter(const VoJoint* joint) {
    // Tells a joint without character settings, kFailure, from a wrapper without a joint,
    // kInvalidWrapper.
    return of(joint) ? kFailure : kInvalidWrapper;
}

template <class To, class From>
void give(To* to, const From& from) {
    // Null pointers are skipped, so a caller can ask for just the attributes it needs.
    if (to) *to = static_cast<To>(from);
}

}  // namespace

bool VoJoint::charJoint() const {
    return characterOf(this);
}
VoStatusCode VoJoint::setCharJoint(bool on) {
    if (!of(this)) return kInvalidWrapper;
    // Switching on what is already on must stop here, as emplace() would replace the present
    // settings with fresh ones. Switching off throws the settings away.
    if (on == charJoint()) return kSuccess;
    return edit(this, [=](AN_Joint& joint) {
        if (on)
            joint.character.emplace();
        else
            joint.character.reset();
    });
}

VoStatusCode VoJoint::charJointLimits(double& a, double& b, VoJointInterpolationType& interpolation) const {
    const AN_CharacterJoint* character = characterOf(this);
    if (!character) return noCharacter(this);
    a = character->ratios[0], b = character->ratios[1];
    interpolation = static_cast<VoJointInterpolationType>(character->interpolation);
    return kSuccess;
}
VoStatusCode VoJoint::setCharJointLimits(double a, double b, VoJointInterpolationType interpolation) {
    if (!characterOf(this)) return noCharacter(this);
    // Both ratios lie between 0 and 1 inclusive; the negated form turns down NaN as well.
    if (!(a >= 0 && a <= 1 && b >= 0 && b <= 1)) return kInvalidArgument;
    return edit(this, [=](AN_Joint& joint) {
        joint.character->ratios[0] = a, joint.character->ratios[1] = b;
        joint.character->interpolation = interpolation;
    });
}

bool VoJoint::useBulge() const {
    return characterOf(this) && characterOf(this)->usesBulge;
}
VoStatusCode VoJoint::setUseBulge(bool on) {
    if (!characterOf(this)) return noCharacter(this);
    return edit(this, [=](AN_Joint& joint) { joint.character->usesBulge = on; });
}

VoStatusCode VoJoint::bulgeAttributes(int* count, int* mode, double* amount, VoBulgeSections* sections,
                                      int* around, int* along, VoDagNodeFields* field,
                                      VoBulgeRelateTo* relateTo, char* name, double* angle) const {
    const AN_CharacterJoint* character = characterOf(this);
    if (!character) return noCharacter(this);
    // Nothing is written before the check above, so on failure the caller's values stay as they
    // were.
    give(count, character->bulgeCount), give(mode, character->bulgeMode);
    give(amount, character->bulgeAmount), give(sections, character->bulgeSections);
    give(around, character->bulgeCounts[0]), give(along, character->bulgeCounts[1]);
    give(field, character->bulgeField), give(relateTo, character->relatesTo);
    if (name) std::strcpy(name, character->relatedName.c_str());
    give(angle, character->relatedAngle);
    return kSuccess;
}
VoStatusCode VoJoint::setBulgeAttributes(int count, int mode, double amount, VoBulgeSections sections,
                                         int around, int along, VoDagNodeFields field,
                                         VoBulgeRelateTo relateTo, const char* name, double angle) {
    if (!characterOf(this)) return noCharacter(this);
    // The mode is 0, 1 or 2. No bulges at all is allowed, but the two section counts need at least
    // 1 each.
    if (count < 0 || mode < 0 || mode > 2 || around < 1 || along < 1) return kInvalidArgument;
    return edit(this, [=](AN_Joint& joint) {
        AN_CharacterJoint& character = *joint.character;
        character.bulgeCount = count, character.bulgeMode = mode;
        character.bulgeAmount = amount, character.bulgeSections = sections;
        character.bulgeCounts[0] = around, character.bulgeCounts[1] = along;
        character.bulgeField = field, character.relatesTo = relateTo;
        // A null name is stored as an empty string, since building a string from null isn't
        // allowed. The text is copied before the call returns, so the caller may free it
        // afterwards.
        character.relatedName = name ? name : "";
        character.relatedAngle = angle;
    });
}
