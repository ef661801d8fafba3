// Polygons at a distance from others.
#pragma once
#include <span>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// Moves the sides of a control polygon by the distance. The number of points stays.
bool MO_offset_control_polygon(zq_spline* spline, const qxLinear::Vector& normal, double distance);

/// Whether all sides of a moved polygon run as they did. Those that are shorter than their corners take turn round, and some at
/// sharp corners go anywhere. On a bent surface all of them lean a little: then the cosine of the largest angle has to be lower.
bool MC_keeps_sides(const zq_spline& polygon, const zq_spline& moved, const qxLinear::Vector& normal,
                    double cosine = 1 - 1e-6);

/// Whether a corner has moved much further than that of a right angle does.
bool MC_has_sharp_corners(const zq_spline& polygon, const zq_spline& moved, const qxLinear::Vector& normal,
                          double distance);

/// Whether a closed way, given by places along it, is nowhere much wider than that.
bool MC_encloses_nothing(std::span<const qxLinear::Vector> places, double width);
