// Where curves in a surface's parameters meet, and what closes the gaps between them.
#pragma once
#include <vector>

#include "shapes/regions/uv_net.h"

namespace uvnet {

/// Notes on each curve where it meets others, and itself.
void findMeetings(std::vector<UvCutter>& cutters, double tolerance);

/// How far apart in the parameters places within the gap can lie here. Near a pole that says nothing.
double reachAt(const Point& uv, const zq_surface* surface, double gap);

/// Ends that meet nothing, but have a neighbour within the gap: a line leads there.
void closeGaps(std::vector<UvCutter>& cutters, const zq_surface* surface, double gap, double tolerance);

}  // namespace uvnet
