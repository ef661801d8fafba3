// Faces between four sides, each of which has the curve, and two more that tell how the face leaves it.
#pragma once
#include <array>

#include "shapes/networks/from_sides.h"
#include "shapes/networks/graph.h"

namespace curvenet {

struct FourSided {
    ZqOwned<zq_surface> surface;
    /// In the face's order: it would take more spans than allowed to run on into what lies beside them.
    std::array<bool, 4> lackSpans{};
};
/// Each side is a single edge. Where nothing lies beside the face any will do, and it is the plain sum of its sides.
FourSided faceAcrossSides(const Graph& graph, const Face& face, const NetworkOptions& options);

/// Whether something lies beside an edge that the face has to run on into.
bool isJoint(const Edge& edge);
/// Its curves leave no tangent plane at one of its ends.
bool isIrregular(const Graph& graph, const Edge& edge, const NetworkOptions& options);

}  // namespace curvenet
