#include "base/os/sockets.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <sstream>

namespace qxTCP {

using qxUtil::Error;

namespace {

Error lastError() {
    switch (errno) {
        case EAGAIN:  // what a socket with a time limit answers
            return Error::ofSystem(kTimedOut);
        case EPIPE:
            return Error::ofSystem(kPeerClosed);
        default:
            return Error::ofSystem(errno);
    }
}

Error resultOf(int call) {
    return call < 0 ? lastError() : Error();
}

/// Like the system's poll, but signals don't cut the wait short.
int pollFor(std::span<pollfd> descriptors, double seconds) {
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    while (true) {
        const double left = seconds - std::chrono::duration<double>(Clock::now() - start).count();
        const int milliseconds =
            seconds < 0 ? -1 : static_cast<int>(std::clamp(std::ceil(left * 1000), 0.0, double{INT_MAX}));
        const int ready = ::poll(descriptors.data(), descriptors.size(), milliseconds);
        if (ready >= 0 || errno != EINTR) return ready;
    }
}

}  // namespace

// ---- Connections

Socket::~Socket() {
    if (m_descriptor >= 0) ::close(m_descriptor);
}

Error Socket::outcome(Error error) const {
    if (error && m_throws) throw error;
    return error;
}

Error Socket::readSome(void* destination, size_t most, size_t& count) {
    count = 0;
    if (most == 0) return {};
    ssize_t got;
    do got = ::recv(m_descriptor, destination, most, 0);
    while (got < 0 && errno == EINTR);
    if (got < 0) return outcome(lastError());
    if (got == 0) return outcome(Error(kPeerClosed, "The connection was closed"));
    count = got;
    return {};
}

Error Socket::read(void* destination, size_t size, size_t* count) {
    size_t unused;
    size_t& done = count ? *count : unused;
    for (done = 0; done < size;) {
        size_t got;
        if (Error error = readSome(static_cast<char*>(destination) + done, size - done, got)) return error;
        done += got;
    }
    return {};
}

Error Socket::write(const void* source, size_t size, size_t* count) {
    std::lock_guard lock(m_writing);
    size_t unused;
    size_t& done = count ? *count : unused;
    for (done = 0; done < size;) {
        // Without the flag, a peer that is gone would end this process with a signal.
        const ssize_t sent =
            ::send(m_descriptor, static_cast<const char*>(source) + done, size - done, MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR) return outcome(lastError());
        done += std::max<ssize_t>(sent, 0);
    }
    return {};
}

/// The descriptor lives as long as the socket: a read under way on another thread must not meet a new file in
/// its place.
Error Socket::close(int directions) {
    switch (directions) {
        case 1:
            return resultOf(::shutdown(m_descriptor, SHUT_RD));
        case 2:
            return resultOf(::shutdown(m_descriptor, SHUT_WR));
        default:
            return resultOf(::shutdown(m_descriptor, SHUT_RDWR));
    }
}

Error Socket::setNoDelay(bool on) {
    const int value = on;
    return resultOf(::setsockopt(m_descriptor, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value));
}

Error Socket::setTimeout(double seconds) {
    // The system takes 0 for no limit.
    const double microseconds = seconds < 0 ? 0 : std::clamp(seconds * 1e6, 1.0, 1e15);
    const auto whole = static_cast<int64_t>(microseconds);
    const timeval limit{whole / 1000000, whole % 1000000};
    if (::setsockopt(m_descriptor, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit) < 0) return lastError();
    return resultOf(::setsockopt(m_descriptor, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit));
}

namespace {
/// As the system lists addresses of the loopback interface.
std::string listedAddress(const sockaddr_in& address) {
    char text[16];
    std::snprintf(text, sizeof text, "%08X:%04X", address.sin_addr.s_addr, ntohs(address.sin_port));
    return text;
}
}  // namespace

std::optional<uid_t> Socket::peerUser() const {
    sockaddr_in own{}, other{};
    socklen_t ownSize = sizeof own, otherSize = sizeof other;
    if (::getsockname(m_descriptor, reinterpret_cast<sockaddr*>(&own), &ownSize) < 0 ||
        ::getpeername(m_descriptor, reinterpret_cast<sockaddr*>(&other), &otherSize) < 0 ||
        own.sin_family != AF_INET || other.sin_family != AF_INET)
        return {};
    // The peer's side of the connection has its own line. Where it has mapped the address, that line is in the second list.
    const std::string local = listedAddress(other), remote = listedAddress(own);
    for (const char* list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream lines(list);
        std::string line, number, from, to, state, queues, timer, retries;
        uid_t user;
        while (std::getline(lines, line)) {
            std::istringstream words(line);
            if (words >> number >> from >> to >> state >> queues >> timer >> retries >> user &&
                from.ends_with(local) && to.ends_with(remote))
                return user;
        }
    }
    return {};
}

Error waitReadable(std::span<Socket* const> sockets, double seconds, std::vector<Socket*>& readable) {
    readable.clear();
    std::vector<pollfd> descriptors;
    for (const Socket* socket : sockets) descriptors.push_back({socket->m_descriptor, POLLIN, 0});
    if (pollFor(descriptors, seconds) < 0) return lastError();
    for (size_t i = 0; i < sockets.size(); ++i)
        if (descriptors[i].revents) readable.push_back(sockets[i]);
    return {};
}

// ---- Connecting

Address::Address(const std::string& endpoint) {
    const size_t colon = endpoint.rfind(':');
    if (colon == std::string::npos) return;
    host = endpoint.substr(0, colon);
    port = endpoint.substr(colon + 1);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
}

bool Address::isLoopback() const {
    in_addr number{};
    return host == "localhost" || host == "::1" ||
           (::inet_pton(AF_INET, host.c_str(), &number) == 1 && ntohl(number.s_addr) >> 24 == 127);
}

namespace {

/// The descriptor doesn't block while this runs, so that the wait has an end.
Error connectWithin(int descriptor, const addrinfo& place, double seconds) {
    if (::connect(descriptor, place.ai_addr, place.ai_addrlen) < 0) {
        if (errno != EINPROGRESS) return lastError();
        pollfd waiting{descriptor, POLLOUT, 0};
        const int ready = pollFor({&waiting, 1}, seconds);
        if (ready < 0) return lastError();
        if (ready == 0) return Error::ofSystem(kTimedOut);
        int result = 0;
        socklen_t size = sizeof result;
        if (::getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &result, &size) < 0) return lastError();
        if (result != 0) return Error::ofSystem(result);
    }
    return resultOf(::fcntl(descriptor, F_SETFL, ::fcntl(descriptor, F_GETFL) & ~O_NONBLOCK));
}

}  // namespace

