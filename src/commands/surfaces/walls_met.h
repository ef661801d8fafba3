// A pin meets each wall of a pipe on its way through. What lies on which one is told as for curves that are thrown: see `CosWall`.
#pragma once
#include <cstddef>
#include <vector>

#include "base/linear/points.h"
#include "commands/drawn_sources.h"
#include "commands/surfaces/met_surfaces.h"

/// In which direction each window goes through what it cuts. Of each cutter, `windows` has the number of its own.
std::vector<qxLinear::Vector> MO_ways_through(const std::vector<MetSurface>& cutters,
                                              const std::vector<size_t>& windows);
/// Nothing of a pin tells its one end from the other, so each way leads the same way as when these sources were last drawn.
void MO_keep_ways(std::vector<qxLinear::Vector>& ways, const std::vector<size_t>& windows,
                  DrawnSources& sources);
/// Of all lines that the cutters draw on these. What closes has two walls for whatever goes through it, a panel has one.
void MO_tell_walls_met(std::vector<MetSurface>& surfaces, const std::vector<size_t>& windows,
                       const std::vector<qxLinear::Vector>& ways);
/// The lines of one cutter lie on both walls of their surface, or those that it drew there before do.
bool MO_are_on_both_walls(const UvCurves& now, const DrawnCurves& before);
