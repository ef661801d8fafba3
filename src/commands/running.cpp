// How commands run: in the update cycle, or because somebody says so.
#include <algorithm>
#include <forward_list>
#include <functional>
#include <optional>
#include <unordered_set>
#include <utility>

#include "application/redraw.h"
#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trace.h"
#include "display/entities/shown.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

MO_Command* atWork = nullptr;

struct {
    bool isFrozen = false;
    bool isDisabled = false;
    std::optional<CommandPlayback> playback;
} environment;

bool isShownTarget(const MO_Command& command, const CommandThing& target) {
    if (target.displayable) return !DISP_is_hidden(target.displayable);
    const Dag_node* member = target.curve ? nullptr : DAG_get_first_child(target.node);
    if (member && MO_cmd_is_target(&command, member, false)) return false;  // it is asked itself
    if (!target.curve) return DU_is_selectable(target.node);
    if (target.curve->flags & (COS_TRIM_EDGE | COS_TRIM_CURVE))
        return !(command.row.traits & kMakesTrimBoundaries);
    return !MO_cos_is_invisible(target.curve) && DU_is_selectable(MO_cos_get_surface_node(target.curve));
}

}  // namespace

MO_Command* MO_cmd_current() {
    return atWork;
}

void MO_cmd_modified(MO_Command* command) {
    if (command) command->touch();
}

// ---- May it run?

bool MO_Command::isShown() const {
    if (!targets) return true;  // they are still to be made
    for (const MO_CmdReference* target = targets; target; target = target->next)
        if (isShownTarget(*this, *target)) return true;
    return false;
}

bool MO_Command::mayRun() const {
    if (environment.isDisabled || isExplicit || MO_cmd_is_frozen(this)) return false;
    const auto& playback = environment.playback;
    if (playback && !(followsAnimation ? playback->blends : playback->others)) return false;
    for (const MO_CmdReference* input = constructors; input; input = input->next)
        if (DAG_get_state_0040(input->node)) return false;  // an undo took it away, and may bring it back
    return true;
}

// ---- A run

namespace {

/// Users see which results are those of an earlier run, as the last one has failed. Several commands may work on one node.
void markFailed(const MO_Command& command) {
    const auto hasFailed = [](const MO_Command* maker) { return maker->status != 0; };
    for (const MO_CmdReference* target : VO_ll_items(command.targets)) {
        Dag_node* const node = target->node;
        if (!node || target->curve || target->cage) continue;
        if (hasFailed(&command))
            DAG_set_flag_80000(node, true);
        else if (DAG_get_flag_80000(node))
            DAG_set_flag_80000(node, std::ranges::any_of(MO_cmd_users(node, NodeUse::Made), hasFailed));
    }
}

/// What the last run answered belongs to its results: it goes and comes back with them.
class StatusCommand final : public qxHearthBase::ModelCommand<StatusCommand> {
 public:
    StatusCommand(qxUndo::Group* group, MO_Command& command, int status)
        : ModelCommand(group), m_command(command.handle()), m_other(status) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }

 private:
    bool exchange() {
        if (!*m_command) return true;
        auto& command = static_cast<MO_Command&>(**m_command);
        std::swap(command.status, m_other);
        markFailed(command);
        return true;
    }

    std::shared_ptr<Dependent*> m_command;
    int32_t m_other;
};

void setStatus(MO_Command& command, int status) {
    if (command.isFreed || command.status == status) return;
    if (qxHearthBase::undoGetGroup())
        qxHearthBase::runCommand<StatusCommand>(command, status);
    else
        command.status = status, markFailed(command);
}

/// What a command knows of itself: its object, where that can be copied, and what it names.
struct Knowledge {
    explicit Knowledge(const MO_Command& command) : object(command.object->clone()) {
        for (auto* entry = VO_ll_last(command.constructors); entry; entry = entry->prev)
            constructors.push_back(*entry);
        for (auto* entry = VO_ll_last(command.targets); entry; entry = entry->prev) targets.push_back(*entry);
    }

