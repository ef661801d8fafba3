// Steps off a curve in a surface's parameters, as long as they are in space: its directions may run at very different speeds.
#pragma once
#include <array>
#include <optional>

#include "nurbs/fwd.h"

/// To the left of a way through a place, or below 0 to its right, straight across it. Nothing where the surface has no such direction.
std::optional<std::array<double, 2>> MO_uv_step_aside(const zq_surface& surface, const double* uv,
                                                      const double* way, double length);
