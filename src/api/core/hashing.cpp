#include "api/core/hashing.h"

#include <array>
#include <cstring>

namespace {

// Row 0 is the usual table for one byte; row n takes a byte n places further back. Every wrapper that is made or
// deleted is hashed, and eight bytes at a time cost a quarter of eight single ones.
constexpr auto kTables = [] {
    std::array<std::array<uint32_t, 256>, 8> tables{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        uint32_t rest = byte;
        for (int bit = 0; bit < 8; ++bit) rest = rest & 1 ? rest >> 1 ^ 0xEDB88320 : rest >> 1;
        tables[0][byte] = rest;
    }
    for (int row = 1; row < 8; ++row) {
        for (uint32_t byte = 0; byte < 256; ++byte) {
            const uint32_t before = tables[row - 1][byte];
            tables[row][byte] = before >> 8 ^ tables[0][before & 0xFF];
        }
    }
    return tables;
}();

}  // namespace

uint32_t hashBytes(const void* bytes, size_t count) {
    auto* at = static_cast<const unsigned char*>(bytes);
    uint32_t hash = 0xFFFFFFFF;
    for (; count >= 8; at += 8, count -= 8) {
        uint64_t word;
        std::memcpy(&word, at, 8);
        word ^= hash;
        hash = 0;
        for (int i = 0; i < 8; ++i) hash ^= kTables[7 - i][word >> 8 * i & 0xFF];
    }
    for (; count; ++at, --count) hash = hash >> 8 ^ kTables[0][(hash ^ *at) & 0xFF];
    return hash;
}
