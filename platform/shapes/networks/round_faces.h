// Faces whose sides go round, as half a vase does.
#pragma once
#include "shapes/networks/graph.h"

namespace curvenet {

/// Moves the inside of a boolean sum between these sides, which run with its parameters: v start, u end, v end, u start. A side that
/// bulges does so outwards all the way along those that turn, where the sum would sag towards the middle of the turn.
void carryRound(zq_surface& sum, const Graph& graph, const Side (&sides)[4]);

}  // namespace curvenet
