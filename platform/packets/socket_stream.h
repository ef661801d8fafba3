// A connection as a byte stream. Written bytes wait for `flush`, or for company.
#pragma once
#include <memory>

#include "base/os/streams.h"

namespace qxTCP {
class Socket;
}

namespace io_detail {

class SocketIOStream final : public qxOS::IOStream {
 public:
    explicit SocketIOStream(qxTCP::Socket& socket);

    qxUtil::Error read(void* destination, size_t size, size_t& done) override;
    qxUtil::Error write(const void* source, size_t size, size_t& done) override;
    qxUtil::Error flush() override;

 private:
    qxTCP::Socket& m_socket;
    std::unique_ptr<char[]> m_buffer;  // a stream is read or written, never both
    size_t m_filled = 0;
    size_t m_taken = 0;
};

}  // namespace io_detail
