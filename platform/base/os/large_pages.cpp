#include "base/os/large_pages.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace qx {

namespace {

constexpr size_t kLargePage = 2 * 1024 * 1024;
constexpr size_t kBlock = 8 * kLargePage;
// Large pages have to be cleared as a whole, and the more of them the less of that memory is still in the system's reach:
// beyond this they take as long as small ones.
constexpr size_t kMost = 6 * kBlock;

void* allocateInLargePages(size_t size) {
    void* const block = std::malloc(size);
    const auto start = (reinterpret_cast<uintptr_t>(block) + kLargePage - 1) / kLargePage * kLargePage;
    const auto end = (reinterpret_cast<uintptr_t>(block) + size) / kLargePage * kLargePage;
    if (block && start < end) ::madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
    return block;
}

}  // namespace

HeapInLargePages::HeapInLargePages(size_t bytes) {
    if (bytes < kBlock) return;
    // Large blocks lie outside the heap until one of their size was freed.
    std::free(allocateInLargePages(kBlock + kLargePage));
    std::vector<void*> blocks;
    for (size_t ready = 0; ready < std::min(bytes, kMost); ready += kBlock)
        blocks.push_back(allocateInLargePages(kBlock));
    m_last = allocateInLargePages(kBlock);
    for (void* block : blocks) std::free(block);
}

HeapInLargePages::~HeapInLargePages() {
    std::free(m_last);
}

}  // namespace qx
