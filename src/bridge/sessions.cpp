/*
 * Exchanges framed messages with a peer over TCP, in one of two ways. After open(), a thread
 * connects, puts what arrives into the inbox and signals it, and popData() takes it out. After
 * openSynchronous(), callers fetch messages themselves with waitForData() and read(). close() ends
 * either way, waits for the thread and leaves the session ready to be opened again.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>
#include <thread>

#include "bridge/frames.h"
#include "vorel/VantorConnector.h"

namespace qxVantor {

ISession::~ISession() = default;

namespace {
/// For a peer on this machine that is alive: to answer the call, and to go on with a message that it has begun.
constexpr double kPatience = 20;
}  // namespace

struct TcpSession::Impl {
    std::mutex lock;  ///< for the socket's pointer and the inbox
    std::shared_ptr<qxTCP::ClientSocket> socket;
    std::deque<std::vector<char>> inbox;
    std::thread reader;
    std::atomic<bool> isOpened = false;
    std::atomic<bool> isClosing = false;
    std::atomic<bool> isEnding = false;  ///< its handlers may be gone
    uint32_t length = 0;                 ///< of the message whose beginning has been read

    /// Whoever works with it holds a share, whatever others do.
    std::shared_ptr<qxTCP::ClientSocket> connection() {
        std::lock_guard guard(lock);
        return socket;
    }

    bool connect(const std::string& endpoint) {
        // Built and connected without the lock, since connecting may take all of kPatience and
        // others would wait for connection() as long.
        auto fresh = std::make_shared<qxTCP::ClientSocket>(qxTCP::Address(endpoint));
        if (fresh->connect(kPatience)) return false;
        fresh->setNoDelay(true);
        fresh->setTimeout(kPatience);
        std::lock_guard guard(lock);
        // close() may have begun in the meantime and found no socket to close. Installing one now
        // would leave it waiting for a reader that nobody stops.
        if (isClosing) return false;
        socket = std::move(fresh);
        // A length left over from the last connection would make the first bytes of this one pass
        // for a message's content.
        length = 0;
        return true;
    }
    void clear() {
        std::lock_guard guard(lock);
        socket.reset();
        isOpened = false;
    }

    /// What only keeps the connection alive is passed over, within the time as well.
    bool waitForMessage(qxTCP::Socket& from, double seconds, qxUtil::Error& error) {
        using Clock = std::chrono::steady_clock;
        const auto start = Clock::now();
        // A length of 0 keeps the connection alive and brings another round. Any other stays in
        // the field until readMessage() takes it, so waitForData() can be followed by read()
        // without losing the beginning.
        while (length == 0) {
            const double passed = std::chrono::duration<double>(Clock::now() - start).count();
            // Negative stands for no limit. Time that has run out is therefore held at 0, or 2 -
            // 2.5 seconds would turn into waiting forever.
            if (!waitReadable(from, seconds < 0 ? -1 : std::max(0.0, seconds - passed), error)) return false;
            if ((error = from.read(&length, sizeof length))) return false;
        }
        return true;
    }
    bool readMessage(qxTCP::Socket& from, std::vector<char>& payload) {
        qxUtil::Error error;
        return waitForMessage(from, -1, error) && !readPayload(from, std::exchange(length, 0), payload);
    }
};

TcpSession::TcpSession() : m_impl(std::make_unique<Impl>()) {}
TcpSession::~TcpSession() {
    // Comes before close(), which waits for the thread: that mustn't send onDisconnected to
    // handlers any more.
    m_impl->isEnding = true;
    close();
}

bool TcpSession::isOpened() {
    return m_impl->isOpened;
}
bool TcpSession::isConnected() {
    return m_impl->connection() != nullptr;
}

bool TcpSession::open(const std::string& endpoint) {
    // Asks and sets in one step, so of two callers at once only one goes on.
    if (m_impl->isOpened.exchange(true)) return false;
    // A thread that ended because the peer left still has to be joined; assigning over it would
    // end the program.
    if (m_impl->reader.joinable()) m_impl->reader.join();
    m_impl->reader = std::thread([this, endpoint] {
        if (m_impl->connect(endpoint)) {
            onConnected.send();
            const auto socket = m_impl->connection();
            std::vector<char> payload;
            while (socket && m_impl->readMessage(*socket, payload)) {
                {
                    // Let go before the signal, since a handler that calls popData() takes the
                    // same lock.
                    std::lock_guard guard(m_impl->lock);
                    m_impl->inbox.push_back(std::move(payload));
                }
                onDataReceived.send();
            }
            if (!m_impl->isEnding) onDisconnected.send();
        }
        // Only now may open() succeed again; handlers of onDisconnected still find the session
        // opened.
        m_impl->clear();
    });
    return true;
}

bool TcpSession::openSynchronous(const std::string& endpoint) {
    if (m_impl->isOpened.exchange(true)) return false;
    if (m_impl->connect(endpoint)) return true;
    m_impl->clear();
    return false;
}

bool TcpSession::read(std::vector<char>& payload) {
    const auto socket = m_impl->connection();
    if (socket && m_impl->readMessage(*socket, payload)) return true;
    close();
    return false;
}

bool TcpSession::waitForData(int milliseconds, std::error_code& error) {
    error = std::make_error_code(std::errc::not_connected);
    const auto socket = m_impl->connection();
    if (!socket) return false;
    qxUtil::Error failure;
    const bool isThere = m_impl->waitForMessage(*socket, milliseconds / 1000.0, failure);
    error = std::error_code(failure.code(), std::generic_category());
    return isThere;
}

void TcpSession::close() {
    // A second caller returns at once and doesn't wait for the first to finish.
    if (m_impl->isClosing.exchange(true)) return;
    // Has to come before the join, which counts on the closed socket to end the reader's wait.
    if (const auto socket = m_impl->connection()) socket->close();
    if (m_impl->reader.joinable()) m_impl->reader.join();
    m_impl->clear();
    m_impl->isClosing = false;
}

bool TcpSession::write(const std::vector<char>& payload) {
    const auto socket = m_impl->connection();
    if (!socket) return false;
    if (!writeFrame(*socket, payload)) return true;
    socket->close();  // half a message may be under way
    return false;
}

std::vector<char> TcpSession::popData() {
    std::lock_guard guard(m_impl->lock);
    // Messages of length 0 never get into the inbox, so an empty result tells that nothing is
    // waiting.
    if (m_impl->inbox.empty()) return {};
    std::vector<char> payload = std::move(m_impl->inbox.front());
    m_impl->inbox.pop_front();
    return payload;
}

}  // namespace qxVantor
