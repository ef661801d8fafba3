// Between two answers to which places of two rails belong together. For this folder.
#pragma once
#include <vector>

#include "shapes/sweeps/paired_ways.h"

/// By ways in place of parameters, in ascending order. Both answers begin and end alike; at corners their rate may leap. `share`: how much the
/// second one counts.
std::vector<RailPair> meanPairs(const std::vector<RailPair>& first, const std::vector<RailPair>& second,
                                double share);

/// From corner to corner, through pairs that lie close together.
std::vector<PairedWays> smoothWays(const std::vector<RailPair>& pairs);
