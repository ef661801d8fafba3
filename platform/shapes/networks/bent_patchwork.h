// Surfaces that follow a way through space, each by itself, and go on meeting as they did.
#pragma once
#include <functional>
#include <span>

#include "shapes/networks/patchwork_ways.h"

/// A part of an edge that stays.
struct HeldEdge {
    EdgePart part;
    bool isSmooth;  ///< with its tangent planes and its curvature
};

/// False, with nothing changed, where none of them moves by more than the tolerance, or where the way is too sharp for any knots.
bool bendPatchwork(std::span<zq_surface* const> surfaces, std::span<const int> moving,
                   std::span<const HeldEdge> held,
                   const std::function<qxLinear::Vector(const qxLinear::Point&)>& wayAt, double tolerance);

/// The largest value at some places of a surface, a twelfth of it apart.
double largestOn(const zq_surface& surface, const std::function<double(const qxLinear::Point&)>& value);
