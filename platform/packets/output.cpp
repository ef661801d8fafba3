/*
 * Writes bytes to a file, socket or other stream, either as they come or cut into numbered, summed
 * and possibly deflated blocks. `write` fills a block, `endBlock` writes it or queues it for
 * packing, and `writeOldest` takes the queue from the front, so blocks reach the sink in the order
 * of their numbers. `leaveBlocks` ends the row with an empty block, which has to happen before
 * plain bytes, a seek or the close. After the first failure nothing more reaches the sink, and the
 * status keeps that failure.
 */
#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <deque>
#include <utility>

#include "base/os/streams.h"
#include "base/os/threads.h"
#include "base/text.h"
#include "packets/blocks.h"
#include "packets/passing.h"
#include "packets/socket_stream.h"
#include "packets/streams.h"

using namespace io_detail;

struct ioBufferedStreamOutput::Impl {
    bool open(std::unique_ptr<qxOS::IOStream> owned, bool good = true);
    bool open(qxOS::IOStream* stream);
    void note(const qxUtil::Error& error) {
        if (!error || status != ioStreamGood) return;
        // A full disk, an exhausted quota and a file grown past its limit all count as a lack of
        // room.
        const bool isFull = error.code() == ENOSPC || error.code() == EDQUOT || error.code() == EFBIG;
        status = isFull ? ioStreamNoRoom : ioStreamFailed;
    }

    void writeSink(const void* bytes, size_t size);
    void writeBlock(const BlockHeader& header, const void* bytes);
    void writeOldest();
    void endBlock();
    void leaveBlocks();
    void write(const char* bytes, size_t size);

    std::unique_ptr<qxOS::IOStream> own;
    qxOS::IOStream* sink = nullptr;
    int status = ioStreamFailed;
    bool checksum = false;
    bool compress = false;
    bool async = false;
    Passing passing;

    bool inBlocks = false;
    std::unique_ptr<char[]> content;  // of the block being filled
    size_t filled = 0;
    uint64_t number = 0;  // of that block
    std::deque<qxThread::Std::Later<Block>> packing;
};

bool ioBufferedStreamOutput::Impl::open(std::unique_ptr<qxOS::IOStream> owned, bool good) {
    open(good ? owned.get() : nullptr);
    own = std::move(owned);
    return good;
}

bool ioBufferedStreamOutput::Impl::open(qxOS::IOStream* stream) {
    ioProgressFunction function = std::move(passing.function);
    *this = Impl();
    passing.function = std::move(function);
    sink = stream;
    status = stream ? ioStreamGood : ioStreamFailed;
    return stream != nullptr;
}

void ioBufferedStreamOutput::Impl::writeSink(const void* bytes, size_t size) {
    size_t done = 0;
    // The size is checked first, so the last block can pass null for its bytes, and nothing is
    // written behind a gap that a failure left.
    if (!size || status != ioStreamGood) return;
    if (sink)
        note(sink->write(bytes, size, done));
    else
        status = ioStreamFailed;
}

void ioBufferedStreamOutput::Impl::writeBlock(const BlockHeader& header, const void* bytes) {
    writeSink(&header, sizeof(header));
    writeSink(bytes, header.stored);
}

// Needs a block in the queue. Blocks are written from the front even if later ones are packed
// sooner.
void ioBufferedStreamOutput::Impl::writeOldest() {
    // While another thread has the oldest one, this one packs others.
    for (auto next = packing.begin(); next != packing.end() && !packing.front().isReady(); ++next)
        next->help();
    const Block block = packing.front().get();
    packing.pop_front();
    writeBlock(block.header, block.bytes.get());
}

void ioBufferedStreamOutput::Impl::endBlock() {
    if (filled == 0) return;
    // Without compression the block is written at once and `content` is used again. If packed
    // blocks still wait, it has to queue behind them, or it would overtake lower numbers.
    if (!compress && packing.empty()) {
        const auto size = static_cast<uint32_t>(std::exchange(filled, 0));
        BlockHeader header{size, size};
        header.sum = blockSum(header, number++, content.get());
        return writeBlock(header, content.get());
    }
    auto pack = [bytes = std::move(content), size = std::exchange(filled, 0), place = number++,
                 deflated = compress]() mutable {
        return packBlock(std::move(bytes), size, place, deflated);
    };
    // Without async the queue is emptied right away; with it, blocks wait until more than
    // `kBlocksAtWork` are queued.
    packing.emplace_back(std::move(pack), async);
    while (packing.size() > (async ? kBlocksAtWork : 0)) writeOldest();
}

void ioBufferedStreamOutput::Impl::leaveBlocks() {
    if (!inBlocks) return;
    endBlock();
    while (!packing.empty()) writeOldest();
    // Its size of 0 tells the reader that the blocks are over. It is summed with the number that
    // the next block would have had.
    BlockHeader last;
    last.sum = blockSum(last, number, nullptr);
    writeBlock(last, nullptr);
    inBlocks = false;
}

