/*
 * Sends bytes through ioBufferedStreamOutput with checksum, compression and async work switched on
 * and off, and reads them back through ioBufferedStreamInput over files, memory and sockets.
 * Writer and reader have to switch at the same place in the stream, so `turn` is called on both
 * sides wherever plain text meets packed bytes. `packed` and `verify` split that round trip in
 * memory, which lets the checksum tests damage the bytes in between.
 */
#include "packets/streams.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <numeric>
#include <random>
#include <thread>

#include "base/os/files.h"
#include "base/os/sockets.h"
#include "base/os/streams.h"

namespace {

/// Half of it repeats itself, half of it can't be compressed.
std::string content(size_t size) {
    // The generator starts from a fixed seed, so calls with the same size give the same bytes.
    // content(90) is 45 random bytes followed by 45 times 'a'.
    std::string bytes(size, 'a');
    std::mt19937 random(1);
    for (size_t i = 0; i < size / 2; ++i) bytes[i] = static_cast<char>(random());
    return bytes;
}

struct Switches {
    bool checksum, compress, async;
};
// The order matters: the checksum tests take entry 0 (checksum alone) and entry 2 (checksum and
// compression) by number.
constexpr Switches kSwitches[] = {
    {true, false, false}, {false, true, false}, {true, true, false}, {true, true, true}, {true, false, true}};

// Given an empty `{}` it turns all three off, which ends the packed part and leads back to plain
// text.
template <class Stream>
void turn(Stream& stream, const Switches& on) {
    stream.checksum(on.checksum);
    stream.compress(on.compress);
    stream.async(on.async);
}

class File : public testing::Test {
 protected:
    ~File() override { std::filesystem::remove(path); }
    const std::string path = qxOS::CreateTemporaryFileName();
};

TEST_F(File, TextStandsAroundPackedBytes) {
    const std::string bytes = content(3'000'000);
    for (const Switches& on : kSwitches) {
        int64_t start = 0;
        int64_t written = 0;
        ioBufferedStreamOutput out;
        out.associateProgressFunction([&](int passed) { written += passed; });
        ASSERT_TRUE(out.openFile(path));
        out.printf("%s %d\n", "version", 1);
        // Noted before anything is turned on, so that the reader can seek to the first packed byte
        // later.
        start = out.tell();
        turn(out, on);
        // Pieces grow as 1, 4, 13, 40, while the reader below asks for 1, 9, 25, 57, so that reads
        // and writes don't share their borders. `at` moves on by the old size before the size
        // grows.
        for (size_t at = 0, size = 1; at < bytes.size(); at += size, size = size * 3 + 1)
            out.writeData(bytes.data() + at, static_cast<int64_t>(std::min(size, bytes.size() - at)));
        turn(out, {});
        out.writeString("end\n");
        out.close();
        ASSERT_TRUE(out.isGood());
        // Progress on the way out counts the bytes handed over, not the packed ones: 3,000,000,
        // and 14 for the lines "version 1\n" (10) and "end\n" (4).
        EXPECT_EQ(written, static_cast<int64_t>(bytes.size()) + 14);
        // The 1,500,000 random bytes can't shrink and the run of 'a' nearly vanishes, so only
        // compressed files stay below the limit.
        EXPECT_EQ(ioBufferedStreamInput::fileSize(path) < 1'700'000, on.compress);

        int64_t passed = 0;
        ioBufferedStreamInput in;
        in.associateProgressFunction([&](int more) { passed += more; });
        ASSERT_TRUE(in.openFile(path));
        char line[100];
        EXPECT_EQ(in.readLine(line, sizeof(line)), 10);
        EXPECT_STREQ(line, "version 1\n");
        std::string back(bytes.size(), 0);
        turn(in, on);
        for (size_t at = 0, size = 1; at < back.size(); at += size, size = size * 2 + 7)
            in.readData(back.data() + at, static_cast<int64_t>(std::min(size, back.size() - at)));
        EXPECT_TRUE(back == bytes);
        // The packed part ends as if the file did. Turning the switches off lifts that end, and
        // the text behind it can be read.
        EXPECT_EQ(in.readChar(), -1);
        EXPECT_EQ(in.getStatus(), ioStreamEnd);
        turn(in, {});
        EXPECT_EQ(in.readLine(line, sizeof(line)), 4);
        EXPECT_EQ(in.readChar(), -1);
        // On the way in it is the bytes of the file that are counted, packed as they are.
        EXPECT_EQ(passed, ioBufferedStreamInput::fileSize(path));

        // Back to the packed bytes, left early this time.
        ASSERT_TRUE(in.seek(start));
        turn(in, on);
        EXPECT_EQ(in.readData(back.data(), 1000), 1000);
        EXPECT_TRUE(back.compare(0, 1000, bytes, 0, 1000) == 0);
        // Only 1000 bytes were taken. Turning off has to skip what is left of the packed part, or
        // the next line would come from the middle of it.
        turn(in, {});
        EXPECT_EQ(in.readLine(line, sizeof(line)), 4);
        EXPECT_STREQ(line, "end\n");
        EXPECT_TRUE(in.isGood());
    }
}

std::string packed(const std::string& bytes, const Switches& on) {
    qxOS::MemoryIOStream memory(1 << 20);
    ioBufferedStreamOutput out;
    out.openIOStream(memory);
    turn(out, on);
    out.writeData(bytes.data(), static_cast<int64_t>(bytes.size()));
    // Closing comes before the blocks are taken, so that nothing is still held back in the
    // stream's buffer.
    out.close();
    std::string result;
    for (const auto& block : memory.takeBlocks()) result.append(block->getData(), block->getSize());
    return result;
}

/// Reads to the end and answers the status.
int verify(const std::string& bytes, const Switches& on) {
    qxOS::MemoryIOStream memory(1 << 20);
    size_t done = 0;
    memory.write(bytes.data(), bytes.size(), done);
    memory.seek(0);
    ioBufferedStreamInput in;
    in.openIOStream(memory);
    turn(in, on);
    char block[4096];
    // Both the end (0) and a failure (negative) leave the loop; the status tells them apart.
    while (in.readData(block, sizeof(block)) > 0) {
    }
    in.close();
    return in.getStatus();
}

/// A verifying reader need not unpack.
TEST(Checksum, FindsEveryChangedBitAndEveryCut) {
    const std::string good = packed(std::string(60, 'x') + content(90), {true, true, false});
    ASSERT_EQ(verify(good, {true, false, false}), ioStreamEnd);
    for (const Switches& on : {kSwitches[0], kSwitches[2]}) {
        for (size_t bit = 0; bit < good.size() * 8; ++bit) {
            std::string bad = good;
            // Bit 13, for example, is in byte 1 with the mask 32.
            bad[bit / 8] = static_cast<char>(bad[bit / 8] ^ (1 << bit % 8));
            // Statuses above ioStreamEnd stand for failures, so neither a good status nor a plain
            // end passes here.
            ASSERT_GT(verify(bad, on), ioStreamEnd) << "bit " << bit;
        }
        for (size_t size = 1; size < good.size(); ++size)
            ASSERT_GT(verify(good.substr(0, size), on), ioStreamEnd) << "cut to " << size;
    }
}

/// Whole blocks are sound by themselves: their order has to count too.
TEST(Checksum, FindsExchangedAndMissingBlocks) {
    const std::string good = packed(content(3'000'000), {true, false, false});
    constexpr size_t kMark = 8;
    uint32_t stored = 0;
    // After the 8 leading bytes comes the first block. The count of its stored bytes is at offset
    // 4 in it, and 16 further bytes belong to the block, so the second one starts at 8 + 16 +
    // stored.
    std::memcpy(&stored, good.data() + kMark + 4, sizeof(stored));
    const size_t block = 16 + stored;
    // There must be something behind the second block, so that the exchange happens within the
    // stream and not at its end.
    ASSERT_LT(kMark + 2 * block, good.size());
    const std::string mark = good.substr(0, kMark);
    const std::string first = good.substr(kMark, block);
    const std::string second = good.substr(kMark + block, block);
    const std::string rest = good.substr(kMark + 2 * block);
    ASSERT_EQ(verify(mark + first + second + rest, kSwitches[0]), ioStreamEnd);
    EXPECT_EQ(verify(mark + second + first + rest, kSwitches[0]), ioStreamMismatch);
    EXPECT_EQ(verify(mark + first + rest, kSwitches[0]), ioStreamMismatch);
}

TEST(Streams, TravelThroughSockets) {
    const std::string bytes = content(1'000'000);
    qxTCP::Server server;
    ASSERT_FALSE(server.listen());
    // The port is known only once the server listens. The client lives outside the thread, so its
    // connection outlasts the output stream that is closed there.
    qxTCP::ClientSocket client(qxTCP::Address("127.0.0.1:" + std::to_string(server.getPort())));
    std::thread sender([&] {
        ASSERT_FALSE(client.connect(10));
        ioBufferedStreamOutput out;
        out.openSocket(client);
        out.writeString("@\n");
        turn(out, {true, true, false});
        out.writeData(bytes.data(), static_cast<int64_t>(bytes.size()));
        out.close();
        EXPECT_TRUE(out.isGood());
    });
    std::unique_ptr<qxTCP::Socket> socket;
    server.accept(10, socket);
    ASSERT_TRUE(socket);
    ioBufferedStreamInput in;
    in.openSocket(*socket);
    char line[10];
    EXPECT_EQ(in.readLine(line, sizeof(line)), 2);
    turn(in, {true, true, false});
    std::string back(bytes.size(), 0);
    // The other side stays connected: the reader must not wait for more than was sent.
    EXPECT_EQ(in.readData(back.data(), static_cast<int64_t>(back.size())), static_cast<int64_t>(back.size()));
    EXPECT_TRUE(back == bytes);
    // The end is told by the packed stream itself, as the connection is still open.
    EXPECT_EQ(in.readChar(), -1);
    EXPECT_EQ(in.getStatus(), ioStreamEnd);
    sender.join();
}

TEST(Streams, FailuresStay) {
    ioBufferedStreamInput in;
    EXPECT_FALSE(in.openFile("/nowhere/at/all"));
    char byte = 0;
    // A stream that couldn't be opened answers reads with a negative count, not with 0 as at an
    // end.
    EXPECT_LT(in.readData(&byte, 1), 0);
    EXPECT_GT(in.getStatus(), ioStreamEnd);

    ioBufferedStreamOutput out;
    EXPECT_FALSE(out.openFile("/nowhere/at/all"));
    // The same object can be opened again after a failure. On Linux this device opens normally and
    // refuses every write for lack of space.
    ASSERT_TRUE(out.openFile("/dev/full"));
    out.writeString("x");
    // A single byte may wait in the buffer until now, so the failure may show only on closing, and
    // the status has to keep it.
    out.close();
    EXPECT_NE(out.getStatus(), ioStreamGood);
}

}  // namespace
