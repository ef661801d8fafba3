// Joints, the handles that move them, and constraints. Handles and constraints name other nodes, and so they stand behind the scene
// graph; those of a node keep their order.
#include <algorithm>

#include "animation/constraints/constraints.h"
#include "animation/skeletons/handles.h"
#include "animation/skeletons/joints.h"
#include "base/os/memory.h"
#include "construction/dependence.h"
#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/hanging/hangers.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

// ---- Joints

void writeJoint(hpfWriteInterface& out, const void* data) {
    const auto& joint = *static_cast<const AN_Joint*>(data);
    out.io(joint, joint.character.has_value());
    if (joint.character) out.io(*joint.character);
}

void* readJoint(hpfReadInterface& read) {
    auto* joint = qx::newRecord<AN_Joint>();
    read.io(*joint);
    if (read.io.getBool()) read.io(joint->character.emplace());
    return joint;
}
const hpfHangerKind joints(HL_JOINT, writeJoint, readJoint);

// ---- Handles

void readHandle(hpfReadInterface& read) {
    auto* node = read.io.getReference<Dag_node>();
    IK_handle named;
    named.root = read.io.getReference<Dag_node>();
    named.end_effector = read.io.getReference<Dag_node>();
    named.curve = read.io.getReference<Dag_node>();
    read.io(named.kind);
    const bool isKind = named.kind == IK_SINGLE || named.kind == IK_MULTI || named.kind == IK_SPLINE;
    if (!isNodeWithoutContents(node) || !isKind) return;
    // Its joints may have been deleted, or stay out of a part of the scene. It rests then, as it did there.
    for (Dag_node** joint : {&named.root, &named.end_effector})
        if (!AN_get_joint(*joint)) *joint = nullptr;
    auto* handle = qx::newRecord<IK_handle>();
    *handle = named;
    bool isSettled = false;
    read.io(*handle, handle->isTouched, isSettled);
    giveNodeContents(node, DAG_IK_HANDLE, handle);
    IK_register_handle(handle, isSettled);
}
const hpfPacketKind handles("qx.ht.ikHandle", readHandle);

void writeHandle(hpfWriteInterface& out, const IK_handle& handle) {
    out.io.startPacket(handles.name, nullptr);
    for (const Dag_node* node : {handle.node, handle.root, handle.end_effector, handle.curve})
        out.io.writeReference(node);
    out.io(handle.kind, handle, handle.isTouched, !handle.solver->isStale());
    out.io.endPacket();
}

// ---- Constraints

void readConstraint(hpfReadInterface& read) {
    MO_constraint_s constraint;
    constraint.source = read.io.getReference<Dag_node>();
    constraint.destination = read.io.getReference<Dag_node>();
    read.io(constraint.kind, constraint.parameters, constraint);
    const bool isKind = constraint.kind >= CN_Kind::Point && constraint.kind <= CN_Kind::Aim;
    const bool isPlace = constraint.parameters >= 0 && constraint.parameters <= 2;
    if (!isKind || !isPlace || constraint.source == read.universe().world) return;
    if (constraint.aimAxis == constraint.upAxis) constraint.upAxis = (constraint.aimAxis + 1) % 3;
    bool isSettled = false;
    read.io.chunk();
    read.io(isSettled);
    CN_restore_constraint(constraint, isSettled);
}
const hpfPacketKind constraints("qx.ht.constraint", readConstraint);

void writeConstraint(hpfWriteInterface& out, const MO_constraint_s& constraint) {
    out.io.startPacket(constraints.name, nullptr);
    out.io.writeReference(constraint.source);
    out.io.writeReference(constraint.destination);
    out.io(constraint.kind, constraint.parameters, constraint);
    out.io.chunk();
    out.io(CN_is_settled(constraint.source));
    out.io.endPacket();
}

}  // namespace

void hpfStoreSkeletons(hpfWriteInterface& out, VO_Universe& universe) {
    std::vector<const IK_handle*> handles;
    std::vector<const MO_constraint_s*> constraints;
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances()) {
        const Dag_node* node = walker.current();
        if (!out.stores(node)) continue;
        if (const IK_handle* handle = DAG_get_ik_handle(node); handle && handle->node == node)
            handles.push_back(handle);
        std::ranges::copy(CN_node_constraints(node), std::back_inserter(constraints));
    }
    std::ranges::sort(handles, {}, &IK_handle::age);
    std::ranges::sort(constraints, {}, &MO_constraint_s::age);
    for (const IK_handle* handle : handles) writeHandle(out, *handle);
    for (const MO_constraint_s* constraint : constraints) writeConstraint(out, *constraint);
}
