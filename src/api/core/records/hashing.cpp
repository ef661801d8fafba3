#include "api/core/records/hashing.h"

#include <array>
#include <cstring>

namespace {

constexpr int kWord = 8;
constexpr uint32_t kStart = 0xFFFFFFFF;

// Row n is the checksum of each byte with n zeros behind it. Row 0 is the usual table for going byte by byte; with the
// others the bytes of a word are looked up side by side.
constexpr auto kTables = [] {
    std::array<std::array<uint32_t, 256>, 3 * kWord> tables{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        uint32_t rest = byte;
        for (int bit = 0; bit < 8; ++bit) rest = rest & 1 ? rest >> 1 ^ 0xEDB88320 : rest >> 1;
        tables[0][byte] = rest;
    }
    for (size_t row = 1; row < tables.size(); ++row) {
        for (uint32_t byte = 0; byte < 256; ++byte) {
            const uint32_t before = tables[row - 1][byte];
            tables[row][byte] = before >> 8 ^ tables[0][before & 0xFF];
        }
    }
    return tables;
}();

/// The checksum of a word with `zeros` bytes of zero behind it.
uint32_t hashWord(uint64_t word, int zeros) {
    uint32_t hash = 0;
    for (int i = 0; i < kWord; ++i) hash ^= kTables[zeros + kWord - 1 - i][word >> 8 * i & 0xFF];
    return hash;
}

}  // namespace

uint32_t hashBytes(const void* bytes, size_t count) {
    auto* at = static_cast<const unsigned char*>(bytes);
    uint32_t hash = kStart;
    for (; count >= kWord; at += kWord, count -= kWord) {
        uint64_t word;
        std::memcpy(&word, at, kWord);
        hash = hashWord(word ^ hash, 0);
    }
    for (; count; ++at, --count) hash = hash >> 8 ^ kTables[0][(hash ^ *at) & 0xFF];
    return hash;
}

uint32_t hashWords(uint64_t first, uint64_t second, uint64_t third) {
    uint32_t hash = hashWord(first ^ kStart, 2 * kWord);
    if (second) hash ^= hashWord(second, kWord);
    if (third) hash ^= hashWord(third, 0);
    return hash;
}
