// Frames on bent panels, woven as if these were flat.
#pragma once
#include <functional>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

/// Makes surfaces of these faces.
using Weaving = std::function<void(Graph& graph, const std::vector<int>& faces)>;

/// Over a flat panel outlines are level, and sections stand upright all round: so more is known of what lies between them. Frames on bent ones
/// are laid flat, woven there and laid back.
void weaveOverPanels(Graph& graph, double gap, const Weaving& weave);

}  // namespace curvenet
