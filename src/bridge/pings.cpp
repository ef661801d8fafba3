/*
 * Writes an empty message to each known session every 20 seconds, from one thread that runs only
 * while there are sessions. addSession() starts it, and it stops by itself once the set is empty
 * or the sender is being destroyed. Sessions are held weakly, so being listed here keeps none
 * alive.
 */
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

#include "vorel/VantorConnector.h"

namespace qxVantor {

struct PingSender::Impl {
    using Sessions = std::set<std::weak_ptr<ISession>, std::owner_less<std::weak_ptr<ISession>>>;

    std::mutex lock;
    std::condition_variable changed;
    Sessions sessions;
    std::thread thread;
    bool isRunning = false;  ///< the thread will look at the sessions again
    bool isEnding = false;

    void run() {
        constexpr std::chrono::seconds kPeriod(20);
        std::unique_lock guard(lock);
        while (true) {
            std::vector<std::shared_ptr<ISession>> present;
            std::erase_if(sessions, [&](const auto& session) {
                if (auto held = session.lock()) present.push_back(std::move(held));
                return session.expired();
            });
            if (sessions.empty() || isEnding) break;
            // A write may take long, or lead to removeSession(), which needs the lock.
            guard.unlock();
            for (const auto& session : present) session->write({});
            // These may be the last references, so they go before the lock is taken again: a
            // session that removes itself as it dies would otherwise block.
            present.clear();
            guard.lock();
            changed.wait_for(guard, kPeriod, [&] { return isEnding || sessions.empty(); });
        }
        // Still under the lock, so addSession() sees either a thread that will look at the set
        // again or one that it can join.
        isRunning = false;
    }
};

PingSender::PingSender() : m_impl(std::make_unique<Impl>()) {}
PingSender::~PingSender() {
    {
        std::lock_guard guard(m_impl->lock);
        m_impl->isEnding = true;
    }
    m_impl->changed.notify_all();
    if (m_impl->thread.joinable()) m_impl->thread.join();
}

PingSender& PingSender::instance() {
    static PingSender sender;
    return sender;
}

void PingSender::addSession(std::shared_ptr<ISession> session) {
    if (!session) return;
    std::lock_guard guard(m_impl->lock);
    m_impl->sessions.insert(session);
    if (m_impl->isRunning) return;
    if (m_impl->thread.joinable()) m_impl->thread.join();  // it has nothing left to do but to return
    m_impl->isRunning = true;
    m_impl->thread = std::thread([this] { m_impl->run(); });
}

void PingSender::removeSession(std::shared_ptr<ISession> session) {
    {
        std::lock_guard guard(m_impl->lock);
        m_impl->sessions.erase(session);
    }
    m_impl->changed.notify_all();
}

}  // namespace qxVantor
