// Faces in a row get the same knots where they lie side by side, so that their lines go on into each other.
#pragma once
#include <span>

#include "shapes/networks/curve_network.h"
#include "shapes/networks/graph.h"

namespace curvenet {

/// For surfaces that have been turned alike. Their shapes stay.
void shareKnots(const Graph& graph, std::span<const NetworkFace> surfaces);

}  // namespace curvenet
