// How the patches of a curve network are turned, when it is made anew.
#pragma once
#include <vector>

#include "commands/command.h"
#include "shapes/networks/curve_network.h"

/// All faces together are turned as those were made that were there before: trims and other curves lie on them by their parameters.
/// The surfaces are those that will show the faces.
void turnAsBefore(const std::vector<NetworkFace>& faces, const std::vector<Output<Dag_node*>>& surfaces);
