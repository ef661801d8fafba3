// Which walls have to be led from one outline to the other.
#pragma once
#include <vector>

#include "shapes/networks/levels.h"

namespace curvenet {

/// Along lines that all lead alike.
bool areSurelyWoven(const Graph& graph, const std::vector<int>& faces);

/// What crosses smooth outlines is better woven, but round a ring only where curves tell all of it. Others have corners, or lines that meet. From a
/// corner up to a round outline a fold fades out: how soon, only a ring between them tells.
/// Between flat sides of which one stands turned above the other, nothing is woven flat.
bool needsLeading(const Graph& graph, const std::vector<int>& faces, const Levels& levels, double gap,
                  double angle);

}  // namespace curvenet
