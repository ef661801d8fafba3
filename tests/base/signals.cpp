/*
 * Sends signals whose handlers disconnect, block, destroy or re-enter the very signal that is
 * calling them, and compares the letters logged with those expected. A table drives one fixture
 * per case: the action runs once, inside the middle handler of the first send, and a second send
 * shows what it left behind. Further tests cover a handler that owns another one's client, plain
 * functions, and receivers that share a client.
 */
#include "base/signals.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace {

using qxRTB::Connection;
using qxRTB::Signal;
using qxRTB::SignalClient;

/// A signal with three handlers that write their letters; the middle one does something first.
struct Fixture {
    std::unique_ptr<Signal<>> signal = std::make_unique<Signal<>>();
    std::unique_ptr<SignalClient> clients[3];
    Connection* connections[3];
    std::function<void()> inTheMiddle;
    std::string log;

    Fixture() {
        for (int i = 0; i < 3; ++i) {
            clients[i] = std::make_unique<SignalClient>();
            connections[i] = signal->connect(clients[i].get(), [this, i, held = std::make_shared<int>(i)] {
                // Clearing the action before it runs lets it send again without recursing for
                // ever, and lets it leave a new action for the nested send. The next line still
                // reads the captured number, so the closure has to outlive its own disconnection.
                if (*held == 1 && inTheMiddle) std::exchange(inTheMiddle, nullptr)();
                log += static_cast<char>('a' + *held);
            });
        }
    }
};

TEST(Signals, HandlersMayTakeApartWhatCallsThem) {
    const struct {
        const char* name;
        void (*act)(Fixture&);
        const char* firstSend;
        const char* secondSend;
    } cases[] = {
        {"itself", [](Fixture& f) { f.connections[1]->disconnect(); }, "abc", "ac"},
        {"the next", [](Fixture& f) { f.connections[2]->disconnect(); }, "ab", "ab"},
        {"the one before", [](Fixture& f) { f.connections[0]->disconnect(); }, "abc", "bc"},
        {"itself and both neighbours",
         [](Fixture& f) {
             for (auto* c : f.connections) c->disconnect();
         },
         "ab", ""},
        {"its client", [](Fixture& f) { f.clients[1].reset(); }, "abc", "ac"},
        {"all", [](Fixture& f) { f.signal->disconnectAll(); }, "ab", ""},
        {"the signal", [](Fixture& f) { f.signal.reset(); }, "ab", ""},
        {"nested send", [](Fixture& f) { f.signal->send(); }, "aabcbc", "abc"},
        {"nested send in which it goes",
         [](Fixture& f) {
             // The outer handler logs its letter after the nested send returns: a, then a, b, c
             // from inside, then the outer b and c make "aabcbc".
             f.inTheMiddle = [&f] { f.connections[1]->disconnect(); };
             f.signal->send();
         },
         "aabcbc", "ac"},
        {"nested send in which the signal goes",
         [](Fixture& f) {
             // Two sends are under way when the signal goes. Each still finishes its b and neither
             // goes on to c, hence "aabb".
             f.inTheMiddle = [&f] { f.signal.reset(); };
             f.signal->send();
         },
         "aabb", ""},
        {"connects another",
         [](Fixture& f) { f.signal->connect(f.clients[0].get(), [&f] { f.log += 'd'; }); }, "abc", "abcd"},
        {"blocks the signal", [](Fixture& f) { f.signal->block(); }, "ab", ""},
        {"blocks the next", [](Fixture& f) { f.connections[2]->block(); }, "ab", "ab"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Fixture f;
        f.inTheMiddle = [&] { test.act(f); };
        f.signal->send();
        EXPECT_EQ(f.log, test.firstSend);
        f.log.clear();
        if (f.signal) f.signal->send();
        EXPECT_EQ(f.log, test.secondSend);
    }
}

// A handler can own the client of the next one: dropping it must not pull the next one from under the send.
TEST(Signals, DroppedHandlerTakesTheNextOneAlong) {
    Signal<> signal;
    SignalClient client;
    int calls = 0;
    Connection* first = nullptr;
    auto owned = std::make_shared<SignalClient>();
    first = signal.connect(&client, [&first, owned] { first->disconnect(); });
    signal.connect(owned.get(), [&] { ++calls; });
    // From here on the first handler's closure holds the last reference, so disconnecting that
    // handler destroys the second one's client in the middle of the send.
    owned.reset();
    signal.connect(&client, [&] { calls += 10; });
    signal.send();
    // 11 would mean that the second handler still ran, 0 that the send broke off before the third.
    EXPECT_EQ(calls, 10);
}

void countGlobal(int& calls) {
    ++calls;
}

TEST(Signals, PlainFunctionsConnectOnce) {
    Signal<int&> signal;
    int calls = 0;
    // Connecting the same function again has to give back the connection it already has.
    EXPECT_EQ(signal.connect(countGlobal), signal.connect(countGlobal));
    signal.send(calls);
    EXPECT_EQ(calls, 1);
    signal.disconnect(countGlobal);
    signal.disconnect(countGlobal);
    signal.send(calls);
    EXPECT_EQ(calls, 1);
}

TEST(Signals, DisconnectsOneReceiver) {
    struct Receiver {
        void take(int value) { sum += value; }
        int sum = 0;
    } a, b;
    Signal<int> signal;
    SignalClient client;
    signal.connect(&client, &a, &Receiver::take);
    signal.connect(&client, &b, &Receiver::take);
    // Both connections have the same client, so the match has to be on the receiver.
    signal.disconnectInstance(&a);
    signal.send(5);
    EXPECT_EQ(a.sum, 0);
    EXPECT_EQ(b.sum, 5);
}

}  // namespace
