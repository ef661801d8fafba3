// How commands come and go.
#include <algorithm>
#include <utility>

#include "application/application.h"
#include "application/tolerances.h"
#include "application/undo.h"
#include "base/report.h"
#include "commands/commands.h"
#include "commands/fillets/meant_sides.h"
#include "commands/places_on.h"
#include "commands/trace.h"
#include "construction/dependence_things.h"
#include "events/deletions.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "scene/undo.h"
#include "universe/universe.h"

/// Null where one has gone.
struct CommandList {
    // Whatever still stands in the list dies with it, with no uninstalling and no messages. Gaps
    // are null, and deleting null does nothing.
    ~CommandList() {
        for (MO_Command* command : all) delete command;
    }
    std::vector<MO_Command*> all;
    // How many entries of `all` are null; takeFromList decides by it when to close the gaps.
    size_t goneCount = 0;
};

std::shared_ptr<CommandList> MO_new_command_list() {
    return std::make_shared<CommandList>();
}

namespace {

uint32_t nextSerial() {
    static constinit uint32_t last = 0;
    return ++last;
}

}  // namespace

// Takes over the object and gives it the way back to its command, so the object must not be null.
MO_Command::MO_Command(const CommandRow& r, std::unique_ptr<BaseCommand> o)
    : row(r), serial(nextSerial()), object(std::move(o)), plainGap(get_crv_fit_tolerance()) {
    object->m_command = this;
}

// Both lists of references belong to the command. The head is read anew each time, as VO_ll_remove
// moves it on.
MO_Command::~MO_Command() {
    for (MO_CmdReference** entries : {&constructors, &targets})
        while (MO_CmdReference* entry = *entries) {
            VO_ll_remove(*entries, entry);
            MO_forget_place(*entry);
            delete entry;
        }
}

// A copy with the settings only, in a list of its own that owns it: it goes when the last holder
// lets go of the list. It never gets into the scene's list, and its creation isn't announced. Null
// when the settings can't be copied.
std::shared_ptr<CommandList> MO_settings_alone(const MO_Command& command) {
    std::unique_ptr<BaseCommand> object = command.row.make();
    if (!object->copySettings(*command.object)) return nullptr;
    auto list = MO_new_command_list();
    auto* alone = new MO_Command(command.row, std::move(object));
    alone->surfaces = command.surfaces, alone->plainGap = command.plainGap;
    alone->isUnchecked = true;
    alone->list = list.get();
    list->all.push_back(alone);
    return list;
}

MO_Command* MO_cmd_allocate(int number) {
    const CommandRow* row = MO_cmd_row(number);
    return row && row->make ? MO_cmd_add(number, row->make()) : nullptr;
}

// The new command isn't in the scene's list until MO_cmd_install. When null comes back, the object
// handed over is gone too.
MO_Command* MO_cmd_add(int number, std::unique_ptr<BaseCommand> object) {
    const CommandRow* row = MO_cmd_row(number);
    if (!row || !object || !VO_getUniverse()) return nullptr;
    auto* command = new MO_Command(*row, std::move(object));
    MO_cmd_trace(*command, "Add");
    MSG_send_cmd_created(command);
    return command;
}

// ---- The list

namespace {

// How many CommandsInUse are alive. While there are any, places in the list stay as they are and
// freed commands keep their memory.
constinit int usersOfCommands = 0;
std::vector<MO_Command*> freedMeanwhile;

void putInList(MO_Command* command) {
    command->list = VO_getCommandList();
    command->place = command->list->all.size();
    command->list->all.push_back(command);
}

// Leaves a gap at first, and closes all gaps once they are more than half of the list. Of four
// entries, the first two to go leave nulls (2 <= 4 / 2); the third leads to a list of one, whose
// `place` becomes 0.
void takeFromList(MO_Command* command) {
    CommandList& list = *std::exchange(command->list, nullptr);
    list.all[command->place] = nullptr;
    if (++list.goneCount <= list.all.size() / 2 || usersOfCommands != 0)
        return;  // somebody counts on the places
    std::erase(list.all, nullptr);
    list.goneCount = 0;
    for (size_t i = 0; i < list.all.size(); ++i) list.all[i]->place = i;
}

}  // namespace

CommandsInUse::CommandsInUse() {
    ++usersOfCommands;
}
CommandsInUse::~CommandsInUse() {
    if (--usersOfCommands != 0) return;
    // The global list is emptied before the first destructor runs.
    for (MO_Command* command : std::exchange(freedMeanwhile, {})) delete command;
}

MO_commands::MO_commands(Which which) : m_list(VO_getCommandList()), m_withDeleted(which == WithDeleted) {}

MO_commands::Iterator::Iterator(const MO_commands& all) : m_all(all) {
    skip();
}
void MO_commands::Iterator::skip() {
    if (!m_all.m_list) return;
    // By reference, and with its size asked at each step: what is appended during a walk is
    // visited as well.
    const std::vector<MO_Command*>& all = m_all.m_list->all;
    const auto isWanted = [&](const MO_Command* c) { return c && (m_all.m_withDeleted || !c->isDeleted); };
    while (m_place < all.size() && !isWanted(all[m_place])) ++m_place;
}
MO_Command* MO_commands::Iterator::operator*() const {
    return m_all.m_list->all[m_place];
}
MO_commands::Iterator& MO_commands::Iterator::operator++() {
    ++m_place;
    skip();
    return *this;
}
bool MO_commands::Iterator::operator==(std::default_sentinel_t) const {
    return !m_all.m_list || m_place >= m_all.m_list->all.size();
}

