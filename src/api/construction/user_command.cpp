/*
 * Gives user commands a base class whose virtual methods answer with fixed codes, and lets a
 * command name the nodes, curves and contacts that it reads or makes. The naming methods turn
 * wrappers into records, take the MO_Command from m_owner and pass both to a helper that checks
 * them before it calls MO_cmd_name. Without an owner there is no command to name them on, so these
 * methods answer kInvalidWrapper. The generic command at the end keeps lists of objects and data,
 * which storeWire and retrieveWire go through in the same order.
 */
#include "vorel/VoUserCommand.h"

#include <algorithm>

#include "api/construction/program_command.h"
#include "api/core/guards.h"
#include "vorel/VoCommandRef.h"
#include "vorel/VoContact.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoInput.h"
#include "vorel/VoOutput.h"
#include "vorel/VoUserCommandGeneric.h"

using enum DependenceLink::Role;

VoUserCommand::VoUserCommand() = default;
VoUserCommand::~VoUserCommand() = default;

// ---- A kind that does nothing

int VoUserCommand::isValid() {
    // The same answer that VoUserCommandGeneric gives when it has no objects: a command that
    // doesn't override this counts as not valid.
    return -1;
}
int VoUserCommand::execute() {
    return -1;
}
int VoUserCommand::declareReferences() {
    return -1;
}
int VoUserCommand::instanceDag(VoDagNode*, VoDagNode*) {
    return -1;
}
int VoUserCommand::undo() {
    return 0;
}
int VoUserCommand::dagModified(VoDagNode*) {
    return 0;
}
int VoUserCommand::geometryModified(VoDagNode*) {
    return 0;
}
int VoUserCommand::curveOnSurfaceModified(VoCurveOnSurface*) {
    return 0;
}
int VoUserCommand::listModifiedDagNodes(const VoNotifyDagNode*, VoObject*) {
    return 0;
}
int VoUserCommand::debug(const char*) {
    return 0;
}
int VoUserCommand::type() {
    return 0;
}
void* VoUserCommand::asDerivedPtr() {
    // As a void pointer, this may only be cast back to VoUserCommand. In a class with several
    // bases, the whole object can start at another address.
    return this;
}
int VoUserCommand::storeWire(VoOutput*) {
    return 1;
}
int VoUserCommand::retrieveWire(VoInput*) {
    return 0;
}
int VoUserCommand::storeSDL(std::ofstream&) {
    return 1;
}

// ---- What it is

const char* VoUserCommand::name() const {
    // The pointer leads into the string that kind() gives, so it's good only while that string
    // lives unchanged.
    return m_owner ? m_owner->kind().c_str() : nullptr;
}
VoCommand* VoUserCommand::command() const {
    return m_owner ? VoFriend::constructCommand(m_owner->command()) : nullptr;
}

// ---- What it reads and makes

namespace {

// Lets callers test one pointer for both cases: no owner, and an owner without a command.
MO_Command* commandOf(const ProgramCommand* owner) {
    return owner ? owner->command() : nullptr;
}

/// A node or a curve.
template <class Record>
VoStatusCode name(MO_Command* command, DependenceLink::Role role, Record* record) {
    // The command is tested first, so a command without an owner answers kInvalidWrapper even if
    // the argument is null as well.
    if (!command) return kInvalidWrapper;
    if (!record) return kInvalidArgument;
    MO_cmd_name(command, role, record);
    return kSuccess;
}

}  // namespace

VoStatusCode VoUserCommand::addConstructorRef(const VoDagNode* node) {
    // The leading :: is needed: within a member function, a plain name would find the member
    // name() and hide the template.
    return ::name(commandOf(m_owner), Reads, VoFriend::getDagNode(node));
}
VoStatusCode VoUserCommand::addConstructorRef(const VoCurveOnSurface* curve) {
    return ::name(commandOf(m_owner), Reads, VoFriend::getCurveOnSurfacePtr(curve));
}
VoStatusCode VoUserCommand::addTargetRef(const VoDagNode* node) {
    return ::name(commandOf(m_owner), Makes, VoFriend::getDagNode(node));
}
VoStatusCode VoUserCommand::addTargetRef(const VoCurveOnSurface* curve) {
    return ::name(commandOf(m_owner), Makes, VoFriend::getCurveOnSurfacePtr(curve));
}

