// Which way curves in a surface's parameters run round what they enclose there, each by itself or several together.
#pragma once
#include <span>
#include <vector>

#include "nurbs/fwd.h"
#include "shapes/regions/uv_curve.h"

/// Of each, the side that its ring encloses. Unknown for what is no part of one.
std::vector<CosInside> MO_insides_in_parameters(std::span<const zq_spline* const> uvCurves);
