/*
 * Runs batches of tasks and parallel loops on the shared pool, with the waiting thread working
 * alongside. A batch keeps its tasks in a queue of its own and gives the pool only requests to
 * help empty it, so a request that comes late finds nothing and does no harm. Tasks form a tree:
 * counts of unfinished parts tell when a task may execute and when the batch is over. A loop
 * instead hands out index ranges from an atomic counter and counts the finished indices. Both keep
 * the first exception and throw it on the waiting thread.
 */
#include "base/os/tasks.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>

#include "base/os/threads.h"

namespace qxUtil {

using qxThread::Std::Pool;

// ---- Batches of tasks

namespace {

/// A task in its batch. It is complete when its own part and all its subtasks are.
struct Entry {
    std::unique_ptr<ThreadedTask> task;
    Entry* parent = nullptr;
    // Starts at 1 for the task's own preExecute part; each subtask adds one. With two subtasks it
    // goes up to 3, and whoever brings it to 0 executes the task.
    std::atomic<int> unfinished{1};
    std::atomic<bool> failed{false};
};

}  // namespace

/// Workers hold it through the pool's queue, where their turn may come after the batch is over.
struct ThreadedTaskQueue::Batch::Impl : std::enable_shared_from_this<Impl> {
    void add(std::unique_ptr<ThreadedTask> task, Entry* parent) {
        if (!task) return;
        auto entry = std::make_unique<Entry>();
        entry->task = std::move(task);
        entry->parent = parent;
        {
            std::lock_guard lock(mutex);
            waiting.push_back(std::move(entry));
            ++unfinished;
            // Counted under the lock that takeNext needs too, so the subtask can't finish before
            // its parent counts it. The parent can't reach 0 meanwhile, as its own part is still
            // open while preExecute hands out subtasks.
            if (parent) ++parent->unfinished;
            if (!running) return;
        }
        // Wakes the thread in waitForAll, which can take the task itself if all workers are busy.
        changed.notify_one();
        callWorkers(1);
    }

    void callWorkers(size_t tasks) {
        Pool& pool = Pool::shared();
        const auto help = [self = shared_from_this()](int thread) { self->runNext(thread); };
        // More requests than workers would gain nothing, as each one runs tasks until the queue is
        // empty.
        pool.add(help, static_cast<int>(std::min<size_t>(tasks, pool.workers())));
    }

    std::unique_ptr<Entry> takeNext() {
        std::lock_guard lock(mutex);
        if (waiting.empty()) return nullptr;
        std::unique_ptr<Entry> entry = std::move(waiting.front());
        waiting.pop_front();
        return entry;
    }

    void runNext(int thread) {
        while (std::unique_ptr<Entry> entry = takeNext()) start(entry.release(), thread);
    }

    void start(Entry* entry, int thread) {
        // If preExecute throws, the subtasks it has already returned still run, and the task
        // itself goes without execute and postExecute.
        guarded(entry, [&] {
            while (std::unique_ptr<ThreadedTask> subtask = entry->task->preExecute(thread))
                add(std::move(subtask), entry);
        });
        finishPart(entry, thread);
    }

    /// The thread that finishes a task's last part completes the task, and with it perhaps the one above.
    void finishPart(Entry* entry, int thread) {
        // Climbs from the finished task to its parent for as long as each count reaches 0. A
        // parent with open subtasks stops the climb, and the thread that finishes the last of them
        // carries on from there.
        while (entry && --entry->unfinished == 0) {
            const std::unique_ptr<Entry> done(entry);
            if (!entry->failed) {
                guarded(entry, [&] {
                    if (!entry->task->noExecute()) entry->task->execute(thread);
                    entry->task->postExecute(thread);
                });
            }
            // The task is deleted before the batch counts it as done, so none is left when close
            // returns.
            entry->task.reset();
            entry = entry->parent;
            // The parent's own count drops only in the next loop condition, so whoever completes
            // it sees this failure.
            if (entry && done->failed) entry->failed = true;

            std::lock_guard lock(mutex);
            if (--unfinished == 0) changed.notify_one();
        }
    }

    template <class Step>
    void guarded(Entry* entry, Step&& step) {
        try {
            step();
        } catch (...) {
            entry->failed = true;
            std::lock_guard lock(mutex);
            if (!firstError) firstError = std::current_exception();
        }
    }

    void run() {
        size_t tasks;
        {
            std::lock_guard lock(mutex);
            if (running) return;
            running = true;
            tasks = waiting.size();
        }
        callWorkers(tasks);
    }