void VO_mergeCommands(VO_Merge& merge) {
    if (!merge.source.commands) return;
    // Emptied first, so that the source's list no longer deletes commands that now belong to the
    // scene.
    for (MO_Command* command : std::exchange(merge.source.commands->all, {})) {
        if (!command) continue;
        command->moveTo(*VO_getDependence());
        putInList(command);
    }
}

bool MO_cmd_is_installed(const MO_Command* command) {
    return command && command->list;
}

// ---- Installing and deleting

namespace {

/// Brings a command into the scene or takes it out, and back. It frees what nobody can bring back any more.
class PresenceCommand final : public qxHearthBase::ModelCommand<PresenceCommand> {
 public:
    PresenceCommand(qxUndo::Group* group, MO_Command* command, bool comes)
        : ModelCommand(group), m_command(command->handle()), m_comes(comes) {}
    // Once the step is dropped, a command that it left outside the scene can't return: one whose
    // coming was undone, or whose leaving was done. The mark is cleared because MO_cmd_free
    // refuses deleted commands.
    ~PresenceCommand() override {
        const bool isGone = m_comes ? lastWasUndoIt() : lastWasDoIt();
        auto* command = static_cast<MO_Command*>(*m_command);
        if (!isGone || !command) return;
        command->isDeleted = false;
        MO_cmd_free(&command);
    }
    // The first time a command comes, MO_cmd_install does the work itself; only a redo has to show
    // it again. Leaving takes effect at once.
    bool apply() override { return hasBeenDone() || !m_comes ? show(m_comes) : true; }
    bool undo() override { return show(!m_comes); }

 private:
    // Only the mark changes: the command keeps its place in the list, and MO_commands passes over
    // it unless asked for deleted ones too.
    bool show(bool there) {
        auto* command = static_cast<MO_Command*>(*m_command);
        if (!command) return true;
        command->isDeleted = !there;
        nextDependenceNumber();
        if (there) command->graph().wake(*command);
        there ? MSG_send_cmd_undeleted(command) : MSG_send_cmd_deleted(command);
        return true;
    }

    std::shared_ptr<Dependent*> m_command;
    bool m_comes;
};

}  // namespace

bool MO_cmd_install(MO_Command* command) {
    if (!command || command->isDeleted) return false;
    if (command->list) {
        // Already installed: only what it reads and makes is declared anew, without another undo
        // step.
        command->object->declare();
        return true;
    }
    if (!command->isUnchecked && command->object->validate() != 0) {
        if (VorelDebugEnabled())
            rptError("Attempt to install an invalid command: id %d type: %d\n", int(command->serial),
                     command->row.number);
        return false;
    }
    // Before declare(), so that it sees the adjusted inputs. What is read from a file stays as it
    // was written.
    if (!SR_isReading())
        MO_keep_to_picked_curves(*command->object), MO_go_along_covered_sides(*command->object);
    command->object->declare();
    putInList(command);
    command->becomeYoungest();
    qxHearthBase::runCommand<PresenceCommand>(command, true);
    MSG_send_cmd_install(command);
    return true;
}

// Undo can bring the command back, as it is only marked here. Its memory belongs to the
// PresenceCommand from then on.
void MO_cmd_delete(MO_Command* command) {
    if (!command || command->isDeleted) return;
    if (VO_undo_is_active()) return;  // the step did that itself, or the command wasn't part of it
    command->object->onLeaving();
    qxHearthBase::runCommand<PresenceCommand>(command, false);
}

// References are cleared even for a command that was never in a list; false tells of that case.
bool MO_cmd_uninstall(MO_Command* command) {
    if (!command) return false;
    MSG_send_cmd_uninstall(command);
    MO_cmd_clear_references(command);
    if (!command->list) return false;
    takeFromList(command);
    command->leaveHistory();
    return true;
}

// Sets the caller's pointer to null. Deleted commands are left alone, since an undo step still
// holds them.
void MO_cmd_free(MO_Command** place) {
    if (!place || !*place || (*place)->isDeleted || (*place)->isFreed) return;
    MO_Command* command = std::exchange(*place, nullptr);
    MO_cmd_trace(*command, "Free");
    // Set before any message goes out, so that a listener who frees the same command again changes
    // nothing.
    command->isFreed = true;
    MO_cmd_uninstall(command);
    MSG_send_cmd_destroy(command);
    api_notify_command_deleted(command);
    if (usersOfCommands == 0)
        delete command;
    else
        freedMeanwhile.push_back(command);
}

void MO_cmd_free_all() {
    // `command` is the loop's own copy; the entry in the list is cleared by takeFromList.
    for (MO_Command* command : MO_commands()) MO_cmd_free(&command);
}

// Frees directly, without the PresenceCommand that MO_cmd_delete would run. Unchecked commands
// stay, just as MO_cmd_install lets them in without validating.
void MO_cmd_revalidate_all() {
    for (MO_Command* command : MO_commands())
        if (!command->isUnchecked && command->object->validate() != 0) MO_cmd_free(&command);
}
