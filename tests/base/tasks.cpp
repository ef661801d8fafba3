/*
 * Puts load on the task queue, the parallel loops, the threads and the shared pool, and counts
 * what has run. Tasks go into a batch, which starts them at run or at close; close waits for them
 * and throws what a task has thrown. Counters shared between threads are atomic, while plain ones
 * rest on the order or the exclusiveness that the test is about. Later tests mix loops, batches
 * and threads, and use the pool after an exception and after a fork.
 */
#include "base/os/tasks.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <numeric>
#include <stdexcept>
#include <thread>
#include <vector>

#include "base/os/threads.h"

namespace {

using qxUtil::parallelFor;
using qxUtil::ThreadedTask;
using qxUtil::ThreadedTaskQueue;

struct Lambda : ThreadedTask {
    explicit Lambda(std::function<void()> f) : f(std::move(f)) {}
    void execute(int) override { f(); }
    std::function<void()> f;
};

std::unique_ptr<ThreadedTask> task(std::function<void()> f) {
    return std::make_unique<Lambda>(std::move(f));
}

/// Hands out its parts one by one, and notes in `log` what its own operations found done.
struct Whole : ThreadedTask {
    // The part count and the log are plain, so this relies on the queue not running two operations
    // of one task at the same time.
    Whole(int parts, std::atomic<int>& done, std::vector<int>& log) : parts(parts), done(done), log(log) {}
    ~Whole() override { log.push_back(done); }
    std::unique_ptr<ThreadedTask> preExecute(int) override {
        // Each call gives out one more subtask; null says that there are no more.
        return parts-- > 0 ? task([this] { ++done; }) : nullptr;
    }
    void execute(int) override { log.push_back(done); }
    void postExecute(int) override { log.push_back(done); }
    int parts;
    std::atomic<int>& done;
    std::vector<int>& log;
};

TEST(TaskBatch, TaskRunsAfterItsSubtasksAndIsGoneAtClose) {
    for (const bool noExecute : {false, true}) {
        std::atomic<int> done{0};
        std::vector<int> log;
        auto whole = std::make_unique<Whole>(500, done, log);
        if (noExecute) whole->setNoExecute();
        auto batch = ThreadedTaskQueue::get().open();
        batch.add(std::move(whole));
        batch.run();
        batch.close();
        // Execute, postExecute and the destructor log one entry each, and each must find all 500
        // parts done. Without the execute step there is one entry less. The destructor's entry has
        // to be there by the time close returns.
        EXPECT_EQ(log, std::vector<int>(noExecute ? 2 : 3, 500));
    }
}

TEST(TaskBatch, TasksThatAddTasksAndOpenBatchesAllRun) {
    std::atomic<int> leaves{0};
    auto batch = ThreadedTaskQueue::get().open();
    // Each level makes two tasks of the next lower depth, one in the shared batch and one in a
    // batch of its own, so depth 7 ends in 2^7 = 128 leaves. The lambdas hold the function by
    // reference, which is fine because the outer close waits for them.
    std::function<void(int)> split = [&](int depth) {
        if (depth == 0) {
            ++leaves;
            return;
        }
        batch.add(task([&split, depth] { split(depth - 1); }));
        auto inner = ThreadedTaskQueue::get().open();
        inner.add(task([&split, depth] { split(depth - 1); }));
        // There was no run before, so close has to start the task as well as wait for it. It does
        // so inside a task, where simply blocking could use up the workers.
        inner.close();
    };
    for (int i = 0; i < 8; ++i) batch.add(task([&] { split(7); }));
    batch.run();
    batch.close();
    EXPECT_EQ(leaves, 8 * 128);
}

TEST(TaskBatch, ExceptionComesOutAtCloseAndTheOthersRun) {
    std::atomic<int> done{0};
    std::atomic<bool> parentExecuted{false};
    struct Parent : Lambda {
        using Lambda::Lambda;
        std::unique_ptr<ThreadedTask> preExecute(int) override {
            // Gives out one failing subtask on the first call and null from then on.
            return std::exchange(handedOut, true) ? nullptr
                                                  : task([] { throw std::runtime_error("broken part"); });
        }
        bool handedOut = false;
    };
    auto batch = ThreadedTaskQueue::get().open();
    for (int i = 0; i < 100; ++i) batch.add(task([&] { ++done; }));
    batch.add(std::make_unique<Parent>([&] { parentExecuted = true; }));
    // Tasks on both sides of the broken one have to run: 100 before and 100 after it.
    for (int i = 0; i < 100; ++i) batch.add(task([&] { ++done; }));
    batch.run();
    try {
        batch.close();
        FAIL() << "the exception was lost";
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "broken part");
    }
    EXPECT_EQ(done, 200);
    // A task whose subtask failed must not run itself.
    EXPECT_FALSE(parentExecuted);
}

