/*
 * Searches and extends flat lists in which a point takes `dim` numbers in a row. Insertion needs a
 * list that the same comparison has already sorted, since it finds the place by halving; the
 * search for the shortest vector looks at every point and needs no order.
 */
#include "shapes/drawn/point_lists.h"

#include <algorithm>
#include <numeric>
#include <ranges>

namespace {

double squaredLength(const double* vector, int n) {
    return std::inner_product(vector, vector + n, vector, 0.0);
}

}  // namespace

// From `n` 2 on the tolerance applies to the squared lengths: with 0.1, (3, 4) and (3, 4.1) give
// 25 and 25.81, so the result is -1.
int MO_compare_with_tolerance(const double* a, const double* b, int n, double tolerance) {
    const double left = n < 2 ? a[0] : squaredLength(a, n), right = n < 2 ? b[0] : squaredLength(b, n);
    if (left < right - tolerance) return -1;
    return left > right + tolerance ? 1 : 0;
}

double* MO_cpl_insert_sorted(const double* point, zq_cpl* list, int index, MO_ComparePoints compare, int n,
                             double tolerance) {
    if (!point || !list || !compare) return nullptr;
    const auto order = [&](int i) { return compare(point + index, list->point(i) + index, n, tolerance); };
    const auto all = std::views::iota(0, list->count());
    const int place = static_cast<int>(
        std::ranges::partition_point(all, [&](int i) { return order(i) > 0; }) - all.begin());
    if (place < list->count() && order(place) == 0) return nullptr;
    const std::vector<double> copy(point, point + list->dim);  // it may come from the list itself
    // The insertion may move the numbers elsewhere, so pointers taken into the list before are no
    // longer valid.
    list->values.insert(list->values.begin() + static_cast<std::ptrdiff_t>(place) * list->dim, copy.begin(),
                        copy.end());
    return list->point(place);
}

double* MO_cpl_shortest_point(zq_cpl* list, int index, int n) {
    if (!list || list->count() == 0) return nullptr;
    const auto all = std::views::iota(0, list->count());
    return list->point(
        *std::ranges::min_element(all, {}, [&](int i) { return squaredLength(list->point(i) + index, n); }));
}
