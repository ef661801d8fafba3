// How packets lie in a stream. docs/packet-format.md describes it for readers in other languages.
#pragma once
#include <cstddef>
#include <cstdint>

#include "packets/values.h"

namespace io_detail {

/// Stands before each packet. Packets are padded, so that their headers and contents begin at multiples of 8.
struct PacketHeader {
    uint32_t name = 0;    ///< the number of its name, or one of those below
    uint32_t number = 0;  ///< what references to it carry, 0 without an object
    uint64_t length = 0;  ///< of the content, without the padding
};
static_assert(sizeof(PacketHeader) == 16);

constexpr uint32_t kEndOfPackets = 0;
constexpr uint32_t kNewName = 0xFFFFFFFF;  ///< the content is the text of the name `number`, the next in turn
constexpr size_t kLongestName = 1024;

/// Sub-packets within sub-packets, writing and reading. Deep enough for trees, and no danger to the stack.
constexpr size_t kDeepest = 256;

/// The name of the packets that `writeCStringPacket` writes.
inline constexpr char kTextPacket[] = "io.text";

constexpr uint64_t padding(uint64_t offset, uint64_t alignment) {
    return (alignment - offset % alignment) % alignment;
}

constexpr ioItem arrayOf(ioItem value) {
    return static_cast<ioItem>(static_cast<int>(value) + static_cast<int>(ioItem::Array));
}

}  // namespace io_detail
