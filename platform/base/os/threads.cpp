/*
 * Starts and joins single threads and runs the pool, whose workers take work from one queue under
 * a mutex. A thread started here marks itself through a thread-local flag, which isWorker reads.
 * Closing a pool lets the workers empty the queue before they are joined. The shared pool also
 * survives a fork: the child gets an empty state, and the next add fills it with threads.
 */
#include "base/os/threads.h"

#include <pthread.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <vector>

namespace qxThread {

namespace {
thread_local bool worksForOthers = false;
}

bool isWorker() {
    return worksForOthers;
}

qxUtil::Error Thread::start() {
    if (m_thread.joinable()) return qxUtil::Error::ofSystem(EBUSY);
    try {
        // The job is copied into the thread, so m_body is still there for another start after
        // wait.
        m_thread = std::thread([body = m_body] {
            worksForOthers = true;
            body();
        });
    } catch (const std::system_error& error) {
        return qxUtil::Error::ofSystem(error.code().value());
    }
    return {};
}

void Thread::wait() {
    if (m_thread.joinable()) m_thread.join();
}

namespace Std {

struct Pool::Impl {
    void serve(int worker) {
        worksForOthers = true;
        std::unique_lock lock(mutex);
        while (true) {
            arrived.wait(lock, [this] { return closing || !queue.empty(); });
            // An empty queue here means the pool is closing; while work is left, workers go on
            // even then.
            if (queue.empty()) return;
            Work work = std::move(queue.front());
            queue.pop_front();
            lock.unlock();
            // Runs without the lock, so work may add more work. An exception that leaves it would
            // end the process.
            work(worker);
            work = nullptr;  // what it holds is freed before the lock is taken again
            lock.lock();
        }
    }

    std::mutex mutex;
    std::condition_variable arrived;
    std::deque<Work> queue;
    bool closing = false;
    std::vector<std::thread> threads;
};

Pool::Pool(int workers) : m_workers(std::max(workers, 1)), m_impl(std::make_unique<Impl>()) {
    start();
}

void Pool::start() {
    try {
        for (int worker = 1; worker <= m_workers; ++worker)
            m_impl->threads.emplace_back([impl = m_impl.get(), worker] { impl->serve(worker); });
    } catch (const std::system_error&) {
        if (m_impl->threads.empty()) throw;  // otherwise those that started do the work
    }
    m_workers = static_cast<int>(m_impl->threads.size());
}

Pool::~Pool() {
    {
        std::lock_guard lock(m_impl->mutex);
        m_impl->closing = true;
    }
    m_impl->arrived.notify_all();
    for (std::thread& thread : m_impl->threads) thread.join();
}

Pool& Pool::shared() {
    static Pool pool(static_cast<int>(std::thread::hardware_concurrency()) - 1);
    // A process that forks leaves its threads behind. The child starts new ones when it needs them, and can't free what the
    // others had.
    [[maybe_unused]] static const int told = pthread_atfork(nullptr, nullptr, [] {
        // The old state is given up, not destroyed: its threads don't exist in the child, and
        // destroying thread objects that were never joined would terminate it.
        static_cast<void>(pool.m_impl.release());
        pool.m_impl = std::make_unique<Impl>();
    });
    return pool;
}

void Pool::add(const Work& work, int times) {
    {
        std::lock_guard lock(m_impl->mutex);
        // True in a forked child on its first add. The new workers wait for the mutex held here.
        if (m_impl->threads.empty()) start();
        m_impl->queue.insert(m_impl->queue.end(), times, work);
    }
    for (int i = 0; i < times; ++i) m_impl->arrived.notify_one();
}

}  // namespace Std
}  // namespace qxThread
