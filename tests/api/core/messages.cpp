// Messages to programs: who is called, with what, and what becomes of handlers that aren't accepted.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "events/events.h"
#include "vorel/VoMessage.h"
#include "vorel/VoStatusHandler.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The handlers write what they were told into the shared list heard, and the tests compare that
// list with what an event or sendMessage should have delivered. Their signatures differ, so
// pointer() turns each into the void* that VoMessage registers. The fixture empties heard before a
// test and afterwards takes off what was registered through add(). A handler registered in any
// other way has to be removed by the test itself.
std::vector<std::string> heard;

template <class Function>
void* pointer(Function* function) {
    return reinterpret_cast<void*>(function);
}

void number(int type, int value) {
    heard.push_back(std::to_string(type) + ": " + std::to_string(value));
}
void fileAndKind(int type, const char* file, int kind) {
    heard.push_back(std::to_string(type) + ": " + file + " " + std::to_string(kind));
}
void other(int, int) {
    heard.push_back("other");
}
// Swaps itself for other in the middle of a delivery. Removal goes by the address that was
// registered, which pointer(once) yields again from inside the function.
void once(int type, int) {
    heard.push_back("once");
    VoMessage::removeMessageHandler(type, pointer(once));
    VoMessage::addMessageHandler(type, pointer(other));
}

class Messages : public testing::Test {
 protected:
    void SetUp() override { heard.clear(); }
    void add(int type, void* function) {
        EXPECT_EQ(VoMessage::addMessageHandler(type, function), kSuccess);
        m_added.push_back({type, function});
    }
    // Results are ignored, since a handler may be gone already: the first test removes number
    // itself, and once removes itself.
    void TearDown() override {
        for (const auto& [type, function] : m_added) VoMessage::removeMessageHandler(type, function);
    }

 private:
    std::vector<std::pair<int, void*>> m_added;
};

TEST_F(Messages, TellWhatTheEventTells) {
    add(kLayerAddedMessage, pointer(number));
    add(kBeforeStoreMessage, pointer(fileAndKind));
    // The same function is refused a second time under the same type, so one event calls it once.
    EXPECT_EQ(VoMessage::addMessageHandler(kLayerAddedMessage, pointer(number)), kFailure);
    MSG_send_layer_added(7);
    MSG_send_pre_store("car.wire", 450);
    EXPECT_THAT(heard, ElementsAre("65: 7", "36: car.wire 450"));

    EXPECT_EQ(VoMessage::removeMessageHandler(kLayerAddedMessage, pointer(number)), kSuccess);
    EXPECT_EQ(VoMessage::removeMessageHandler(kLayerAddedMessage, pointer(number)), kFailure);
    heard.clear();
    MSG_send_layer_added(8);
    EXPECT_THAT(heard, IsEmpty());
}

TEST_F(Messages, HandlersMayComeAndGoMeanwhile) {
    add(kLayerDeletedMessage, pointer(once));
    add(kLayerDeletedMessage, pointer(number));
    MSG_send_layer_deleted(1);
    MSG_send_layer_deleted(2);
    // The first event calls once, then number, then other: a handler added during a delivery still
    // takes part in it, behind those already there. The second event finds only number and other.
    EXPECT_THAT(heard, ElementsAre("once", "66: 1", "other", "66: 2", "other"));
    // Registered inside once and not through add(), so TearDown doesn't know of it.
    VoMessage::removeMessageHandler(kLayerDeletedMessage, pointer(other));
}

int passesWanted;
// Counts down while it asks: with passesWanted at 1 it returns 1, then 0, and the update can end.
int wantPasses(int, int) {
    return passesWanted ? passesWanted-- : 0;
}

TEST_F(Messages, HandlersOfTheUpdateAskForFurtherPasses) {
    // Taken before the handler is added, so the test needs only the difference of one pass and no
    // fixed number.
    const unsigned usual = MSG_send_update();
    add(kUpdatePassMessage, pointer(wantPasses));
    passesWanted = 1;
    EXPECT_EQ(MSG_send_update(), usual + 1);
}

