// Planes in which the outlines of walls lie.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

/// Outlines lie there: all across one direction, or each of two in a plane of its own.
struct Level {
    qxLinear::Vector up;
    std::optional<double> height{};  ///< else any

    bool holds(const zq_spline& curve, double gap) const;
};
using Levels = std::vector<Level>;

/// Of a sheet. None where nothing is level.
Levels levelsOf(const Graph& graph, const std::vector<int>& faces, double gap);
/// Which sides lead from one outline to the other: the rest lies level. Nothing but for two of them.
std::optional<std::array<int, 2>> linesOf(const Graph& graph, const Face& face, const Levels& levels,
                                          double gap);
/// Whether lines lead from one outline to another one, and don't meet.
bool areBetweenOutlines(const Face& face, const std::array<int, 2>& lines);
/// Across the outline between two lines, and across the other one. Nothing where one of them lies in both planes.
std::optional<std::array<qxLinear::Vector, 2>> upsOf(const Graph& graph, const Face& face,
                                                     const std::array<int, 2>& lines, const Levels& levels,
                                                     double gap);

}  // namespace curvenet
