/*
 * Hands out the bytes of a file, socket or other stream, either as they lie or out of numbered
 * blocks with checked sums. Reads go through `readData` to `readMore`, which first empties the
 * current block, then turns to the source or the next block. Switching checksum or compression on
 * makes the next read look for a mark; switching both off passes over the remaining blocks, so
 * that plain bytes can follow. A failure stays in `status` until the stream is opened again,
 * whereas a mere end can be taken back.
 */
#include <algorithm>
#include <cstring>
#include <deque>
#include <utility>

#include "base/os/streams.h"
#include "base/os/threads.h"
#include "packets/blocks.h"
#include "packets/passing.h"
#include "packets/socket_stream.h"
#include "packets/streams.h"

using namespace io_detail;

struct ioBufferedStreamInput::Impl {
    /// How the next bytes are found.
    enum Mode {
        Plain,
        Undecided,  // checksum or compression were switched on: the next bytes tell whether there are blocks
        Blocks,
        LastBlockRead
    };

    bool open(std::unique_ptr<qxOS::IOStream> owned, bool good = true);
    bool open(qxOS::IOStream* stream);
    // Only the first failure is kept. An end may still turn into a failure, but a failure never
    // into an end.
    void setStatus(int failure) {
        if (status == ioStreamGood || status == ioStreamEnd) status = failure;
    }

    size_t readSource(void* destination, size_t size);
    size_t readMore(char* destination, size_t size);
    void decide();
    bool readHeader(BlockHeader& header);
    void readAhead();
    size_t readBlocks(char* destination, size_t size);
    void switched(bool on);
    void leaveBlocks();

    std::unique_ptr<qxOS::IOStream> own;
    qxOS::IOStream* source = nullptr;
    int status = ioStreamFailed;
    Mode mode = Plain;
    bool checksum = false;
    bool compress = false;
    bool async = false;
    Passing passing;

    Block block;            // the bytes that were read but not handed out yet
    size_t taken = 0;       // how many of them are gone
    size_t available = 0;   // and how many there were
    uint64_t number = 0;    // of the next block in the source
    bool lastSeen = false;  // in the source; what was read ahead still comes
    struct Coming {
        Block block;
        int status;
        size_t size;
    };
    std::deque<qxThread::Std::Later<Coming>> ahead;
};

bool ioBufferedStreamInput::Impl::open(std::unique_ptr<qxOS::IOStream> owned, bool good) {
    // The reset in the other `open` destroys what `own` holds, so the new stream moves in only
    // afterwards. A file that failed to open leaves no source.
    open(good ? owned.get() : nullptr);
    own = std::move(owned);
    return good;
}

bool ioBufferedStreamInput::Impl::open(qxOS::IOStream* stream) {
    // The progress function outlives the stream. Everything else starts afresh, so checksum,
    // compression and async have to be switched on after opening.
    ioProgressFunction function = std::move(passing.function);
    *this = Impl();
    passing.function = std::move(function);
    source = stream;
    status = stream ? ioStreamGood : ioStreamFailed;
    return stream != nullptr;
}

size_t ioBufferedStreamInput::Impl::readSource(void* destination, size_t size) {
    if (!source) return 0;
    size_t done = 0;
    if (source->read(destination, size, done)) setStatus(ioStreamFailed);
    passing.add(done);
    return done;
}

/// Some of the next bytes, at least one unless there are none.
size_t ioBufferedStreamInput::Impl::readMore(char* destination, size_t size) {
    if (mode == Undecided) decide();
    if (taken < available) {
        const size_t copied = std::min(size, available - taken);
        std::memcpy(destination, block.bytes.get() + taken, copied);
        taken += copied;
        return copied;
    }
    if (status != ioStreamGood && status != ioStreamEnd) return 0;
    return mode == Plain ? readSource(destination, size) : readBlocks(destination, size);
}

// Judges by as many bytes as the blocks' mark has. That mark is dropped and numbering starts at 0;
// the mark of plain packets stays in `block`, to be handed out first. Anything else fails, a
// shorter rest included, while an empty source simply ends.
void ioBufferedStreamInput::Impl::decide() {
    mode = Plain;
    block.bytes.reset(new char[sizeof(kBlocksMark)]);
    taken = 0;
    available = readSource(block.bytes.get(), sizeof(kBlocksMark));
    if (available == 0) return;
    if (available == sizeof(kBlocksMark)) {
        if (std::memcmp(block.bytes.get(), kBlocksMark, sizeof(kBlocksMark)) == 0) {
            mode = Blocks;
            number = 0;
            lastSeen = false;
            available = 0;
            return;
        }
        // Packets that were written without a checksum are taken as they are.
        if (std::memcmp(block.bytes.get(), kPacketsMark, sizeof(kPacketsMark)) == 0) return;
    }
    available = 0;
    setStatus(checksum ? ioStreamMismatch : ioStreamDamaged);
}

