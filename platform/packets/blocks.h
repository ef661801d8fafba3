// The blocks that checksum and compression cut a stream into.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

namespace io_detail {

/// Where blocks begin, and where packets do. The line feed shows a transfer that "corrected" line ends.
inline constexpr char kBlocksMark[8] = {'\x89', 'V', 'B', 'L', '\r', '\n', 1, 0};
inline constexpr char kPacketsMark[8] = {'\x89', 'V', 'P', 'K', '\r', '\n', 1, 0};

/// What writers cut: large enough that a block's own costs don't show, small enough for the processor's cache.
constexpr size_t kBlockSize = 256 * 1024;
/// How many blocks are packed or unpacked at once: the slowest of them doesn't hold up the others.
constexpr size_t kBlocksAtWork = 32;
/// What readers accept. Large arrays are cut into blocks of this size, and read straight to their place.
constexpr size_t kLargestBlock = 1024 * 1024;

struct BlockHeader {
    uint32_t size = 0;    ///< of the content; 0 in the last block, which has none
    uint32_t stored = 0;  ///< of the bytes that follow; less than `size` when they are deflated
    uint64_t sum = 0;
};
static_assert(sizeof(BlockHeader) == 16);

struct Block {
    BlockHeader header;
    std::unique_ptr<char[]> bytes;
};

/// Also covers the sizes and the block's place among the others.
uint64_t blockSum(const BlockHeader& header, uint64_t number, const void* stored);

/// Seals the content, deflated if that makes it notably smaller.
Block packBlock(std::unique_ptr<char[]> content, size_t size, uint64_t number, bool deflated);

/// Checks a block and leaves its content in `bytes`, or as stored without `inflated`. Answers an
/// `ioStreamStatus`.
int unpackBlock(Block& block, uint64_t number, bool inflated);

}  // namespace io_detail
