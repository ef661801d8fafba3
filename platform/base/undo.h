// Undo: commands that can be applied and taken back, groups of them, and the manager that walks the groups.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/signals.h"

namespace qxUndo {

class Group;

/// What has happened to a command so far. Destructors ask it who owns the record the command moved.
class State {
 public:
    bool hasBeenDone() const { return m_done; }
    bool hasBeenUndone() const { return m_undone; }
    bool lastWasDoIt() const { return m_last == Last::DoIt; }
    bool lastWasUndoIt() const { return m_last == Last::UndoIt; }

 protected:
    void noteDone() { m_done = true, m_last = Last::DoIt; }
    void noteUndone() { m_undone = true, m_last = Last::UndoIt; }

 private:
    enum class Last : uint8_t { Nothing, DoIt, UndoIt };
    bool m_done = false;
    bool m_undone = false;
    Last m_last = Last::Nothing;
};

/// One change of the model.
///
/// A command that takes a record out of the model frees it in its destructor when lastWasDoIt(); one that
/// brings a record in frees it when lastWasUndoIt(). Each record then goes exactly once, however the history
/// ends.
class Command : public State {
 public:
    explicit Command(Group* group = nullptr) : m_group(group) {}
    virtual ~Command() = default;
    Command(const Command&) = delete;
    Command& operator=(const Command&) = delete;

    virtual bool apply() = 0;  ///< makes the change: the first time and on every redo
    virtual bool undo() = 0;
    virtual size_t getNumBytesUsed() const { return sizeof(*this); }
    /// Goes for both from now on: for this one, and for the next one, which followed it at once. False, with nothing changed, where
    /// it can't. Edits in a row that each keep a whole former shape need only the first.
    virtual bool takeIn(Command& next) { return false; }

    /// Applies the command. With a group, the group owns it from then on, whatever the answer.
    bool doIt();

    /// Redo and undo with the state kept up to date; the manager and the groups walk with these.
    bool redoIt();
    bool undoIt();

    Group* group() const { return m_group; }

 private:
    Group* m_group;
};

/// While one lives, a command is at work and answers for every change made: none of them is unrecorded.
class Covered {
 public:
    Covered() { ++s_depth; }
    ~Covered() { --s_depth; }
    Covered(const Covered&) = delete;
    Covered& operator=(const Covered&) = delete;
    static bool now() { return s_depth != 0; }

 private:
    friend class Uncovered;
    static int s_depth;
};

/// While one lives, somebody else than the command that is at work makes changes, and answers for them himself.
class Uncovered {
 public:
    Uncovered() : m_outer(std::exchange(Covered::s_depth, 0)) {}
    ~Uncovered() { Covered::s_depth = m_outer; }
    Uncovered(const Uncovered&) = delete;
    Uncovered& operator=(const Uncovered&) = delete;

 private:
    const int m_outer;
};

/// What commands find around them when they run: which scene is current. A group notes it when it opens, and its
/// commands find it again whenever they are replayed or dropped.
struct Surroundings {
    void* (*get)() = [] { return static_cast<void*>(nullptr); };
    void (*set)(void* noted) = [](void*) {};
};
extern Surroundings surroundings;

/// Commands that are undone and redone as one, in reverse and in filing order. Groups nest.
class Group : public Command {
 public:
    explicit Group(std::string name, Group* parent = nullptr);
    ~Group() override;

    /// Files a command that has already run: last, or at an earlier place.
    void add(std::unique_ptr<Command> command, size_t place = SIZE_MAX);

    bool isEmpty() const { return m_commands.empty(); }
    size_t count() const { return m_commands.size(); }
    /// Takes out the last command where the one before it takes it in. Null where it doesn't.
    std::unique_ptr<Command> joinLast();
    const std::string& name() const { return m_name; }

    bool apply() override;
    bool undo() override;
    size_t getNumBytesUsed() const override;

 private:
    friend class Command;
    friend class Manager;

