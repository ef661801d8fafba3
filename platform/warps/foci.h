// Where a warp may do something that is small beside what it moves.
#pragma once
#include <span>
#include <vector>

#include "nurbs/fitting/warp.h"
#include "warps/lattice.h"

namespace qxWarp {

/// About drivers, each with places before it moves. Space may bend by itself as far as the next other one is away.
std::vector<nurbs::WarpFocus> fociOf(const std::vector<std::vector<qxLinear::Point>>& drivers);
std::vector<nurbs::WarpFocus> fociOf(std::span<const Lattice> lattices);

}  // namespace qxWarp