namespace {

// Names a contact for the given node. A place on that node is used as it is; a place on another
// node is carried over, unless it hangs on a curve or an edge.
VoStatusCode nameContact(MO_Command* command, DependenceLink::Role role, Dag_node* node,
                         const MoContact* place) {
    if (!command) return kInvalidWrapper;
    if (!node || !place || !place->isValid()) return kInvalidArgument;
    MoContact contact = *place;
    if (place->node() != node) {
        if (place->contact().curve || place->contact().edge) return kInvalidArgument;  // they are that node's
        // Keeps the picked place and changes only the node: a contact on node A, given together
        // with node B, is named as the same place on B.
        contact = MoContact(PickRecord{place->contact(), DagNodeInstance(node)});
    }
    // Asked of the contact that will be named, which may be a new one by now, not of the one
    // passed in.
    if (!contact.hasPlace()) return kInvalidArgument;
    MO_cmd_name(command, role, contact);
    return kSuccess;
}

}  // namespace

VoStatusCode VoUserCommand::addConstructorContact(const VoDagNode* node, const VoContact* contact) {
    return nameContact(commandOf(m_owner), Reads, VoFriend::getDagNode(node), recordOf<MoContact>(contact));
}
VoStatusCode VoUserCommand::addTargetContact(const VoDagNode* node, const VoContact* contact) {
    return nameContact(commandOf(m_owner), Makes, VoFriend::getDagNode(node), recordOf<MoContact>(contact));
}

VoStatusCode VoUserCommand::deleteAllReferences() {
    if (!commandOf(m_owner)) return kInvalidWrapper;
    MO_cmd_name_nothing(m_owner->command());
    return kSuccess;
}

VoCommandRef* VoUserCommand::firstConstructorRef() const {
    const MO_Command* command = commandOf(m_owner);
    return command ? VoFriend::constructCommandRef(command->constructors) : nullptr;
}
VoCommandRef* VoUserCommand::firstTargetRef() const {
    const MO_Command* command = commandOf(m_owner);
    return command ? VoFriend::constructCommandRef(command->targets) : nullptr;
}

bool VoUserCommand::isDagNodeAConstructor(const VoDagNode* node) const {
    // A missing owner or node is passed on as null. The answer is a plain bool, so a caller can't
    // tell these cases apart by a status as with the methods above.
    return MO_cmd_is_constructor(commandOf(m_owner), VoFriend::getDagNode(node));
}
bool VoUserCommand::isDagNodeATarget(const VoDagNode* node, bool throughCurves) const {
    return MO_cmd_is_target(commandOf(m_owner), VoFriend::getDagNode(node), throughCurves);
}
bool VoUserCommand::isCurveOnSurfaceAConstructor(const VoCurveOnSurface* curve) const {
    return MO_cmd_is_constructor(commandOf(m_owner), VoFriend::getCurveOnSurfacePtr(curve));
}
bool VoUserCommand::isCurveOnSurfaceATarget(const VoCurveOnSurface* curve) const {
    return MO_cmd_is_target(commandOf(m_owner), VoFriend::getCurveOnSurfacePtr(curve));
}

// ---- One that only keeps things

VoUserCommandGeneric::VoUserCommandGeneric(int objectCount, int dataCount)
    : m_objects(static_cast<size_t>(std::max(objectCount, 0))),
      m_data(static_cast<size_t>(std::max(dataCount, 0))) {}
VoUserCommandGeneric::~VoUserCommandGeneric() = default;

// Counts entries, filled or not, and ignores the data. The constructor raises negative counts to
// 0, so one made with (-3, 2) starts with no objects and two data entries, and answers -1 here.
int VoUserCommandGeneric::isValid() {
    return m_objects.empty() ? -1 : 0;
}
int VoUserCommandGeneric::execute() {
    return 0;
}
int VoUserCommandGeneric::declareReferences() {
    return 0;
}
int VoUserCommandGeneric::instanceDag(VoDagNode*, VoDagNode*) {
    return 0;
}
int VoUserCommandGeneric::debug(const char*) {
    return 0;
}
int VoUserCommandGeneric::storeWire(VoOutput* output) {
    // Null entries are declared too, so that each object keeps its position for retrieveWire.
    for (const auto& object : m_objects) output->declareObject(object.get());
    for (const VoData& data : m_data) output->declareData(&data);
    return 0;
}
int VoUserCommandGeneric::retrieveWire(VoInput* input) {
    // Fills only entries that exist already, so the command must have been made with the counts it
    // was stored with. Objects come back by the order of the calls, and m_objects takes ownership
    // of them.
    for (auto& object : m_objects) object.reset(input->resolveObject());
    // Data is asked for by index. A null answer leaves the entry as it was; otherwise the value is
    // copied and the unique_ptr frees the object that was returned.
    for (int i = 0; i < static_cast<int>(m_data.size()); ++i)
        if (const std::unique_ptr<VoData> data{input->resolveData(i)}) m_data[static_cast<size_t>(i)] = *data;
    return 0;
}
