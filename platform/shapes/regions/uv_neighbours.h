// Which of the curves that cut a face come near each other.
#pragma once
#include <algorithm>
#include <cstddef>
#include <numeric>
#include <vector>

#include "nurbs/boxes.h"
#include "shapes/regions/uv_net.h"

namespace uvnet {

inline const zq_mmbox& boxOf(const UvCutter& cutter) {
    return *zq_box(cutter.curve.get());
}

/// Calls for each two curves whose boxes are no further apart than that in either direction.
template <class Visit>
void forNeighbours(const std::vector<UvCutter>& cutters, const Point& margin, Visit visit) {
    std::vector<size_t> order(cutters.size());
    std::iota(order.begin(), order.end(), size_t{0});
    std::ranges::sort(order, {}, [&](size_t i) { return boxOf(cutters[i]).min[0]; });
    std::vector<size_t> open;
    for (const size_t i : order) {
        const zq_mmbox& box = boxOf(cutters[i]);
        std::erase_if(open, [&](size_t j) { return boxOf(cutters[j]).max[0] < box.min[0] - margin[0]; });
        for (const size_t j : open)
            if (boxOf(cutters[j]).min[1] <= box.max[1] + margin[1] &&
                box.min[1] <= boxOf(cutters[j]).max[1] + margin[1])
                visit(i, j);
        open.push_back(i);
    }
}

}  // namespace uvnet