TEST(TaskBatch, TasksNeverLetGoAreDroppedWithTheBatch) {
    bool ran = false;
    auto held = std::make_shared<int>();
    {
        auto batch = ThreadedTaskQueue::get().open();
        // Neither run nor close follows, so the end of the block has to destroy the task without
        // running it. The count of one shows that its closure is gone.
        batch.add(task([&ran, held] { ran = true; }));
    }
    EXPECT_FALSE(ran);
    EXPECT_EQ(held.use_count(), 1);
}

TEST(ParallelFor, VisitsEveryIndexOnce) {
    for (const size_t count : {0, 1, 7, 64, 65, 10007}) {
        // Covers a grain of zero, one larger than the whole loop, and counts that leave a
        // remainder, such as 65 by 64.
        for (const size_t grain : {0, 1, 64, 20000}) {
            std::vector<int> single(count), ranged(count);
            // The elements are plain integers: as long as no index is visited twice, no two
            // threads touch the same one. A function with two parameters gets ranges instead, with
            // the end excluded.
            parallelFor(count, grain, [&](size_t i) { ++single[i]; });
            parallelFor(count, grain, [&](size_t begin, size_t end) {
                for (size_t i = begin; i < end; ++i) ++ranged[i];
            });
            EXPECT_EQ(single, std::vector<int>(count, 1)) << count << " by " << grain;
            EXPECT_EQ(ranged, std::vector<int>(count, 1)) << count << " by " << grain;
        }
    }
}

TEST(ParallelFor, NestedLoopsStayOnTheirThread) {
    std::atomic<int> strayed{0};
    std::atomic<int> visits{0};
    parallelFor(100, 1, [&](size_t) {
        const auto outer = std::this_thread::get_id();
        // The inner loop has to run all its 100 steps on the thread that has the outer index.
        parallelFor(100, 1, [&](size_t) {
            ++visits;
            if (std::this_thread::get_id() != outer) ++strayed;
        });
    });
    EXPECT_EQ(visits, 10000);
    EXPECT_EQ(strayed, 0);
}

TEST(ParallelFor, ServesManyThreadsAndTasksAtOnce) {
    std::atomic<size_t> sum{0};
    const auto loops = [&] {
        for (int i = 0; i < 50; ++i) parallelFor(1000, 10, [&](size_t n) { sum += n; });
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(loops);
    auto batch = ThreadedTaskQueue::get().open();
    for (int i = 0; i < 16; ++i) batch.add(task(loops));
    batch.run();
    batch.close();
    for (std::thread& thread : threads) thread.join();
    // Four threads and 16 tasks make 20 callers with 50 loops each, and 0 to 999 add up to
    // 499,500.
    EXPECT_EQ(sum, 20u * 50u * 499500u);
}

TEST(ParallelFor, ExceptionEndsTheLoopAndLeavesThePoolUsable) {
    EXPECT_THROW(parallelFor(1000, 1,
                             [](size_t i) {
                                 if (i == 500) throw std::out_of_range("500");
                             }),
                 std::out_of_range);
    // A loop after the failed one shows that no worker was lost and no old error is left over.
    std::atomic<int> visits{0};
    parallelFor(1000, 1, [&](size_t) { ++visits; });
    EXPECT_EQ(visits, 1000);
}

TEST(Thread, RunsItsJobEachTimeItIsStarted) {
    std::atomic<int> runs{0};
    qxThread::Thread thread([&] { ++runs; });
    EXPECT_FALSE(thread.start());
    // The refused start must not count as a run, hence two runs at the end and not three. Waiting
    // is what makes the thread ready to start again.
    EXPECT_TRUE(thread.start());  // not waited for yet
    thread.wait();
    EXPECT_FALSE(thread.start());
    thread.wait();
    EXPECT_EQ(runs, 2);
}

TEST(Pool, FuturesCarryResultsAndExceptions) {
    auto& pool = qxThread::Std::Pool::shared();
    std::vector<std::future<int>> results;
    for (int i = 0; i < 100; ++i) results.push_back(pool.submit([i] { return i; }));
    int sum = 0;
    for (auto& result : results) sum += result.get();
    EXPECT_EQ(sum, 4950);
    // The exception travels in the future and comes out at get, not at submit.
    EXPECT_THROW(pool.submit([] { throw std::runtime_error("lost"); }).get(), std::runtime_error);
}

/// A process that forks leaves its threads behind.
TEST(Pool, ServesChildrenToo) {
    // Creates the pool in the parent, so that the child inherits one whose threads don't exist
    // there.
    qxThread::Std::Pool::shared();
    const pid_t child = fork();
    if (child == 0) {
        // If the child's pool never answers, the signal ends the child, and the parent sees that
        // it didn't exit normally instead of waiting for ever.
        alarm(10);
        // Leaves without the exit handlers and buffers copied from the parent. The result becomes
        // the exit status.
        _exit(qxThread::Std::Pool::shared().submit([] { return 7; }).get());
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 7) << status;
}

}  // namespace