Error ClientSocket::connect(double seconds) {
    if (m_descriptor >= 0) return Error::ofSystem(EISCONN);
    if (m_address.host.empty() || m_address.port.empty()) return Error::ofSystem(EDESTADDRREQ);

    addrinfo wanted{};
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = AI_NUMERICSERV;
    addrinfo* found = nullptr;
    const int failure = ::getaddrinfo(m_address.host.c_str(), m_address.port.c_str(), &wanted, &found);
    if (failure) return Error(EADDRNOTAVAIL, "%s: %s", m_address.host.c_str(), ::gai_strerror(failure));
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> places(found, ::freeaddrinfo);

    Error error;
    for (const addrinfo* place = found; place; place = place->ai_next) {
        const int descriptor = ::socket(place->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        if (descriptor < 0) {
            error = lastError();
            continue;
        }
        error = connectWithin(descriptor, *place, seconds);
        if (!error) {
            m_descriptor = descriptor;
            return {};
        }
        ::close(descriptor);
    }
    return error;
}

// ---- Listening

Error Server::listen() {
    shutdown();
    m_descriptor = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (m_descriptor < 0) return lastError();

    // A server that starts again finds its old port free at once.
    const int on = 1;
    ::setsockopt(m_descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);

    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(std::max(m_wantedPort, 0)));
    auto* plain = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (::bind(m_descriptor, plain, size) < 0 || ::listen(m_descriptor, m_waiting) < 0 ||
        ::getsockname(m_descriptor, plain, &size) < 0) {
        Error error = lastError();
        shutdown();
        return error;
    }
    m_port = ntohs(address.sin_port);
    return {};
}

Error Server::accept(double seconds, std::unique_ptr<Socket>& socket) {
    socket.reset();
    pollfd waiting{m_descriptor, POLLIN, 0};
    const int ready = pollFor({&waiting, 1}, seconds);
    if (ready < 0) return lastError();
    if (ready == 0) return {};
    const int descriptor = ::accept4(m_descriptor, nullptr, nullptr, SOCK_CLOEXEC);
    if (descriptor >= 0) {
        socket = std::make_unique<Socket>(descriptor);
        return {};
    }
    // A caller that hung up before its turn is no reason to stop listening.
    const bool callerLeft = errno == EAGAIN || errno == ECONNABORTED || errno == EINTR;
    return callerLeft ? Error() : lastError();
}

void Server::shutdown() {
    if (m_descriptor >= 0) ::close(m_descriptor);
    m_descriptor = -1;
    m_port = 0;
}

}  // namespace qxTCP
