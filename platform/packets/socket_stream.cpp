/*
 * Puts a 64 KiB buffer between packets and a socket: reads use up what one receive brought before
 * asking for more, and writes gather until the next one doesn't fit.
 */
#include "packets/socket_stream.h"

#include <algorithm>
#include <cstring>

#include "base/os/sockets.h"

using qxUtil::Error;

namespace io_detail {

constexpr size_t kBufferSize = 64 * 1024;

SocketIOStream::SocketIOStream(qxTCP::Socket& socket) : m_socket(socket), m_buffer(new char[kBufferSize]) {}

Error SocketIOStream::read(void* destination, size_t size, size_t& done) {
    done = 0;
    while (done < size) {
        if (m_taken == m_filled) {
            m_taken = m_filled = 0;
            const Error error = m_socket.readSome(m_buffer.get(), kBufferSize, m_filled);
            // A short `done` without an error is how the caller learns of the end.
            if (error.code() == qxTCP::kPeerClosed) break;  // the other side has said everything
            if (error) return error;
            if (m_filled == 0) break;
        }
        const size_t copied = std::min(size - done, m_filled - m_taken);
        std::memcpy(static_cast<char*>(destination) + done, m_buffer.get() + m_taken, copied);
        m_taken += copied;
        done += copied;
    }
    return {};
}

Error SocketIOStream::write(const void* source, size_t size, size_t& done) {
    done = 0;
    // Waiting bytes go first to keep the order: with 60000 waiting, 10000 more don't fit into
    // 65536.
    if (size > kBufferSize - m_filled)
        if (Error error = flush()) return error;
    if (size >= kBufferSize) return m_socket.write(source, size, &done);
    std::memcpy(m_buffer.get() + m_filled, source, size);
    m_filled += size;
    done = size;
    return {};
}

Error SocketIOStream::flush() {
    const size_t size = m_filled;
    // Emptied before the write, so a failed one isn't repeated by the next flush.
    m_filled = 0;
    return size ? m_socket.write(m_buffer.get(), size) : Error();
}

}  // namespace io_detail
