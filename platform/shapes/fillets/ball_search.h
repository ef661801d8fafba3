// Where balls of one size touch two sides, when nobody knows yet.
#pragma once
#include <optional>
#include <vector>

#include "shapes/fillets/ball_contacts.h"

/// One ball for every stretch where those of the task's size touch both sides; of some there may be several.
std::vector<BallContact> MS_find_balls(const BallTask& task);
/// The one next to a place near both sides, such as a point of the edge where they meet. None where it would lie beyond one of them.
std::optional<BallContact> MS_ball_near(const BallTask& task, const qxLinear::Point& start);
