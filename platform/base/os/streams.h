// Byte streams: files, memory, standard input and output behind one interface.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/counting.h"
#include "base/error.h"
#include "base/os/files.h"

namespace qxOS {

class IOStream {
 public:
    virtual ~IOStream() = default;

    /// Reads until `size` bytes are there or the stream ends; `done` is the count either way.
    virtual qxUtil::Error read(void* destination, size_t size, size_t& done) = 0;
    /// Writes everything, or fails with the count of bytes that were taken.
    virtual qxUtil::Error write(const void* source, size_t size, size_t& done) = 0;

    /// The next bytes without a copy, good until the next call: what is there, at most `most`, waiting only
    /// for the first. Empty at the end, on an error and where a stream can't: `read` then tells which.
    virtual std::span<const char> readInPlace(size_t most) { return {}; }

    virtual qxUtil::Error seek(int64_t position);
    virtual int64_t tell() const { return -1; }  ///< -1 without positions
    virtual int64_t size() const { return -1; }  ///< -1 when not known

    /// Hands on what is buffered.
    virtual qxUtil::Error flush() { return {}; }
    /// Flushes, and returns when the disk has it all.
    virtual qxUtil::Error sync() { return flush(); }
};

/// A file behind one buffer; large blocks go past it. After a write has failed, every later call says so too.
class FileIOStream final : public IOStream {
 public:
    FileIOStream();
    explicit FileIOStream(File opened);  ///< `FileIOStream(File::standardInput())`
    ~FileIOStream() override;
    FileIOStream(const FileIOStream&) = delete;
    FileIOStream& operator=(const FileIOStream&) = delete;

    qxUtil::Error open(const std::string& path, File::Mode mode);
    /// Only its success means that everything was written.
    qxUtil::Error close();

    qxUtil::Error read(void* destination, size_t size, size_t& done) override;
    qxUtil::Error write(const void* source, size_t size, size_t& done) override;
    std::span<const char> readInPlace(size_t most) override;
    qxUtil::Error seek(int64_t position) override;
    int64_t tell() const override;
    int64_t size() const override;
    qxUtil::Error flush() override;
    qxUtil::Error sync() override;

 private:
    size_t unread() const { return m_filled - m_taken; }
    qxUtil::Error fill();

    File m_file;
    std::unique_ptr<char[]> m_buffer;
    size_t m_filled = 0;      // bytes read ahead of the caller ...
    size_t m_taken = 0;       // ... and how many of them the caller has
    size_t m_pending = 0;     // bytes waiting to be written
    size_t m_notOnDisk = 0;   // bytes that the disk wasn't told of yet
    int64_t m_position = -1;  // of the system in the file: behind what was read ahead, before what is pending
    qxUtil::Error m_writeError;
};

/// A file in memory, kept in blocks that can be handed on without a copy.
class MemoryIOStream final : public IOStream {
 public:
    class Block final : public qx::ReferenceCount {
     public:
        explicit Block(size_t size) : m_data(new char[size]), m_size(size), m_capacity(size) {}
        char* getData() { return m_data.get(); }
        const char* getData() const { return m_data.get(); }
        size_t getSize() const { return m_size; }

     private:
        friend class MemoryIOStream;
        std::unique_ptr<char[]> m_data;
        size_t m_size;
        size_t m_capacity;
    };
    using Blocks = std::vector<qx::Reference<Block>>;

    explicit MemoryIOStream(size_t blockSize = 4096, Blocks blocks = {});
    /// The blocks in order, the last one as long as what it holds. The stream is empty afterwards.
    Blocks takeBlocks();

    qxUtil::Error read(void* destination, size_t size, size_t& done) override;
    qxUtil::Error write(const void* source, size_t size, size_t& done) override;
    std::span<const char> readInPlace(size_t most) override;
    /// Up to the end; there are no gaps in memory.
    qxUtil::Error seek(int64_t position) override;
    int64_t tell() const override { return m_position; }
    int64_t size() const override { return m_size; }

 private:
    std::span<char> ahead(size_t most);
    void grow(size_t wanted);

    size_t m_blockSize;
    Blocks m_blocks;
    int64_t m_size = 0;
    int64_t m_position = 0;
    size_t m_block = 0;   // the block of the position ...
    size_t m_offset = 0;  // ... and the place in it
};

}  // namespace qxOS
