#include "packets/checksum.h"

#include <bit>
#include <cstring>

#include "base/bytes.h"

namespace {

constexpr int kLanes = 8;  // as many multiplications as the processor has under way at a time
constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;

/// Reversible for each of its arguments, so that no difference gets lost.
inline uint64_t stir(uint64_t sum, uint64_t word) {
    return std::rotl(sum ^ word, 29) * kFactor;
}

inline void stirBlock(uint64_t (&lanes)[kLanes], const char* bytes) {
    uint64_t words[kLanes];
    std::memcpy(words, bytes, sizeof(words));
    for (int i = 0; i < kLanes; ++i) lanes[i] = stir(lanes[i], qxOS::swapLittle(words[i]));
}

}  // namespace

uint64_t ioChecksum(const void* bytes, size_t size, uint64_t seed) {
    constexpr size_t kStep = kLanes * sizeof(uint64_t);
    const char* at = static_cast<const char*>(bytes);
    const char* const end = at + size;

    uint64_t lanes[kLanes];
    for (int i = 0; i < kLanes; ++i) lanes[i] = seed + static_cast<uint64_t>(i);
    for (; end - at >= static_cast<ptrdiff_t>(kStep); at += kStep) stirBlock(lanes, at);
    if (at != end) {
        char rest[kStep] = {};
        std::memcpy(rest, at, static_cast<size_t>(end - at));
        stirBlock(lanes, rest);
    }

    uint64_t sum = size;
    for (uint64_t lane : lanes) sum = stir(sum, lane);
    return sum ^ (sum >> 32);
}
