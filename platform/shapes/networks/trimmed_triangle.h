// Faces between three sides, cut out of a surface that goes on beyond them.
#pragma once
#include <array>

#include "shapes/networks/from_sides.h"
#include "shapes/networks/graph.h"

namespace curvenet {

struct ThreeSided {
    ZqOwnedFaces face;  ///< null where no surface lies over the plane in which the outline is seen largest
    std::array<SideStatus, 3> sides{};  ///< in the face's order
};
ThreeSided trimmedTriangle(const Graph& graph, const Face& face, const NetworkOptions& options);

}  // namespace curvenet
