// Threads that live for one long job, and the pool of workers that tasks and parallel loops share.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <thread>
#include <type_traits>
#include <utility>

#include "base/error.h"

namespace qxThread {

/// Whether this thread is one of those below, which work for others. What programs start are none of them.
bool isWorker();

/// One job on a thread of its own.
class Thread {
 public:
    explicit Thread(std::function<void()> body) : m_body(std::move(body)) {}
    /// Waits for the job to end.
    ~Thread() { wait(); }
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// Fails when the system has no thread left. May be called again once the job has been waited for.
    qxUtil::Error start();
    void wait();

 private:
    std::function<void()> m_body;
    std::thread m_thread;
};

namespace Std {

/// Runs what it is given on its worker threads, oldest first. Work may hand in more work, but must not wait
/// for it: `qxUtil::ThreadedTaskQueue` and `qxUtil::parallelFor` are for that.
class Pool {
 public:
    /// What a worker calls, with its own number: 1 to `workers()`.
    using Work = std::function<void(int worker)>;

    explicit Pool(int workers);
    /// Finishes everything it was given.
    ~Pool();
    Pool(const Pool&) = delete;
    Pool& operator=(const Pool&) = delete;

    /// The pool of the process, made on first use: with the thread that waits for it, it fills the machine.
    static Pool& shared();

    int workers() const { return m_workers; }

    /// Queues the work for up to `times` workers at once.
    void add(const Work& work, int times = 1);

    /// The future holds what the function returned or threw.
    template <class Function>
    std::future<std::invoke_result_t<Function&>> submit(Function function) {
        using Result = std::invoke_result_t<Function&>;
        auto task = std::make_shared<std::packaged_task<Result()>>(std::move(function));
        add([task](int) { (*task)(); });
        return task->get_future();
    }

 private:
    struct Impl;
    void start();

    int m_workers;
    std::unique_ptr<Impl> m_impl;
};

/// A result that the pool may be working out meanwhile. Who asks for it before a worker has begun works it out himself, so
/// that workers can ask as well.
template <class Result>
class Later {
 public:
    /// Without `elsewhere` the work waits until somebody asks.
    template <class Function>
    Later(Function function, bool elsewhere) : m_work(std::make_shared<Work>(std::move(function))) {
        if (elsewhere) Pool::shared().add([work = m_work](int) { work->run(); });
    }
    /// Works it out, unless somebody has begun.
    void help() { m_work->run(); }
    bool isReady() const {
        return m_work->result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }
    /// Once: hands over what the function returned or threw.
    Result get() {
        m_work->run();
        return m_work->result.get();
    }

 private:
    struct Work {
        template <class Function>
        explicit Work(Function function) : task(std::move(function)), result(task.get_future()) {}
        void run() {
            if (!begun.test_and_set()) task();
        }
        std::packaged_task<Result()> task;
        std::future<Result> result;
        std::atomic_flag begun;
    };
    std::shared_ptr<Work> m_work;
};

}  // namespace Std
}  // namespace qxThread
