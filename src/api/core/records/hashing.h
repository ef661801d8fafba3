// The hash of the interface's tables.
#pragma once
#include <cstddef>
#include <cstdint>

/// Complement of the standard CRC-32 of the bytes.
uint32_t hashBytes(const void* bytes, size_t count);

/// The same of three words, and faster: words that are zero cost nothing.
uint32_t hashWords(uint64_t first, uint64_t second, uint64_t third);
