// Where the way of a ball begins that comes round to where it was.
#pragma once
#include <optional>

#include "shapes/fillets/ball_paths.h"

/// In the middle of its way over the first face of the side that it runs round, the second one if it can: opposite the seam of a pipe. So
/// it stays there however the sides lie and run, and wherever the ring was found. Nothing where no side tells one place from another.
std::optional<BallContact> MS_start_of_ring(const BallTask& task, const BallPath& ring);
