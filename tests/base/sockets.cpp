/*
 * Runs real connections over the loopback address and checks what reads, writes, waits and accepts
 * report when the peer is slow, silent, closed or absent. Most tests start from a pair of
 * connected sockets and act on one end while they watch the other. Success is an empty error, so
 * EXPECT_FALSE around a call means that it worked.
 */
#include "base/os/sockets.h"

#include <gmock/gmock.h>

#include <chrono>
#include <numeric>
#include <thread>

namespace {

using namespace qxTCP;
using qxUtil::Error;

/// Both ends of one connection.
struct Link {
    Link() {
        // The server chooses its own port, which can be asked for once it listens. It lives only
        // as long as this constructor; the accepted connection has to go on without it.
        Server server;
        EXPECT_FALSE(server.listen());
        near = std::make_unique<ClientSocket>(Address("127.0.0.1:" + std::to_string(server.getPort())));
        // One thread can do both steps, because the system completes a connection to a listening
        // port before anybody accepts it.
        EXPECT_FALSE(near->connect(5));
        EXPECT_FALSE(server.accept(5, far));
    }
    std::unique_ptr<ClientSocket> near;
    std::unique_ptr<Socket> far;
};

TEST(Sockets, LargeBlocksArriveWholeAndUnmixed) {
    Link link;
    static constexpr size_t kBlock = 3'000'000;  // far more than the system buffers
    std::vector<std::thread> writers;
    for (const char letter : {'a', 'b'}) {
        // The letter is captured by value, since the loop variable is gone before the thread is
        // done.
        writers.emplace_back([&link, letter] {
            const std::string block(kBlock, letter);
            size_t sent = 0;
            EXPECT_FALSE(link.near->write(block.data(), block.size(), &sent));
            EXPECT_EQ(sent, kBlock);
        });
    }
    std::string got(2 * kBlock, ' ');
    // Reading has to come before the joins: the writers are stuck until somebody empties the
    // system buffers.
    EXPECT_FALSE(link.far->read(got.data(), got.size()));
    for (std::thread& writer : writers) writer.join();
    const std::string a(kBlock, 'a'), b(kBlock, 'b');
    // Either writer may come first, but a block must not be interrupted by the other one.
    EXPECT_TRUE(got == a + b || got == b + a);
}

TEST(Sockets, ClosedPeerIsReportedAndNothingIsLostBefore) {
    Link link;
    EXPECT_FALSE(link.near->write("last", 4));
    link.near.reset();

    char text[8];
    size_t count = 0;
    // Eight bytes are asked for and four come before the end: the call fails, yet the count still
    // tells how many are valid.
    EXPECT_EQ(link.far->read(text, sizeof text, &count).code(), kPeerClosed);
    EXPECT_EQ(std::string(text, count), "last");

    // The first write after the end may still be taken by the system; without care a later one kills the
    // process.
    Error error;
    for (int i = 0; i < 100 && !error; ++i) {
        error = link.far->write("x", 1);
        // Gives the system time to learn that the peer is gone, so that a later write can fail.
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(error.code(), kPeerClosed);
    // In this mode the same failure is thrown instead of returned.
    link.far->setThrowMode(true);
    EXPECT_THROW(link.far->read(text, 1), Error);
}

TEST(Sockets, TimeLimitsHold) {
    Link link;
    char letter;
    EXPECT_FALSE(link.far->setTimeout(0.02));
    EXPECT_EQ(link.far->read(&letter, 1).code(), kTimedOut);
    // A read that timed out must leave the connection usable.
    EXPECT_FALSE(link.near->write("x", 1));
    EXPECT_FALSE(link.far->read(&letter, 1));

    Server server;
    std::unique_ptr<Socket> nobody;
    ASSERT_FALSE(server.listen());
    // Unlike a read, an accept that runs out of time is no error; the pointer that stays null is
    // the sign.
    EXPECT_FALSE(server.accept(0.02, nobody));
    EXPECT_EQ(nobody, nullptr);
}

TEST(Sockets, CloseEndsAReadOnAnotherThread) {
    Link link;
    std::thread reader([&link] {
        char letter;
        EXPECT_EQ(link.far->read(&letter, 1).code(), kPeerClosed);
    });
    // Lets the reader get into its blocking read before the socket is closed under it. The object
    // itself has to stay until the join, as the reader still uses it.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(link.far->close());
    reader.join();
}

TEST(Sockets, WaitNamesTheReadableOnes) {
    Link quiet, talking, gone;
    const std::vector<Socket*> all = {gone.far.get(), quiet.far.get(), talking.far.get()};
    std::vector<Socket*> readable;
    EXPECT_FALSE(waitReadable(all, 0.01, readable));
    EXPECT_THAT(readable, testing::IsEmpty());

    // A closed peer makes its socket readable too, because a read would return at once with the
    // end.
    gone.near.reset();
    EXPECT_FALSE(talking.near->write("abc", 3));
    // One wait may return as soon as the first of the two is ready, so it is repeated until both
    // are. They are listed in the order in which they were passed in.
    for (int i = 0; i < 100 && readable.size() < 2; ++i) EXPECT_FALSE(waitReadable(all, 5, readable));
    EXPECT_THAT(readable, testing::ElementsAre(gone.far.get(), talking.far.get()));

    char text[8];
    size_t count = 0;
    EXPECT_FALSE(talking.far->readSome(text, sizeof text, count));
    EXPECT_EQ(std::string(text, count), "abc");
}

TEST(Sockets, ConnectFailsWhereNobodyListens) {
    int port;
    {
        Server server;
        ASSERT_FALSE(server.listen());
        port = server.getPort();
        // The port is still taken by the first server, so the second can't listen and has no port
        // to name. Both are gone at the end of the block, which leaves the port without a
        // listener.
        Server second(port);
        EXPECT_TRUE(second.listen());
        EXPECT_EQ(second.getPort(), 0);
    }
    for (const std::string& endpoint :
         {"localhost:" + std::to_string(port), std::string("localhost"), std::string("localhost:"),
          std::string("localhost:port"), std::string()}) {
        // With round brackets outside, this line would declare a function.
        ClientSocket socket{Address(endpoint)};
        EXPECT_TRUE(socket.connect(5)) << endpoint;
    }
}

}  // namespace