    bool isStillTrueOf(const MO_Command& command) const {
        if (object) return false;  // to find that out would cost as much as to keep it
        const Knowledge now(command);
        return now.constructors == constructors && now.targets == targets;
    }
    void exchange(MO_Command& command) {
        Knowledge now(command);
        if (object) {
            command.object->exchange(*object);
            command.object->declare();
            now.object = std::move(object);
        } else {
            MO_cmd_set_references(&command, constructors, targets);
        }
        *this = std::move(now);
    }

    std::unique_ptr<BaseCommand> object;
    std::vector<CommandThing> constructors, targets;
};

/// Hears when a record is freed that an undo command names.
class Witness final : public Dependent {
 public:
    explicit Witness(const Knowledge& known) {
        for (const auto* things : {&known.constructors, &known.targets})
            for (const CommandThing& thing : *things) watch(thing);
    }
    explicit Witness(const CommandThing& thing) { watch(thing); }
    bool isThere() const override { return false; }
    void forget(const void*) override { isAllThere = false; }
    bool isAllThere = true;

 private:
    void run() override {}
    void watch(const CommandThing& thing) {
        watch(thing.node), watch(thing.curve);
        watch<void>(thing.displayable), watch<void>(thing.cloud);
    }
    template <class Record>
    void watch(const Record* record) {
        if (record) m_links.emplace_front(*this, DependenceLink::Names, record);
    }
    std::forward_list<DependenceLink> m_links;
};

/// What runs past the history have made goes with a step that knows nothing of it.
class Strays {
 public:
    /// What the command knew until now.
    static void note(const MO_Command& command, const Knowledge& former) {
        for (const CommandThing& thing : former.targets)
            if (command.madePast.contains(recordOf(thing))) s_all.push_back(thing);
    }
    static void clear() {
        const qxHearthBase::RecordsStay stay;
        for (const CommandThing& thing : std::exchange(s_all, {})) {
            const Dependence* graph = VO_getDependence();
            if (!graph || !graph->linkedWith(recordOf(thing), DependenceLink::Makes).empty()) continue;
            std::optional<qxHearthBase::PastHistory> waits;
            if (isNeeded(thing)) waits.emplace();  // steps that were made since may know it
            if (thing.curve)
                DAG_delete_curve_on_surface(thing.curve);
            else if (!DAG_get_state_0040(thing.node))
                DAG_delete_node(thing.node);
        }
    }
    static bool isNeeded(const CommandThing& thing) {
        return thing.curve ? qxHearthBase::undoNeeds(thing.curve) : qxHearthBase::undoNeeds(thing.node);
    }
    static const void* recordOf(const CommandThing& thing) {
        return thing.curve ? static_cast<const void*>(thing.curve) : thing.node;
    }

 private:
    static inline std::vector<CommandThing> s_all;
};

class KnowledgeCommand final : public qxHearthBase::ModelCommand<KnowledgeCommand> {
 public:
    KnowledgeCommand(qxUndo::Group* group, MO_Command& command, Knowledge before)
        : ModelCommand(group), m_command(command.handle()), m_other(std::move(before)), m_witness(m_other) {}
    bool apply() override { return !hasBeenDone() || exchange(); }
    bool undo() override { return exchange(); }

 private:
    /// Something that was changed past the history makes the command run again. Where what it knew is gone, it keeps what it
    /// knows now.
    bool exchange() {
        if (!*m_command) return true;
        auto& command = static_cast<MO_Command&>(**m_command);
        if (!m_witness->isAllThere || m_witness->hasSeenChangesForGood()) command.mistrustInputs();
        if (m_witness->isAllThere) {
            m_other.exchange(command);
            Strays::note(command, m_other);
            m_witness.emplace(m_other);
        }
        command.touch();
        command.graph().wake(command);  // it may have waited for an input
        return true;
    }

    std::shared_ptr<Dependent*> m_command;
    Knowledge m_other;
    std::optional<Witness> m_witness;
};

