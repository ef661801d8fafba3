// The streams that packets travel on: files, memory, sockets, standard input and output. Checksum and
// compression cover the bytes between switching them on and off, so that plain text may stand around them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace qxOS {
class IOStream;
}
namespace qxTCP {
class Socket;
}

/// What streams answer to `getStatus`. A failure stays.
enum ioStreamStatus : int {
    ioStreamGood = 0,
    ioStreamEnd = 2,      ///< of an input: everything was read, and every checksum on the way matched
    ioStreamFailed = 3,   ///< opening, reading or writing failed
    ioStreamDamaged = 4,  ///< packed bytes are cut short or make no sense
    ioStreamNoRoom = 5,   ///< the disk is full
    ioStreamMismatch = 7  ///< a checksum tells that bytes changed
};

/// Told how many bytes of the file have passed since the last call, now and then, on the caller's thread.
using ioProgressFunction = std::function<void(int bytes)>;

class ioBufferedStreamInput {
 public:
    ioBufferedStreamInput();
    ~ioBufferedStreamInput();
    ioBufferedStreamInput(const ioBufferedStreamInput&) = delete;
    ioBufferedStreamInput& operator=(const ioBufferedStreamInput&) = delete;

    // Each answers whether the stream is good. What is handed in stays the caller's and has to outlive the use.
    bool openFile(const std::string& path);
    bool openIOStream(qxOS::IOStream& stream);
    bool openSocket(qxTCP::Socket& socket);
    bool openStandardInput();
    void close();

    /// `ioStreamEnd` once a read met the end.
    int getStatus() const;
    bool isGood() const { return getStatus() == ioStreamGood; }

    /// How many bytes came: fewer than `size` at the end, below 1 when there are none left or on a failure.
    int64_t readData(void* destination, int64_t size);
    /// The same bytes without a copy, good until the next call. Null when they don't lie together in memory: then
    /// nothing was read.
    const char* readInPlace(size_t size);
    int readChar();  ///< -1 at the end
    /// Reads up to a line feed, which stays in the text, or until the buffer is full; ends it with a zero.
    /// Answers the length, 0 at the end.
    int readLine(char* buffer, int size);
    /// Passes over bytes.
    bool skip(int64_t size);

    /// Verifies what follows, where it was written with a checksum. What doesn't match is never handed out.
    void checksum(bool on);
    /// Unpacks what follows. Switching it off steps behind the compressed bytes.
    void compress(bool on);
    /// Reads ahead and unpacks on other threads. Not for a connection whose other end waits for answers.
    void async(bool on);

    // Positions in the file. -1 and false where the stream has none.
    int64_t tell() const;
    bool seek(int64_t position);
    /// How many bytes are certainly still to come, or -1 when only reading them will tell.
    int64_t remaining() const;

    void associateProgressFunction(ioProgressFunction function);

    /// 0 for what is no file.
    static int64_t fileSize(const std::string& path);

 private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

class ioBufferedStreamOutput {
 public:
    ioBufferedStreamOutput();
    ~ioBufferedStreamOutput();
    ioBufferedStreamOutput(const ioBufferedStreamOutput&) = delete;
    ioBufferedStreamOutput& operator=(const ioBufferedStreamOutput&) = delete;

    bool openFile(const std::string& path);
    bool openIOStream(qxOS::IOStream& stream);
    bool openSocket(qxTCP::Socket& socket);
    /// Hands on everything. Only a good status afterwards means that all was written.
    void close();

    /// The first failure, also after `close`.
    int getStatus() const;
    bool isGood() const { return getStatus() == ioStreamGood; }

    void writeData(const void* source, int64_t size);
    void writeChar(char character) { writeData(&character, 1); }
    void writeString(const char* text);
    [[gnu::format(printf, 2, 3)]] void printf(const char* format, ...);

    // As on the input. `async` packs and writes on other threads.
    void checksum(bool on);
    void compress(bool on);
    void async(bool on);

    void flush();
    /// Flushes, and returns when the disk has it all.
    void sync();
    int64_t tell() const;
    bool seek(int64_t position);

    void associateProgressFunction(ioProgressFunction function);

 private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};