    void waitForAll() {
        run();
        std::unique_lock lock(mutex);
        while (unfinished) {
            lock.unlock();
            // The closing thread runs tasks as number 0. This lets a batch finish even if no
            // worker is free, for example when a worker itself closes a nested batch.
            runNext(0);
            lock.lock();
            // Sleeps only while other threads still hold the remaining tasks; a subtask one of
            // them adds ends the wait as well.
            changed.wait(lock, [this] { return unfinished == 0 || !waiting.empty(); });
        }
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::unique_ptr<Entry>> waiting;
    size_t unfinished = 0;
    bool running = false;
    std::exception_ptr firstError;
};

ThreadedTaskQueue& ThreadedTaskQueue::get() {
    static ThreadedTaskQueue queue;
    return queue;
}

ThreadedTaskQueue::Batch::Batch() : m_impl(std::make_shared<Impl>()) {}
ThreadedTaskQueue::Batch::~Batch() {
    if (m_impl->running) m_impl->waitForAll();
}
void ThreadedTaskQueue::Batch::add(std::unique_ptr<ThreadedTask> task) {
    m_impl->add(std::move(task), nullptr);
}
void ThreadedTaskQueue::Batch::run() {
    m_impl->run();
}

void ThreadedTaskQueue::Batch::close() {
    m_impl->waitForAll();
    if (std::exception_ptr error = std::exchange(m_impl->firstError, nullptr)) std::rethrow_exception(error);
}

// ---- Parallel loops

namespace detail {
namespace {

thread_local bool insideLoop = false;

/// Workers hold it through the pool's queue, where their turn may come after the loop is over: they find no
/// range left then, and never touch the function.
struct Loop {
    /// Takes range after range until none is left.
    void work() {
        insideLoop = true;
        for (size_t begin; (begin = next.fetch_add(step, std::memory_order_relaxed)) < count;) {
            const size_t end = std::min(begin + step, count);
            // After a failure the remaining ranges are skipped but still counted off below;
            // otherwise open would never reach 0 and the caller would wait forever.
            if (!failed.load(std::memory_order_relaxed)) runRange(begin, end);
            if (open.fetch_sub(end - begin, std::memory_order_acq_rel) == end - begin) open.notify_all();
        }
        insideLoop = false;
    }

    void runRange(size_t begin, size_t end) {
        try {
            function(context, begin, end);
        } catch (...) {
            // Only the first thread to set failed writes error. The caller reads it after open has
            // reached 0, and the release and acquire on that counter make the write visible.
            if (!failed.exchange(true)) error = std::current_exception();
        }
    }

    void waitForAll() {
        while (const size_t left = open.load(std::memory_order_acquire))
            open.wait(left, std::memory_order_acquire);
    }

    RangeFunction function;
    void* context;
    size_t count;
    size_t step;
    alignas(64) std::atomic<size_t> next{0};
    alignas(64) std::atomic<size_t> open;
    std::atomic<bool> failed{false};
    std::exception_ptr error;
};

}  // namespace

void parallelRanges(size_t count, size_t grain, RangeFunction function, void* context) {
    if (count == 0) return;
    grain = std::max<size_t>(grain, 1);
    // Inside a loop the other cores are already in use, so a nested loop runs as one range right
    // here. Its exception goes straight to the caller.
    if (insideLoop || count <= grain) return function(context, 0, count);

    // Enough ranges that a slow one at the end does not leave the other cores idle.
    constexpr size_t kRangesPerThread = 16;
    Pool& pool = Pool::shared();
    const size_t threads = pool.workers() + 1;
    const size_t step = std::max(grain, count / (threads * kRangesPerThread));
    // Rounds up. With 8 threads, a count of 1000 and a grain of 300, count / 128 is 7, so step is
    // 300 and there are 4 ranges, the last of 100. Three helpers are queued, as the calling thread
    // is the fourth.
    const size_t ranges = (count + step - 1) / step;

    auto loop = std::make_shared<Loop>();
    loop->function = function;
    loop->context = context;
    loop->count = count;
    loop->step = step;
    loop->open = count;
    pool.add([loop](int) { loop->work(); }, static_cast<int>(std::min(ranges, threads) - 1));
    loop->work();
    loop->waitForAll();
    if (loop->error) std::rethrow_exception(loop->error);
}

}  // namespace detail
}  // namespace qxUtil
