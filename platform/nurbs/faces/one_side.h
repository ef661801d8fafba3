// Which sides of faces that share edges go on into each other.
#pragma once
#include <cmath>
#include <queue>
#include <utility>
#include <vector>

namespace nurbs {

struct Neighbour {
    double length;  ///< of what they have in common
    size_t face;
    bool isTurned;  ///< it shows the other side
    auto operator<=>(const Neighbour&) const = default;
};
using Neighbours = std::vector<std::vector<Neighbour>>;

/// Calls `visit(face, isTurned)` for the first face and all that hang together with it and aren't done yet. Goes over the longest joints
/// first: faces that only touch in a corner may have a splinter in common that runs any way.
template <class Visit>
void forHangingTogether(const Neighbours& neighbours, size_t first, std::vector<bool>& isDone, Visit visit) {
    std::priority_queue<Neighbour> next;
    next.push({HUGE_VAL, first, false});
    while (!next.empty()) {
        const auto [length, face, isTurned] = next.top();
        next.pop();
        if (isDone[face]) continue;
        isDone[face] = true;
        visit(face, isTurned);
        for (const Neighbour& its : neighbours[face])
            if (!isDone[its.face]) next.push({its.length, its.face, isTurned != its.isTurned});
    }
}

}  // namespace nurbs