    std::string m_name;
    std::vector<std::unique_ptr<Command>> m_commands;
    int m_atWork = 0;       ///< commands that will be filed once they are done
    bool m_isPast = false;  ///< see Manager::openPast
    size_t m_bytes = 0;     ///< of the commands, as they were when they were filed
    void* m_surroundings;
};

/// The history: closed groups that can be undone, undone groups that can be redone, and the open group.
/// While it replays or drops groups it records nothing, and opening or closing a group has no effect.
class Manager {
 public:
    Manager() = default;
    ~Manager();

    /// Opens a group; inside an open one, a group nested in it.
    Group* openGroup(const char* name);
    /// Closes the innermost open group. An empty one leaves no trace, another one ends what could be redone.
    void closeGroup();
    /// For what follows from the last change and came late: the last step, once more. After an undo or redo it is a group of its own,
    /// which is taken back before the next one, so that each step finds what it left. Null where nothing was done.
    Group* reopenGroup();
    /// For what leaves past the history although steps need it: a group that is taken back before the last step is, and never done
    /// again. False where there is nothing to undo or redo.
    bool openPast();
    void closePast();
    /// Some step holds commands that touch the record; the second form is for those that carry a number.
    bool needs(const void* record) const;
    bool needsUse(uint64_t lastUse) const;
    /// The group that commands are filed in: null when none is open, and while undo or redo is running.
    Group* current() const { return isBusy() ? nullptr : m_open; }

    bool undo();
    bool redo();
    bool canUndo() const { return !m_done.empty() && !m_open && !isBusy(); }
    bool canRedo() const { return !m_undone.empty() && !m_open && !isBusy(); }
    bool isRunning() const { return m_running; }
    /// Steps are going for good, with what only they still held.
    bool isDropping() const { return m_dropping; }
    /// Steps are numbered as they are opened. That of the one which is open or being replayed, else of the newest.
    uint64_t stepNumber() const { return m_open || m_running ? m_number : m_lastNumber; }

    /// The open group (or the one being replayed) holds commands that will touch this record again.
    void declare(const void* record);
    /// The record is being freed for good: whatever needs it to be replayed leaves the history.
    void forget(const void* record);

    /// The same for records that come in millions: they carry a number, 0 at first, in place of an entry in a table.
    void declareUse(uint64_t& lastUse);
    void forgetUse(uint64_t lastUse);

    /// The model was changed past the history: nothing recorded so far can be replayed safely.
    void noteUnrecordedChange();
    void clear();

    size_t bytesUsed() const { return m_bytes; }
    /// Oldest groups go when the history holds more than this (0: no limit). The newest always stays.
    void setByteLimit(size_t bytes);

    qxRTB::Signal<bool> undoCalled;  ///< false when an undo begins, true when it has ended
    qxRTB::Signal<bool> redoCalled;

 private:
    struct Step {
        std::unique_ptr<Group> group;
        uint64_t number = 0;
        size_t bytes = 0;
    };

    bool isBusy() const { return m_running || m_dropping; }
    void keepFollowUp();
    void takeBackFollowUp();
    bool replay(std::vector<Step>& from, std::vector<Step>& to, bool (Command::*way)());
    void endHistory();
    void dropUndone();
    void dropOldest(size_t count);
    void trim();

    std::vector<Step> m_done;    // newest last
    std::vector<Step> m_undone;  // oldest last: the next to redo
    bool m_wasReplayed = false;  // no step has been made since
    Step m_followUp;             // of that undo or redo; it may have no group
    bool m_isFollowUpOpen = false;
    std::unique_ptr<Group> m_outermost;
    Group* m_open = nullptr;
    uint64_t m_number = 0;  // of the group that is open or being replayed
    uint64_t m_lastNumber = 0;
    std::unordered_map<const void*, uint64_t> m_declared;  // the newest group that needs each record
    size_t m_declaredAfterSweep = 0;
    size_t m_bytes = 0;
    size_t m_byteLimit = 0;
    bool m_running = false;
    bool m_dropping = false;
    bool m_endLater = false;
};

/// The manager of this process.
Manager* getInstalledManager();

}  // namespace qxUndo
