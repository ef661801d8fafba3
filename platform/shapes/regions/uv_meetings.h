// Where curves in a surface's parameters meet, and what closes the gaps between them.
#pragma once
#include <span>
#include <vector>

#include "shapes/regions/uv_net.h"

namespace uvnet {

/// Curves that end in one place, no farther apart in space than `most`, end there exactly. Else one that goes on along a seam would part its
/// two sides elsewhere than the one before does.
void letEndsMeet(std::span<const ZqOwned<zq_spline>> curves, const zq_surface& surface, double most);

/// Two curves, by their numbers, pass each other so near that they were drawn to touch there.
struct Touch {
    size_t first, second;
    double onFirst, onSecond;  ///< parameters
};

/// Notes on each curve where it meets others, and itself. Answers where they come no farther apart than `near` without that, if it may be no
/// more than `most` in space.
std::vector<Touch> findMeetings(std::vector<UvCutter>& cutters, double tolerance, const zq_surface* surface,
                                double most, double near);

/// How far apart in either parameter places within the gap can lie, wherever that is most.
Point reachAmong(const std::vector<UvCutter>& cutters, const zq_surface* surface, double gap);
/// How far apart in the parameters places within the gap can lie here. Near a pole that says nothing.
double reachAt(const Point& uv, const zq_surface* surface, double gap);

/// Of those that are no wider than `most` in space, a curve that touches a boundary goes through that there, so that both may be parted in
/// that place later. Lines lead over the others. Ends that meet nothing wait for `closeGaps`.
void closeTouches(std::vector<UvCutter>& cutters, const std::vector<Touch>& touches,
                  const zq_surface* surface, double most, double near, double tolerance);

/// Ends that meet nothing, but have a neighbour within the gap: a line leads there.
void closeGaps(std::vector<UvCutter>& cutters, const zq_surface* surface, double gap, double tolerance);

}  // namespace uvnet
