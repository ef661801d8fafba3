#include "base/os/streams.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

using qxUtil::Error;

namespace qxOS {

Error IOStream::seek(int64_t) {
    return Error::ofSystem(ESPIPE);
}

// Large enough that the system calls no longer show, small enough to stay in the processor's cache.
constexpr size_t kBufferSize = 256 * 1024;
/// The disk begins with long files while they are being written: who waits for it in the end waits less.
constexpr size_t kDiskStep = 8 * 1024 * 1024;

FileIOStream::FileIOStream() : m_file("") {}

FileIOStream::FileIOStream(File opened)
    : m_file(std::move(opened)), m_buffer(new char[kBufferSize]), m_position(m_file.tell()) {}

FileIOStream::~FileIOStream() {
    close();
}

Error FileIOStream::open(const std::string& path, File::Mode mode) {
    if (Error error = close()) return error;
    m_file = File(path);
    if (Error error = m_file.open(mode)) return error;
    if (!m_buffer) m_buffer.reset(new char[kBufferSize]);
    m_position = m_file.tell();
    return {};
}

Error FileIOStream::close() {
    const Error written = m_file.isOpen() ? flush() : Error();
    const Error closed = m_file.close();
    m_filled = m_taken = m_pending = 0;
    m_position = -1;
    m_writeError = {};
    return written ? written : closed;
}

Error FileIOStream::fill() {
    m_filled = m_taken = 0;
    const Error error = m_file.readSome(m_buffer.get(), kBufferSize, m_filled);
    if (m_position >= 0) m_position += static_cast<int64_t>(m_filled);
    return error;
}

std::span<const char> FileIOStream::readInPlace(size_t most) {
    if (!m_file.isOpen() || (unread() == 0 && fill())) return {};
    const size_t size = std::min(most, unread());
    m_taken += size;
    return {m_buffer.get() + m_taken - size, size};
}

Error FileIOStream::read(void* destination, size_t size, size_t& done) {
    done = 0;
    if (!m_file.isOpen()) return Error::ofSystem(EBADF);
    auto* to = static_cast<char*>(destination);
    while (done < size) {
        if (unread() == 0 && size - done >= kBufferSize) {
            size_t direct = 0;
            m_filled = m_taken = 0;
            const Error error = m_file.read(to + done, size - done, direct);
            done += direct;
            if (m_position >= 0) m_position += static_cast<int64_t>(direct);
            return error;
        }
        if (unread() == 0) {
            if (Error error = fill()) return error;
            if (unread() == 0) break;
        }
        const std::span<const char> ready = readInPlace(size - done);
        std::memcpy(to + done, ready.data(), ready.size());
        done += ready.size();
    }
    return {};
}

Error FileIOStream::write(const void* source, size_t size, size_t& done) {
    done = 0;
    if (!m_file.isOpen()) return Error::ofSystem(EBADF);
    if (size > kBufferSize - m_pending)
        if (Error error = flush()) return error;
    if (m_writeError) return m_writeError;

    if (size < kBufferSize) {
        std::memcpy(m_buffer.get() + m_pending, source, size);
        m_pending += size;
        done = size;
        return {};
    }
    m_writeError = m_file.write(source, size, done);
    if (m_position >= 0) m_position += static_cast<int64_t>(done);
    m_notOnDisk += done;
    if (m_notOnDisk >= kDiskStep) {
        m_file.startSync();
        m_notOnDisk = 0;
    }
    return m_writeError;
}

Error FileIOStream::flush() {
    if (m_writeError || m_pending == 0) return m_writeError;
    size_t done = 0;
    m_writeError = m_file.write(m_buffer.get(), m_pending, done);
    if (m_position >= 0) m_position += static_cast<int64_t>(done);
    m_pending = 0;
    return m_writeError;
}

Error FileIOStream::sync() {
    if (Error error = flush()) return error;
    return m_writeError = m_file.sync();
}

Error FileIOStream::seek(int64_t position) {
    if (Error error = flush()) return error;
    const int64_t back = m_position - position;
    if (m_position >= 0 && back >= 0 && back <= static_cast<int64_t>(m_filled)) {
        m_taken = m_filled - static_cast<size_t>(back);
        return {};
    }
    if (Error error = m_file.seek(position)) return error;
    m_filled = m_taken = 0;
    m_position = position;
    return {};
}

int64_t FileIOStream::tell() const {
    return m_position < 0 ? -1
                          : m_position - static_cast<int64_t>(unread()) + static_cast<int64_t>(m_pending);
}

int64_t FileIOStream::size() const {
    const int64_t onDisk = m_file.size();
    return onDisk < 0 ? -1 : std::max(onDisk, tell());
}

MemoryIOStream::MemoryIOStream(size_t blockSize, Blocks blocks)
    : m_blockSize(std::max<size_t>(blockSize, 1)), m_blocks(std::move(blocks)) {
    for (const auto& block : m_blocks) m_size += static_cast<int64_t>(block->m_size);
}

MemoryIOStream::Blocks MemoryIOStream::takeBlocks() {
    m_size = m_position = 0;
    m_block = m_offset = 0;
    return std::exchange(m_blocks, {});
}

/// Steps over the bytes at the position that lie in one block: none at the end.
std::span<char> MemoryIOStream::ahead(size_t most) {
    while (m_block < m_blocks.size() && m_offset == m_blocks[m_block]->m_size) ++m_block, m_offset = 0;
    if (m_block == m_blocks.size()) return {};
    Block& block = *m_blocks[m_block];
    const std::span<char> bytes(block.getData() + m_offset, std::min(most, block.m_size - m_offset));
    m_offset += bytes.size();
    m_position += static_cast<int64_t>(bytes.size());
    return bytes;
}

std::span<const char> MemoryIOStream::readInPlace(size_t most) {
    return ahead(most);
}

Error MemoryIOStream::read(void* destination, size_t size, size_t& done) {
    done = 0;
    while (done < size) {
        const std::span<char> bytes = ahead(size - done);
        if (bytes.empty()) break;
        std::memcpy(static_cast<char*>(destination) + done, bytes.data(), bytes.size());
        done += bytes.size();
    }
    return {};
}

Error MemoryIOStream::write(const void* source, size_t size, size_t& done) {
    done = 0;
    while (done < size) {
        std::span<char> room = ahead(size - done);
        if (room.empty()) {
            grow(size - done);
            room = ahead(size - done);
        }
        std::memcpy(room.data(), static_cast<const char*>(source) + done, room.size());
        done += room.size();
    }
    return {};
}

/// Makes room at the end: what the last block still has, else a new block.
void MemoryIOStream::grow(size_t wanted) {
    if (m_blocks.empty() || m_blocks.back()->m_size == m_blocks.back()->m_capacity) {
        m_blocks.push_back(new Block(m_blockSize));
        m_blocks.back()->m_size = 0;
    }
    Block& last = *m_blocks.back();
    m_block = m_blocks.size() - 1;
    m_offset = last.m_size;
    const size_t more = std::min(wanted, last.m_capacity - last.m_size);
    last.m_size += more;
    m_size += static_cast<int64_t>(more);
}

Error MemoryIOStream::seek(int64_t position) {
    if (position < 0 || position > m_size) return Error::ofSystem(EINVAL);
    int64_t start = m_position - static_cast<int64_t>(m_offset);
    while (position < start) start -= static_cast<int64_t>(m_blocks[--m_block]->m_size);
    while (m_block < m_blocks.size() && position > start + static_cast<int64_t>(m_blocks[m_block]->m_size))
        start += static_cast<int64_t>(m_blocks[m_block++]->m_size);
    m_offset = static_cast<size_t>(position - start);
    m_position = position;
    return {};
}

}  // namespace qxOS
