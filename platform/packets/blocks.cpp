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

}  // namespace

uint64_t blockSum(const BlockHeader& header, uint64_t number, const void* stored) {
    const uint64_t seed[] = {number, header.size, header.stored};
    return ioChecksum(stored, header.stored, ioChecksum(seed, sizeof(seed), 0));
}

Block packBlock(std::unique_ptr<char[]> content, size_t size, uint64_t number, bool deflated) {
    Block block{{static_cast<uint32_t>(size), static_cast<uint32_t>(size)}, std::move(content)};
    // Unpacking has to be worth the reader's time: without that much gain the content stays as it is.
    const size_t most = size - size / 16;
    if (deflated && size && compressor()) {
        std::unique_ptr<char[]> packed(new char[most]);
        const size_t length =
            libdeflate_zlib_compress(compressor(), block.bytes.get(), size, packed.get(), most);
        if (length && length < size) {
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
