// Knots for an edge that has to follow its neighbour.
#pragma once
#include <vector>

#include "nurbs/records.h"
#include "shapes/joints/joints.h"

/// A knot for each span that is off, where it helps most: one where the ground isn't smooth, one more at an end where
/// that is so, or else the middle.
std::vector<double> helpfulKnots(const zq_surface::Direction& along, const std::vector<char>& isOff,
                                 const std::vector<Crossing>& breaks);
