// How much light a surface gets from lights that have a length or an area, without samples.
#pragma once
#include <array>

#include "base/linear/points.h"

/// What arrives at a surface from a line, evenly bright along its length: the mean of N · r / (r² + 1)^((decay + 1) / 2) over its
/// points r, where they stand above the surface. `start` is one end, seen from the surface.
double AR_light_of_line(const qxLinear::Vector& normal, const qxLinear::Vector& start,
                        const qxLinear::Vector& along, int decay);

/// The same from a parallelogram: the part of the sky that it covers, each bit by its height above the surface. Pi for all of it.
double AR_light_of_area(const qxLinear::Vector& normal, const std::array<qxLinear::Vector, 4>& corners);
