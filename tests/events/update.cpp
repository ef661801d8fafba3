/*
 * Checks in which order an update cycle raises its signals, and how requests made by handlers
 * change its course. The fixture listens to four signals; its handlers write a letter, keep the
 * cycle's number and then run what the test has put into start, prepass or pass, so that a test
 * steers the cycle from inside. Afterwards the letters are compared. Pending flag, suspension and
 * undo group live outside the fixture, so tests that open a group close it again.
 */
#include <gtest/gtest.h>

#include "application/application.h"
#include "application/undo.h"
#include "base/signals.h"
#include "events/events.h"
#include "system/nesting.h"

namespace {

/// Writes down the cycle's events: S start, P pre-pass, U update pass, E end.
struct UpdateCycle : testing::Test, qxRTB::SignalClient {
    UpdateCycle() {
        MSG_signal_update().connect(this, [this](int, int number) { note('S', number, start); });
        MSG_signal_update_prepass().connect(this, [this](int, int number) { note('P', number, prepass); });
        MSG_signal_update_pass().connect(this, [this](int, int number) { note('U', number, pass); });
        MSG_signal_update_done().connect(this, [this](int, int number) { note('E', number, {}); });
    }
    void note(char event, int number, const std::function<void()>& act) {
        // The letter goes down before the action runs, so the letters of a cycle started by that
        // action come after it.
        events += event;
        serial = number;
        if (act) act();
    }
    // The count lives in the closure, and the first call swaps it for zero. Later calls thus ask
    // for no passes, which lets the cycle end.
    static std::function<void()> requestOnce(int count) {
        return [count]() mutable { MSG_requestUpdatePass(std::exchange(count, 0)); };
    }

    std::string events;
    int serial = 0;
    std::function<void()> start, prepass, pass;
};

TEST_F(UpdateCycle, RepeatsPassesForAsLongAsHandlersAsk) {
    EXPECT_EQ(MSG_send_update(), 0u);
    EXPECT_EQ(std::exchange(events, ""), "SPUE");

    prepass = requestOnce(1);
    EXPECT_EQ(MSG_send_update(), 1u);
    EXPECT_EQ(std::exchange(events, ""), "SPPUE");

    prepass = nullptr;
    pass = requestOnce(3);
    // Three passes are asked for and three are reported, yet the letters show a single repeat of
    // PU: the result is the number asked for, not the number run.
    EXPECT_EQ(MSG_send_update(), 3u);
    EXPECT_EQ(std::exchange(events, ""), "SPUPUE");
}

TEST_F(UpdateCycle, DoesNothingWhileSuspended) {
    MSG_send_update();
    const int before = serial;
    events.clear();

    MSG_suspendUpdates();
    MSG_suspendUpdates();
    EXPECT_TRUE(MSG_isUpdateSuspended());
    EXPECT_EQ(MSG_send_update(), 0u);
    EXPECT_EQ(events, "");
    MSG_resumeUpdates();
    MSG_resumeUpdates();
    // The send refused above is made up for once: after the second resume a single cycle has run,
    // and the number has grown by one.
    EXPECT_EQ(events, "SPUE");
    EXPECT_EQ(serial, before + 1);
}

TEST_F(UpdateCycle, ClearsPendingWorkUnlessAHandlerKeepsIt) {
    qxHearthBase_set_update_pending();
    pass = MSG_keepUpdatePending;
    MSG_sendUpdateIfPending();
    EXPECT_TRUE(qxHearthBase_get_update_pending());
    pass = nullptr;
    MSG_sendUpdateIfPending();
    EXPECT_FALSE(qxHearthBase_get_update_pending());
    events.clear();
    EXPECT_EQ(MSG_sendUpdateIfPending(), 0u);
    EXPECT_EQ(events, "");
}

TEST_F(UpdateCycle, RecordsNothingForUndoAndLeavesRecordingAsItWas) {
    auto* manager = qxUndo::getInstalledManager();
    manager->openGroup("update");
    pass = [] { EXPECT_EQ(qxHearthBase::undoGetGroup(), nullptr); };
    MSG_send_update();
    EXPECT_NE(qxHearthBase::undoGetGroup(), nullptr);
    {
        // With recording already off, the cycle must leave it off when it ends instead of
        // switching it on.
        const qxHearthBase::Unrecorded unrecorded;
        MSG_send_update();
        EXPECT_EQ(qxHearthBase::undoGetGroup(), nullptr);
    }
    manager->closeGroup();
}

// The inner cycle must neither swallow what was asked of the outer one nor let its changes be recorded.
TEST_F(UpdateCycle, SurvivesACycleInsideIt) {
    auto* manager = qxUndo::getInstalledManager();
    manager->openGroup("update");
    qxHearthBase_set_update_pending();
    pass = [this] {
        pass = nullptr;
        MSG_requestUpdatePass(2);
        MSG_keepUpdatePending();
        // The two passes were asked for before this call, so they belong to the outer cycle: the
        // inner one reports 0, the outer one 2.
        EXPECT_EQ(MSG_send_update(), 0u);
        EXPECT_EQ(qxHearthBase::undoGetGroup(), nullptr);
    };
    EXPECT_EQ(MSG_send_update(), 2u);
    EXPECT_EQ(events,
              "SPU"
              "SPUE"
              "PUE");
    EXPECT_TRUE(qxHearthBase_get_update_pending());
    manager->closeGroup();
    MSG_send_update();
}

// Programs may read a scene aside while they hear of an update: what comes up to date there belongs to no step.
TEST_F(UpdateCycle, TellsWhetherAProgramWithinItRecords) {
    auto* manager = qxUndo::getInstalledManager();
    manager->openGroup("update");
    bool isWithin = false, isRecorded = true;
    pass = [&] {
        // The same handler serves both cycles. The flag sends the inner call to the check; without
        // it each cycle would start another.
        if (isWithin) {
            EXPECT_EQ(MSG_isCycleRecorded(), isRecorded);
            return;
        }
        isWithin = true;
        const nesting::ProgramAtWork program;
        const qxHearthBase::Recording recording(isRecorded);
        MSG_send_update();
        isWithin = false;
    };
    MSG_send_update();
    isRecorded = false;
    MSG_send_update();
    EXPECT_TRUE(MSG_isCycleRecorded());
    manager->closeGroup();
}

}  // namespace