/// False behind the last block and where the blocks are damaged.
bool ioBufferedStreamInput::Impl::readHeader(BlockHeader& header) {
    if (readSource(&header, sizeof(header)) != sizeof(header)) {
        setStatus(ioStreamDamaged);
        return false;
    }
    // Checked before memory is taken for the block. 300 bytes may be stored for a size of 1000,
    // but not the other way round, and only the last block, of size 0, comes without stored bytes.
    if (header.size > kLargestBlock || header.stored > header.size || (header.size && !header.stored)) {
        setStatus(ioStreamMismatch);
        return false;
    }
    if (header.size) return true;
    // The last header is summed with its number too, so its place behind the other blocks counts.
    if (blockSum(header, number, nullptr) != header.sum) setStatus(ioStreamMismatch);
    lastSeen = true;
    return false;
}

/// Gets blocks on their way: one, or a few that other threads work on while this one reads on.
void ioBufferedStreamInput::Impl::readAhead() {
    const size_t most = async ? kBlocksAtWork : 1;
    while (ahead.size() < most && !lastSeen && status == ioStreamGood) {
        Coming coming{};
        if (!readHeader(coming.block.header)) return;
        const BlockHeader& header = coming.block.header;
        coming.block.bytes.reset(new char[header.stored]);
        if (readSource(coming.block.bytes.get(), header.stored) != header.stored)
            return setStatus(ioStreamDamaged);
        coming.size = compress ? header.size : header.stored;
        // The number is taken here, in the order of the source, because the sum needs it and
        // blocks may be unpacked in another order.
        auto unpack = [coming = std::move(coming), place = number++, inflated = compress]() mutable {
            coming.status = unpackBlock(coming.block, place, inflated);
            return std::move(coming);
        };
        ahead.emplace_back(std::move(unpack), async && !ahead.empty());  // the first one is asked for at once
    }
}

size_t ioBufferedStreamInput::Impl::readBlocks(char* destination, size_t size) {
    if (mode == LastBlockRead) return 0;

    // A large read needs no stop on the way: its blocks go where they are wanted.
    if (!compress && ahead.empty() && !lastSeen) {
        BlockHeader header;
        if (!readHeader(header)) {
            if (lastSeen) mode = LastBlockRead;
            return 0;
        }
        // With 1000 bytes stored and room for 4000, the block is read straight into the
        // destination and checked there. With room for 100 it goes into `block`, and 900 bytes
        // wait for later reads.
        const bool fits = header.stored <= size;
        if (!fits) block.bytes.reset(new char[header.stored]);
        char* to = fits ? destination : block.bytes.get();
        if (readSource(to, header.stored) != header.stored) {
            setStatus(ioStreamDamaged);
            return 0;
        }
        if (blockSum(header, number++, to) != header.sum) {
            setStatus(ioStreamMismatch);
            return 0;
        }
        if (fits) return header.stored;
        taken = 0;
        available = header.stored;
        // This goes one step deep: the block isn't empty, so `readMore` just copies from it.
        return readMore(destination, size);
    }

    readAhead();
    if (ahead.empty()) {
        if (lastSeen) mode = LastBlockRead;
        return 0;
    }
    Coming coming = ahead.front().get();
    ahead.pop_front();
    if (coming.status != ioStreamGood) {
        setStatus(coming.status);
        return 0;
    }
    block = std::move(coming.block);
    taken = 0;
    available = coming.size;
    return readMore(destination, size);
}

void ioBufferedStreamInput::Impl::switched(bool on) {
    if (on && mode == Plain) mode = Undecided;
    if (!checksum && !compress) leaveBlocks();
}

/// Steps behind the last block, so that plain bytes can follow.
void ioBufferedStreamInput::Impl::leaveBlocks() {
    if (mode == Blocks) {
        char rest[4096];
        while (readMore(rest, sizeof(rest)) > 0) {
        }
    }
    mode = Plain;
    // The end was that of the blocks; what follows them can still be read.
    if (status == ioStreamEnd) status = ioStreamGood;
}

ioBufferedStreamInput::ioBufferedStreamInput() : m_impl(new Impl) {}
ioBufferedStreamInput::~ioBufferedStreamInput() = default;

bool ioBufferedStreamInput::openFile(const std::string& path) {
    auto file = std::make_unique<qxOS::FileIOStream>();
    const bool good = !file->open(path, qxOS::File::Read);
    return m_impl->open(std::move(file), good);
}

bool ioBufferedStreamInput::openIOStream(qxOS::IOStream& stream) {
    return m_impl->open(&stream);
}

