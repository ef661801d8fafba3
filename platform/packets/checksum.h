// The checksum of packed blocks: one multiplication for sixteen bytes, so that it costs less than a copy.
#pragma once
#include <cstddef>
#include <cstdint>

/// Against accidents, not against forgers: a damaged block has a 2^-64 chance to pass.
uint64_t ioChecksum(const void* bytes, size_t size, uint64_t seed);
