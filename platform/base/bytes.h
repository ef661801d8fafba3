// Byte order of numbers in files.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <type_traits>

namespace qxOS {

/// The number with its bytes in reverse order.
template <class Number>
requires std::is_arithmetic_v<Number>
constexpr Number swap(Number number) {
    auto bytes = std::bit_cast<std::array<std::byte, sizeof(Number)>>(number);
    std::reverse(bytes.begin(), bytes.end());
    return std::bit_cast<Number>(bytes);
}

/// Between little-endian data and this machine's numbers, either way.
template <class Number>
constexpr Number swapLittle(Number number) {
    return std::endian::native == std::endian::little ? number : swap(number);
}

}  // namespace qxOS