bool ioBufferedStreamInput::openSocket(qxTCP::Socket& socket) {
    auto stream = std::make_unique<SocketIOStream>(socket);
    return m_impl->open(std::move(stream));
}

bool ioBufferedStreamInput::openStandardInput() {
    auto stream = std::make_unique<qxOS::FileIOStream>(qxOS::File::standardInput());
    return m_impl->open(std::move(stream));
}

void ioBufferedStreamInput::close() {
    m_impl->passing.report();
    m_impl->source = nullptr;
    m_impl->own.reset();
}

int ioBufferedStreamInput::getStatus() const {
    return m_impl->status;
}

// One call of `readMore` may stop at the end of a block, hence the loop. With 4 bytes left, a
// request for 10 returns 4 and sets the end, and the next one returns 0. After a failure it is -1
// if nothing came, otherwise the short count.
int64_t ioBufferedStreamInput::readData(void* destination, int64_t size) {
    char* const to = static_cast<char*>(destination);
    int64_t done = 0;
    while (done < size) {
        const size_t more = m_impl->readMore(to + done, static_cast<size_t>(size - done));
        if (more == 0) break;
        done += static_cast<int64_t>(more);
    }
    if (done == size) return done;
    m_impl->passing.report();
    m_impl->setStatus(ioStreamEnd);
    return done || m_impl->status == ioStreamEnd ? done : -1;
}

// Lends a pointer into the current block instead of copying. Null means that the bytes aren't all
// in it, and `readData` has to fetch them. The pointer holds until another block is read.
const char* ioBufferedStreamInput::readInPlace(size_t size) {
    if (m_impl->mode == Impl::Undecided || m_impl->available - m_impl->taken < size) return nullptr;
    return m_impl->block.bytes.get() + std::exchange(m_impl->taken, m_impl->taken + size);
}

int ioBufferedStreamInput::readChar() {
    unsigned char character = 0;
    // Read as unsigned, so that a byte 0xFF becomes 255 and not the -1 of the end.
    return readData(&character, 1) == 1 ? character : -1;
}

// Keeps the line break and leaves room for the closing zero: with a size of 4, "abcdef" comes as
// "abc", and the next call goes on with "def".
int ioBufferedStreamInput::readLine(char* buffer, int size) {
    int length = 0;
    while (length + 1 < size) {
        const int character = readChar();
        if (character < 0) break;
        buffer[length++] = static_cast<char>(character);
        if (character == '\n') break;
    }
    if (size > 0) buffer[length] = 0;
    return length;
}

bool ioBufferedStreamInput::skip(int64_t size) {
    char passed[16 * 1024];
    while (size > 0) {
        const int64_t step = std::min<int64_t>(size, sizeof(passed));
        if (readData(passed, step) != step) return false;
        size -= step;
    }
    return true;
}

void ioBufferedStreamInput::checksum(bool on) {
    m_impl->checksum = on;
    // The flag has to be set before this, since `switched` looks at both flags.
    m_impl->switched(on);
}

void ioBufferedStreamInput::compress(bool on) {
    m_impl->compress = on;
    m_impl->switched(on);
}

void ioBufferedStreamInput::async(bool on) {
    m_impl->async = on;
}

int64_t ioBufferedStreamInput::tell() const {
    const int64_t position = m_impl->source ? m_impl->source->tell() : -1;
    return position < 0 ? -1 : position - static_cast<int64_t>(m_impl->available - m_impl->taken);
}

bool ioBufferedStreamInput::seek(int64_t position) {
    if (!m_impl->source || m_impl->source->seek(position)) return false;
    m_impl->ahead.clear();
    m_impl->taken = m_impl->available = 0;
    // With a switch on, the next read looks for a mark again, so the new position has to be where
    // blocks or packets begin.
    m_impl->mode = m_impl->checksum || m_impl->compress ? Impl::Undecided : Impl::Plain;
    if (m_impl->status == ioStreamEnd) m_impl->status = ioStreamGood;
    return true;
}

int64_t ioBufferedStreamInput::remaining() const {
    const Impl& impl = *m_impl;
    // The size of the source doesn't tell how much compressed blocks will yield. -1 means unknown,
    // not empty.
    if (!impl.source || impl.compress || impl.source->size() < 0 || impl.source->tell() < 0) return -1;
    return impl.source->size() - impl.source->tell() + static_cast<int64_t>(impl.available - impl.taken);
}

void ioBufferedStreamInput::associateProgressFunction(ioProgressFunction function) {
    m_impl->passing.function = std::move(function);
}

// A missing file, a directory and a failed query also give 0, just like an empty file.
int64_t ioBufferedStreamInput::fileSize(const std::string& path) {
    qxOS::FileStatus status;
    return qxOS::File(path).query(status) || !status.exists || status.isDirectory ? 0 : status.size;
}
