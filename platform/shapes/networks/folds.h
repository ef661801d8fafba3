// Surfaces that turn back over themselves.
#pragma once
#include "shapes/networks/graph.h"

namespace curvenet {

bool foldsBack(const zq_surface& surface, double beside = 0.01);
/// Whether a surface straight between the four sides of a face would, as where one bulges far towards the others.
bool wouldFold(const Graph& graph, const Face& face);

}  // namespace curvenet
