// Shapes that joints have given more knots than they had.
#pragma once
#include <functional>

#include "nurbs/fwd.h"

/// Moves the control points of a shape as little as brings it to those of `finer` that count, by their numbers there. That one is the same
/// shape with more knots along u or v, and with some points moved. False, and no change, where its own knots can't follow.
bool followFinerShape(zq_surface& shape, const zq_surface& finer,
                      const std::function<bool(int point)>& counts);
