// Balls of sizes that vary: they lie in the planes of a guide, the way of a ball of one size.
#pragma once
#include <vector>

#include "shapes/fillets/ball_paths.h"

/// Each stretch where balls of the law's sizes fit is a path. `endsWithLaw`: nothing else tells where the guides begin and end, so the law
/// runs from where its first ball leaves the sides to where its last one does.
std::vector<BallPath> MS_guided_balls(const BallTask& task, std::vector<BallPath> guides, bool endsWithLaw);
