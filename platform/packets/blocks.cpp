#include "packets/blocks.h"

#include <libdeflate.h>

#include <bit>

#include "packets/checksum.h"
#include "packets/streams.h"

static_assert(std::endian::native == std::endian::little,
              "streams are little-endian, and written as they lie");

namespace io_detail {

// Higher levels take several times as long for a few per cent.
constexpr int kDeflateLevel = 1;

namespace {

/// Every thread keeps its own: making one takes as long as a small block.
libdeflate_compressor* compressor() {
    thread_local const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> own(
        libdeflate_alloc_compressor(kDeflateLevel), libdeflate_free_compressor);
    return own.get();
}
libdeflate_decompressor* decompressor() {
    thread_local const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> own(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    return own.get();
}

/// The length of the packed bytes; 0 when they don't fit into the room.
size_t deflate(const char* bytes, size_t size, char* packed, size_t room) {
    return compressor() ? libdeflate_zlib_compress(compressor(), bytes, size, packed, room) : 0;
}

/// Names, links and flags shrink to a tenth, and fast. The coordinates of shapes take ten times as long to pack as to
/// write, for little: a few of the bytes tell which they are.
bool isWorthPacking(const char* bytes, size_t size) {
    constexpr size_t kSample = 8 * 1024;
    char packed[kSample / 3];
    return size <= kSample || deflate(bytes + (size - kSample) / 2, kSample, packed, sizeof(packed)) != 0;
}

}  // namespace

uint64_t blockSum(const BlockHeader& header, uint64_t number, const void* stored) {
    const uint64_t seed[] = {number, header.size, header.stored};
    return ioChecksum(stored, header.stored, ioChecksum(seed, sizeof(seed), 0));
}

Block packBlock(std::unique_ptr<char[]> content, size_t size, uint64_t number, bool deflated) {
    Block block{{static_cast<uint32_t>(size), static_cast<uint32_t>(size)}, std::move(content)};
    if (deflated && size && isWorthPacking(block.bytes.get(), size)) {
        std::unique_ptr<char[]> packed(new char[size]);
        if (const size_t length = deflate(block.bytes.get(), size, packed.get(), size - 1)) {
            block.header.stored = static_cast<uint32_t>(length);
            block.bytes = std::move(packed);
        }
    }
    block.header.sum = blockSum(block.header, number, block.bytes.get());
    return block;
}

int unpackBlock(Block& block, uint64_t number, bool inflated) {
    const BlockHeader& header = block.header;
    if (blockSum(header, number, block.bytes.get()) != header.sum) return ioStreamMismatch;
    if (header.stored == header.size || !inflated) return ioStreamGood;

    std::unique_ptr<char[]> content(new char[header.size]);
    if (!decompressor() ||
        libdeflate_zlib_decompress(decompressor(), block.bytes.get(), header.stored, content.get(),
                                   header.size, nullptr) != LIBDEFLATE_SUCCESS)
        return ioStreamDamaged;
    block.bytes = std::move(content);
    return ioStreamGood;
}

}  // namespace io_detail
