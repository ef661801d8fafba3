// The middle one of many numbers: a few wild ones don't change it.
#pragma once
#include <algorithm>
#include <ranges>

namespace nurbs {

/// By size. They come into another order. 0 where there are none.
template <std::ranges::random_access_range Values>
std::ranges::range_value_t<Values> median(Values&& values) {
    if (std::ranges::empty(values)) return 0;
    const auto middle = std::ranges::begin(values) + std::ranges::distance(values) / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

}  // namespace nurbs
