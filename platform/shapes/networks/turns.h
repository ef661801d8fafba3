// Which side the surfaces of a network show, and how their parameters run.
#pragma once
#include "shapes/networks/curve_network.h"
#include "shapes/networks/graph.h"

namespace curvenet {

/// Turns surfaces, each with its face, so that neighbours show the same side: that of what lies around them, where there is something, and
/// else their outside. Flat ones lie to the left of the first curve.
/// Their parameters run on from one to the other, as far as all crossings have four edges.
void turnAlike(Graph& graph, std::span<const NetworkFace> surfaces);

}  // namespace curvenet
