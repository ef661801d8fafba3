// How well the faces of a network meet along the curves between them.
#pragma once
#include <span>
#include <vector>

#include "shapes/networks/curve_network.h"
#include "shapes/networks/graph.h"

namespace curvenet {

/// Surfaces have the sides of the graph's faces as their edges, in that order. `numbers`: of each source, which curve it is. Without
/// them edges don't tell theirs.
std::vector<NetworkEdge> measureEdges(const Graph& graph, std::span<const NetworkFace> surfaces,
                                      std::span<const int> numbers = {});

}  // namespace curvenet