/// False where it names the thing already.
bool addReference(MO_Command& command, DependenceLink::Role role, const CommandThing& thing) {
    return role == DependenceLink::Reads ? MO_cmd_add_constructor(&command, thing)
                                         : MO_cmd_add_target(&command, thing);
}

/// One more thing to read or make. A command may get thousands of them in a step: nothing else of it is kept.
class NamingCommand final : public qxHearthBase::ModelCommand<NamingCommand> {
 public:
    NamingCommand(qxUndo::Group* group, MO_Command& command, DependenceLink::Role role, CommandThing thing)
        : ModelCommand(group),
          m_command(command.handle()),
          m_role(role),
          m_thing(std::move(thing)),
          m_witness(m_thing) {}
    bool apply() override { return !hasBeenDone() || exchange(true); }
    bool undo() override { return exchange(false); }

 private:
    bool exchange(bool isNamed) {
        if (!*m_command) return true;
        auto& command = static_cast<MO_Command&>(**m_command);
        if (!m_witness->isAllThere || (isNamed && m_witness->hasSeenChangesForGood()))
            command.mistrustInputs();
        if (m_witness->isAllThere) {
            if (isNamed)
                addReference(command, m_role, m_thing);
            else if (m_role == DependenceLink::Reads)
                MO_cmd_remove_constructor(&command, m_thing);
            else
                MO_cmd_remove_target(&command, m_thing);
            m_witness.emplace(m_thing);
        }
        command.touch();
        command.graph().wake();  // to look at all inputs for each one would take too long
        return true;
    }

    std::shared_ptr<Dependent*> m_command;
    const DependenceLink::Role m_role;
    const CommandThing m_thing;
    std::optional<Witness> m_witness;
};

/// What the command has deleted is no longer its own. Without an input it goes as well.
void letGoOfDeleted(MO_Command& command) {
    if (command.hasLostInput) {
        MO_Command* lost = &command;
        return MO_cmd_free(&lost);
    }
    for (const MO_CmdReference* target : VO_ll_items(command.targets)) {
        Dag_node* node = target->node;
        if (!DAG_get_state_0040(node)) continue;
        command.object->forget(node);
        MO_cmd_remove_target(&command, node);
    }
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        if (DAG_get_state_0040(input->node)) return MO_cmd_delete(&command);
}

/// What changes about a command while one lives is undone with the rest. It is filed before all that happened meanwhile: who
/// heard of that may have changed the command again.
class Recorder {
 public:
    explicit Recorder(MO_Command& command)
        : m_command(command), m_group(qxHearthBase::undoGetGroup()), m_place(m_group ? m_group->count() : 0) {
        if (m_group) m_before.emplace(command);
    }
    ~Recorder() {
        if (!m_before || m_command.isFreed || m_before->isStillTrueOf(m_command)) return;
        auto change = std::make_unique<KnowledgeCommand>(m_group, m_command, std::move(*m_before));
        change->redoIt();
        m_group->add(std::move(change), m_place);
    }
    Recorder(const Recorder&) = delete;
    Recorder& operator=(const Recorder&) = delete;

 private:
    MO_Command& m_command;
    qxUndo::Group* const m_group;
    const size_t m_place;
    std::optional<Knowledge> m_before;
};

/// While a command runs past the history, as when an animation plays. What it takes out of the scene waits where a step needs it, and
/// the command remembers that it was its own.
class PastRun {
 public:
    explicit PastRun(MO_Command& command) : m_command(command), m_outer(s_innermost) {
        const qxUndo::Manager& history = *qxUndo::getInstalledManager();
        m_isPast = !qxHearthBase::undoGetGroup() && !VO_undo_is_creation_disabled() &&
                   (history.canUndo() || history.canRedo());
        s_innermost = m_isPast ? this : nullptr;
        if (!m_isPast) return;
        for (const MO_CmdReference* target = command.targets; target; target = target->next) {
            m_former.insert(Strays::recordOf(*target));
            m_isNeeded |= Strays::isNeeded(*target);
        }
        if (m_isNeeded) m_before.emplace(command);
    }
    ~PastRun() {
        s_innermost = m_outer;
        if (!m_isPast || m_command.isFreed) return;
        for (const MO_CmdReference* target = m_command.targets; target; target = target->next)
            if (const void* record = Strays::recordOf(*target); record && !m_former.contains(record))
                m_command.madePast.insert(record);
        if (!m_hasLeft) return;
        const qxHearthBase::PastHistory waits;
        if (qxHearthBase::undoGetGroup())
            qxHearthBase::runCommand<KnowledgeCommand>(m_command, std::move(*m_before));
    }
    PastRun(const PastRun&) = delete;
    PastRun& operator=(const PastRun&) = delete;

