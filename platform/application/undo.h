// The undo side of the application: the open group, the base of the model's commands, and how they are run.
#pragma once
#include <iterator>
#include <memory>
#include <type_traits>
#include <utility>

#include "base/undo.h"

namespace qxHearthBase {

/// The undo group that is open, null when none is: a change is then made once and cannot be taken back.
qxUndo::Group* undoGetGroup();

/// Base of the commands that change the model, named for what they do:
///
///     class ColourCommand final : public ModelCommand<ColourCommand> {
///      public:
///         ColourCommand(qxUndo::Group* group, Dag_node* node, Colour colour)
///             : ModelCommand(group), m_node(this, node), m_other(colour) {}
///         ...
///         Touched<Dag_node> m_node;
///
///     runCommand<ColourCommand>(node, colour);
///
/// A command keeps no plain pointer to a record that others can free; tests/project finds those that do.
template <class Self>
class ModelCommand : public qxUndo::Command {
 public:
    using qxUndo::Command::Command;
    size_t getNumBytesUsed() const override { return sizeof(Self); }
};

/// A record that a command touches when it is replayed. Whoever frees it outside the history calls `undoForget`, and the
/// steps that would touch it are gone.
template <class Record>
class Touched {
 public:
    Touched() = default;
    Touched(const qxUndo::Command* command, Record* record) : m_record(record) {
        if (!record || !command->group()) return;
        if constexpr (requires { record->lastUndoUse; })
            qxUndo::getInstalledManager()->declareUse(record->lastUndoUse);
        else
            qxUndo::getInstalledManager()->declare(record);
    }
    operator Record*() const { return m_record; }
    Record* operator->() const { return m_record; }
    Record* get() const { return m_record; }

 private:
    Record* m_record = nullptr;
};

/// The same for a value that names records, such as a place among others. `void eachRecord(const Value&, auto visit)`, beside
/// the value's type, tells which; lists of pointers and of such values need none.
template <class Value>
class TouchedAll {
 public:
    TouchedAll(const qxUndo::Command* command, Value value) : m_value(std::move(value)) {
        visitRecords(m_value, [command](auto* record) { Touched(command, record); });
    }
    const Value& operator*() const { return m_value; }
    const Value* operator->() const { return &m_value; }

 private:
    template <class Named, class Visit>
    static void visitRecords(const Named& named, const Visit& visit) {
        if constexpr (std::is_pointer_v<Named>)
            visit(named);
        else if constexpr (requires { std::begin(named); })
            for (const auto& each : named) visitRecords(each, visit);
        else
            eachRecord(named, visit);
    }
    Value m_value;
};

/// Call it where a record that commands touch (a node, its geometry, a universe) is freed: groups that need
/// the record leave the history, so that no undo ever reaches it. Free when nothing recorded names the
/// record.
void undoForget(const void* record);
void undoForgetUse(uint64_t lastUse);

/// While a step needs the record, nobody may free it past the history.
template <class Record>
bool undoNeeds(const Record* record) {
    if constexpr (requires { record->lastUndoUse; })
        return record && qxUndo::getInstalledManager()->needsUse(record->lastUndoUse);
    else
        return qxUndo::getInstalledManager()->needs(record);
}
/// What leaves the scene while one lives, outside of all steps, is there again when the last one is undone.
class PastHistory {
 public:
    PastHistory() : m_isOpen(!undoGetGroup() && qxUndo::getInstalledManager()->openPast()) {}
    ~PastHistory() {
        if (m_isOpen) qxUndo::getInstalledManager()->closePast();
    }
    PastHistory(const PastHistory&) = delete;
    PastHistory& operator=(const PastHistory&) = delete;

 private:
    const bool m_isOpen;
};

/// Suspends or resumes recording while it lives, and leaves it as it was before.
class Recording {
 public:
    explicit Recording(bool on);
    ~Recording();
    Recording(const Recording&) = delete;
    Recording& operator=(const Recording&) = delete;
    bool wasOn() const { return m_wasOn; }

 private:
    const bool m_wasOn;
};
struct Unrecorded : Recording {
    Unrecorded() : Recording(false) {}
};

/// While one lives, nothing that commands delete is freed. Whoever sends an event and goes on with a record holds one: a handler
/// may have deleted what it was told of, the group of that, or anything else. The record is still there then, and tells that it
/// is deleted:
///
///     const qxHearthBase::RecordsStay stay;
///     MSG_send_dag_modified(node);
///     if (DAG_is_deleted(node)) return;
class RecordsStay {
 public:
    RecordsStay() { ++s_depth; }
    ~RecordsStay();
    RecordsStay(const RecordsStay&) = delete;
    RecordsStay& operator=(const RecordsStay&) = delete;
    static bool now() { return s_depth != 0; }

    /// Takes over a command that is done and belongs to no group. What it holds back waits for the outermost end.
    static void finish(std::unique_ptr<qxUndo::Command> command);

 private:
    static int s_depth;
};

/// Builds a command in the open group and does it; the group keeps it. With no group open the command runs
/// once and is destroyed, which completes what it holds back (a deletion frees its record).
template <class Command, class... Args>
bool runCommand(Args&&... args) {
    const RecordsStay stay;
    if (qxUndo::Group* group = undoGetGroup()) {
        const bool done = (new Command(group, std::forward<Args>(args)...))->doIt();
        if (auto joined = group->joinLast()) RecordsStay::finish(std::move(joined));
        return done;
    }
    qxUndo::Covered covered;
    auto command = std::make_unique<Command>(nullptr, std::forward<Args>(args)...);
    const bool done = command->doIt();
    RecordsStay::finish(std::move(command));
    return done;
}

}  // namespace qxHearthBase

/// Announce an operation that can't be undone, before it runs.
///
/// It may take away records that recorded commands point to (a stolen surface, a deleted
/// light); replaying them would then corrupt the model, so by default it ends the recorded history. One that
/// only writes values, or only adds to a node made by a recorded command, leaves every recorded pointer good:
/// it passes endsHistory false and costs nobody an undo. Nothing ends either while a command is at work or
/// recording is suspended: whoever did that answers for the changes inside.
void VO_undo_call_unsupported(const char* label, bool endsHistory = true);

/// Suspends (true) or resumes (false) the recording of commands. It doesn't count: one resume ends any
/// number.
void VO_undo_creation_disable(bool disable);

bool VO_undo_is_creation_disabled();

/// True while an undo or a redo is running.
bool VO_undo_is_active();
