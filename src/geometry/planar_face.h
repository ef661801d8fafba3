// A face from curves in one plane, which bound it.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// Each curve continues the one before, up to where that closes: the loop around the largest area is the outer boundary,
/// the others are holes. The face holds its surface. Null for curves that leave the plane, or a loop open.
zq_face* MO_new_planar_face(const std::vector<const zq_spline*>& curves);