TEST_F(Messages, WhatIsNotAcceptedIsReported) {
    void* const handler = pointer(number);
    const int unknown = kFirstUserMessage + 1000;
    const auto send = [](int type, int priority) {
        return VoMessage::sendMessage(type, nullptr, VoMessage::VoPriorityType(priority));
    };
    const int own = VoMessage::addMessageType("reported").type();
    const auto expect = [](int error, VoStatusCode expected, auto call) {
        // Cleared first, so that a number left by an earlier call can't pass for this one's.
        VoStatusHandler::clear();
        EXPECT_EQ(call(), expected) << error;
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), error);
    };
    expect(34000, kFailure, [] { return VoMessage::addMessageHandler(kDagDeletedMessage, nullptr); });
    expect(34002, kInvalidArgument,
           [] { return VoMessage::removeMessageHandler(kDagDeletedMessage, nullptr); });
    // Adding, removing and sending each report a number of their own for these types, and removing
    // answers kInvalidArgument where the other two answer kFailure.
    for (const int type : {-1, 0, 23, 29, unknown}) {
        expect(34001, kFailure, [&] { return VoMessage::addMessageHandler(type, handler); });
        expect(34003, kInvalidArgument, [&] { return VoMessage::removeMessageHandler(type, handler); });
        expect(34004, kFailure, [&] { return send(type, 0); });
    }
    expect(34004, kFailure, [&] { return send(kDagModifiedMessage, 0); });
    expect(34005, kFailure, [&] { return send(own, 1); });
}

// As a prologue, its nonzero result keeps the handler and the epilogue from running, though
// sendMessage still answers kSuccess.
int refuse(int, void*) {
    return 2;
}
// Serves as prologue, handler and epilogue alike, so the length of heard tells how many of the
// three ran. The data must be a terminated string.
int sign(int type, void* data) {
    heard.push_back(static_cast<const char*>(data));
    return 0;
}

TEST_F(Messages, OfTheProgramPassLocksAndPrologue) {
    VoMessageTypeHandle type = VoMessage::addMessageType("Saved");
    ASSERT_TRUE(type.isValid());
    EXPECT_EQ(VoMessage::getMessageType("Saved"), type.type());
    EXPECT_EQ(VoMessage::getMessageType("saved"), -1);
    add(type.type(), pointer(sign));
    type.setPrologue(sign);
    type.setEpilogue(sign);
    char text[] = "hello";
    const auto send = [&] {
        heard.clear();
        EXPECT_EQ(VoMessage::sendMessage(type.type(), text), kSuccess);
        return heard.size();
    };
    EXPECT_EQ(send(), 3u);
    type.setPrologue(refuse);
    EXPECT_EQ(send(), 0u);
    type.setPrologue(nullptr);
    type.setSendLock(5);
    EXPECT_EQ(send(), 0u);
    unsigned char locked = 0;
    EXPECT_EQ(type.sendLock(locked), kSuccess);
    // Set with 5 but read back as 1: the lock is on or off, not a number.
    EXPECT_EQ(locked, 1);
    type.setSendLock(0);
    type.setAddLock(1);
    EXPECT_EQ(VoMessage::addMessageHandler(type.type(), pointer(refuse)), kFailure);
    // The prologue is gone, which leaves the handler and the epilogue. The add lock turns new
    // handlers away but doesn't disturb sending.
    EXPECT_EQ(send(), 2u);

    // A name can be taken once. The second attempt gives a handle of type -1, whose setters fail
    // and don't reach the first type.
    VoMessageTypeHandle taken = VoMessage::addMessageType("Saved");
    EXPECT_FALSE(taken.isValid());
    EXPECT_EQ(taken.type(), -1);
    EXPECT_EQ(taken.setSendLock(1), kFailure);
    EXPECT_EQ(taken.setPrologue(sign), kFailure);
}

}  // namespace
