// The tracked heap of the model's plain records and texts. Blocks come zero-filled; what is live can be
// counted.
#pragma once
#include <cstddef>
#include <new>
#include <utility>

/// The heap needs no preparation; start-up calls this before the first record is made.
inline void MA_init() {}

/// Null when there is no memory left, which is reported with the caller's line and file.
void* MA_malloc(size_t size, int line = __builtin_LINE(), const char* file = __builtin_FILE(), int clear = 1);
void* MA_calloc(size_t count, size_t size, int line = __builtin_LINE(), const char* file = __builtin_FILE());
/// What the block grows by is not cleared. On failure the old block stays as it was.
void* MA_realloc(void* block, size_t size, int line = __builtin_LINE(), const char* file = __builtin_FILE());
void MA_free(void* block);

namespace qx {

struct LiveMemory {
    long blocks = 0;
    long bytes = 0;  ///< as the heap rounds them up
    bool operator==(const LiveMemory&) const = default;
};
/// What is allocated and not freed yet, over all threads.
LiveMemory liveMemory();

/// A record with every field zero, or as its declaration initialises it. Throws std::bad_alloc, never answers
/// null.
template <class Record>
Record* newRecord() {
    static_assert(alignof(Record) <= alignof(std::max_align_t));
    void* block = MA_malloc(sizeof(Record), __LINE__, __FILE__, 0);  // the initialisation below clears it
    if (!block) throw std::bad_alloc();
    return new (block) Record();
}

template <class Record>
void freeRecord(Record* record) {
    if (!record) return;
    record->~Record();
    MA_free(record);
}

/// A copy of a text for a record's `char*` field, freed with MA_free. Null stays null.
char* copyText(const char* text);

}  // namespace qx
