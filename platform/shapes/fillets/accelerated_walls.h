// Walls that leave their surface off the rail as that runs on there, and turn away from it more and more. They meet in corners like others.
#pragma once
#include "shapes/fillets/walls.h"

/// `turns`: by how much each does, in radians, see `MS_accelerated_section`. Of their tasks the lengths count.
std::vector<SheetAlong> MS_accelerated_walls(std::span<const WallSide> sides, std::span<const double> turns,
                                             bool isClosed);
