#include "api/construction/program_command.h"

#include <algorithm>
#include <tuple>

#include "api/construction/program_data.h"
#include "api/core/guards.h"
#include "api/core/messages/notify.h"
#include "api/core/records/lent.h"
#include "application/undo.h"
#include "commands/moved_results.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "system/nesting.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoUserCommandGeneric.h"

namespace {

const CommandRow row(ProgramCommand::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed,
                     makeCommand<ProgramCommand>);

}  // namespace

// ---- The program's object

void ProgramCommand::take(VoUserCommand* program) {
    m_program.reset(program);
    if (program) program->m_owner = this;
}

std::unique_ptr<ProgramCommand> ProgramCommand::make(const std::string& kind) {
    const VoCommand::Constructor constructor = findProgramCommand(kind);
    if (!constructor) return nullptr;
    auto command = std::make_unique<ProgramCommand>();
    command->m_kind = kind;
    command->take(constructor());
    return command->m_program ? std::move(command) : nullptr;
}

ProgramCommand* ProgramCommand::of(const MO_Command* command) {
    return command ? dynamic_cast<ProgramCommand*>(command->object.get()) : nullptr;
}

// ---- What it is asked

int ProgramCommand::validate() const {
    if (m_isStandIn) return 0;
    return m_program ? m_program->isValid() : -1;
}

int ProgramCommand::run() {
    if (m_isStandIn) return m_isBehind = true, 0;
    const qxHearthBase::RecordsStay stay;
    const auto results = [&] {
        std::vector<Dag_node*> nodes;
        for (const MO_CmdReference* its = command()->targets; its; its = its->next)
            if (its->node && !its->curve && !DAG_is_deleted(its->node)) nodes.push_back(its->node);
        return nodes;
    };
    const std::vector<Dag_node*> before = results();
    const int status = m_program->execute();
    for (Dag_node* const result : results())
        if (std::ranges::find(before, result) == before.end()) MO_cmd_note_place(*command(), result);
    return status;
}

void ProgramCommand::declare() {
    if (!m_isStandIn) m_program->declareReferences();
}

// ---- What it hears

namespace {

/// Hands over wrappers that end with the call; without one for each record there is no call.
template <class... Wrappers>
void tell(VoUserCommand& program, int (VoUserCommand::*operation)(Wrappers*...), Wrappers*... made) {
    const std::tuple<api::Lent<Wrappers>...> owned(api::lend(made)...);
    const nesting::ProgramAtWork atWork;
    if ((made && ...)) (program.*operation)(made...);
}

}  // namespace

void ProgramCommand::onDagModified(Dag_node* node) {
    tell(*m_program, &VoUserCommand::dagModified, VoFriend::constructDagNode(node));
}
void ProgramCommand::onGeometryModified(Dag_node* node) {
    tell(*m_program, &VoUserCommand::geometryModified, VoFriend::constructDagNode(node));
}
void ProgramCommand::onCosModified(MO_Curve_on_Surface* curve) {
    tell(*m_program, &VoUserCommand::curveOnSurfaceModified, VoFriend::constructCurveOnSurface(curve));
}
void ProgramCommand::onInstanced(Dag_node* node, Dag_node* instance) {
    tell(*m_program, &VoUserCommand::instanceDag, VoFriend::constructDagNode(node),
         VoFriend::constructDagNode(instance));
}
bool ProgramCommand::replace(const CommandThing& input, const CommandThing& replacement) {
    if (!input.contact || !replacement.contact) return false;
    const auto listed = [](const MO_CmdReference* newest) {
        std::vector<CommandThing> things;
        for (const MO_CmdReference* entry = VO_ll_last(newest); entry; entry = entry->prev)
            things.push_back(*entry);
        return things;
    };
    std::vector<CommandThing> inputs = listed(command()->constructors);
    const auto place = std::ranges::find(inputs, input);
    if (place == inputs.end()) return false;
    *place = replacement;
    place->isSameInput = false;
    MO_cmd_set_references(command(), inputs, listed(command()->targets));
    return true;
}

void ProgramCommand::onListModified(int itemKind, void* item, long (*notify)(void* data, Dag_node*),
                                    void* data) {
    const VoNotifyDagNode_UserFunc notifier(notify, data);
    const auto object = api::lend(VoFriend::constructVorelObject(itemKind, item, nullptr));
    const nesting::ProgramAtWork atWork;
    if (object) m_program->listModifiedDagNodes(&notifier, object.get());
}

bool ProgramCommand::copySettings(const BaseCommand& from) {
    const auto& other = static_cast<const ProgramCommand&>(from);
    if (!other.m_program) return false;
    StoredOutput output;
    other.m_program->storeWire(&output);
    StoredInput data(output);
    m_kind = other.m_kind;
    m_isStandIn = true;
    take(new VoUserCommandGeneric(0, data.dataCount()));
    m_program->retrieveWire(&data);
    return true;
}

// ---- To a file and back. Kinds of the library's own know from their fields what they read and make; programs' commands have
// nothing but their references.

namespace {

void writeThings(ioWriteContext& io, const MO_CmdReference* newest) {
    std::vector<const MO_CmdReference*> entries;
    for (const MO_CmdReference* entry = VO_ll_last(newest); entry; entry = entry->prev)
        entries.push_back(entry);
    io(static_cast<uint64_t>(entries.size()));
    for (const MO_CmdReference* entry : entries) {
        io.writeReference(entry->node);
        io.writeReference(entry->curve);
        io(entry->contact != nullptr);
        if (entry->contact) {
            MoContact contact = *entry->contact;
            fields(io, contact);
        }
    }
}

/// False where the file doesn't have all of them.
bool readThings(ioReadContext& io, std::vector<CommandThing>& things) {
    bool areThere = true;
    for (size_t count = io.getCount(); count > 0; --count) {
        CommandThing& thing = things.emplace_back(io.getReference<Dag_node>());
        thing.curve = io.lookAtReference<MO_Curve_on_Surface>();
        bool isContact = false;
        io(isContact);
        if (isContact) {
            MoContact contact;
            fields(io, contact);
            thing = contact;
        }
        areThere = areThere && (thing.curve ? thing.curve->surfaceNode != nullptr : thing.node != nullptr);
    }
    return areThere;
}

}  // namespace

void ProgramCommand::write(ioWriteContext& io) const {
    io(m_kind, m_isBehind);
    writeThings(io, command()->constructors);
    writeThings(io, command()->targets);
    StoredOutput output;
    m_program->storeWire(&output);
    output.write(io);
}

void ProgramCommand::read(ioReadContext& io) {
    io(m_kind, m_isBehind);
    std::vector<CommandThing> constructors, targets;
    const bool areThere = readThings(io, constructors) & readThings(io, targets);
    StoredInput input(io);
    if (!areThere || !io.isGood()) return;

    const VoCommand::Constructor constructor = findProgramCommand(m_kind);
    take(constructor ? constructor() : nullptr);
    m_isStandIn = !m_program;
    if (m_isStandIn) take(new VoUserCommandGeneric(input.objectCount(), input.dataCount()));
    MO_cmd_set_references(command(), constructors, targets);
    m_program->retrieveWire(&input);
    if (m_isBehind && !m_isStandIn) command()->touch();
    m_isBehind = m_isBehind && m_isStandIn;
}
