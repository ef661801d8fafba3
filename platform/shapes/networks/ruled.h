// Faces between two straight lines along which tangent planes don't turn, as walls, with draft or without, and those turned about an axis.
#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

struct RuledFace {
    std::vector<Side> sides;  ///< the first one and the third one are straight, or arcs
    std::vector<double> turns;
    std::shared_ptr<const zq_surface> surface;

    void giveTo(Face& face);
};

/// Which sections may lie opposite of each other.
enum class Sections {
    Same,  ///< along parallel lines, as where one is drawn out
    Any    ///< that have the same tangent planes, as the foot of a cone and where a plane cuts it
};

/// `first`: the number of a straight side, or of a point that such a side has shrunk to. Nothing where there is no such surface.
std::optional<RuledFace> ruledFace(const Graph& graph, const Face& face, int first, double gap,
                                   Sections sections);
/// A section turned about an axis, also up to a mitre that lies in no plane. `first`: the number of a side that is an arc round that.
std::optional<RuledFace> turnedFace(const Graph& graph, const Face& face, int first, double gap);

}  // namespace curvenet
