/*
 * Records small commands in groups and checks that undo and redo replay them in the right order,
 * that their records are freed once, and that steps go when something they need is freed. A
 * command is created with the manager's current group, run by doIt, and from then on belongs to
 * the history. Closing the outermost group makes one step. Besides values, the tests watch
 * destructors, since a command may own a record and may call the manager while it is being
 * dropped.
 */
#include "base/undo.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

namespace {

struct Append : qxUndo::Command {
    Append(qxUndo::Group* group, std::string& text, char c) : Command(group), text(text), c(c) {}
    bool apply() override { return text.push_back(c), true; }
    // Takes off the last letter without a look at it, so it is right only if commands are undone
    // in exactly the reverse order.
    bool undo() override { return text.pop_back(), true; }
    std::string& text;
    char c;
};

TEST(Undo, NestedGroupsAreReplayedInOrder) {
    qxUndo::Manager manager;
    std::string text;
    auto add = [&](char c) { (new Append(manager.current(), text, c))->doIt(); };

    manager.openGroup("outer");
    add('a');
    manager.openGroup("inner");
    add('b');
    manager.openGroup("innermost");
    add('c');
    manager.closeGroup();
    // Closing an inner group doesn't make a step of its own: a to d are undone together below.
    manager.closeGroup();
    add('d');
    manager.closeGroup();
    manager.openGroup("second");
    add('e');
    manager.closeGroup();

    ASSERT_EQ(text, "abcde");
    EXPECT_TRUE(manager.undo());
    EXPECT_EQ(text, "abcd");
    EXPECT_TRUE(manager.undo());
    EXPECT_EQ(text, "");
    // Two steps were recorded, so a third undo has nothing to do and says so.
    EXPECT_FALSE(manager.undo());
    EXPECT_TRUE(manager.redo());
    EXPECT_TRUE(manager.redo());
    EXPECT_EQ(text, "abcde");
    EXPECT_FALSE(manager.redo());
}

struct Life {
    explicit Life(int& freed) : freed(freed) {}
    ~Life() { ++freed; }
    int value = 0;
    int& freed;
};
/// Brings a record into the model, changes it or takes it out. The destructor writes to the record too, so
/// the sanitizer notices when the record goes before a command that points to it.
struct Edit : qxUndo::Command {
    enum Role { Create, Change, Delete };
    Edit(qxUndo::Group* group, Life* life, Role role) : Command(group), life(life), role(role) {}
    ~Edit() override {
        ++life->value;
        // A record that is out of the model belongs to the command that took it out: a creation
        // last undone, or a deletion last done. In the other states the model still has it. So
        // done steps have to be destroyed from the oldest on, and undone ones from the newest, or
        // the record goes while another command still writes to it.
        if ((role == Create && lastWasUndoIt()) || (role == Delete && lastWasDoIt())) delete life;
    }
    bool apply() override { return ++life->value, true; }
    bool undo() override { return --life->value, true; }
    Life* life;
    Role role;
};

TEST(Undo, RecordsAreFreedOnceAndLast) {
    using qxUndo::Manager;
    // Records an unrelated step, which drops the undone ones and makes the history apply its byte
    // limit.
    const auto close = [](Manager& m) {
        m.openGroup("other");
        // Static because the command keeps a reference to the text long after this lambda has
        // returned.
        static std::string text;
        (new Append(m.current(), text, 'x'))->doIt();
        m.closeGroup();
    };
    const struct {
        const char* name;
        std::function<void(Manager&)> end;
        int freedByHistory;
    } cases[] = {
        {"history dropped", [](Manager& m) { m.clear(); }, 1},
        {"trimmed", [&](Manager& m) { m.setByteLimit(1), close(m); }, 1},
        {"deletion undone, then the future dropped", [&](Manager& m) { m.undo(), close(m); }, 0},
        {"deletion undone, then all dropped", [](Manager& m) { m.undo(), m.clear(); }, 0},
        {"everything undone, then the future dropped",
         [&](Manager& m) {
             while (m.undo()) {
             }
             close(m);
         },
         1},
        {"undone and redone, then dropped",
         [](Manager& m) {
             while (m.undo()) {
             }
             while (m.redo()) {
             }
             m.clear();
         },
         1},
    };
    for (const bool oneGroup : {false, true})
        for (const auto& test : cases) {
            SCOPED_TRACE(test.name);
            int freed = 0;
            auto* life = new Life(freed);
            {
                Manager manager;
                const auto next = [&] {
                    // Either splits the three edits into steps of their own or leaves them in one
                    // group, where they are undone together.
                    if (!oneGroup) manager.closeGroup(), manager.openGroup("next");
                };
                // The manager lives in this block, so the count below also includes what its
                // destructor frees.
                manager.openGroup("first");
                (new Edit(manager.current(), life, Edit::Create))->doIt();
                next();
                (new Edit(manager.current(), life, Edit::Change))->doIt();
                next();
                (new Edit(manager.current(), life, Edit::Delete))->doIt();
                manager.closeGroup();
                test.end(manager);
            }
            // With one group, undoing the deletion undoes the creation too.
            const int expected = oneGroup ? 1 : test.freedByHistory;
            EXPECT_EQ(freed, expected);
            // The model would own the record now, and the test stands in for it.
            if (!freed) delete life;
        }
}

TEST(Undo, CommandsCantRecordWhileHistoryIsReplayedOrDropped) {
    qxUndo::Manager manager;
    struct Meddle : qxUndo::Command {
        Meddle(qxUndo::Manager& manager) : Command(manager.current()), manager(manager) {}
        ~Meddle() override { meddle(); }
        // The first run happens while the group is recording, when the manager may be used. From
        // the redo on it has to refuse.
        bool apply() override { return !hasBeenDone() || meddle(); }
        bool undo() override { return meddle(); }
        bool meddle() {
            // While the manager is replaying or dropping, there is no group to record into, and
            // the calls that return nothing must have no effect. Had clear worked here, it would
            // have destroyed the command that is running.
            EXPECT_EQ(manager.openGroup("inside"), nullptr);
            EXPECT_EQ(manager.current(), nullptr);
            manager.closeGroup();
            manager.noteUnrecordedChange();
            manager.clear();
            // True when both are refused, so the outer undo or redo counts as a success only then.
            return !manager.undo() && !manager.redo();
        }
        qxUndo::Manager& manager;
    };
    for (int i = 0; i < 2; ++i) {
        manager.openGroup("group");
        (new Meddle(manager))->doIt();
        manager.closeGroup();
    }
    EXPECT_TRUE(manager.undo());
    EXPECT_TRUE(manager.redo());
    EXPECT_TRUE(manager.undo());
    EXPECT_TRUE(manager.canUndo());
    // Destroys one step that is done and one that is undone; both destructors meddle as well.
    manager.clear();
    EXPECT_FALSE(manager.canUndo() || manager.canRedo());
    EXPECT_EQ(manager.bytesUsed(), 0u);
}

TEST(Undo, EmptyGroupsLeaveNoTrace) {
    qxUndo::Manager manager;
    manager.openGroup("outer");
    manager.openGroup("inner");
    manager.closeGroup();
    manager.closeGroup();
    // A step without commands would make an undo that changes nothing.
    EXPECT_FALSE(manager.canUndo());
}

// Groups 1 to 4 each need a record of their own; 2 and 4 also need the shared one.
TEST(Undo, FreedRecordEndsTheGroupsThatNeedIt) {
    // Only the addresses matter; the values are never read.
    int records[5], shared;
    const struct {
        const char* name;
        int undone;
        const void* freed;
        int canUndo, canRedo;
    } cases[] = {
        {"the oldest", 0, &records[1], 3, 0},
        {"one in the middle takes its elders along", 0, &records[3], 1, 0},
        {"the newest use counts", 0, &shared, 0, 0},
        {"nobody's", 0, &records[0], 4, 0},
        {"the future can stay", 1, &records[2], 1, 1},
        {"the future can't stay", 1, &records[4], 0, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        qxUndo::Manager manager;
        std::string text;
        for (int i = 1; i <= 4; ++i) {
            manager.openGroup("group");
            (new Append(manager.current(), text, 'x'))->doIt();
            // Says that the open group can't be replayed without this record.
            manager.declare(&records[i]);
            if (i % 2 == 0) manager.declare(&shared);
            manager.closeGroup();
        }
        for (int i = 0; i < test.undone; ++i) manager.undo();
        // Drops the newest group that needs the record together with all older ones, as those
        // can't be reached past the gap. With groups 1 to 4 done, freeing the record of 3 leaves
        // just 4. With 4 undone, freeing the record of 4 leaves nothing, while freeing that of 2
        // leaves 3 to undo and 4 to redo.
        manager.forget(test.freed);
        int redone = 0, undone = 0;
        while (manager.redo()) ++redone;
        while (manager.undo()) ++undone;
        EXPECT_EQ(redone, test.canRedo);
        // The undo loop also takes back what was just redone, so that is subtracted. In "the
        // future can stay" one is redone and two are undone, which leaves the one that could be
        // undone at first.
        EXPECT_EQ(undone - redone, test.canUndo);
    }
}

TEST(Undo, AGroupThatIsReplayedHidesNoLaterUse) {
    int record = 0;
    qxUndo::Manager manager;
    struct Use : qxUndo::Command {
        Use(qxUndo::Manager& manager, int& record)
            : Command(manager.current()), manager(manager), record(record) {}
        // Declares on each run, so undo and redo name the record again and not just the recording.
        bool apply() override { return manager.declare(&record), true; }
        bool undo() override { return apply(); }
        qxUndo::Manager& manager;
        int& record;
    };
    for (int i = 0; i < 2; ++i) {
        manager.openGroup("use");
        (new Use(manager, record))->doIt();
        manager.closeGroup();
    }
    manager.undo();
    manager.undo();
    // The first step declares the record anew while the second is still undone. That must not make
    // the first count as its newest use, or forgetting the record would leave the second to be
    // redone without it.
    manager.redo();
    manager.forget(&record);
    EXPECT_FALSE(manager.canRedo()) << "it needs the record";
}

/// A step that has a record to itself, and frees it when it goes.
struct Holds : qxUndo::Command {
    Holds(qxUndo::Manager& manager, int& record)
        : Command(manager.current()), manager(manager), record(record) {}
    // Calls back into the manager while that is dropping steps, so one forget can set off another.
    ~Holds() override { manager.forget(&record); }
    bool apply() override { return true; }
    bool undo() override { return true; }
    qxUndo::Manager& manager;
    int& record;
};

// An old step alone keeps a record that has left the scene for good, and a younger one has worked on it.
TEST(Undo, StepsGoWithWhatAnOlderOneHasFreed) {
    int record = 0, other = 0;
    std::string text;
    qxUndo::Manager manager;
    manager.openGroup("keep");
    (new Holds(manager, record))->doIt();
    // Gives the test a way to drop this step from outside, without naming the record that it
    // holds.
    manager.declare(&other);
    manager.closeGroup();
    for (const bool isUser : {true, false}) {
        manager.openGroup("use");
        (new Append(manager.current(), text, 'x'))->doIt();
        // The first of the two younger steps uses the record and the second doesn't.
        if (isUser) manager.declare(&record);
        manager.closeGroup();
    }
    // The oldest step goes, and its destructor frees the record, which takes the next one along.
    // The last step needs neither and can still be undone.
    manager.forget(&other);
    EXPECT_TRUE(manager.undo());
    EXPECT_FALSE(manager.canUndo()) << "it needs the record";
}

// Such as the parent of a node, when programs edit while an undo is followed.
TEST(Undo, StepsGoWithWhatAnUndoneOneHasFreed) {
    for (const bool isNamed : {false, true}) {
        int record = 0;
        std::string text;
        qxUndo::Manager manager;
        manager.openGroup("make");
        (new Holds(manager, record))->doIt();
        manager.declare(&record);
        manager.closeGroup();
        manager.undo();
        // Recording over the undone step drops it, and its destructor forgets the record that the
        // new step may have named.
        manager.openGroup("use");
        (new Append(manager.current(), text, 'x'))->doIt();
        if (isNamed) manager.declare(&record);
        manager.closeGroup();
        // The new step is lost if it named the record, although it was recorded after the undo.
        EXPECT_EQ(manager.canUndo(), !isNamed);
    }
}

TEST(Undo, AStepTakesUpWhatFollowsFromItLate) {
    struct Add : qxUndo::Command {
        Add(qxUndo::Manager& manager, int& value, int by)
            : Command(manager.current()), value(value), by(by) {}
        bool apply() override { return value += by, true; }
        bool undo() override { return value -= by, true; }
        int &value, by;
    };
    qxUndo::Manager manager;
    int value = 0;
    EXPECT_FALSE(manager.reopenGroup());
    for (const int by : {1, 10}) {
        manager.openGroup("add");
        // A group that is still open can't be reopened, and neither can an empty history above.
        EXPECT_FALSE(manager.reopenGroup());
        (new Add(manager, value, by))->doIt();
        manager.closeGroup();
    }
    ASSERT_TRUE(manager.reopenGroup());
    (new Add(manager, value, 100))->doIt();
    manager.closeGroup();
    EXPECT_EQ(value, 111);
    // The late 100 has joined the step that added 10, so 110 goes at once and 111 becomes 1.
    manager.undo();
    EXPECT_EQ(value, 1);

    // The other step couldn't be done again on top of it: what follows from an undo is taken back before.
    const auto follow = [&] {
        ASSERT_TRUE(manager.reopenGroup());
        (new Add(manager, value, 1000))->doIt();
        manager.closeGroup();
    };
    follow(), follow();
    EXPECT_EQ(value, 2001);
    // Both late additions are taken back first, 2001 to 1, and then the step adds its 10 and 100
    // again.
    manager.redo();
    EXPECT_EQ(value, 111);
    // The redone step is the last one now, so this joins it and goes with it at the next undo.
    follow();
    manager.undo();
    EXPECT_EQ(value, 1);

    follow();
    // A new step makes the late 1000 a lasting part of the first one: 1001 becomes 1006, one undo
    // gives 1001, and the next takes back 1000 and 1 together.
    manager.openGroup("add");
    (new Add(manager, value, 5))->doIt();
    manager.closeGroup();
    manager.undo();
    EXPECT_EQ(value, 1001) << "what the new step found";
    manager.undo();
    EXPECT_EQ(value, 0);
}

TEST(Undo, AnswersToAChangeAreTakenBackBeforeIt) {
    struct Set : qxUndo::Command {
        Set(qxUndo::Manager& manager, int& value, int next)
            : Command(manager.current()), manager(manager), value(value), other(next) {}
        bool apply() override {
            std::swap(value, other);
            // The answer is recorded only when there is an open group. In a replay there is none,
            // so a redo runs the recorded answer and doesn't make a second one.
            if (value == 1 && manager.current()) (new Set(manager, value, 2))->doIt();  // as a listener would
            return true;
        }
        // Swapping again restores the old value only if nothing has changed it since, which is why
        // the answer has to be undone first.
        bool undo() override { return std::swap(value, other), true; }
        qxUndo::Manager& manager;
        int &value, other;
    };
    qxUndo::Manager manager;
    int value = 0;
    manager.openGroup("set");
    (new Set(manager, value, 1))->doIt();
    manager.closeGroup();
    EXPECT_EQ(value, 2);
    // The answer finishes before the change that caused it, but still counts as the later one: 2
    // goes back to 1 and then to 0. The other way round would end at 1.
    manager.undo();
    EXPECT_EQ(value, 0);
    manager.redo();
    EXPECT_EQ(value, 2);
}

}  // namespace
