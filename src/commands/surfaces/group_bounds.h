// Closed bodies in one group may run through each other, and nobody has cut them there. What of them lies in another one bounds nothing.
#pragma once
#include <cstddef>
#include <vector>

#include "commands/surfaces/met_surfaces.h"

/// Of each surface, `bodies` has the number of its own, or `DrawnOnEach::kNoWindow`. Surfaces that come into another body are told what is
/// left of them outside.
void MO_tell_what_bounds_group(std::vector<MetSurface>& surfaces, const std::vector<size_t>& bodies,
                               double tolerance);
