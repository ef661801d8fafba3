// What crosses an edge tells how faces go on along it, between its ends.
#pragma once
#include "shapes/networks/graph.h"

namespace curvenet {

/// On an outline, where that has no corner: it tells nothing about the plane there.
bool isPassedStraight(const Graph& graph, const Vertex& vertex);

/// Of all edges: how wide the faces beside them are, how what crosses them is led along them, and which go on in a mirror.
void findWaysAlong(Graph& graph);

}  // namespace curvenet
