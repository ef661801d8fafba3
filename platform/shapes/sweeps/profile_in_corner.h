// A profile that was drawn in a corner, where each place of it belongs to a section of its own.
#pragma once
#include <functional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"

/// Takes places of the profile to where its section has them.
using SeenInCorner = std::function<std::vector<qxLinear::Vector>(std::vector<qxLinear::Vector>)>;

/// Control points for the profile's knots and weights, so that its places go there. Control points themselves don't lie on it: one by one, they
/// would take smooth profiles to creases.
std::vector<qxLinear::Vector> pointsInCorner(const zq_spline& profile, std::vector<qxLinear::Vector> points,
                                             const SeenInCorner& seen);
