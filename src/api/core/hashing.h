// The hash of the interface's tables.
#pragma once
#include <cstddef>
#include <cstdint>

/// Complement of the standard CRC-32 of the bytes.
uint32_t hashBytes(const void* bytes, size_t count);