    template <class Remove>
    static void remove(const CommandThing& thing, Remove removeIt) {
        std::optional<qxHearthBase::PastHistory> waits;
        if (s_innermost && s_innermost->m_isNeeded && Strays::isNeeded(thing)) {
            waits.emplace();
            s_innermost->m_hasLeft = true;
        }
        removeIt();
    }

 private:
    MO_Command& m_command;
    PastRun* const m_outer;
    bool m_isPast, m_isNeeded = false, m_hasLeft = false;
    std::unordered_set<const void*> m_former;
    std::optional<Knowledge> m_before;
    static inline PastRun* s_innermost = nullptr;
};

/// Calls the object as the command at work.
template <class Call>
void work(MO_Command& command, const char* event, Call call) {
    MO_cmd_trace(command, event);
    const Recorder recorder(command);
    const PastRun pastRun(command);
    MO_Command* const outer = std::exchange(atWork, &command);
    MO_nest_count_enter();
    setStatus(command, (command.object.get()->*call)());
    MO_nest_count_leave();
    atWork = outer;
    if (command.isFreed) return;
    if (!command.constructors || !command.targets || command.object->isDescribed()) command.object->declare();
    letGoOfDeleted(command);
    if (!command.isFreed) markFailed(command);
}

template <class Step>
void eachTargetGroup(const MO_Command& command, Step step) {
    for (const MO_CmdReference* target : VO_ll_items(command.targets))
        if (!target->cage && DAG_get_first_child(target->node)) step(target->node);
}

}  // namespace

void command_fields::remove(Dag_node* node) {
    PastRun::remove(node, [=] { DAG_delete_node(node); });
}
void command_fields::remove(MO_Curve_on_Surface* curve) {
    PastRun::remove(curve, [=] { DAG_delete_curve_on_surface(curve); });
}

void MO_cmd_listen_to_replays() {
    const auto onEnd = [](int, bool hasEnded) {
        if (hasEnded) Strays::clear();
    };
    MSG_connect_undo_called(onEnd);
    MSG_connect_redo_called(onEnd);
}

void MO_Command::run() {
    const CommandsInUse inUse;
    object->refresh();
    if (const int problem = object->validate()) return setStatus(*this, problem);
    eachTargetGroup(*this, MO_symm_update_node);
    work(*this, "Execute", &BaseCommand::run);
    if (isFreed) return;
    eachTargetGroup(*this, MO_symm_allow_subtree);
    redraw_all();
}

namespace {

/// With `freeIfInvalid` an invalid one goes.
bool isReady(MO_Command* command, bool freeIfInvalid) {
    if (!command || command->isDeleted || command->isRunning()) return false;
    setStatus(*command, command->object->validate());
    if (command->status == 0) return true;
    if (freeIfInvalid) MO_cmd_free(&command);
    return false;
}

int statusOf(const MO_Command* command) {
    return !command || command->isDeleted || command->isFreed ? -1 : command->status;
}

}  // namespace

int MO_cmd_execute(MO_Command* command, bool freeIfInvalid) {
    const CommandsInUse inUse;
    if (!isReady(command, freeIfInvalid)) return statusOf(command);
    if (command->graph().isWanted(*command))
        command->runNow();
    else
        command->touch();
    return statusOf(command);
}

int MO_cmd_undo(MO_Command* command, bool freeIfInvalid) {
    const CommandsInUse inUse;
    if (isReady(command, freeIfInvalid)) work(*command, "Undo", &BaseCommand::undo);
    return statusOf(command);
}

