#include "packets/blocks.h"

#include <zlib.h>

#include <bit>

#include "packets/checksum.h"
#include "packets/streams.h"

static_assert(std::endian::native == std::endian::little,
              "streams are little-endian, and written as they lie");

namespace io_detail {

// Higher levels take several times as long for a few per cent.
constexpr int kDeflateLevel = 1;

uint64_t blockSum(const BlockHeader& header, uint64_t number, const void* stored) {
    const uint64_t seed[] = {number, header.size, header.stored};
    return ioChecksum(stored, header.stored, ioChecksum(seed, sizeof(seed), 0));
}

Block packBlock(std::unique_ptr<char[]> content, size_t size, uint64_t number, bool deflated) {
    Block block{{static_cast<uint32_t>(size), static_cast<uint32_t>(size)}, std::move(content)};
    if (deflated && size) {
        std::unique_ptr<char[]> packed(new char[size]);
        uLongf length = size - 1;  // no room for more: then the content stays as it is
        if (compress2(reinterpret_cast<Bytef*>(packed.get()), &length,
                      reinterpret_cast<const Bytef*>(block.bytes.get()), size, kDeflateLevel) == Z_OK) {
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
    uLongf length = header.size;
    const int result = uncompress(reinterpret_cast<Bytef*>(content.get()), &length,
                                  reinterpret_cast<const Bytef*>(block.bytes.get()), header.stored);
    if (result != Z_OK || length != header.size) return ioStreamDamaged;
    block.bytes = std::move(content);
    return ioStreamGood;
}

}  // namespace io_detail
