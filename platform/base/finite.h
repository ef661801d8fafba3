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
/// Places far below what a double holds: products of three lengths between them are numbers, too.
template <class Numbers>
bool arePlaces(const Numbers& numbers) {
    return std::ranges::all_of(numbers, [](double each) { return std::abs(each) <= 1e100; });
}
/// A number of parts or a place in a row, without what follows the point. What int can't hold is the last, and no number the first.
inline int wholeWithin(double number, int first, int last) {
    if (!(number > first)) return first;
    return number < last ? static_cast<int>(number) : last;
}
/// Also where they have fewer digits. False, and no change, unless all are numbers there, too.
template <class Number>
bool copyFinite(const double* numbers, size_t count, Number* to) {
    const auto isFinite = [](double each) { return std::isfinite(static_cast<Number>(each)); };
    if (!numbers || !std::all_of(numbers, numbers + count, isFinite)) return false;
    std::transform(numbers, numbers + count, to, [](double each) { return static_cast<Number>(each); });
    return true;
}

}  // namespace qx
