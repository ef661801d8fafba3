// One face of a network, between four sides.
#pragma once
#include "shapes/networks/curve_network.h"
#include "shapes/networks/graph.h"

namespace curvenet {

/// It runs on into what lies beside it as smoothly as it can, and tells how smoothly that is. Without a surface where its sides have no shape.
NetworkFace closedFace(const Graph& graph, const Face& face, const NetworkOptions& options);

}  // namespace curvenet
