// Memory for much that comes at once, such as a large scene.
#pragma once
#include <cstddef>

namespace qx {

/// While it lives, about so many bytes of the heap, up to a limit, stand ready in large pages: the system needs more time
/// to hand out thousands of small ones than it takes to fill them. What isn't asked for takes up no memory.
class HeapInLargePages {
 public:
    explicit HeapInLargePages(size_t bytes);
    ~HeapInLargePages();
    HeapInLargePages(const HeapInLargePages&) = delete;
    HeapInLargePages& operator=(const HeapInLargePages&) = delete;

 private:
    void* m_last = nullptr;  ///< keeps what stands ready from going back to the system
};

}  // namespace qx
