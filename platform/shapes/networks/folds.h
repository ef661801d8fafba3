// Surfaces that turn back over themselves, or sharply.
#pragma once
#include <span>

#include "shapes/networks/graph.h"

namespace curvenet {

/// Round a tight nose normals turn fast, too, but over a fold they leap: with `hasNose` that counts alone.
/// In a bent surface they turn over a fold, too, but there its lines run along each other: within an angle of this sine. So they may in tips.
bool foldsBack(const zq_surface& surface, double beside = 0.01, bool hasNose = false, double along = 0);
/// Whether it turns sharply though no curve round its face does, whose number is `loop`: a joint may be smooth at its edge, and sharp just
/// behind it. Looks along so many lines each way: narrow kinks take more of them.
bool hasKink(const Graph& graph, int loop, const zq_surface& surface, int lines = 8);
/// Whether the face of that number bends inwards somewhere, and that deep, though all that is drawn round it bows outwards. `surfaces` has
/// one for each of the graph's faces, or null.
bool hasDent(const Graph& graph, int loop, std::span<const zq_surface* const> surfaces, double deep);
/// Whether a surface straight between the four sides of a face would, as where one bulges far towards the others.
bool wouldFold(const Graph& graph, const Face& face);

}  // namespace curvenet