void ioBufferedStreamOutput::Impl::write(const char* bytes, size_t size) {
    passing.add(size);
    if (!checksum && !compress) return writeSink(bytes, size);
    // The mark waits for the first byte, so a stream that nothing is written to stays empty even
    // with checksum on.
    if (!inBlocks) {
        inBlocks = true;
        number = 0;
        writeSink(kBlocksMark, sizeof(kBlocksMark));
    }
    while (size > 0) {
        // Large writes skip the copy into `content`, but only while nothing older is buffered or
        // queued, as the order would suffer.
        if (filled == 0 && size >= kBlockSize && !compress && packing.empty()) {
            const size_t direct = std::min(size, kLargestBlock);
            BlockHeader header{static_cast<uint32_t>(direct), static_cast<uint32_t>(direct)};
            header.sum = blockSum(header, number++, bytes);
            writeBlock(header, bytes);
            bytes += direct;
            size -= direct;
            continue;
        }
        if (!content) content.reset(new char[kBlockSize]);
        // With room for 10 bytes and 25 to write, 10 fill the block, it ends, and the other 15 go
        // round the loop again.
        const size_t copied = std::min(size, kBlockSize - filled);
        std::memcpy(content.get() + filled, bytes, copied);
        filled += copied;
        bytes += copied;
        size -= copied;
        if (filled == kBlockSize) endBlock();
    }
}

ioBufferedStreamOutput::ioBufferedStreamOutput() : m_impl(new Impl) {}

ioBufferedStreamOutput::~ioBufferedStreamOutput() {
    close();
}

bool ioBufferedStreamOutput::openFile(const std::string& path) {
    close();
    auto file = std::make_unique<qxOS::FileIOStream>();
    const bool good = !file->open(path, qxOS::File::Write);
    return m_impl->open(std::move(file), good);
}

bool ioBufferedStreamOutput::openIOStream(qxOS::IOStream& stream) {
    close();
    return m_impl->open(&stream);
}

bool ioBufferedStreamOutput::openSocket(qxTCP::Socket& socket) {
    close();
    auto stream = std::make_unique<SocketIOStream>(socket);
    return m_impl->open(std::move(stream));
}

void ioBufferedStreamOutput::close() {
    if (!m_impl->sink) return;
    // The last block has to be written while the sink is still there. A file's own close can fail
    // as well, so its error is noted before the file goes; a stream that the caller lent isn't
    // closed.
    m_impl->leaveBlocks();
    flush();
    if (auto* file = dynamic_cast<qxOS::FileIOStream*>(m_impl->own.get())) m_impl->note(file->close());
    m_impl->sink = nullptr;
    m_impl->own.reset();
}

int ioBufferedStreamOutput::getStatus() const {
    return m_impl->status;
}

void ioBufferedStreamOutput::writeData(const void* source, int64_t size) {
    if (size > 0) m_impl->write(static_cast<const char*>(source), static_cast<size_t>(size));
}

void ioBufferedStreamOutput::writeString(const char* text) {
    if (text) writeData(text, static_cast<int64_t>(std::strlen(text)));
}

void ioBufferedStreamOutput::printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    writeString(qxString::CString::vformat(format, arguments).asChar());
    va_end(arguments);
}

void ioBufferedStreamOutput::checksum(bool on) {
    if (!on && !m_impl->compress) m_impl->leaveBlocks();
    m_impl->checksum = on;
}

void ioBufferedStreamOutput::compress(bool on) {
    // Before the flag changes, so that the block begun with compression is still packed with it.
    // While checksum stays on, the row of blocks just continues.
    if (!on && !m_impl->checksum) m_impl->leaveBlocks();
    m_impl->compress = on;
}

void ioBufferedStreamOutput::async(bool on) {
    m_impl->async = on;
}

void ioBufferedStreamOutput::flush() {
    if (!m_impl->sink) return;
    // Ends the block even if it is only partly filled, but not the row: more blocks can follow.
    m_impl->endBlock();
    while (!m_impl->packing.empty()) m_impl->writeOldest();
    m_impl->note(m_impl->sink->flush());
    m_impl->passing.report();
}

void ioBufferedStreamOutput::sync() {
    flush();
    if (m_impl->sink) m_impl->note(m_impl->sink->sync());
}

int64_t ioBufferedStreamOutput::tell() const {
    return m_impl->sink ? m_impl->sink->tell() : -1;
}

bool ioBufferedStreamOutput::seek(int64_t position) {
    if (!m_impl->sink) return false;
    // Ends the blocks at the old position; later writes begin with a new mark and number 0.
    m_impl->leaveBlocks();
    return !m_impl->sink->seek(position);
}

void ioBufferedStreamOutput::associateProgressFunction(ioProgressFunction function) {
    m_impl->passing.function = std::move(function);
}
