/*
 * Makes nodes into joints and back by one flag bit, while the settings sit in a record that hangs
 * on the node. Making adds a record where none hangs and sets the bit; removing clears the bit and
 * leaves the record. Flag changes and exchanges of the record can be undone, and both send the
 * joint-modified message. Once AN_joints_listen has run, copied nodes get the settings of their
 * originals.
 */
#include "animation/skeletons/joints.h"

#include "animation/skeletons/handles.h"
#include "application/value_commands.h"
#include "base/os/memory.h"
#include "base/signals.h"
#include "events/deletions.h"
#include "events/events.h"
#include "scene/copies/copies.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/look/render_info.h"
#include "scene/undo.h"

namespace {

void copyJoint(const Dag_node* from, Dag_node* to, const MO_DupOptions*) {
    const AN_Joint* joint = AN_get_joint(from);
    if (!joint) return;
    // Has to come first, as it provides the record that is then overwritten.
    AN_make_joint(to);
    *AN_get_joint(to) = *joint;
}

/// Bones are drawn as those of the skeleton above are.
bool showsBones(const Dag_node* node) {
    const Dag_node* above = DAG_get_parent(node);
    while (above && !DAG_get_joint(above)) above = DAG_get_parent(above);
    return !above || DAG_get_disp_skeleton(above);
}

uint32_t setJointBit(Dag_node* node, uint32_t mask, bool on) {
    node->extraFlags = static_cast<uint16_t>(on ? node->extraFlags | mask : node->extraFlags & ~mask);
    MSG_send_joint_modified(node);
    return mask;
}
/// Those who hear of it hear of its undo as well.
void setJoint(Dag_node* node, bool on) {
    constexpr uint32_t kJoint = 0x1;
    if (DAG_get_joint(node) != on) dagUndoSetFlag(setJointBit, node, kJoint, on);
}

}  // namespace

void AN_joints_listen() {
    DAG_signal_node_copied().connect(copyJoint);
}

void AN_release_joint(Hanger* hanger) {
    qx::freeRecord(static_cast<AN_Joint*>(hanger->data));
}

AN_Joint* AN_get_joint(const Dag_node* node) {
    return static_cast<AN_Joint*>(DAG_get_joint_data(node));
}

void AN_make_joint(Dag_node* node) {
    if (!node || AN_get_joint(node)) return;
    const qxHearthBase::RecordsStay stay;
    if (!DAG_find_hanger(node, HL_JOINT)) DAG_add_hanger(node, HL_JOINT, -1, qx::newRecord<AN_Joint>());
    // After the hanger, so that those who get the message find the record in place.
    setJoint(node, true);
    if (!DAG_is_deleted(node)) DAG_set_disp_skeleton(node, showsBones(node));  // else a handler deleted it
}

void AN_remove_joint(Dag_node* node) {
    if (!DAG_get_joint(node)) return;
    const qxHearthBase::RecordsStay stay;
    // Both calls come while the node still counts as a joint; the bit goes last.
    api_notify_joint_deleted(node);
    IK_leave_joint(node);
    DAG_set_disp_skeleton(node, false);
    setJoint(node, false);
}

namespace {

void exchangeJoint(AN_Joint& other, Dag_node* node) {
    // After the swap the command holds the former record, so running it again brings that back.
    if (AN_Joint* joint = AN_get_joint(node)) std::swap(*joint, other);
    MSG_send_joint_modified(node);
}
using JointCommand = qxHearthBase::ExchangeCommand<exchangeJoint>;

}  // namespace

void AN_set_joint(Dag_node* node, const AN_Joint& joint) {
    if (AN_get_joint(node)) qxHearthBase::runCommand<JointCommand>(node, joint);
}
