#include <gmock/gmock.h>

#include <chrono>
#include <future>
#include <thread>

#include "bridge/frames.h"
#include "vorel/VantorConnector.h"

using namespace qxVantor;
using Clock = std::chrono::steady_clock;

namespace {

/// The other end, which does what a test says.
class Peer {
 public:
    explicit Peer(std::function<void(qxTCP::Socket&)> talk) {
        EXPECT_FALSE(m_server.listen());
        m_thread = std::thread([this, talk = std::move(talk)] {
            std::unique_ptr<qxTCP::Socket> socket;
            m_server.accept(10, socket);
            if (socket) talk(*socket);
        });
    }
    ~Peer() { m_thread.join(); }
    std::string place() const { return "127.0.0.1:" + std::to_string(m_server.getPort()); }

 private:
    qxTCP::Server m_server;
    std::thread m_thread;
};

std::vector<char> bytes(const std::string& text) {
    return {text.begin(), text.end()};
}
/// Without what only keeps the connection alive.
std::vector<char> nextMessage(qxTCP::Socket& socket) {
    std::vector<char> message;
    while (message.empty() && !readFrame(socket, message)) {
    }
    return message;
}
void greet(qxTCP::Socket& socket, const std::string& answer = "\1") {
    std::vector<char> settings;
    readFrame(socket, settings);
    EXPECT_EQ(settings.size(), 43u);
    writeFrame(socket, {});  // the connection is alive
    writeFrame(socket, bytes(answer));
}

TEST(Sessions, PassOverWhatKeepsThemAlive) {
    const Peer peer([](qxTCP::Socket& socket) {
        for (int i = 0; i < 3; ++i) writeFrame(socket, {});
        std::vector<char> question;
        readFrame(socket, question);
        writeFrame(socket, question);
        readFrame(socket, question);  // until it ends
    });
    TcpSession session;
    ASSERT_TRUE(session.openSynchronous(peer.place()));
    EXPECT_FALSE(session.openSynchronous("nowhere:1")) << "it is open";
    std::error_code error;
    EXPECT_FALSE(session.waitForData(50, error));
    EXPECT_FALSE(error);
    ASSERT_TRUE(session.write(bytes("what")));
    EXPECT_TRUE(session.waitForData(5000, error));
    std::vector<char> answer;
    ASSERT_TRUE(session.read(answer));
    EXPECT_EQ(answer, bytes("what"));
    session.close();
    EXPECT_FALSE(session.isOpened() || session.isConnected() || session.read(answer) ||
                 session.write(answer));
    EXPECT_FALSE(session.waitForData(5000, error));
    EXPECT_TRUE(error);
}

TEST(Sessions, TakeNoMemoryForWhatDoesntCome) {
    for (const uint32_t length : {0x7fffffffu, 0xffffffffu}) {
        const Peer peer([&](qxTCP::Socket& socket) { socket.write(&length, sizeof length); });
        TcpSession session;
        ASSERT_TRUE(session.openSynchronous(peer.place()));
        const auto start = Clock::now();
        std::vector<char> payload;
        EXPECT_FALSE(session.read(payload));
        EXPECT_LE(payload.capacity(), size_t(1) << 20);
        EXPECT_LT(Clock::now() - start, std::chrono::seconds(5));
        EXPECT_FALSE(session.isOpened());
    }
}

TEST(Sessions, CollectOnTheirOwnThread) {
    std::promise<void> isRead;
    const Peer peer([&](qxTCP::Socket& socket) {
        for (const char* each : {"a", "", "b"}) writeFrame(socket, bytes(each));
        isRead.get_future().wait();
    });
    TcpSession session;
    std::atomic<int> came = 0, connected = 0, left = 0;
    session.onConnected.connect([&] { ++connected; });
    session.onDisconnected.connect([&] { ++left; });
    session.onDataReceived.connect([&] {
        if (++came == 2) isRead.set_value();
    });
    ASSERT_TRUE(session.open(peer.place()));
    for (int i = 0; i < 500 && session.isOpened(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(session.isOpened()) << "the other end has gone";
    EXPECT_EQ(session.popData(), bytes("a"));
    EXPECT_EQ(session.popData(), bytes("b"));
    EXPECT_TRUE(session.popData().empty());
    EXPECT_TRUE(connected == 1 && left == 1);
    ASSERT_TRUE(session.open("127.0.0.1:1")) << "nobody is there, as it will find out";
    session.close();
    EXPECT_TRUE(connected == 1 && left == 1);
}

TEST(Connectors, TellRefusalFromSilence) {
    for (const std::string answer : {"\1 and more", "\2", ""}) {
        const Peer peer([&](qxTCP::Socket& socket) {
            std::vector<char> settings;
            if (answer.empty()) return;
            greet(socket, answer);
            readFrame(socket, settings);
        });
        VantorRunnerConnector connector;
        std::vector<ConnectionState> states;
        connector.onStateChanged.connect([&](ConnectionState state) { states.push_back(state); });
        connector.setEndpoing(peer.place());
        EXPECT_EQ(connector.open(), answer[0] == 1);
        EXPECT_EQ(connector.isOpened(), answer[0] == 1);
        EXPECT_EQ(states.size(), answer.empty() ? 0u : 1u);
        EXPECT_EQ(connector.getCurrentState() == ConnectionState::Refused, answer[0] == 2);
        connector.close();
    }
}

TEST(Connectors, CancelAndGoOn) {
    std::vector<char> cancelled;
    const Peer peer([&](qxTCP::Socket& socket) {
        greet(socket);
        const std::vector<char> first = nextMessage(socket);
        cancelled = nextMessage(socket);
        const std::vector<char> second = nextMessage(socket);
        writeFrame(socket, first);  // too late
        writeFrame(socket, second);
        nextMessage(socket);
    });
    VantorRunnerConnector connector;
    connector.setEndpoing(peer.place());
    ASSERT_TRUE(connector.open());
    const int handler = connector.onWait.connect([&] { connector.cancelLastRequest(); });
    EXPECT_FALSE(connector.setSessionId({1}));
    connector.onWait.disconnect(handler);
    const auto next = connector.setSessionId({2});
    ASSERT_TRUE(next);
    EXPECT_THAT(cancelled, testing::ElementsAre(char(200), 2, 0, 0, 0, 40, 100));
    EXPECT_EQ(next->getId(), 3);
    connector.close();
}

}  // namespace