// ---- What they were told

bool MO_cmd_edit(MO_Command* command, const std::function<bool(BaseCommand&)>& edit) {
    if (!command) return false;
    const CommandsInUse inUse;
    const Recorder recorder(*command);
    if (!edit(*command->object)) return false;
    announceChange(command->object.get());
    return true;
}

bool MO_cmd_replace(MO_Command* command, const CommandThing& input, const CommandThing& replacement) {
    return MO_cmd_edit(command, [&](BaseCommand& object) { return object.replace(input, replacement); });
}

bool MO_cmd_copy_settings(const MO_Command* from, MO_Command* to) {
    if (!from || !to || &from->row != &to->row) return false;
    return MO_cmd_edit(to, [&](BaseCommand& object) { return object.copySettings(*from->object); });
}

namespace {

/// Until it is installed, what it names is its maker's. What a run changes is recorded with that.
bool isRecordedAlone(const MO_Command* command) {
    return command->isThere() && command != atWork;
}

}  // namespace

void MO_cmd_name(MO_Command* command, DependenceLink::Role role, const CommandThing& thing) {
    const CommandsInUse inUse;
    qxUndo::Group* const group = isRecordedAlone(command) ? qxHearthBase::undoGetGroup() : nullptr;
    const size_t place = group ? group->count() : 0;
    if (!addReference(*command, role, thing) || !group) return;
    auto naming = std::make_unique<NamingCommand>(group, *command, role, thing);
    naming->redoIt();
    group->add(std::move(naming), place);
}

void MO_cmd_name_nothing(MO_Command* command) {
    const CommandsInUse inUse;
    std::optional<Recorder> recorder;
    if (isRecordedAlone(command)) recorder.emplace(*command);
    MO_cmd_clear_references(command);
}

// ---- Stopping them

namespace {

/// Those that had to wait may go on.
void wakeAll() {
    if (Dependence* graph = VO_getDependence()) graph->wake();
}

void markTargets(const MO_Command& command) {
    const bool isFrozen = command.isFrozen || environment.isFrozen;
    for (const MO_CmdReference* target = command.targets; target; target = target->next)
        if (target->node && !target->curve) DAG_set_flag_800000(target->node, isFrozen);
}

}  // namespace

bool MO_cmd_is_frozen(const MO_Command* command) {
    if (!command) return environment.isFrozen;
    return !command->isNeverFrozen && (command->isFrozen || environment.isFrozen);
}

void MO_cmd_set_frozen(MO_Command* command, bool frozen) {
    if (!command || std::exchange(command->isFrozen, frozen) == frozen) return;
    markTargets(*command);
    wakeAll();
    MSG_send_cmd_history_frozen_modified();
}

void MO_cmd_set_never_frozen(MO_Command* command, bool never) {
    if (command) command->isNeverFrozen = never;
    wakeAll();
}

bool MO_cmd_set_frozen_default(bool frozen) {
    const bool before = std::exchange(environment.isFrozen, frozen);
    for (const MO_Command* command : MO_commands()) markTargets(*command);
    wakeAll();
    MSG_send_cmd_history_frozen_modified();
    return before;
}

bool MO_cmd_set_updates_disabled(bool disabled) {
    if (!disabled) wakeAll();
    return std::exchange(environment.isDisabled, disabled);
}
bool MO_cmd_updates_enabled() {
    return !environment.isDisabled;
}

void MO_cmd_set_animation(const CommandPlayback* playback) {
    environment.playback = playback ? std::optional(*playback) : std::nullopt;
    wakeAll();
}

void MO_cmd_update(int cycle) {
    Dependence* graph = VO_getDependence();
    if (!graph) return;
    if (environment.isDisabled) MSG_keepUpdatePending();  // others than commands go on
    // What the commands made may move what solvers and expressions go by.
    MSG_requestUpdatePass(static_cast<int>(graph->update(static_cast<uint64_t>(cycle))));
}
