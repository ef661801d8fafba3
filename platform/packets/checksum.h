// The checksum of packed blocks: one multiplication for eight bytes, so that it costs less than a copy.
#pragma once
#include <cstddef>
#include <cstdint>

/// Every change within eight bytes changes the sum for certain, anything else with all but a 2^-64 chance.
uint64_t ioChecksum(const void* bytes, size_t size, uint64_t seed);
