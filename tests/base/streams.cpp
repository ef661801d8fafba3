/*
 * Writes known bytes to file and memory streams and reads them back through copies and in place,
 * with a plain string as the reference. One shared routine does this for both kinds of stream; its
 * callback switches the file from writing to reading and does nothing for memory. The other tests
 * look at handing over memory blocks, at when a full disk is reported, and at a pipe, which has no
 * position or size.
 */
#include "base/os/streams.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <numeric>
#include <random>
#include <thread>

namespace {

using qxOS::File;
using qxOS::FileIOStream;
using qxOS::MemoryIOStream;

std::string pattern(size_t size) {
    std::string bytes(size, 0);
    // The fixed seed gives the same bytes on each run, and a shorter pattern is the beginning of a
    // longer one.
    std::mt19937 random(1);
    std::generate(bytes.begin(), bytes.end(), [&] { return static_cast<char>(random()); });
    return bytes;
}

void write(qxOS::IOStream& stream, std::string_view bytes) {
    size_t done = 0;
    // A failed ASSERT leaves this helper but not the test that called it.
    ASSERT_FALSE(stream.write(bytes.data(), bytes.size(), done));
    ASSERT_EQ(done, bytes.size());
}

std::string read(qxOS::IOStream& stream, size_t size) {
    std::string bytes(size, 0);
    size_t done = 0;
    EXPECT_FALSE(stream.read(bytes.data(), size, done));
    // Cut down to what came, so that reaching the end shows as a shorter string and not as an
    // error.
    bytes.resize(done);
    return bytes;
}

/// Blocks of all sizes, seeks back and forth, and reads in place mixed with copies, against a plain string.
void writeAndReadBack(qxOS::IOStream& stream, const std::function<void()>& turnToReading) {
    std::string expected = pattern(3'000'000);
    const size_t sizes[] = {1, 7, 4096, 300'000, 262'144, 13, 999'999};
    for (size_t at = 0, i = 0; at < expected.size(); ++i) {
        // The seven sizes add up to 1,566,260, so the list is used almost twice; the fourteenth
        // write is cut from 999,999 to the 867,479 bytes that are left.
        const size_t size = std::min(sizes[i % std::size(sizes)], expected.size() - at);
        write(stream, std::string_view(expected).substr(at, size));
        at += size;
        ASSERT_EQ(stream.tell(), static_cast<int64_t>(at));
    }
    // Overwrites bytes in the middle, which must change neither the size nor what lies around
    // them.
    ASSERT_FALSE(stream.seek(1'000'000));
    write(stream, "patched");
    expected.replace(1'000'000, 7, "patched");
    EXPECT_EQ(stream.size(), static_cast<int64_t>(expected.size()));
    ASSERT_FALSE(stream.flush());

    turnToReading();
    std::mt19937 random(2);
    for (int i = 0; i < 300; ++i) {
        // One round in three jumps to a random place; the other two go on where the last read
        // ended, which may be the very end.
        const size_t at = i % 3 ? static_cast<size_t>(stream.tell()) : random() % expected.size();
        const size_t size = sizes[random() % std::size(sizes)];
        ASSERT_FALSE(stream.seek(static_cast<int64_t>(at)));
        // Odd rounds read in place and even ones copy. Reading in place may give less than was
        // asked for, but gives nothing only at the end; a copy has to be complete up to the end.
        if (i % 2) {
            const auto bytes = stream.readInPlace(size);
            ASSERT_EQ(bytes.empty(), at == expected.size());
            ASSERT_EQ(std::string_view(bytes.data(), bytes.size()),
                      std::string_view(expected).substr(at, bytes.size()));
        } else {
            ASSERT_EQ(read(stream, size), expected.substr(at, size));
        }
    }
    ASSERT_FALSE(stream.seek(static_cast<int64_t>(expected.size())));
    EXPECT_EQ(read(stream, 10), "");
}

TEST(FileStream, GivesBackWhatWasWritten) {
    const std::string path = qxOS::CreateTemporaryFileName();
    FileIOStream stream;
    ASSERT_FALSE(stream.open(path, File::Write));
    writeAndReadBack(stream, [&] {
        // The same stream object is opened again for reading, after its bytes have been pushed
        // out.
        ASSERT_FALSE(stream.sync());
        ASSERT_FALSE(stream.open(path, File::Read));
    });
    std::filesystem::remove(path);
}

TEST(MemoryStream, GivesBackWhatWasWritten) {
    MemoryIOStream stream(4096);
    writeAndReadBack(stream, [] {});
    // The end itself is a valid position, as the shared routine has shown, but one past it isn't.
    EXPECT_TRUE(stream.seek(stream.size() + 1));
}

TEST(MemoryStream, HandsItsBlocksOn) {
    MemoryIOStream writer(1000);
    const std::string bytes = pattern(2500);
    write(writer, bytes);
    auto blocks = writer.takeBlocks();
    // 2500 bytes in blocks of 1000 make 1000, 1000 and 500. Taking them leaves the writer empty.
    ASSERT_EQ(blocks.size(), 3u);
    EXPECT_EQ(blocks[2]->getSize(), 500u);
    EXPECT_EQ(writer.size(), 0);

    // Read from a file, blocks can have any size.
    MemoryIOStream::Blocks uneven{new MemoryIOStream::Block(3), new MemoryIOStream::Block(0), blocks[0]};
    std::copy_n("abc", 3, uneven[0]->getData());
    MemoryIOStream reader(4096, uneven);
    // The empty block in the middle must not be taken for the end: 3 + 0 + 1000 bytes come back.
    EXPECT_EQ(read(reader, 5000), "abc" + bytes.substr(0, 1000));
    write(reader, "more");
    ASSERT_FALSE(reader.seek(1000));
    // Position 1000 lies 997 bytes into the third block, since three bytes come before it. Three
    // are left there, then follows what was written at the end.
    EXPECT_EQ(read(reader, 5000), bytes.substr(997, 3) + "more");
}

TEST(FileStream, SaysThatTheDiskIsFull) {
    const std::string large = pattern(300'000);
    size_t done = 0;

    FileIOStream direct;
    ASSERT_FALSE(direct.open("/dev/full", File::Write));
    // So large a write reaches the device within the call, and the error shows at once.
    EXPECT_EQ(direct.write(large.data(), large.size(), done).code(), ENOSPC);
    EXPECT_EQ(done, 0u);
    EXPECT_EQ(direct.write("x", 1, done).code(), ENOSPC) << "what follows a gap is no file either";
    EXPECT_EQ(direct.close().code(), ENOSPC);

    FileIOStream buffered;
    ASSERT_FALSE(buffered.open("/dev/full", File::Write));
    // A single byte waits in the buffer, so the failure comes out only at the sync. Close repeats
    // it, for callers who look at nothing else.
    EXPECT_FALSE(buffered.write("x", 1, done));
    EXPECT_EQ(buffered.sync().code(), ENOSPC);
    EXPECT_EQ(buffered.close().code(), ENOSPC);
    EXPECT_EQ(buffered.write("x", 1, done).code(), EBADF);
}

TEST(FileStream, ReadsAPipeAsItComes) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const std::string name = "/dev/fd/" + std::to_string(ends[0]);
    FileIOStream stream;
    ASSERT_FALSE(stream.open(name, File::Read));
    EXPECT_EQ(stream.tell(), -1);
    EXPECT_EQ(stream.size(), -1);
    EXPECT_TRUE(stream.seek(0));

    // The other side waits for an answer before it sends more.
    ASSERT_EQ(::write(ends[1], "first", 5), 5);
    // This has to return with the five bytes that are there. Waiting for a thousand would never
    // end, as nothing more is sent until it returns.
    const auto first = stream.readInPlace(1000);
    EXPECT_EQ(std::string_view(first.data(), first.size()), "first");

    const std::string bytes = pattern(1'000'000);
    // A pipe holds much less than a million bytes, so sending needs a thread of its own while this
    // one reads.
    std::thread sender([&] {
        for (size_t at = 0; at < bytes.size(); at += 1000)
            EXPECT_EQ(::write(ends[1], &bytes[at], 1000), 1000);
        ::close(ends[1]);
    });
    // One byte more than is sent makes the read go on to the end of the pipe, which comes when the
    // sender closes its side.
    EXPECT_EQ(read(stream, bytes.size() + 1), bytes);
    sender.join();
    ::close(ends[0]);
}

}  // namespace
