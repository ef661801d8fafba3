#include "packets/checksum.h"

#include <cstring>

#include "base/bytes.h"

namespace {

constexpr size_t kLanes = 4;  // enough multiplications under way to keep the processor busy
constexpr size_t kStep = kLanes * 16;
constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;

/// Both halves of the product: every bit of either number reaches all of the result.
inline uint64_t fold(uint64_t a, uint64_t b) {
    __extension__ using Product = unsigned __int128;
    const Product product = static_cast<Product>(a) * b;
    return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

inline uint64_t wordAt(const char* bytes) {
    uint64_t word = 0;
    std::memcpy(&word, bytes, sizeof(word));
    return qxOS::swapLittle(word);
}

inline void add(uint64_t (&lanes)[kLanes], const char* bytes) {
#pragma GCC unroll 4  // keeps the lanes in registers
    for (size_t i = 0; i < kLanes; ++i)
        lanes[i] = fold(wordAt(bytes + 16 * i) ^ kFactor, wordAt(bytes + 16 * i + 8) ^ lanes[i]);
}

}  // namespace

uint64_t ioChecksum(const void* bytes, size_t size, uint64_t seed) {
    const char* at = static_cast<const char*>(bytes);
    uint64_t lanes[kLanes];
    for (size_t i = 0; i < kLanes; ++i) lanes[i] = (seed + i + 1) * kFactor;  // a lane of 0 would see little

    size_t left = size;
    for (; left >= kStep; left -= kStep, at += kStep) add(lanes, at);
    if (left) {
        char rest[kStep] = {};
        std::memcpy(rest, at, left);
        add(lanes, rest);
    }

    uint64_t sum = size;
    for (const uint64_t lane : lanes) sum = fold(sum ^ kFactor, lane);
    return sum;
}
