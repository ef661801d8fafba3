// The loops that edges of a curve network make: from edge to edge, always on to the next one round the crossing.
#pragma once
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

struct WalkedLoop {
    Face loop;  ///< a side for each edge
    std::vector<char>
        isAbove;  ///< whether it lies above each edge where that begins, as the crossing there has its normal
    double turning = 0;  ///< how far all corners turn inwards
    double corners = 0;  ///< the same without what only bends sharply behind them
};
/// Each of them once, and not from its other side again.
std::vector<WalkedLoop> walkedLoops(const Graph& graph);
/// Seen from there a loop encloses the most, and goes round to the left.
qxLinear::Vector aboveOf(const Graph& graph, const Face& loop);

}  // namespace curvenet
