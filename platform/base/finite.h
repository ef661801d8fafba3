// What callers and files hand over can hold infinities, and what is no number at all.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstddef>

namespace qx {

template <class Numbers>
bool areFinite(const Numbers& numbers) {
    return std::ranges::all_of(numbers, [](auto each) { return std::isfinite(each); });
}
/// False for null.
template <class Number>
bool areFinite(const Number* numbers, size_t count) {
    return numbers && std::all_of(numbers, numbers + count, [](Number each) { return std::isfinite(each); });
}

}  // namespace qx
