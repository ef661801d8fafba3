#include "base/os/memory.h"

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "base/report.h"

namespace {

/// Threads count in different cache lines; a block may be freed under another counter than it was made under.
struct alignas(64) Counter {
    std::atomic<long> blocks{0};
    std::atomic<long> bytes{0};
};
constexpr unsigned kCounters = 32;
constinit Counter counters[kCounters];

Counter& counterOfThread() {
    static constinit std::atomic<unsigned> threads{0};
    thread_local const unsigned index = threads.fetch_add(1, std::memory_order_relaxed) % kCounters;
    return counters[index];
}

void count(long blocks, long bytes) {
    Counter& counter = counterOfThread();
    counter.blocks.fetch_add(blocks, std::memory_order_relaxed);
    counter.bytes.fetch_add(bytes, std::memory_order_relaxed);
}

void* counted(void* block, size_t size, int line, const char* file) {
    if (block)
        count(1, static_cast<long>(malloc_usable_size(block)));
    else
        rptError("Out of memory: %zu bytes for %s, line %d\n", size, file, line);
    return block;
}

}  // namespace

void* MA_malloc(size_t size, int line, const char* file, int clear) {
    return counted(clear ? std::calloc(1, size) : std::malloc(size), size, line, file);
}

void* MA_calloc(size_t number, size_t size, int line, const char* file) {
    return counted(std::calloc(number, size), size, line, file);
}

void* MA_realloc(void* block, size_t size, int line, const char* file) {
    const long before = static_cast<long>(malloc_usable_size(block));
    void* moved = std::realloc(block, size ? size : 1);
    if (!moved) {
        rptError("Out of memory: %zu bytes for %s, line %d\n", size, file, line);
        return nullptr;
    }
    count(block ? 0 : 1, static_cast<long>(malloc_usable_size(moved)) - before);
    return moved;
}

void MA_free(void* block) {
    if (!block) return;
    count(-1, -static_cast<long>(malloc_usable_size(block)));
    std::free(block);
}

namespace qx {

LiveMemory liveMemory() {
    LiveMemory live;
    for (const Counter& counter : counters) {
        live.blocks += counter.blocks.load(std::memory_order_relaxed);
        live.bytes += counter.bytes.load(std::memory_order_relaxed);
    }
    return live;
}

char* copyText(const char* text) {
    if (!text) return nullptr;
    const size_t size = std::strlen(text) + 1;
    void* copy = MA_malloc(size, __LINE__, __FILE__, 0);
    if (!copy) throw std::bad_alloc();
    return static_cast<char*>(std::memcpy(copy, text, size));
}

}  // namespace qx
