/*
 * Checks how edits are recorded in groups, undone and redone, and which events make the history
 * unusable. Edits run through command objects that hold the value a field had and exchange it with
 * the field's. The fixture clears the shared manager around each test, and inGroup() opens and
 * closes the group that makes edits one undoable step.
 */
#include "application/undo.h"

#include <gtest/gtest.h>

#include <array>

#include "application/undo_data.h"

namespace {

using namespace qxHearthBase;

/// The history is the process's own: every test starts and ends with none.
class ApplicationUndo : public testing::Test {
 protected:
    ApplicationUndo() { manager->clear(); }
    ~ApplicationUndo() override {
        // Recording can be switched off for the whole process, so it is switched on again even if
        // a test stopped halfway.
        VO_undo_creation_disable(false);
        manager->clear();
    }
    template <class Edit>
    void inGroup(Edit edit) {
        manager->openGroup("test");
        edit();
        manager->closeGroup();
    }
    qxUndo::Manager* manager = qxUndo::getInstalledManager();
};

struct Handle : UndoCmdDataMixin {
    const void* editedRecord() const override { return nullptr; }
};

TEST_F(ApplicationUndo, DataObjectsKeepWhatTheyFind) {
    int degree = 3, flags = 0x12800;
    std::array<double, 3> point{1, 2, 3};
    const std::array<double, 3> moved{4, 5, 6};
    const Handle handle;
    inGroup([&] {
        handle.runData(&degree, 5);
        // No bits are set and all but 0x800 are kept: 0x12800 becomes 0x12000.
        handle.runFlags(&flags, 0, ~0x800u);
        handle.runArray(point.data(), moved);
    });
    EXPECT_EQ(degree, 5);
    EXPECT_EQ(flags, 0x12000);
    EXPECT_EQ(point, moved);
    manager->undo();
    EXPECT_EQ(degree, 3);
    EXPECT_EQ(flags, 0x12800);
    EXPECT_EQ(point[2], 3);

    degree = 4;  // what the field held just before a redo is what the next undo restores
    manager->redo();
    EXPECT_EQ(degree, 5);
    manager->undo();
    EXPECT_EQ(degree, 4);

    // Outside a group the value is still written.
    handle.runData(&degree, 7);
    EXPECT_EQ(degree, 7);
}

TEST_F(ApplicationUndo, ListCommandUndoesBackwards) {
    int field = 1;
    short off = 2;
    inGroup([&] {
        auto* command = new UndoCmdDataList(undoGetGroup(), nullptr);
        command->append(&field, 2);
        // The same field twice: the values kept are 1 and then 2. Undoing has to begin with the
        // later one, as going forwards would leave 2 in the field.
        command->append(&field, 3);
        command->append(std::make_unique<UndoData<short>>(&off, short(-1), false));
        command->doIt();
    });
    EXPECT_EQ(field, 3);
    manager->undo();
    EXPECT_EQ(field, 1);
    EXPECT_EQ(off, 2);
}

// Reports an unsupported change while it is applied, undone and destroyed. The destructor matters
// because clearing the history may also destroy commands.
TEST_F(ApplicationUndo, OnlyChangesNobodyAnswersForEndTheHistory) {
    struct Steal : ModelCommand<Steal> {
        using ModelCommand::ModelCommand;
        ~Steal() override { VO_undo_call_unsupported("free"); }
        bool apply() override { return VO_undo_call_unsupported("steal"), true; }
        bool undo() override { return VO_undo_call_unsupported("give back"), true; }
    };
    int field = 0;
    const Handle handle;
    const struct {
        const char* name;
        std::function<void()> act;
        // Whether the edit recorded before the case can still be undone afterwards.
        bool historyStays;
    } cases[] = {
        {"outside", [] { VO_undo_call_unsupported("steal"); }, false},
        {"values only", [] { VO_undo_call_unsupported("write", false); }, true},
        {"in a recorded command", [&] { inGroup([] { runCommand<Steal>(); }); }, true},
        {"in a command that isn't recorded", [] { runCommand<Steal>(); }, true},
        {"in a group", [&] { inGroup([] { VO_undo_call_unsupported("steal"); }); }, false},
        {"recording suspended",
         [] {
             VO_undo_creation_disable(true);
             VO_undo_call_unsupported("steal");
             VO_undo_creation_disable(false);
         },
         true},
        {"a recorded record is freed", [&] { undoForget(&field); }, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        manager->clear();
        // Gives each case a history that can be undone, so that a false canUndo() can only come
        // from the act. The address of the field also stands for the record, which the last case
        // forgets.
        inGroup([&] { runCommand<UndoCmdData>(&field, std::make_unique<UndoData<int>>(&field, 1)); });
        test.act();
        EXPECT_EQ(manager->canUndo(), test.historyStays);
    }
}

}  // namespace
