// The undo side of the application: the open group, the base of the model's commands, and how they are run.
#pragma once
#include <memory>
#include <utility>

#include "base/undo.h"

namespace qxHearthBase {

/// The undo group that is open, null when none is: a change is then made once and cannot be taken back.
qxUndo::Group* undoGetGroup();

/// Base of every command that changes the model.
class UndoCommand : public qxUndo::Command {
 public:
    using qxUndo::Command::Command;

    /// Names a record that the command touches again when it is replayed. Whoever frees such a record outside
    /// the history says so with undoForget.
    void declare(const void* record);
    /// For records that carry the number of their last use.
    void declareUse(uint64_t& lastUse);
};

/// A record that a command touches whenever it runs, and the way for a command to keep one: it is declared by that.
template <class Record>
class Touched {
 public:
    Touched() = default;
    Touched(UndoCommand* command, Record* record) : m_record(record) {
        if constexpr (requires { record->lastUndoUse; }) {
            if (record) command->declareUse(record->lastUndoUse);
        } else {
            command->declare(record);
        }
    }
    operator Record*() const { return m_record; }
    Record* operator->() const { return m_record; }

 private:
    Record* m_record = nullptr;
};

/// Call it where a record that commands declare (a node, its geometry, a universe) is freed: groups that need
/// the record leave the history, so that no undo ever reaches it. Free when nothing recorded names the
/// record.
void undoForget(const void* record);
void undoForgetUse(uint64_t lastUse);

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
///     if (DAG_get_state_0040(node)) return;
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
bool runCommand(const char* label, Args&&... args) {
    if (qxUndo::Group* group = undoGetGroup())
        return (new Command(group, label, std::forward<Args>(args)...))->doIt();
    const RecordsStay stay;
    qxUndo::Covered covered;
    auto command = std::make_unique<Command>(nullptr, label, std::forward<Args>(args)...);
    const bool done = command->doIt();
    RecordsStay::finish(std::move(command));
    return done;
}

}  // namespace qxHearthBase

/// Announce, before it runs, whether an operation can be undone.
///
/// An operation that can't may take away records that recorded commands point to (a stolen surface, a deleted
/// light); replaying them would then corrupt the model, so by default it ends the recorded history. One that
/// only writes values, or only adds to a node made by a recorded command, leaves every recorded pointer good:
/// it passes endsHistory false and costs nobody an undo. Nothing ends either while a command is at work or
/// recording is suspended: whoever did that answers for the changes inside.
void VO_undo_call_supported(const char* label);
void VO_undo_call_unsupported(const char* label, bool endsHistory = true);

/// Suspends (true) or resumes (false) the recording of commands. It doesn't count: one resume ends any
/// number.
void VO_undo_creation_disable(bool disable);

bool VO_undo_is_creation_disabled();

/// True while an undo or a redo is running.
bool VO_undo_is_active();
