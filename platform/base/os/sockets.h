// TCP connections between processes of one machine. Times are in seconds; below 0 means as long as it takes.
#pragma once
#include <sys/types.h>

#include <cerrno>
#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/error.h"

namespace qxTCP {

/// Error codes that callers tell apart; all others are the system's.
constexpr int kTimedOut = ETIMEDOUT;
constexpr int kPeerClosed = ECONNRESET;

/// A connection. One thread may read while others write, and any may call `close`.
class Socket {
 public:
    /// Takes over a connected descriptor.
    explicit Socket(int descriptor = -1) : m_descriptor(descriptor) {}
    virtual ~Socket();
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    /// Reads exactly `size` bytes. Where that fails, `count` tells how many came.
    qxUtil::Error read(void* destination, size_t size, size_t* count = nullptr);
    /// Waits for the first bytes and takes what is there, at most `most`.
    qxUtil::Error readSome(void* destination, size_t most, size_t& count);
    /// Sends everything. What two threads write at the same time goes out one after the other.
    qxUtil::Error write(const void* source, size_t size, size_t* count = nullptr);

    /// Ends the connection for receiving (1), sending (2) or both (3). Reads and writes under way fail.
    qxUtil::Error close(int directions = 3);

    /// From now on `read`, `readSome` and `write` throw their errors.
    void setThrowMode(bool on) { m_throws = on; }
    /// Small messages leave at once instead of waiting for company.
    qxUtil::Error setNoDelay(bool on);
    /// How long a read or write waits for the other side to move on.
    qxUtil::Error setTimeout(double seconds);
    /// Whose process is at the other end. Nothing when that isn't on this machine, or not there any more.
    std::optional<uid_t> peerUser() const;

 protected:
    int m_descriptor;

 private:
    friend qxUtil::Error waitReadable(std::span<Socket* const>, double, std::vector<Socket*>&);
    qxUtil::Error outcome(qxUtil::Error error) const;

    bool m_throws = false;
    std::mutex m_writing;
};

/// Fills `readable` with the sockets, in the order given, on which a read finds data or the end of the
/// connection. It stays empty when the time is up, which is no error.
qxUtil::Error waitReadable(std::span<Socket* const> sockets, double seconds, std::vector<Socket*>& readable);

/// Host and port, written "127.0.0.1:4711", "localhost:4711" or "[::1]:4711".
struct Address {
    explicit Address(const std::string& endpoint);

    /// The place is this machine and no other.
    bool isLoopback() const;

    std::string host;
    std::string port;
};

class ClientSocket final : public Socket {
 public:
    explicit ClientSocket(Address address) : m_address(std::move(address)) {}
    /// Returns its error, also in throw mode.
    qxUtil::Error connect(double seconds = -1);

 private:
    Address m_address;
};

/// Waits for connections on the loopback interface: no other machine reaches it.
class Server {
 public:
    /// Port -1 lets the system choose a free one. `waiting` is how many callers may queue up.
    explicit Server(int port = -1, int waiting = 1) : m_wantedPort(port), m_waiting(waiting) {}
    ~Server() { shutdown(); }
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    qxUtil::Error listen();
    /// 0 unless it listens.
    int getPort() const { return m_port; }
    /// `socket` stays null when nobody calls in time, which is no error.
    qxUtil::Error accept(double seconds, std::unique_ptr<Socket>& socket);
    void shutdown();

 private:
    int m_wantedPort;
    int m_waiting;
    int m_port = 0;
    int m_descriptor = -1;
};

}  // namespace qxTCP
