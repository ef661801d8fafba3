// Work spread over the machine's cores: parallel loops for the geometry kernel, batches of tasks for the
// rest.
#pragma once
#include <cstddef>
#include <memory>
#include <type_traits>

namespace qxUtil {

/// One piece of work. The queue calls the operations in the order below and then deletes the task. They are
/// given the number of the thread they run on: 0 for the one that closes the batch, 1 and up for the pool's.
class ThreadedTask {
 public:
    virtual ~ThreadedTask() = default;

    /// Called until it returns null: each task it returns runs, on any thread, before this one's `execute`.
    virtual std::unique_ptr<ThreadedTask> preExecute(int thread) { return nullptr; }
    virtual void execute(int thread) {}
    virtual void postExecute(int thread) {}

    /// Marks a task that only hands out others: `execute` is left out.
    void setNoExecute() { m_noExecute = true; }
    bool noExecute() const { return m_noExecute; }

 private:
    bool m_noExecute = false;
};

/// The process-wide queue. Any thread may open a batch, also a task that runs in another one:
///
///     auto batch = ThreadedTaskQueue::get().open();
///     batch.add(std::make_unique<Mesher>(face));
///     batch.run();
///     batch.close();
class ThreadedTaskQueue {
 public:
    class Batch {
     public:
        /// For the way out of a failed caller: waits for tasks that run, drops those that were never let go.
        ~Batch();
        Batch(const Batch&) = delete;
        Batch& operator=(const Batch&) = delete;

        /// Takes the task over. Running tasks may add further ones until they return.
        void add(std::unique_ptr<ThreadedTask> task);
        /// Lets the tasks start; those added later start at once.
        void run();
        /// Lends a hand until every task has run and is gone, then throws the first exception that left one.
        /// The others run all the same, except those whose subtasks failed: they go without `execute`.
        void close();

     private:
        friend class ThreadedTaskQueue;
        struct Impl;
        Batch();
        std::shared_ptr<Impl> m_impl;
    };

    static ThreadedTaskQueue& get();
    Batch open() { return Batch(); }

 private:
    ThreadedTaskQueue() = default;
};

namespace detail {
using RangeFunction = void (*)(void* context, size_t begin, size_t end);
void parallelRanges(size_t count, size_t grain, RangeFunction function, void* context);
}  // namespace detail

/// Calls `function(i)` for every i below `count`, or `function(begin, end)` for ranges that cover them, on
/// all cores and on the calling thread. No range but the last is shorter than `grain`: choose it so that one
/// takes some ten microseconds. Returns when all is done; the first exception ends the loop and comes out
/// here. A loop inside a loop runs on the thread that meets it.
template <class Function>
void parallelFor(size_t count, size_t grain, Function function) {
    const auto run = [](void* context, size_t begin, size_t end) {
        Function& body = *static_cast<Function*>(context);
        if constexpr (std::is_invocable_v<Function&, size_t, size_t>)
            body(begin, end);
        else
            for (size_t i = begin; i < end; ++i) body(i);
    };
    detail::parallelRanges(count, grain, run, &function);
}

}  // namespace qxUtil
