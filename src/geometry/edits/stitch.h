// Surfaces of the scene stitched to shells along their edges.
#pragma once
#include <span>
#include <vector>

struct Dag_node;

struct StitchOptions {
    bool keepInputs = false;
    bool detachSingleCurveBoundaries = false;  ///< boundaries of one closed curve get a second one
    bool detachPeriodic = false;      ///< regions that run across the seam of a closed surface are cut there
    bool useConstructionGap = false;  ///< the largest gap that the user allows, and not the tolerance
    double tolerance = 0;
};

namespace qxDMA {

/// A new shell at the top level for all faces that hang together, where the surfaces are in the world: below instanced groups
/// at each place. Other nodes don't count. The surfaces go unless they are kept. It can be undone.
///
/// With the environment variable VOREL_STITCH_FIX_POLES set, sides of surfaces that nearly shrink to a point are poles first.
/// With the environment variable VOREL_STITCH_DEBUG_FILE set, the shells before and after are written to files that begin with its value.
std::vector<Dag_node*> stitchSurfaces(std::span<Dag_node* const> nodes, const StitchOptions& options);

}  // namespace qxDMA
